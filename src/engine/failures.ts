/**
 * Why the engine or a server did not do what was asked. On the wire that is a sentence for people. By which of its words a
 * program knows the kind or the cause stands here alone: types hold the engine to it, and whoever needs them asks here.
 */
import type { AccountId, ServerConfig } from './accounts.ts';
import type { ProbeLeg } from './events.ts';
import {
  DRAFT_IS_BEING_SENT,
  DRAFT_IS_SCHEDULED,
  NOT_SAVED_HERE,
  QUARANTINE_FOLDER,
  REFUSED_FOR_GOOD,
  TOUCHED_ELSEWHERE,
  WAS_SENT_ALREADY,
} from './tasks.ts';

export type ServerFailureKind =
  | 'offline'
  | 'auth_required'
  | 'tls'
  /** It wants fewer connections or requests. */
  | 'throttled'
  /** It refuses for the moment, and may do the same thing later. */
  | 'busy'
  /** There is no room left in the mailbox. */
  | 'full'
  | 'not_found'
  | 'refused';

export type FailureKind =
  | ServerFailureKind
  /** There is nobody to do it. */
  | 'no_engine'
  /** The engine fell silent, and may have done it before. */
  | 'unanswered'
  /** The engine is still at it. What becomes of it shows in the store. */
  | 'unfinished'
  /** This computer could not write it down, on a full disk for example. */
  | 'not_written'
  /** The words are none of the engine's. */
  | 'unknown';

/** The engine's word for what takes longer than anybody waits for an answer. */
export const UNFINISHED = 'still_at_it: this takes longer than usual, and goes on';

/** So begins what the engine says of a Trash where something is left. */
export const PARTLY_EMPTIED = 'refused: not everything was deleted: ';

const BEGINNINGS = {
  offline: 'offline: ',
  auth_required: 'auth_required: ',
  throttled: 'rate limited: ',
  busy: 'temporarily unavailable: ',
  full: 'refused: the mailbox is full',
  not_found: 'not_found',
} as const;

type Begun = keyof typeof BEGINNINGS;

/** What the engine may say of a failure of each kind. */
export type ServerFailureWords =
  | { [Kind in Begun]: [kind: Kind, words: `${(typeof BEGINNINGS)[Kind]}${string}`] }[Begun]
  | [kind: 'tls' | 'refused', words: string];

/** The first that fits tells it. Whatever a server has said stands behind such a beginning, and decides nothing. */
const KINDS: readonly (readonly [FailureKind, RegExp])[] = [
  ...Object.entries(BEGINNINGS).map(([kind, beginning]) => [kind as Begun, new RegExp(`^${beginning}`)] as const),
  ['tls', /^(?:TLS handshake with|STARTTLS rejected:|tls pin)|^\S+ presented a certificate that nobody vouches for/],
  ['refused', /^(?:refused|provider rejected the request): /],
  ['unanswered', /^dispatch_failed\b|^request \d+ timed out/],
  ['unfinished', new RegExp(`^${UNFINISHED}`)],
  ['no_engine', /\bno live engine\b/],
  ['not_written', /^[^:]*(?:could not be recorded durably|journal_unreadable)/],
  // The database's own words
  [
    'not_written',
    /^(?:mail could not be stored:|database (?:or|is|disk) |disk I\/O error|attempt to write a readonly)/,
  ],
];

/** What follows them may say more: readers are told of a server that lets nobody in as of one that is away. */
const WRAPPINGS = ['pre_transport: ', NOT_SAVED_HERE, BEGINNINGS.offline];

export function failureKind(words: string | null | undefined): FailureKind {
  if (!words) return 'unknown';
  if (words.startsWith(REFUSED_FOR_GOOD)) return 'refused';
  const wrapping = WRAPPINGS.find((beginning) => words.startsWith(beginning));
  const inner = wrapping ? failureKind(words.slice(wrapping.length)) : 'unknown';
  return inner === 'unknown' ? (KINDS.find(([, pattern]) => pattern.test(words))?.[0] ?? inner) : inner;
}

/** What only programs say, and what it means to a user. */
const FOREIGN_STORE = /^DatabaseReader: schema version mismatch .*/;
const FOREIGN_STORE_WORDS =
  'This mailbox was created by another version of Tavren Mail. Update the app to read it here.';
const STOPPED_ENGINE = /^(?:engine not running \(phase=\w+\)|no live engine running)$/;

/** "[tavren-tofu state=…]" and "[store-key-unavailable]" are for programs. */
export const withoutMarkers = (words: string): string =>
  words.replaceAll(/\s*\[(?:tavren|store|engine|sidecar|send|notice)-[^\]]*\]/g, '');

/** What others say, so that nothing in it passes for one of these: a server's "[send-uncertain]" decides nothing. */
export const withoutForgedMarkers = (words: string): string =>
  words.replaceAll(
    /\[((?:tavren|store|engine|sidecar|send|notice|identity)-[^[\]]*)(\]?)/gi,
    (_, marker: string, end: string) => `(${marker}${end && ')'}`,
  );

/** A sentence without the codes around it, which mean nothing to a user. */
export function plainWords(words: string): string {
  const sentence = withoutMarkers(words)
    .trim()
    .replace(/^(?:(?:\w*Error|[a-z]+(?:_[a-z]+)+|offline|refused|refused for good): )+/, '')
    .replace(FOREIGN_STORE, FOREIGN_STORE_WORDS)
    .replace(STOPPED_ENGINE, 'The mail engine is not running.');
  return /^[a-z]+(?:_[a-z]+)+$/.test(sentence) ? sentence.replaceAll('_', ' ') : sentence;
}

/** What comes between this computer and a server, which somebody has named by its address. */
const SERVER_WORDS: readonly (readonly [RegExp, string])[] = [
  [/^(\S+): name or service not known$/, 'there is no server “$1”, or this computer is offline'],
  [/^(\S+): (?:connection re\w+|network is unreachable|the server closed the connection)$/, '$1 can’t be reached'],
  [/^TLS handshake with (\S+): .*NotValidForName$/, 'the certificate of $1 was issued for another server'],
  [/^TLS handshake with (\S+): .*CertExpired$/, 'the certificate of $1 has expired'],
  [/^TLS handshake with (\S+): .*certificate.*$/, 'the certificate of $1 isn’t from a trusted authority'],
  [/^TLS handshake with (\S+): .*$/, 'no secure connection to $1 came about'],
  [/^(?:temporarily unavailable|rate limited): /, ''],
  [/^(\S+) (?:cannot do this now|wants to be asked less often)$/, '$1 is busy. Try again in a moment'],
];

const CALENDAR_SERVER_WORDS: typeof SERVER_WORDS = [
  ...SERVER_WORDS,
  [
    /^(\S+) (?:gave an answer that cannot be understood|does not do this)$/,
    '$1 doesn’t answer as a calendar server does',
  ],
  [/^the mailbox is full$/, 'the calendar server has no room left'],
];

/** Names the kind of encryption that was not tried, which most often helps. */
export const withOtherSecurity = (words: string, tried: ServerConfig['security']): string =>
  `${words}; try ${tried === 'tls' ? 'STARTTLS' : 'TLS'}`;

export const otherSecurityIn = (words = ''): string | undefined => /; try ((?:START)?TLS)$/.exec(words)?.[1];

const MAIL_SERVER_WORDS: typeof SERVER_WORDS = [
  [/^.*TLS handshake with (\S+?):? .*; try (\w+)$/, 'no secure connection to $1 came about. Try $2'],
  [/^(\S+) did not answer in time \(timed out\); try (\w+)$/, '$1 did not answer in time. Try $2'],
  ...SERVER_WORDS,
  [/^(\S+) did not answer in time \(timed out\)$/, '$1 did not answer in time'],
  [
    /^(?:provider rejected the request: )?(\S+) gave an answer that cannot be understood$/,
    '$1 doesn’t answer as a mail server does',
  ],
  // Most servers say no more than that.
  [
    /^authentication failed: (?:\W*(?:authentication failed|invalid credentials|login failed)\W*|the server gave no reason)$/i,
    'the server doesn’t accept this username and password',
  ],
  [/^authentication failed: (.*)$/, 'the server doesn’t accept this username and password: $1'],
];

const inPlainWords = (words: string, table: typeof SERVER_WORDS) =>
  table.reduce((text, [pattern, plain]) => text.replace(pattern, plain), plainWords(words));

/** The same as `plainWords`, for calendar servers. */
export const calendarServerWords = (words: string): string => inPlainWords(words, CALENDAR_SERVER_WORDS);

/** The same for mail servers. */
export const mailServerWords = (words: string): string => inPlainWords(words, MAIL_SERVER_WORDS);

/** Whether it was written for a user, and is no code or bare cause. */
export const isSentence = (words: string): boolean => /\s.*[.!?]$/s.test(words);

/** What the engine says where new mail is not announced to it at once. It finds it all the same, a little later. */
export const pushUnavailable = (reason: string): string => `push unavailable (${reason}) — IDLE/poll`;

/** Why the engine does not hear of new mail at once. */
export const pushObstacle = (words: string): string | undefined =>
  /^push unavailable \((.+)\)(?: — IDLE\/poll)?$/.exec(words.trim())?.[1];

/** In that reason: nothing is wrong, for the mailbox gets its mail at once by other ways or has nobody at Tavren. */
export const WITHOUT_PUSH = {
  signedOut: 'sign in to Tavren to turn on push',
  imap: 'IMAP accounts use IDLE instead of cloud push',
  shared: 'shared and delegated mailboxes stay on polling',
} as const;

export const needsNoPush = (words: string): boolean =>
  Object.values<string | undefined>(WITHOUT_PUSH).includes(pushObstacle(words));

/** In that reason: the relay does not take what the main process had from it, and needs a new one. */
export const RELAY_AUTH_FAILED_PREFIX = 'Tavren push refused its own key';

// ------------------------------------------------------------------------------------------- refusals

/** Refusals that a user can understand, as the engine words them. */
export const REFUSALS = {
  folder_exists: 'refused: a folder with this name exists already',
  folder_name: 'refused: this cannot be the name of a folder',
  /** Nor could it be asked again. */
  lost_answer: 'offline: the connection was lost before the mail server said whether this was done',
  holds_folders: 'refused: this folder holds other folders',
  new_mail: 'refused: new mail has arrived in this folder',
  no_permission: 'refused: the mail server gives no permission for this',
  read_only: 'refused: this folder is read-only',
} as const;

/** What an agent hears that wants more than it may. */
export const AGENT_REFUSALS = {
  not_for_agents: 'refused: an agent may not do this',
  no_bin: `refused: an agent never moves mail into Trash or Spam; "${QUARANTINE_FOLDER}" is the one place to set it aside`,
  no_snooze: `refused: an agent never snoozes mail; "${QUARANTINE_FOLDER}" is the one place to set it aside`,
  no_folder: 'not_found: there is no such folder',
  /** Without its name: an agent reads what is said here as the program's own words. */
  system_folder: 'refused: this is a system folder',
  draft_touched: 'refused: somebody has changed this draft, sent it or thrown it away',
  not_empty: 'refused: an agent deletes only empty folders, and this one holds mail',
} as const;

export type RefusalCause =
  | keyof typeof REFUSALS
  | 'folder_missing'
  | 'imported_mail'
  | 'label'
  | 'long_name'
  | 'scheduled'
  | 'system_folder';

/** Of sentences that vary, and of servers that give no code with their words. */
const CAUSES: readonly (readonly [RefusalCause, RegExp])[] = [
  ['system_folder', /^refused: .* is a system folder$/],
  ['imported_mail', /^refused: .*\bimported mail\b/],
  ['scheduled', new RegExp(`^${DRAFT_IS_SCHEDULED}`)],
  ['label', /gmail\b.*\blabel|\binvalid label|\blabel\b.*\bnot found/i],
  ['folder_missing', /\bno such folder\b/i],
  ['folder_exists', /\balready exists\b/i],
  ['long_name', /\btoo long\b/i],
  ['read_only', /\bread-?only\b|\bnoperm\b|not a writable|permission denied/i],
];

/** The kind, or what more is known of a refusal. */
export function failureCause(words: string): FailureKind | RefusalCause {
  const own = Object.entries(REFUSALS).find(([, sentence]) => words === sentence)?.[0] as RefusalCause | undefined;
  const kind = failureKind(words);
  if (own || !['refused', 'not_found', 'unknown'].includes(kind)) return own ?? kind;
  return CAUSES.find(([, pattern]) => pattern.test(words))?.[0] ?? kind;
}

/** Before the sentence for a user when somebody else signed in with the provider, or nobody knows who. */
export const IDENTITY_MARKERS = { mismatch: '[identity-mismatch]', unconfirmed: '[identity-unconfirmed]' } as const;

// ----------------------------------------------------------------------- what a provider keeps for a user

/** In what the engine says when a mailbox's rules, absence reply or signatures can't be had or changed. */
export const PROVIDER_REFUSALS = {
  /** The engine's own switch for this mailbox is off. One that carries the next as well means this: no consent turns it. */
  needs_consent_flag: 'scope not granted: this capability needs the opt-in mailbox-settings scope',
  /** The sign-in does not include the permission. */
  needs_oauth_grant: 're-consent for this account to enable it',
  unsupported: 'not supported by this provider',
  account_offline: 'unknown or inactive account',
  unknown_account: 'unknown account',
} as const;

export type ProviderRefusal = keyof typeof PROVIDER_REFUSALS;

/** The first that fits tells it. */
export function providerRefusal(words: string): ProviderRefusal | 'unknown' {
  const text = words.toLowerCase();
  const found = Object.entries(PROVIDER_REFUSALS).find(([, marker]) => text.includes(marker));
  return (found?.[0] as ProviderRefusal | undefined) ?? 'unknown';
}

/** The engine's answer to whoever removes a mailbox that it does not have. */
export const saysItIsGone = (words: string | null | undefined, accountId: AccountId): boolean =>
  words === `${PROVIDER_REFUSALS.unknown_account}: ${accountId}`;

// ------------------------------------------------------------------------------- the servers of a mailbox

export const SERVER_NAMES = { imap: 'Incoming mail (IMAP)', smtp: 'Outgoing mail (SMTP)' } as const;
type MailServer = keyof typeof SERVER_NAMES;

export const serverOf = ({ leg }: Pick<ProbeLeg, 'leg'>): MailServer => (leg === 'incoming' ? 'imap' : 'smtp');

/** Why a mailbox was not saved: names each server that refused it, with its reason. */
export const tellRefusals = (legs: readonly ProbeLeg[]): string =>
  legs
    .filter(({ status }) => status === 'failed')
    .map((leg) => `${SERVER_NAMES[serverOf(leg)]}: ${leg.kind} — ${leg.detail}`)
    .join(' ');

/** Each server that such a text names has a line of its own. */
export function refusalLines(text: string): string[] {
  const second = text.indexOf(` ${SERVER_NAMES.smtp}: `);
  return second < 0 ? [text] : [text.slice(0, second), text.slice(second + 1)];
}

/** The same lines for a user. The kind of each refusal stays before its words. */
export const plainRefusals = (text: string): string[] =>
  refusalLines(withoutMarkers(text)).map((line) => line.replace(/(?<= — ).*$/s, mailServerWords));

export interface ServerRefusal {
  server: MailServer;
  words: string;
  /** It is about the username or the password. */
  isSignIn: boolean;
}

export const refusalsIn = (text: string): ServerRefusal[] =>
  refusalLines(text).flatMap((line) =>
    (['imap', 'smtp'] as const).flatMap((server) => {
      const words = line.split(`${SERVER_NAMES[server]}: `)[1];
      const isSignIn = /^(?:auth\b|the username or password)/.test(words ?? '');
      return words === undefined ? [] : [{ server, words, isSignIn }];
    }),
  );

// -------------------------------------------------------------------------------------- the Tavren cloud

/** The main process gives a code, and behind it what the network said. */
const CLOUD_KINDS = [
  ['offline', /^\s*network:/],
  ['broken', /^http_5\d\d$/],
  ['not_admitted', /^http_40[13]$/],
  ['refused', /^http_4\d\d$/],
] as const;

export type CloudFailureKind = (typeof CLOUD_KINDS)[number][0];

export const cloudFailureKind = (reason: string): CloudFailureKind | undefined =>
  CLOUD_KINDS.find(([, pattern]) => pattern.test(reason))?.[0];

/**
 * What the cloud's reason to give no token for a mailbox means. Only where it has none any more has the user to do something:
 * all else passes, also a session that is just being renewed (401).
 */
export const tokenFailureKind = (reason: string): 'auth_required' | 'offline' =>
  /^http_4(?!01|08|25|29)\d\d$/.test(reason) ? 'auth_required' : 'offline';

// ---------------------------------------------------------------------------------- secure connections

/** Not the word "tls" alone: it also stands in texts about STARTTLS and about settings. */
export const TLS_FAULT_MARKERS = [
  'tls pin',
  'certificate',
  'tls handshake',
  'ssl handshake',
  'starttls rejected',
  'hostname mismatch',
  'host name mismatch',
  'self-signed',
  'self signed',
  'unknownissuer',
  'notvalidforname',
  'certexpired',
  'certnotyetvalid',
  'certrevoked',
];

/** What the engine puts before the words of the connection itself. */
export const PROVIDER_ERROR_PREFIXES = [
  'authentication failed or token expired:',
  'network error:',
  'provider rejected the request:',
];

/** An error that was wrapped several times loses every wrapping. */
export function stripProviderErrorPrefix(raw: string): string {
  const text = raw.trim();
  const prefix = PROVIDER_ERROR_PREFIXES.find((known) => text.toLowerCase().startsWith(known));
  return prefix ? stripProviderErrorPrefix(text.slice(prefix.length)) : text;
}

/** The first that fits tells it. */
const TLS_FAULTS = [
  ['other_certificate', /tls pin mismatch/],
  ['no_starttls', /starttls rejected/],
  // Without a certificate none of its properties can be at fault.
  ['no_certificate', /no peer certificate chain/],
  ['other_name', /notvalidforname|host ?name mismatch/],
  ['expired', /certexpired|certificate.*expired|expired.*certificate/s],
  ['not_yet_valid', /certnotyetvalid/],
  ['revoked', /certrevoked/],
  ['unknown_issuer', /unknownissuer|self[- ]signed/],
  ['unchecked', /tls pin/],
] as const;

export type TlsFault = (typeof TLS_FAULTS)[number][0] | 'unknown';

/** Claims of the certificate only what the connection's own words say. */
export function tlsFault(raw: string): TlsFault {
  // The wrapping itself speaks of something that expired.
  const words = stripProviderErrorPrefix(raw).toLowerCase();
  return TLS_FAULTS.find(([, pattern]) => pattern.test(words))?.[0] ?? 'unknown';
}

const HOST_PATTERNS = [
  /tls pin mismatch for\s+([\w.-]+)/i,
  /tls handshake with\s+([\w.-]+)/i,
  /(?:no peer certificate chain (?:available )?for|could not extract spki for|pin table for)\s+([\w.-]+)/i,
  /tls pin: refusing to connect to\s+([\w.-]+)/i,
];

export function tlsFaultHost(raw: string): string | null {
  for (const pattern of HOST_PATTERNS) {
    const host = pattern.exec(raw)?.[1]?.replace(/\.+$/, '');
    if (host?.includes('.')) return host;
  }
  return null;
}

// ------------------------------------------------------------------------------------- words of others

const AUTH_MARKERS = [
  'authentication failed',
  'token expired',
  'invalid_grant',
  'unauthorized',
  'http_401',
  ' 401',
  'auth failed',
  'login failed',
  'authenticate failed',
  'invalid credentials',
  're-consent',
  'reconsent',
  'consent required',
  'not authorized',
];

const THROTTLE_MARKERS = [
  'rate-limited',
  'rate limited',
  'ratelimit',
  'throttl',
  'too many requests',
  ' 429',
  'http_429',
  'quota exceeded',
];

const NETWORK_MARKERS = [
  'network error',
  'connection refused',
  'connection reset',
  'timed out',
  'timeout',
  'dns',
  'name or service not known',
  'temporarily unavailable',
  'network is unreachable',
  'offline',
];

/**
 * Judges words that may be anybody's, such as a provider's, by what they hold. Certificates come first: some of their faults
 * are reported as a refused sign-in or a failed network, and neither signing in again nor waiting mends them.
 */
export function likelyKind(words: string): FailureKind {
  const text = words.toLowerCase();
  const holdsAny = (markers: readonly string[]) => markers.some((marker) => text.includes(marker));
  if (holdsAny(TLS_FAULT_MARKERS)) return 'tls';
  if (text.startsWith('401') || holdsAny(AUTH_MARKERS)) return 'auth_required';
  if (text.startsWith('429') || holdsAny(THROTTLE_MARKERS)) return 'throttled';
  return holdsAny(NETWORK_MARKERS) ? 'offline' : 'unknown';
}

/** With which an interface of a provider refused a request. */
export function providerStatus(words: string): number | undefined {
  const status = /provider rejected the request: (?:Graph|Gmail) HTTP (\d{3})(?!\d)/i.exec(words)?.[1];
  return status === undefined ? undefined : Number(status);
}

// ----------------------------------------------------------------------------------------------- sends

/** Only the first means that the message was certainly not sent. */
const SEND_FAILURES = ['pre_transport', 'post_transport_uncertain', 'post_send_bookkeeping'] as const;
export type EngineSendFailureClass = (typeof SEND_FAILURES)[number];

const FILING_FAILED = /append|folder[ _-]map|purge[ _]sent|\bsent mailbox\b/;
const MAYBE_SENT = /smtp operation timed out|^not found:|already sent/;
const NOT_SENT = new RegExp(
  [
    '^(?:authentication failed|unsupported|send_draft rejected)',
    'missing intent token|no recipients|not connected|plaintext smtp|connection refused|network is unreachable',
    'econnrefused|enetunreach|enotfound|ehostunreach|getaddrinfo',
    'nodename nor servname|name or service not known',
  ].join('|'),
);

/** When in doubt, the message may have been sent: the user then looks before sending it again. */
export function classifyEngineSendError(error: string | null | undefined): EngineSendFailureClass {
  const text = (error ?? '').trim();
  if (text === '' || text.includes('[send-uncertain]')) return 'post_transport_uncertain';
  const head = text.split(':', 1)[0]!.trim().toLowerCase().replaceAll('-', '_');
  const named = SEND_FAILURES.find((failure) => failure === head);
  if (named) return named;
  const words = text.toLowerCase();
  if (FILING_FAILED.test(words)) return 'post_send_bookkeeping';
  if (MAYBE_SENT.test(words)) return 'post_transport_uncertain';
  return NOT_SENT.test(words) ? 'pre_transport' : 'post_transport_uncertain';
}

/** Why a letter was not taken, as the engine words it. */
const LETTER_CAUSES = [
  ['not_saved', new RegExp(`^${NOT_SAVED_HERE}`)],
  ['scheduled', new RegExp(DRAFT_IS_SCHEDULED)],
  ['being_sent', new RegExp(DRAFT_IS_BEING_SENT)],
  ['sent_before', new RegExp(WAS_SENT_ALREADY)],
  ['touched', new RegExp(TOUCHED_ELSEWHERE)],
] as const;

export const letterCause = (words: string | null | undefined): (typeof LETTER_CAUSES)[number][0] | undefined =>
  LETTER_CAUSES.find(([, pattern]) => pattern.test(words ?? ''))?.[0];

/** What the mail server said to a message that it will never take; undefined for any other failure. */
export const finalRefusal = (words: string | null | undefined): string | undefined =>
  words?.startsWith(REFUSED_FOR_GOOD) ? words.slice(REFUSED_FOR_GOOD.length) : undefined;

const RECIPIENT_REFUSED = 'the mail server REJECTED a recipient';

/** Warns of a message that was sent to others. */
export const refusedRecipientWarning = (address: string, reply: string): string =>
  `message WAS SENT, but ${RECIPIENT_REFUSED}, who did NOT receive it: ${address}: ${reply}`;

/** All other warnings about sent messages are about their copies for Sent. */
export const isRefusedRecipient = (warning: string): boolean => warning.includes(RECIPIENT_REFUSED);
