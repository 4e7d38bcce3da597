/**
 * The one way in which the main process reads and writes in the cloud for the signed-in user. Every outcome is a value.
 * "no_jwt" and "http_401" tell a caller that there is no sign-in, or none any more; neither is an empty result. In an outage
 * the session may end too, and is renewed as soon as the cloud is back: that is a failure of the network.
 */
import { fieldsOf } from '../../../bridge/values.ts';
import { isOver } from './sessionFromJwt.ts';
import { type AskCloud, type CloudRequest, isSuccess, networkReason, unwrapData } from './cloudRequests.ts';

export type PlatformGetResult =
  | { ok: true; data: unknown }
  /** `retryAfterSeconds` belongs to "http_<status>" alone. */
  | { ok: false; reason: string; retryAfterSeconds?: number | null };

export type PlatformPostRaw =
  | { ok: true; status: number; body: unknown; retryAfterSeconds: number | null; isForeign?: true }
  | { ok: false; reason: string };

/** There is a sign-in, which can't be used before the cloud has renewed it. */
export const AWAITS_SESSION = 'network:sign-in';

/** The cloud was not asked at all. */
export const isWithoutSession = (reason: string): boolean => reason === 'no_jwt' || reason === AWAITS_SESSION;

export type PlatformPostText = { ok: true; status: number; text: string } | { ok: false; reason: string };

export interface PlatformApiPorts {
  ask: AskCloud;
  getJwt(): string | null;
  /** For good. An outage is none. */
  isSignedOut(): boolean;
  /** Tries to end an outage of the session, and takes no longer than somebody would wait. */
  renewForUse?(): Promise<void>;
  /** The cloud has refused it. */
  doubt?(jwt: string): Promise<void>;
  env: Record<string, unknown>;
  log(line: string): void;
}

export type PlatformApiClient = ReturnType<typeof createPlatformApiClient>;

export function createPlatformApiClient({ ask, getJwt, isSignedOut, renewForUse, doubt, env, log }: PlatformApiPorts) {
  async function send(request: CloudRequest, verb: string = request.method) {
    const note = (outcome: string) => {
      // Read each time: it may be switched on while the program runs.
      if (env['TAVREN_DEBUG_PLATFORM_API'] === '1') log(`[platform-import] ${verb} ${request.path} → ${outcome}`);
    };
    const known = getJwt();
    // After the computer has slept, one that is over may still be there.
    if (known ? isOver(known) : !isSignedOut()) await renewForUse?.();
    const jwt = getJwt();
    if (!jwt) {
      note('no_jwt (session not armed)');
      return { ok: false, reason: isSignedOut() ? 'no_jwt' : AWAITS_SESSION } as const;
    }
    const answer = await ask({ ...request, bearer: jwt });
    if (answer.isAnswered && answer.status === 401) void doubt?.(jwt);
    note(answer.isAnswered ? `HTTP ${answer.status}` : `network:${answer.cause}`);
    return answer.isAnswered
      ? ({ ok: true, answer, retryAfterSeconds: parseRetryAfter(answer.headers.get('retry-after')) } as const)
      : ({ ok: false, reason: networkReason(answer.cause) } as const);
  }

  async function read(request: CloudRequest, { mayBeEmpty = false } = {}): Promise<PlatformGetResult> {
    const sent = await send(request);
    if (!sent.ok) return sent;
    const { status, body, fault, isForeign } = sent.answer;
    if (!isSuccess(status)) {
      return { ok: false, reason: `http_${status}`, retryAfterSeconds: sent.retryAfterSeconds };
    }
    if (fault === undefined) return { ok: true, data: unwrapData(body) };
    return mayBeEmpty && !isForeign ? { ok: true, data: {} } : { ok: false, reason: fault };
  }

  const withBody = (body?: object) => (body ? { body } : {});
  return {
    get: (path: string) => read({ method: 'GET', path }),
    post: (path: string, body?: object) => read({ method: 'POST', path, ...withBody(body) }),
    patch: (path: string, body?: object) => read({ method: 'PATCH', path, ...withBody(body) }, { mayBeEmpty: true }),
    delete: (path: string) => read({ method: 'DELETE', path }, { mayBeEmpty: true }),
    /** For callers who read refusals too: any status is an answer, and its body comes as it is. */
    async postRaw(path: string, body?: object): Promise<PlatformPostRaw> {
      const sent = await send({ method: 'POST', path, ...withBody(body) }, 'POSTraw');
      if (!sent.ok) return sent;
      const { status, body: received = null, isForeign } = sent.answer;
      const { retryAfterSeconds } = sent;
      return { ok: true, status, body: received, retryAfterSeconds, ...(isForeign && { isForeign }) };
    },
    /** Hands JSON on in both directions, as it is. */
    async postText(path: string, json: string): Promise<PlatformPostText> {
      const sent = await send({ method: 'POST', path, json }, 'POSTtext');
      if (!sent.ok) return sent;
      const { status, body, fault } = sent.answer;
      return fault === undefined ? { ok: true, status, text: String(body) } : { ok: false, reason: 'bad_response' };
    },
  };
}

/** The list in an answer, which may lie under one name or another; null where there is none. */
export function rowsIn(data: unknown): unknown[] | null {
  if (Array.isArray(data)) return data;
  const { items, events, ...others } = fieldsOf(data);
  return [items, events, ...Object.values(others)].find(Array.isArray) ?? null;
}

/** Seconds or a date; null for anything else. */
export function parseRetryAfter(header: string | null, now = Date.now()): number | null {
  const value = header?.trim() ?? '';
  if (/^\d+$/.test(value)) return Number(value);
  // Without a letter it is a number that makes no sense here, which `Date.parse` would still take for a year.
  const at = /[a-z]/i.test(value) ? Date.parse(value) : Number.NaN;
  return Number.isNaN(at) ? null : Math.max(0, Math.round((at - now) / 1000));
}
