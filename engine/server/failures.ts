/** Puts what went wrong with a mail server into words and kinds that the rest of the program can act on. */
import type { ProbeFailureKind } from '../../src/engine/events.ts';
import { REFUSALS, withoutForgedMarkers, type ServerFailureKind } from '../../src/engine/failures.ts';
import { type FailureCause, type NetworkFault, ServerFailure } from '../types.ts';

/** The fields that the protocol libraries and Node.js put on their errors. */
interface LibraryError extends Error {
  code?: string;
  authenticationFailed?: boolean;
  tlsFailed?: boolean;
  mailboxMissing?: boolean;
  serverResponseCode?: string;
  responseStatus?: string;
  responseText?: string;
  response?: unknown;
  responseCode?: number;
  originalCode?: string;
  _err?: LibraryError;
}

const CERTIFICATE_FAULTS: Record<string, string> = {
  CERT_HAS_EXPIRED: 'CertExpired',
  CERT_NOT_YET_VALID: 'CertNotYetValid',
  CERT_REVOKED: 'CertRevoked',
  ERR_TLS_CERT_ALTNAME_INVALID: 'NotValidForName',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'UnknownIssuer',
  SELF_SIGNED_CERT_IN_CHAIN: 'UnknownIssuer',
  UNABLE_TO_GET_ISSUER_CERT: 'UnknownIssuer',
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: 'UnknownIssuer',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'UnknownIssuer',
};

const TIMEOUTS = new Set([
  'CONNECT_TIMEOUT',
  'GREETING_TIMEOUT',
  'UPGRADE_TIMEOUT',
  'ETIMEOUT',
  'ETIMEDOUT',
  'ESOCKETTIMEDOUT',
]);

const NETWORK_FAULTS: Partial<Record<string, NetworkFault>> = {
  ECONNREFUSED: 'refused',
  ECONNRESET: 'reset',
  EPIPE: 'reset',
  ENOTFOUND: 'unknown_name',
  EAI_AGAIN: 'unknown_name',
  EDNS: 'unknown_name',
  ENETUNREACH: 'unreachable',
  ENETDOWN: 'unreachable',
  EHOSTUNREACH: 'unreachable',
  EHOSTDOWN: 'unreachable',
  EADDRNOTAVAIL: 'unreachable',
  EPROXY: 'proxy',
  ProxyError: 'proxy',
  NoConnection: 'closed',
  EConnectionClosed: 'closed',
  ClosedAfterConnectTLS: 'closed',
  ClosedAfterConnectText: 'closed',
  StateLogout: 'closed',
  ECONNECTION: 'closed',
  ESOCKET: 'closed',
};

const NETWORK_WORDS: Record<NetworkFault, string> = {
  refused: 'connection refused',
  reset: 'connection reset',
  closed: 'the server closed the connection',
  unknown_name: 'name or service not known',
  unreachable: 'network is unreachable',
  proxy: 'the proxy refused the connection',
};

/** Google says it under several codes, also under that of a full mailbox. */
const TOO_MUCH = /\bbandwidth\b|rate.?limit|throttl/i;
const BUSY = new RegExp(`${TOO_MUCH.source}|too many|maximum number|try again|temporar|unavailable|in use`, 'i');
const BUSY_CODES = new Set(['UNAVAILABLE', 'INUSE', 'LIMIT', 'THROTTLED']);

/** The widespread Dovecot says "a bug" of everything that fails for the moment, a full disk included. */
const PASSING_CODES = new Set(['UNAVAILABLE', 'INUSE', 'SERVERBUG', 'EXPUNGEISSUED', 'THROTTLED']);
const PASSING = /try again|temporar|in use|\bbusy\b|\block(ed)?\b|time(d )?-?out/i;
const FULL = /over ?quota|quota exceeded|mailbox (is )?full/i;

/** Of a name with a sign in it that the server keeps for itself. */
const NAME_REFUSED = /\b(character|name)\b.*\b(not allowed|invalid|illegal)\b|\b(invalid|illegal)\b.*\bname\b/i;

/** What a certificate is refused for, in the words by which the windows explain it. */
export function certificateFault(code: string | undefined): string {
  return `invalid peer certificate: ${CERTIFICATE_FAULTS[code ?? ''] ?? 'not trusted'}`;
}

export function tlsFailure(host: string, detail: string, why?: FailureCause): ServerFailure {
  return new ServerFailure('tls', `TLS handshake with ${host}: ${detail}`, why);
}

export const networkFailure = (host: string, why: NetworkFault) =>
  new ServerFailure('offline', `offline: ${host}: ${NETWORK_WORDS[why]}`, why);

export const timedOut = (host: string) =>
  new ServerFailure('offline', `offline: ${host} did not answer in time (timed out)`, 'silent');

const isOneOf =
  (causes: readonly FailureCause[]) =>
  (error: unknown): boolean =>
    error instanceof ServerFailure && error.why !== undefined && causes.includes(error.why);

export const isTimeout = isOneOf(['silent']);
const isDown = isOneOf(['refused', 'reset', 'closed']);

/**
 * Says of a server that is down that it does not do it now, which is another thing than a computer without a network. Its
 * silence tells only while others answer.
 */
export const ofServerDown = (words: string, failure: ServerFailure | undefined, doOthersAnswer: boolean): string =>
  isDown(failure) || (doOthersAnswer && isTimeout(failure))
    ? words.replace(/^offline: /, 'temporarily unavailable: ')
    : words;

/** Whether an error came from a server or the way to it, and not from the store or a mistake of ours. */
export function isServerError(error: unknown): boolean {
  if (error instanceof ServerFailure) return true;
  const { code, responseStatus, responseCode, authenticationFailed } = (error ?? {}) as LibraryError;
  return Boolean(
    responseStatus || responseCode || authenticationFailed || (typeof code === 'string' && !code.startsWith('SQLITE')),
  );
}

export function toServerFailure(error: unknown, host: string): ServerFailure {
  if (error instanceof ServerFailure) return error;
  const failure = judge(error, host);
  const { responseCode } = (error ?? {}) as LibraryError;
  if (responseCode) failure.status = responseCode;
  return failure;
}

function judge(error: unknown, host: string): ServerFailure {
  const fault = (error instanceof Error ? error : new Error(String(error))) as LibraryError;
  if (fault._err instanceof ServerFailure) return fault._err;
  const code = [fault.originalCode, fault._err?.code, fault.code].find(
    (known) => known !== undefined && (known in NETWORK_FAULTS || known in CERTIFICATE_FAULTS || TIMEOUTS.has(known)),
  );
  const words = serverWords(fault);
  const fail = (...failure: ConstructorParameters<typeof ServerFailure>) => new ServerFailure(...failure);

  if (fault.authenticationFailed || fault.code === 'EAUTH') {
    const isBusy =
      BUSY_CODES.has(fault.serverResponseCode ?? '') ||
      (fault.responseCode !== undefined && fault.responseCode < 500) ||
      BUSY.test(words);
    if (isBusy) return fail('throttled', `rate limited: ${words || 'the server is busy'}`);
    return fail('auth_required', `auth_required: authentication failed: ${words || 'the server gave no reason'}`);
  }
  if (fault.code === 'ETHROTTLE') return fail('throttled', `rate limited: ${words || 'the server is busy'}`);
  if (code !== undefined && code in CERTIFICATE_FAULTS) return tlsFailure(host, certificateFault(code), 'certificate');
  if (code !== undefined && TIMEOUTS.has(code)) return timedOut(host);
  if (/^(ERR_SSL_|ERR_TLS_)|^EPROTO$/.test(fault.code ?? '')) {
    return tlsFailure(host, 'the server speaks no TLS that can be used');
  }
  if (fault.tlsFailed) return startTlsRejected(host);
  if (fault.mailboxMissing || ['NONEXISTENT', 'TRYCREATE'].includes(fault.serverResponseCode ?? '')) {
    return fail('not_found', 'not_found: the server has no such folder');
  }
  const why = code === undefined ? undefined : NETWORK_FAULTS[code];
  if (why) return networkFailure(host, why);
  if (fault.responseStatus === 'NO') {
    const { serverResponseCode: reason = '' } = fault;
    if (reason === 'ALREADYEXISTS') return fail('refused', REFUSALS.folder_exists);
    if (reason === 'NOPERM') return fail('refused', REFUSALS.no_permission);
    const isTooMuch = TOO_MUCH.test(words);
    if (!isTooMuch && (reason === 'OVERQUOTA' || FULL.test(words))) {
      return fail('full', 'refused: the mailbox is full');
    }
    if (isTooMuch || PASSING_CODES.has(reason) || PASSING.test(words)) {
      return fail('busy', `temporarily unavailable: ${words || 'the mail server cannot do it now'}`);
    }
  }
  if (fault.responseStatus || fault.responseCode) {
    return fail('refused', `provider rejected the request: ${words || 'the server gave no reason'}`);
  }
  return fail('refused', `provider rejected the request: ${host} ${STRANGE}`, 'strange');
}

/** Nobody was there to hear it, so nothing has come of what was asked. */
export const isUnheard = isOneOf(['refused', 'unknown_name', 'unreachable']);

/** Whether the server takes no folder of that name. */
export const isRefusedName = (error: unknown): boolean => NAME_REFUSED.test(toServerFailure(error, '').message);

const STRANGE = 'gave an answer that cannot be understood';

/** For web services that answer with something else than they should, such as a page for people. */
export const strangeAnswer = (name: string) =>
  new ServerFailure('busy', `temporarily unavailable: ${name} ${STRANGE}`, 'strange');

export const isStrangeAnswer = isOneOf(['strange']);

/** Whether the other side may have done what it was asked. */
export const isLostAnswer = (error: unknown): boolean =>
  error instanceof ServerFailure && (error.kind === 'offline' || error.kind === 'busy');

/** Why `fetch` brought no answer, or broke off within it. */
export function unreached(error: unknown, host: string): ServerFailure {
  const { name, cause } = error as Error;
  if (name === 'TimeoutError' || name === 'AbortError') return timedOut(host);
  const failure = toServerFailure(cause ?? error, host);
  return failure.kind === 'tls' || failure.kind === 'offline'
    ? failure
    : new ServerFailure('offline', `offline: ${host} could not be reached`);
}

export function startTlsRejected(host: string): ServerFailure {
  return new ServerFailure('tls', `STARTTLS rejected: no TLS handshake with ${host} is possible`);
}

/** The readable part of the server's answer. */
function serverWords({ responseText, response }: LibraryError): string {
  const text = responseText ?? (typeof response === 'string' ? response : '');
  return readableWords(text.replace(/^(\S+ (NO|BAD|BYE)|\d{3}[ -](\d\.\d+\.\d+)?) */, ''));
}

/** What a server says, as one line that cannot pass for anything of ours. */
export const readableWords = (text: string): string =>
  withoutForgedMarkers(text.replace(/[\p{C}\s]+/gu, ' '))
    // How long the server took is no part of what it says.
    .replace(/ \([\d.+ ]+ secs\)\.?\s*$/, '')
    .trim()
    .slice(0, 300);

/** The same failure as the verdict on one server of a connection test. */
export function probeKind({ kind, why }: ServerFailure): ProbeFailureKind {
  if (kind === 'offline') return why === 'silent' ? 'timeout' : 'connect';
  if (kind === 'auth_required') return 'auth';
  if (kind !== 'tls') return 'protocol';
  return why === 'certificate' ? 'certificate' : 'tls';
}

/** For the log, where "refused" is what a server says. */
export const factsOf = ({ kind, why, status }: ServerFailure) =>
  [kind, why === 'refused' ? 'nobody_listens' : why, status] as const;

const ERROR_CLASSES: Record<ServerFailureKind, string> = {
  offline: 'network',
  auth_required: 'auth',
  tls: 'tls',
  throttled: 'busy',
  busy: 'busy',
  full: 'full',
  not_found: 'not_found',
  refused: 'refused',
};

/** By this word the windows tell what the user can do about calendars and address books. The number is for the log. */
export const classOf = (failure: ServerFailure): { error_class: string; status?: number } => ({
  error_class: isStrangeAnswer(failure) ? 'strange' : ERROR_CLASSES[failure.kind],
  ...(failure.status && { status: failure.status }),
});
