/**
 * Asks the Tavren cloud one thing at a time. Every question ends, also one to a server that takes connections and never
 * answers, and nothing leaves for another address: a redirect is an answer like any other and is not followed.
 */
import { isObject } from '../../../bridge/values.ts';
import { toJson } from './flowingText.ts';

/** The platform's own, or one that also checks who the server is. */
export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export interface CloudRequest {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  /** Begins with "/". */
  path: string;
  bearer?: string;
  /** Long texts in it may be `FlowingText`. */
  body?: object;
  /** A body that is written already. It leaves as it is, and so the answer's comes. */
  json?: string;
}

export type CloudAnswer =
  | { isAnswered: false; cause: string }
  /**
   * `fault` says why there is no body: "bad_response" when it is no JSON, else how the connection ended. With `isForeign`
   * something else than the cloud may have spoken, such as a gateway with a page for people, whatever the status says.
   */
  | { isAnswered: true; status: number; headers: Headers; body: unknown; fault?: string; isForeign?: true };

export interface CloudRequestOptions {
  baseUrl(): string;
  fetch: Fetch;
  /** Ends what is under way. */
  ended: AbortSignal;
  /** How long nothing may arrive. */
  standstillMs: number;
  /** For an answer that drips. */
  longestAnswerMs: number;
}

export type AskCloud = ReturnType<typeof createCloudRequests>;

/** Nobody sees how much of a body has left, so it gets the time that a bad line would take. */
const SLOWEST_UPLOAD_BYTES_PER_MS = 32;
/** A refused header is repeated in the error's message, and there it would be a token in a log. */
export const SENDABLE_TOKEN = /^[\x21-\x7e]+$/;
const MAX_REASON_LENGTH = 120;
/** More would take the computer's memory, and with it the mail. */
const MAX_ANSWER_LENGTH = 64 * 1024 * 1024;

export const networkReason = (cause: string): string => `network:${cause}`.slice(0, MAX_REASON_LENGTH);

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

/** The cloud wraps what it says as `{ data, meta }`; some of its answers come bare. */
export function unwrapData(body: unknown): unknown {
  return isObject(body) ? (body['data'] ?? body) : body;
}

export function createCloudRequests({ baseUrl, fetch, ended, standstillMs, longestAnswerMs }: CloudRequestOptions) {
  return async function ask({ method, path, bearer, body, json }: CloudRequest): Promise<CloudAnswer> {
    const sent = json ?? (body && toJson(body));
    const headers: Record<string, string> = { accept: 'application/json' };
    if (sent !== undefined) headers['content-type'] = 'application/json';
    if (bearer !== undefined) {
      if (!SENDABLE_TOKEN.test(bearer)) return { isAnswered: false, cause: 'unusable token' };
      headers['authorization'] = `Bearer ${bearer}`;
    }
    const url = baseUrl().replace(/\/+$/, '') + path;
    const deadline = createDeadline(ended);
    try {
      const sentLength = typeof sent === 'object' ? sent.size : (sent?.length ?? 0);
      deadline.set(standstillMs + sentLength / SLOWEST_UPLOAD_BYTES_PER_MS);
      const init = { method, headers, redirect: 'manual', signal: deadline.signal } as const;
      const response = await deadline.orEnd(fetch(url, sent === undefined ? init : { ...init, body: sent }));
      const answer = { isAnswered: true, status: response.status, headers: response.headers } as const;
      try {
        const latest = performance.now() + longestAnswerMs;
        const received = await readAll(response, deadline, () => Math.min(standstillMs, latest - performance.now()));
        return { ...answer, ...(json === undefined ? parseJson(received) : { body: received }) };
      } catch (error) {
        // The status is known by now. Whether it is the cloud's, only a whole answer shows.
        return { ...answer, body: undefined, fault: networkReason(causeOf(error)), isForeign: true };
      }
    } catch (error) {
      return { isAnswered: false, cause: causeOf(error) };
    } finally {
      deadline.clear();
    }
  };
}

type Deadline = ReturnType<typeof createDeadline>;

export function createDeadline(ended: AbortSignal) {
  const late = new AbortController();
  const signal = AbortSignal.any([late.signal, ended]);
  // One promise for the end of them all would keep whatever was raced against it.
  const waiting = new Set<() => void>();
  const reasonOfEnd = () => new Error(late.signal.aborted ? 'timeout' : 'ended');
  const end = () => waiting.forEach((giveUp) => giveUp());
  signal.addEventListener('abort', end, { once: true });
  let timer: NodeJS.Timeout | undefined;
  return {
    signal,
    /** Takes the place of the one before. */
    set(ms: number): void {
      clearTimeout(timer);
      timer = setTimeout(() => late.abort(), ms);
    },
    /** Whatever is asked may take no notice of the signal. */
    orEnd: <Value>(work: Promise<Value>): Promise<Value> =>
      new Promise((resolve, reject) => {
        const giveUp = () => reject(reasonOfEnd());
        if (signal.aborted) giveUp();
        waiting.add(giveUp);
        work.then(resolve, reject).finally(() => waiting.delete(giveUp));
      }),
    clear: (): void => clearTimeout(timer),
  };
}

async function readAll(response: Response, deadline: Deadline, mayWaitMs: () => number): Promise<string> {
  const reader = response.body?.getReader();
  if (!reader) return '';
  const decoder = new TextDecoder();
  let text = '';
  try {
    for (;;) {
      deadline.set(mayWaitMs());
      const { done, value } = await deadline.orEnd(reader.read());
      if (done) return text + decoder.decode();
      text += decoder.decode(value, { stream: true });
      if (text.length > MAX_ANSWER_LENGTH) throw new Error('too much');
    }
  } catch (error) {
    reader.cancel().catch(() => {});
    throw error;
  }
}

function parseJson(text: string): { body: unknown; fault?: string; isForeign?: true } {
  try {
    return { body: JSON.parse(text) };
  } catch {
    return { body: undefined, fault: 'bad_response', ...(text.trim() && { isForeign: true }) };
  }
}

/** `fetch` says only that it failed; the reason lies beneath. */
export function causeOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause instanceof Error ? error.cause.message : error.message;
}
