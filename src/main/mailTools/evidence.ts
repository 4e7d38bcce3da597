/**
 * Answers agents what can be proven of the user's mail. An index, a server or an engine that can't answer is a failure, and
 * never an empty list: agents draw conclusions from what is not there.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { isNonEmptyText } from '../../../bridge/values.ts';
import { type SearchToken, tokenize, tokenToAtomOrOr } from '../../data/search/searchQuery.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent, EngineEventName, EventOf } from '../../engine/events.ts';
import type { Evidence, EvidenceMessage, EvidenceQuery } from '../../engine/evidence.ts';
import { holdsMark } from '../../shared/contentFence.ts';
import { failureText } from '../../shared/failureText.ts';
import { decodeFile, untilArrived } from '../attachments/engineFetch.ts';
import { type EngineCommandPort, unexpectedAnswer } from '../engine/ports.ts';
import { createPace } from '../pace/pace.ts';
import { fewRecipients, leftOut, whatFits } from './answerLength.ts';
import { resolveScopedAccountId, sha256Of, textOfBytes } from './engineStore.ts';
import type { MailEvidence } from './mailTool.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { CERTAIN, likelyCodeIn } from './likelyCode.ts';
import { findOnThread } from './patternThread.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const DAY = 24 * 60 * MINUTE;
const MIB = 1024 * 1024;

/**
 * Used when max_bytes is not given or is no positive whole number.
 */
export const RAW_EXPORT_DEFAULT_MAX_BYTES = 5 * MIB;
/**
 * Caps whatever max_bytes asks for: 100 MiB wished becomes 25 MiB.
 */
export const RAW_EXPORT_ENGINE_CAP_BYTES = 25 * MIB;
/**
 * The span taken when a question about sent mail names no start. It counts back from the window's
 * end, see #windowOf.
 */
export const WAS_SENT_DEFAULT_WINDOW_MS = 30 * DAY;
export const OTP_WAIT_MAX_MS = 2 * MINUTE;
/** Longer ago, it is the code of another sign-in. */
export const OTP_DEFAULT_LOOKBACK_MS = 2 * MINUTE;
/**
 * A run of four to eight digits with no digit on either side. "482913" fits; "123456789" does not
 * fit at all, because the lookbehind and lookahead keep the pattern from taking eight of its nine
 * digits.
 */
export const OTP_DEFAULT_PATTERN = /(?<!\d)\d{4,8}(?!\d)/;

const OTP_DEFAULT_WAIT_MS = MINUTE;
/** So that the answer still arrives within the request's own time. */
const ANSWER_MS = 2 * SECOND;
/**
 * The mailbox is read again at this pace while a code is awaited. Each turn goes through the
 * engine, so a much shorter pause would keep it busy.
 */
const READ_EVERY_MS = SECOND;
const LONGEST_TURN_MS = 5;
/**
 * Counted from when a wake is sent, not from when it ends, so a slow account may be woken again
 * while it still looks.
 */
const WAKE_EVERY_MS = 5 * SECOND;

/** The mail engine does nothing else while it searches: in a full store each word takes it up to 30 ms. */
const MOST_SEARCH_WORDS = 30;
/**
 * Stands beside the word limit because a single endless word would pass that one.
 */
const MOST_SEARCH_CHARS = 1000;
const MOST_RECIPIENTS = 20;

/**
 * Year and month are the least it takes; day, time, seconds, fraction and zone may follow in that
 * order. Date.parse alone is no test, since engines also accept looser texts by rules of their
 * own. By the language's rules a day without a time is midnight UTC, while a time without a zone
 * is local.
 */
const DATE = /^\d{4}-\d\d(?:-\d\d(?:[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?)?$/i;

/** In epoch milliseconds. */
export function parseTimeArg(value: unknown): number | null {
  // Fractions are cut off so that the engine gets whole milliseconds; NaN and the infinities count
  // as no time.
  if (typeof value === 'number') return Number.isFinite(value) ? Math.floor(value) : null;
  const text = typeof value === 'string' ? value.trim() : '';
  // Digits alone are taken as milliseconds, anything else must have the shape of DATE. Empty text
  // fits neither and ends as null.
  const time = /^\d+$/.test(text) ? Number(text) : DATE.test(text) ? Date.parse(text) : NaN;
  // The shape proves no real date: "2030-13-01" fits DATE, but Date.parse gives NaN, hence null.
  return Number.isFinite(time) ? time : null;
}

/** Taken for milliseconds, it would be a day around 1970, and prove that nobody was ever written to. */
const isInSeconds = (time: number): boolean => time >= 1e9 && time < 1e11;

type SearchedMessage = Pick<EvidenceMessage, 'subject' | 'body_text'>;

/**
 * Carries the whole message along with the code, so that whoever gets the code can also cite the
 * letter it stood in.
 */
export interface PlacedCode<Message> {
  code: string;
  where: 'subject' | 'body';
  message: Message;
}

/**
 * A pattern with groups gives its first group, one without gives the whole match: /code: (\d+)/ on
 * "code: 4821" gives "4821". Empty text, an empty match and a group that took no part all give
 * null. Pass no pattern with the g or y flag: it would remember its last position and start the
 * next text from there.
 */
export function extractCode(pattern: RegExp, text: string | null | undefined): string | null {
  const match = text ? pattern.exec(text) : null;
  return (match && (match.length > 1 ? match[1] : match[0])) || null;
}

/** Where a code may stand, the likeliest place first. */
const placesIn = <Message extends SearchedMessage>(messages: readonly Message[]) =>
  messages.flatMap((message) => [
    { where: 'subject' as const, text: message.subject ?? '', message },
    { where: 'body' as const, text: message.body_text ?? '', message },
  ]);

/**
 * The order of the messages decides: the first one with a match wins, and within it the subject
 * comes before the body. Sort them beforehand if the newest should win.
 */
export function firstCode<Message extends SearchedMessage>(
  pattern: RegExp,
  messages: readonly Message[],
): PlacedCode<Message> | null {
  for (const { where, text, message } of placesIn(messages)) {
    const code = extractCode(pattern, text);
    if (code !== null) return { code, where, message };
  }
  return null;
}

/**
 * What both searches, #matchIn and #likeliestIn, hand to waitForOtp, so that it can weigh their
 * finds in the same way.
 */
interface FoundCode extends PlacedCode<EvidenceMessage> {
  /** As `likelyCode.ts` weighs it; infinite where an agent's own pattern fits. */
  weight: number;
}
/**
 * The key under which #given remembers a code. It includes the message, so the same digits in
 * another letter count as a new code.
 */
const nameOfCode = ({ message, code }: Pick<FoundCode, 'message' | 'code'>) => `${message.message_id} ${code}`;

/**
 * Tells only whether the source compiles. How long it takes on a real text shows later, when
 * findOnThread answers "too_slow".
 */
function isPattern(source: string): boolean {
  try {
    return new RegExp(source) instanceof RegExp;
  } catch {
    return false;
  }
}

/**
 * Lets a caller replace the clock and the pause; both default to the real ones.
 */
export interface EngineMailEvidenceOptions {
  now?(): number;
  sleep?(ms: number): Promise<unknown>;
}

/**
 * The conditional makes Omit work on each member of the union by itself. A plain Omit over the
 * union would keep just the fields that all commands share.
 */
type Unnumbered<Any> = Any extends unknown ? Omit<Any, 'request_id'> : never;
type Failure = { ok: false; error: string };
type Asked<Name extends EngineEventName> = { ok: true; answer: EventOf<Name> } | Failure;

/**
 * The span that was really searched. `defaulted` is true as soon as one of the two ends was filled
 * in here, so an answer shows that the agent did not choose it.
 */
interface EvidenceWindow {
  since_ms: number;
  until_ms: number;
  defaulted: boolean;
}

const fail = (error: string): Failure => ({ ok: false, error });
/**
 * Zero, negatives, fractions and numeric text such as "10" become undefined, so they count as not
 * given and the usual limit applies.
 */
const wholeNumber = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : undefined;
const firstText = (...values: unknown[]): string | undefined => values.find(isNonEmptyText);
/**
 * Null and empty text count as left out; 0, false and an empty array count as given, and so reach
 * the checks.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';

/**
 * Labels of letters, marks, digits, "_" and "-" with dots between them. One label is enough, so
 * "alice@localhost" has a valid domain; letters of any script pass, since the patterns built from
 * it carry the u flag.
 */
const DOMAIN = String.raw`[\p{L}\p{M}\p{N}_-]+(?:\.[\p{L}\p{M}\p{N}_-]+)*`;
/** Servers would take some other signs too, but who writes those means any address. */
const ADDRESS = String.raw`[\p{L}\p{M}\p{N}.!#$&'+/=^_\x60{|}~-]+@${DOMAIN}`;
const ONE_ADDRESS = new RegExp(String.raw`^(?:${ADDRESS}|[^<>@]*<${ADDRESS}>)$`, 'u');
/** One word alone is a name. */
const ONE_DOMAIN = new RegExp(String.raw`^(?:@|(?=[^.]+\.))${DOMAIN}$`, 'u');

/** Whatever else names somebody fits no letter at all, and would prove that there is none. */
function whyNobody(name: string, value: unknown): string | undefined {
  const isOne = typeof value === 'string' && [ONE_ADDRESS, ONE_DOMAIN].some((one) => one.test(value.trim()));
  // A value that is left out passes here; whether one is needed is for the caller to decide.
  return isOne || !isGiven(value) ? undefined : `${name} must be exactly one address or a domain, as "bo@two.example"`;
}

const withMarks = (name: string, text = '') =>
  holdsMark(text) ? `${name} holds the marks of an earlier answer; give only what stands between them` : undefined;

/** The index looks for words alone. With anything else, it would find nothing, or the opposite. */
function whyUnreadable(query = ''): string | undefined {
  const marked = withMarks('query', query);
  if (marked) return marked;
  // Counted as the index counts them: "a.b" is two.
  const words = query.match(/[\p{L}\p{M}\p{N}\p{Co}]+/gu) ?? [];
  // Either limit is enough to refuse, before the query is taken apart and before the engine is
  // bothered with it.
  if (words.length > MOST_SEARCH_WORDS || query.length > MOST_SEARCH_CHARS) {
    return `query too long: at most ${MOST_SEARCH_WORDS} words`;
  }
  const isWord = (token: SearchToken) => {
    const atom = tokenToAtomOrOr(token);
    // Only plain text that is not negated counts. Everything else the tokenizer recognizes makes
    // the whole query fail, rather than being dropped from it unnoticed.
    return typeof atom === 'object' && atom.kind === 'text' && !atom.negated;
  };
  return tokenize(query).every(isWord)
    ? undefined
    : 'query takes words alone, and "words in a row" in quotes; leave out operators such as from:, OR and -';
}

/**
 * Every question takes the same path: a public method checks its arguments, #ask numbers the
 * command and insists on the expected event, and #send turns a thrown error into a Failure. The
 * wake goes to #send directly. Failures travel as values, and the public methods word them for the
 * agent. The only state kept between calls is #given, so all waits for a code must share one
 * instance to avoid handing out the same code twice.
 */
export class EngineMailEvidence implements MailEvidence {
  readonly #port: Pick<EngineCommandPort, 'sendCommand'>;
  readonly #nextId: () => number;
  readonly #now: () => number;
  readonly #sleep: (ms: number) => Promise<unknown>;
  /** Codes that somebody has got: the next sign-in needs another one. */
  readonly #given = new Set<string>();

  constructor(
    port: Pick<EngineCommandPort, 'sendCommand'>,
    nextId: () => number,
    { now = Date.now, sleep = delay }: EngineMailEvidenceOptions = {},
  ) {
    this.#port = port;
    this.#nextId = nextId;
    this.#now = now;
    this.#sleep = (ms) => sleep(ms);
  }

  /**
   * Searches the local index, and with `server: true` asks the provider as well. The account is
   * optional for the index but needed for the provider.
   */
  async searchLocal(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    const [query, control_query] = [firstText(args['query']), firstText(args['control_query'])];
    if (!query) return { error: 'query required' };
    // The control query meets the same rules: one that the index misreads would find nothing for
    // the wrong reason. A missing one is checked as empty text.
    const unreadable = whyUnreadable(query) ?? whyUnreadable(control_query);
    if (unreadable) return { error: unreadable };
    const limit = wholeNumber(args['limit']);
    const asked = await this.#ask('local_search_results', {
      command: 'search_local',
      ...(account_id && { account_id }),
      query,
      ...(control_query && { control_query }),
      ...(limit && { limit }),
    });
    if (!asked.ok) return { error: `local search unavailable: ${asked.error}` };
    const { meta, hits } = asked.answer;
    // The engine did answer, but its index could not. Passing on the hits, probably none, would
    // look like a search that found nothing.
    if (meta.status !== 'ok') {
      const about = `(source ${meta.source}, query "${meta.query}")`;
      return { error: `local search unavailable ${about}: ${meta.error || 'no reason given'}` };
    }
    // With a provider search the two lists share the answer, half each; otherwise the local hits
    // may take all of it.
    const results = whatFits(hits, args['server'] === true ? 0.5 : 1);
    return {
      source: meta.source,
      query: meta.query,
      status: meta.status,
      hits: meta.hits,
      answered_at_ms: meta.answered_at_ms,
      scope: meta.scope ?? null,
      control: meta.control ?? null,
      results,
      ...leftOut(hits.length - results.length),
      ...(args['server'] === true && {
        provider: account_id
          ? await this.providerSearch(account_id, query)
          : { status: 'unavailable', error: 'provider search needs account_id' },
      }),
    };
  }

  /**
   * A failure comes back as a status within the answer, because searchLocal nests it beside local
   * hits that still hold.
   */
  async providerSearch(accountId: AccountId, query: string): Promise<ToolAnswer> {
    const asked = await this.#ask('search_results', { command: 'search', account_id: accountId, query });
    if (!asked.ok) return { status: 'unavailable', source: 'provider', query, error: asked.error };
    const { meta, headers } = asked.answer;
    const results = whatFits(headers, 0.5);
    // Without meta nothing tells an empty mailbox from a search that never ran. Whatever headers
    // came are still passed on, but under the status "unknown".
    if (!meta) {
      const error = 'this engine does not say whether the provider search ran, so an empty list cannot be trusted';
      return { status: 'unknown', source: 'provider', query, error, results };
    }
    const { status, source, hits, answered_at_ms, error } = meta;
    return { status, source, query: meta.query, hits, answered_at_ms, ...(error && { error }), results };
  }

  /**
   * Gives the complete source of one message with its hash, or an error. There is nothing between
   * the two, as a part of a letter would have a hash that matches nothing.
   */
  async exportRawMessage(args: ToolArguments): Promise<ToolAnswer> {
    const named = messageOf(args);
    if ('error' in named) return named;
    // Example: no max_bytes gives 5 MiB, 1000 gives 1000, and 100 MiB gives the cap of 25 MiB.
    const limit = Math.min(wholeNumber(args['max_bytes']) ?? RAW_EXPORT_DEFAULT_MAX_BYTES, RAW_EXPORT_ENGINE_CAP_BYTES);
    // Each run of this callback asks anew, with a request number of its own. Both kinds of
    // failure, no answer and a refusal, are brought to one shape with a `reason`.
    const fetched = await untilArrived(async () => {
      const asked = await this.#ask('raw_message_result', { command: 'export_raw_message', ...named });
      if (!asked.ok) return { ok: false, reason: asked.error } as const;
      const { answer } = asked;
      return answer.ok
        ? ({ ok: true, answer } as const)
        : ({ ok: false, reason: answer.error || 'no reason given' } as const);
    });
    if (!fetched.ok) return { error: `raw export failed: ${fetched.reason}` };
    const { answer } = fetched;
    const bytes = await decodeFile(answer);
    // Zero bytes have a perfectly valid SHA-256, so an empty source must be stopped here before it
    // passes for evidence.
    if (!bytes?.length) return { error: 'raw export failed: the engine returned no bytes' };
    // Measures the decoded bytes. The base64 text in the answer is about a third longer than what
    // max_bytes allows.
    if (bytes.length > limit) {
      const advice = `raise max_bytes up to ${RAW_EXPORT_ENGINE_CAP_BYTES}`;
      return {
        error: `raw export refused: the message is ${bytes.length} bytes, over max_bytes ${limit} (a truncated source is not evidence — ${advice})`,
      };
    }
    // The hash is taken over the decoded bytes, so an agent can check it by decoding rfc822_base64
    // and hashing the result.
    return {
      source: answer.source || 'provider',
      ...named,
      size_bytes: bytes.length,
      sha256: await sha256Of(bytes),
      exported_at_ms: this.#now(),
      encoding: 'base64',
      // A long one has come as these very characters.
      rfc822_base64: answer.base64_bytes ? textOfBytes(answer.base64_bytes) : bytes.toString('base64'),
    };
  }

  async messageTimeline(args: ToolArguments): Promise<ToolAnswer> {
    const named = messageOf(args);
    if ('error' in named) return named;
    const asked = await this.#ask('message_timeline_result', { command: 'get_message_timeline', ...named });
    if (!asked.ok) return { error: `timeline unavailable: ${asked.error}` };
    const { ok, timeline, error } = asked.answer;
    // An "ok" without a timeline is a failure too, not an empty history.
    if (!ok || !timeline) return { error: `timeline unavailable: ${error || 'no reason given'}` };
    return { source: 'local_store', timeline };
  }

  /**
   * The common ground of wasSent and proveNeverSent: it checks whom or what they ask about,
   * settles the window and fetches the evidence. The window goes back with it, because both
   * answers must say which span they hold for.
   */
  async sentEvidence(args: ToolArguments): Promise<{ ok: true; evidence: Evidence; window: EvidenceWindow } | Failure> {
    const accountId = resolveScopedAccountId(args);
    if (!accountId) return fail('account_id required');
    // Keeps the raw value, not just text. If `to` is an array and a subject is given as well,
    // firstText drops the array; without the check on `named` the question would silently become
    // one about the subject alone.
    const named = [args['recipient'], args['to']].find(isGiven);
    const [recipient, subject] = [firstText(named), firstText(args['subject'])];
    const unclear = whyNobody('recipient', named) ?? withMarks('subject', subject);
    if (unclear) return fail(unclear);
    // With neither, the question would be about every letter in the window.
    if (!recipient && !subject) return fail('recipient or subject required');
    const window = this.#windowOf(args);
    if ('error' in window) return window;
    const { since_ms, until_ms } = window;
    const limit = wholeNumber(args['limit']);
    const found = await this.#evidence(accountId, {
      kind: 'sent',
      ...(recipient && { recipient }),
      ...(subject && { subject }),
      since_ms,
      until_ms,
      ...(limit && { limit }),
    });
    return found.ok ? { ...found, window } : found;
  }

  async wasSent(args: ToolArguments): Promise<ToolAnswer> {
    // Shares its checks and its query with proveNeverSent, so both judge the same evidence.
    const found = await this.sentEvidence(args);
    if (!found.ok) return { error: `was_sent could not answer: ${found.error}` };
    const { evidence, window } = found;
    // A record without a clear `matches` is not counted as a match.
    const matching = evidence.submissions.filter(({ matches }) => matches === true);
    // A copy in the Sent folder suffices, and so does one matching record in any phase but
    // "unconfirmed". No copy and a single unconfirmed record give "outcome_unknown".
    const isSent = evidence.messages.length > 0 || matching.some(({ phase }) => phase !== 'unconfirmed');
    // Shortened before whatFits measures them, so that one letter to hundreds of people does not
    // crowd out the other copies.
    const letters = evidence.messages.map((letter) => ({ ...letter, ...fewRecipients(letter, MOST_RECIPIENTS) }));
    // Copies may take 70 percent of the room and records 30, so neither list can push out the
    // other.
    const [copies, records] = [whatFits(letters, 0.7), whatFits(matching, 0.3)];
    const answer = isSent ? 'sent' : matching.length > 0 ? 'outcome_unknown' : 'no_record_found';
    const note = {
      sent: undefined,
      outcome_unknown:
        'A matching send was recorded but the outgoing server never confirmed it; it may or may not have been delivered.',
      no_record_found:
        'No Sent copy or send record matched. This is not proof it was never sent — use prove_never_sent.',
    }[answer];
    return {
      answer,
      ...describe(evidence, window),
      sent_copies: copies,
      matching_send_records: records,
      ...leftOut(evidence.messages.length + matching.length - copies.length - records.length),
      ...(note && { note }),
    };
  }

  /**
   * The verdict is the store's own. It is not worked out here from empty lists, since those alone
   * can't show that the folder was fully synced.
   */
  async proveNeverSent(args: ToolArguments): Promise<ToolAnswer> {
    const found = await this.sentEvidence(args);
    const verdict = found.ok ? found.evidence.never_sent : undefined;
    // No verdict is an error, not "cannot_prove": that answer means that the store did judge, and
    // it comes with blockers.
    if (!found.ok || !verdict) {
      return {
        error: `prove_never_sent could not answer: ${found.ok ? 'the store returned no verdict' : found.error}`,
      };
    }
    const { evidence, window } = found;
    // Unlike in wasSent, the records are not filtered by `matches`; the agent sees those that did
    // not match as well.
    const { submissions, incomplete_threads: incomplete } = evidence;
    const [records, threads] = [whatFits(submissions, 0.7), whatFits(incomplete, 0.3)];
    return {
      answer: verdict.proven ? 'never_sent' : 'cannot_prove',
      blockers: verdict.blockers,
      ...describe(evidence, window),
      sent_copies_checked: evidence.messages.length,
      send_records_in_window: records,
      incomplete_threads: threads,
      ...leftOut(submissions.length + incomplete.length - records.length - threads.length),
    };
  }

  /**
   * Reads the mailbox about once a second until a code turns up, time runs out or the signal ends
   * the wait. A code from the agent's own pattern, or one weighed as certain, is answered at once.
   * A less certain number is kept as a guess and given only at the very end, marked with is_guess.
   * A failed read ends the wait, since "no code came" could not be claimed after it.
   */
  async waitForOtp(args: ToolArguments, deadline: number | null, signal?: AbortSignal): Promise<ToolAnswer> {
    const accountId = resolveScopedAccountId(args);
    const recipient = firstText(args['recipient']);
    const sender = firstText(args['sender']);
    const source = firstText(args['regex']);
    if (!accountId) return { error: 'account_id required' };
    // Checks the raw arguments, so that an array or a number is named as the trouble instead of
    // passing for a missing value.
    const unclear = whyNobody('recipient', args['recipient']) ?? whyNobody('sender', args['sender']);
    if (unclear) return { error: unclear };
    if (!recipient) return { error: 'recipient required' };
    if (source && !isPattern(source)) return { error: 'regex is not a valid pattern' };
    const startMs = this.#now();
    const { timeout_ms: wished } = args;
    // The shortest of three: the wish or one minute, the maximum of two minutes, and what the
    // request leaves. With 300000 ms wished and a deadline 30 seconds off, it is 30000 - 2000 =
    // 28000 ms.
    const budget = Math.min(
      typeof wished === 'number' && Number.isFinite(wished) ? wished : OTP_DEFAULT_WAIT_MS,
      OTP_WAIT_MAX_MS,
      deadline === null ? Infinity : deadline - startMs - ANSWER_MS,
    );
    // Reached by a timeout_ms of zero or less as well as by a deadline that is too near.
    if (budget <= 0) return { error: 'no time left to wait for a code' };

    // The start is fixed once, so the window does not slide while the loop runs. A code that came
    // up to two minutes before the call still counts.
    const query: EvidenceQuery = {
      kind: 'received',
      recipient,
      ...(sender && { sender }),
      since_ms: startMs - OTP_DEFAULT_LOOKBACK_MS,
      // The clock of whoever sends it may be ahead.
      until_ms: startMs + DAY,
    };
    // Resolves and never rejects, so the race at the end of the loop just wakes early. A signal
    // that was aborted beforehand fires no event; the loop's own condition covers that.
    const ended = new Promise<void>((resolve) => signal?.addEventListener('abort', () => resolve(), { once: true }));
    /** A letter whose text has come since is another one. */
    const searched = new Set<string>();
    // "m1 false" turns into "m1 true" once the body is there, and so the letter is searched a
    // second time.
    const nameOf = ({ message_id, body_text }: EvidenceMessage) => `${message_id} ${body_text !== null}`;
    let guess: (FoundCode & { readMs: number }) | null = null;
    // latency_ms runs from the start of the wait to the read that showed the letter, without the
    // time spent on searching it.
    const answerOf = ({ code, where, message }: FoundCode, readMs: number) => ({
      code,
      matched_in: where,
      message_id: message.message_id,
      latency_ms: readMs - startMs,
    });
    // Kept just for the timeout message. A failed wake does not end the wait, as the letter may
    // still arrive by itself; a later wake that works clears it.
    let wakeFailure = '';
    // Equal to the start, so the first round wakes the account before it reads.
    let wakeAtMs = startMs;
    const isEnded = () => signal?.aborted === true;
    while (!isEnded()) {
      if (this.#now() >= wakeAtMs) {
        wakeAtMs = this.#now() + WAKE_EVERY_MS;
        // It ends only once all folders were looked at.
        void this.wake(accountId).then((woken) => (wakeFailure = woken.ok ? '' : woken.error));
      }
      const read = await this.#evidence(accountId, query);
      const readMs = this.#now();
      if (!read.ok) return { error: `could not read mail: ${read.error}` };
      // Letters searched in an earlier round are skipped; the list is filtered but keeps the
      // store's order.
      const fresh = read.evidence.messages.filter((message) => !searched.has(nameOf(message)));
      for (const message of fresh) searched.add(nameOf(message));
      const found = source ? await this.#matchIn(source, fresh) : await this.#likeliestIn(fresh);
      if (found === 'too_slow') return { error: 'regex takes too long; use a simpler pattern' };
      // The signal may have ended during the awaits above. #take must not run after that: a
      // listener added to an aborted signal never fires, so the code would stay marked as given
      // though nobody got it.
      if (isEnded()) break;
      // #take can still say no, when another wait got the same code during this one's awaits. The
      // loop then goes on looking.
      if (found && found.weight >= CERTAIN && this.#take(found, signal)) return answerOf(found, readMs);
      // Of two that are as likely, the one that came later.
      if (found && found.weight >= (guess?.weight ?? -Infinity)) guess = { ...found, readMs };
      // Counted from the start, so slow reads and searches use up the budget too.
      const leftMs = startMs + budget - this.#now();
      if (leftMs <= 0) {
        // Only now, with no time left for a better one. The latency is that of the round in which
        // the guess was read, not of this last one.
        if (guess && this.#take(guess, signal)) return { ...answerOf(guess, guess.readMs), is_guess: true };
        const cause = wakeFailure && `; the account could not be woken (${wakeFailure})`;
        return { error: `no code came: timed out after ${budget} ms${cause}` };
      }
      // The last pause is cut to what is left. With a budget of 2500 ms and reads that take no
      // time, the mailbox is read at 0, 1000, 2000 and 2500 ms.
      await Promise.race([this.#sleep(Math.min(READ_EVERY_MS, leftMs)), ended]);
    }
    return { error: 'the wait was ended' };
  }

  /** False for one that somebody has got already. Whoever goes before the answer is there has got none. */
  #take(found: FoundCode, signal?: AbortSignal): boolean {
    const name = nameOfCode(found);
    // Looking up and adding happen without an await between them, so two waits that run side by
    // side can't both get the code.
    if (this.#given.has(name)) return false;
    this.#given.add(name);
    // An abort makes the code free again for the next wait. It works only while the signal is not
    // aborted yet, which the caller checks first.
    signal?.addEventListener('abort', () => this.#given.delete(name), { once: true });
    return true;
  }

  /** In the latest letter that surely has a code, else the likeliest number of all. */
  async #likeliestIn(messages: readonly EvidenceMessage[]): Promise<FoundCode | null> {
    const pace = createPace(LONGEST_TURN_MS);
    let best: FoundCode | null = null;
    for (const message of messages) {
      const likely = likelyCodeIn(message.subject ?? '', message.body_text ?? '');
      // Codes given before are passed over, so an older sign-in's code does not hide a newer one.
      const isNew = likely && !this.#given.has(nameOfCode({ ...likely, message }));
      // Strictly greater, so of two equal weights within one reading the one that stands earlier
      // in the list stays.
      if (isNew && likely.weight > (best?.weight ?? -Infinity)) best = { ...likely, message };
      if (best && best.weight >= CERTAIN) return best;
      // Checked between letters, so that a full batch does not hold the thread in one go.
      if (pace.isSpent()) await pace.rest();
    }
    return best;
  }

  /**
   * The pattern comes from an agent and may take endlessly on some text, so it runs through
   * findOnThread, not here. Its answer names the place by index, which is then turned back into a
   * letter.
   */
  async #matchIn(source: string, messages: readonly EvidenceMessage[]): Promise<FoundCode | null | 'too_slow'> {
    for (let places = placesIn(messages); places.length > 0;) {
      const texts = places.map(({ text }) => text);
      const found = await findOnThread(source, texts);
      if (found === null || found === 'too_slow') return found;
      // The index counts within the current `places`, which shrink with each round, and not within
      // the first list.
      const { where, message } = places[found.at]!;
      const match = { code: found.code, where, message, weight: Infinity };
      if (!this.#given.has(nameOfCode(match))) return match;
      // The code was given already, so the search goes on behind that place. Of six places with a
      // hit at index 1, the last four remain.
      places = places.slice(found.at + 1);
    }
    return null;
  }

  /** Has the account look for new mail now. */
  async wake(accountId: AccountId): Promise<{ ok: true } | Failure> {
    // Uses #send, as more than one event means success here: anything but an error event or a
    // failed task_result will do.
    const sent = await this.#send({ command: 'wake_account', account_id: accountId });
    if (!sent.ok) return sent;
    const { answer } = sent;
    if (answer.event === 'error') return fail(answer.message);
    return answer.event === 'task_result' && !answer.ok ? fail(answer.error || 'wake refused') : { ok: true };
  }

  #windowOf(args: ToolArguments): EvidenceWindow | Failure {
    // The short names win over since_ms and until_ms when both are given.
    const given = { since: args['since'] ?? args['since_ms'], until: args['until'] ?? args['until_ms'] };
    for (const [name, value] of Object.entries(given)) {
      const time = parseTimeArg(value);
      // A given value that can't be read must not fall back to the default, or the answer would be
      // about another span than the one asked for. 1893456000, a time in seconds, lies between 1e9
      // and 1e11 and is refused as well.
      if (isGiven(value) && (time === null || isInSeconds(time))) {
        return fail(`${name} must be unix milliseconds or an ISO-8601 date`);
      }
    }
    const [since, until] = [parseTimeArg(given.since), parseTimeArg(given.until)];
    const until_ms = until ?? this.#now();
    // Counts from the window's end and not from now: an end on 31 March gives a start on 1 March.
    const since_ms = since ?? until_ms - WAS_SENT_DEFAULT_WINDOW_MS;
    if (since_ms > until_ms) return fail('the window starts after it ends');
    return { since_ms, until_ms, defaulted: since === null || until === null };
  }

  async #evidence(accountId: AccountId, query: EvidenceQuery): Promise<{ ok: true; evidence: Evidence } | Failure> {
    const asked = await this.#ask('evidence_results', { command: 'query_evidence', account_id: accountId, query });
    if (!asked.ok) return asked;
    const { ok, evidence, error } = asked.answer;
    // "ok" without evidence is a failure, so callers may rely on the evidence being there.
    return ok && evidence ? { ok, evidence } : fail(error || 'the store gave no evidence');
  }

  /**
   * Sends one numbered command and accepts just the event named in `expected`. Any other event is
   * a failure worded from that event, so a caller never reads fields of an answer that it did not
   * ask for.
   */
  async #ask<Name extends EngineEventName>(expected: Name, command: Unnumbered<ClientCommand>): Promise<Asked<Name>> {
    const sent = await this.#send({ ...command, request_id: this.#nextId() } as ClientCommand);
    if (!sent.ok) return sent;
    const { answer } = sent;
    // TypeScript can't narrow the union by a generic name, hence the cast; the comparison before
    // it is what makes it true.
    if (answer.event === expected) return { ok: true, answer: answer as EventOf<Name> };
    const words = answer.event === 'task_result' && answer.error ? `: ${answer.error}` : '';
    return fail(unexpectedAnswer(answer) + words);
  }

  /**
   * The one place where the port is called. It catches what the port throws, so the methods above
   * need no try of their own.
   */
  async #send(command: ClientCommand): Promise<{ ok: true; answer: EngineEvent } | Failure> {
    try {
      return { ok: true, answer: await this.#port.sendCommand(command) };
    } catch (error) {
      return fail(`the mail engine did not answer: ${failureText(error, 'no reason given')}`);
    }
  }
}

/**
 * The part that wasSent and proveNeverSent have in common: where the evidence comes from, when it
 * was read, and for which window it holds.
 */
const describe = ({ source, answered_at_ms, account_id, freshness }: Evidence, window: EvidenceWindow) => ({
  source: `${source} (synced Sent folder + send journal)`,
  answered_at_ms,
  account_id,
  window,
  sent_folder_freshness: freshness ?? null,
});

/**
 * Callers tell the outcomes apart with `'error' in named`, and spread the other one into a
 * command, so it must hold nothing but the two ids.
 */
function messageOf(args: ToolArguments): { account_id: AccountId; message_id: string } | { error: string } {
  const [account_id, message_id] = [resolveScopedAccountId(args), firstText(args['message_id'])];
  if (!account_id) return { error: 'account_id required' };
  return message_id ? { account_id, message_id } : { error: 'message_id required' };
}
