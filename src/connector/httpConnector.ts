/** Asks the capabilities of the Tavren cloud. Who may not ask is told so here, without a request. */
import { fieldsOf, isFilledText, isNonEmptyText, isObject } from '../../bridge/values.ts';
import type { ConnectorError, Result, TavrenConnector } from './connector.ts';
import { type ConnectorSession, type Entitlement, isEntitlement } from './session.ts';

/**
 * Only the status and the parsed body are ever read of an answer. A promise that rejects is caught
 * in `#ask` and becomes an `upstream` error.
 */
export type HttpFetch = (
  url: string,
  init: { method: 'POST'; headers: Record<string, string>; body: string },
) => Promise<{ status: number; json(): Promise<unknown> }>;

export interface HttpConnectorConfig {
  baseUrl: string;
  /** Read at each call, so that a renewed sign-in makes no new connector. */
  session: ConnectorSession | (() => ConnectorSession | null);
  fetch: HttpFetch;
}

/**
 * It brings its own slashes at both ends: the base loses its trailing ones in the constructor, and
 * the paths given to `#ask` have no leading one. So a base ending in `//` and `draft/send` still
 * join as `/api/v1/tavren-mail/draft/send`.
 */
export const CAPABILITIES_PATH = '/api/v1/tavren-mail/';

const UNREADABLE = 'Tavren’s answer could not be read.';
/**
 * The default also steps in for an explicit `undefined`, which is what `wordsFor` gives when it
 * has no words.
 */
const upstream = (message = 'upstream error'): ConnectorError => ({ kind: 'upstream', message });
const failed = (error: ConnectorError) => ({ ok: false, error }) as const;

export class HttpTavrenConnector implements TavrenConnector {
  readonly #baseUrl: string;
  readonly #session: () => ConnectorSession | null;
  readonly #fetch: HttpFetch;

  constructor({ baseUrl, session, fetch }: HttpConnectorConfig) {
    this.#baseUrl = baseUrl.replace(/\/+$/, '');
    // A fixed session is wrapped too, so `#ask` has one way to read it and a function is called
    // anew for each request.
    this.#session = typeof session === 'function' ? session : () => session;
    this.#fetch = fetch;
  }

  /**
   * The operations are arrow functions in fields, not methods of the class: the hybrid connector
   * copies them with a spread, which takes own properties alone, and they keep their `this` when
   * called on the copy.
   */
  briefGenerate: TavrenConnector['briefGenerate'] = (request) => this.#ask('brief/generate', request, 'tavren');
  /**
   * Only the id goes out; `isAnew` stays here.
   */
  threadSummarise: TavrenConnector['threadSummarise'] = ({ threadId }) =>
    this.#ask('thread/summarise', { threadId }, 'tavren');
  draftCompose: TavrenConnector['draftCompose'] = (request) => this.#ask('draft/compose', request, 'tavren');
  sendDraft: TavrenConnector['sendDraft'] = (request) => this.#ask('draft/send', request, 'tavren');
  commandInterpret: TavrenConnector['commandInterpret'] = (request) =>
    this.#ask('command/interpret', request, 'tavren');
  actionPreview: TavrenConnector['actionPreview'] = (request) => this.#ask('action/preview', request, 'tavren');
  /**
   * The entitlement comes from the request itself, so the check in `#ask` follows the action and
   * not the fixed 'tavren'.
   */
  actionCommit: TavrenConnector['actionCommit'] = (request) =>
    this.#ask('action/commit', request, request.requiredEntitlement);
  actionUndo: TavrenConnector['actionUndo'] = (request) =>
    this.#ask('action/undo', request, request.requiredEntitlement);
  /**
   * `isWanted` is a function, so `JSON.stringify` leaves it out of the body.
   */
  scanInbound: TavrenConnector['scanInbound'] = (request) => this.#ask('security/scan', request, 'tavren');
  voiceTranscribe: TavrenConnector['voiceTranscribe'] = (request) => this.#ask('voice/transcribe', request, 'tavren');
  voiceSynthesise: TavrenConnector['voiceSynthesise'] = (request) => this.#ask('voice/synthesise', request, 'tavren');

  /** An action declares what it needs; one that declares nothing is refused. */
  async #ask<Value>(path: string, request: object, needed: Entitlement | undefined): Promise<Result<Value>> {
    const session = this.#session();
    // The comparison is negated on purpose to catch a date that can't be parsed: `NaN > now` is
    // false, so the session counts as expired, whereas `NaN <= now` would let it through.
    if (!session?.token || !(Date.parse(session.expiresAt) > Date.now())) return failed({ kind: 'unauthorized' });
    if (!needed || !session.entitlements.includes(needed)) {
      return failed({ kind: 'forbidden', missing: needed || 'tavren' });
    }
    try {
      const response = await this.#fetch(this.#baseUrl + CAPABILITIES_PATH + path, {
        method: 'POST',
        headers: { authorization: `Bearer ${session.token}`, 'content-type': 'application/json' },
        body: JSON.stringify(request),
      });
      // The status is judged first, so the body of a refused request is never parsed.
      const refused = refusalOf(response.status, needed);
      if (refused) return failed(refused);
      const answer = unwrapEnvelope<Value>(await response.json());
      // An error passes as it is. A path without an entry in `IS_USABLE`, such as `draft/send`,
      // gives `undefined` and is accepted unchecked; a check that says false stays false, since
      // `??` replaces only null and undefined.
      const isUsable = !answer.ok || (IS_USABLE[path]?.(fieldsOf(answer.value)) ?? true);
      return isUsable ? answer : failed(upstream(UNREADABLE));
    } catch (error) {
      return failed(upstream(wordsFor(error)));
    }
  }
}

type Fields = Record<string, unknown>;

/** What an answer must hold to be one. The brief knows best itself what it can show. */
const IS_USABLE: { readonly [path: string]: (answer: Fields) => boolean } = {
  'thread/summarise': ({ summary }) => typeof summary === 'string',
  'draft/compose': ({ draft }) => isFilledText(fieldsOf(draft)['bodyHtml']),
  'command/interpret': isInterpretation,
  // Without the cloud's permission nothing can be confirmed.
  'action/preview': ({ intent }) => isNonEmptyText(intent),
  'action/undo': ({ recordId, undoneAt }) => isNonEmptyText(recordId) && isNonEmptyText(undoneAt),
  // Without a letter to show in its place, nothing was scanned.
  'security/scan': ({ sanitisedHtml }) => typeof sanitisedHtml === 'string',
  'voice/transcribe': ({ transcript }) => typeof transcript === 'string',
};

/**
 * Each kind must bring the field that belongs to it, and a kind not listed here is unusable. An
 * empty text or an empty list of threads still passes.
 */
function isInterpretation({ kind, text, preview, threadIds }: Fields): boolean {
  switch (kind) {
    case 'answer':
      return typeof text === 'string';
    case 'previewed_action':
      return typeof fieldsOf(preview)['humanSummary'] === 'string';
    case 'search_results':
      return Array.isArray(threadIds) && threadIds.every((id) => typeof id === 'string');
    default:
      return false;
  }
}

/** Somebody reads this. What the main process answers in place of the cloud is a code, and a parser's complaint none of theirs. */
function wordsFor(error: unknown): string | undefined {
  // Whatever was thrown without being an `Error` counts as having no message, and ends as
  // `undefined` below.
  const { message } = error instanceof Error ? error : { message: '' };
  if (message.startsWith('network:')) return 'Tavren can’t be reached right now.';
  if (message === 'bad_response' || error instanceof SyntaxError) return UNREADABLE;
  return message || undefined;
}

/**
 * Any 2xx is no refusal. `missing` is what `#ask` required, since a bare 403 doesn't tell;
 * likewise the wait for a 429 is a fixed second, because no header or body is looked at here.
 * Other statuses, a 302 as well as a 500, become `upstream` with their number.
 */
function refusalOf(status: number, missing: Entitlement): ConnectorError | undefined {
  if (status >= 200 && status < 300) return undefined;
  switch (status) {
    case 400:
      return { kind: 'invalid_request', message: 'invalid request' };
    case 401:
      return { kind: 'unauthorized' };
    case 403:
      return { kind: 'forbidden', missing };
    case 429:
      return { kind: 'rate_limited', retryAfterMs: 1000 };
    default:
      return upstream(`Tavren answered with an error (${status}).`);
  }
}

/** The cloud wraps what it says as `{ data, meta }`, and says in there whether it worked. Some of its answers come bare. */
export function unwrapEnvelope<Value>(body: unknown): Result<Value> {
  // Both signs are needed: a `meta` key and `data` that is not null. `{ meta, data: { ok: true,
  // value: 3 } }` gives 3 in the end; with `data: null` the body is treated as bare.
  const isWrapped = isObject(body) && 'meta' in body && body['data'] != null;
  const said = isWrapped ? body['data'] : body;
  const { ok, value, error } = fieldsOf(said);
  // Without a boolean `ok` there is no verdict inside, so the whole of it is the value.
  if (typeof ok !== 'boolean') return { ok: true, value: said as Value };
  // A null value is let through, but `ok: true` with no value at all falls to the malformed error
  // at the end.
  if (ok && value !== undefined) return { ok: true, value: value as Value };
  if (!ok && isObject(error)) return failed(asConnectorError(error));
  return failed(upstream('malformed result envelope'));
}

/**
 * Rebuilds the error from checked fields, so nothing else that came along is passed on. An unknown
 * kind becomes `upstream` and keeps its message if that is a string.
 */
export function asConnectorError(error: unknown): ConnectorError {
  const { kind, missing, retryAfterMs, message } = fieldsOf(error);
  const textOr = (other: string) => (typeof message === 'string' ? message : other);
  switch (kind) {
    case 'unauthorized':
      return { kind };
    case 'forbidden':
      return { kind, missing: isEntitlement(missing) ? missing : 'tavren' };
    case 'rate_limited':
      return { kind, retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : 1000 };
    case 'invalid_request':
      return { kind, message: textOr('invalid request') };
    default:
      return upstream(textOr('upstream error'));
  }
}
