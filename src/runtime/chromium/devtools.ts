/** The DevTools connection to the browser: JSON messages, each ended by a zero byte, over a pair of pipes. */
import type { Readable, Writable } from 'node:stream';
import { createEmitter } from './emitter.ts';

// The protocol's records are as wide as the browser; callers name the fields they read.
// oxlint-disable-next-line typescript/no-explicit-any
export type Json = any;

interface Incoming {
  id?: number;
  method?: string;
  params?: Json;
  result?: Json;
  error?: { code: number; message: string };
  sessionId?: string;
}

interface Waiting {
  method: string;
  done: (result: Json) => void;
  fail: (error: Error) => void;
  sessionId: string | undefined;
}

/** One attached target, or the browser itself. Events arrive in the order in which the browser sent them. */
export interface Session {
  send(method: string, params?: object): Promise<Json>;
  /** Sends without an answer; what the browser cannot do any more (a closed page) is nobody's concern. */
  tell(method: string, params?: object): void;
  on(method: string, listener: (params: Json) => void): () => void;
  readonly isClosed: boolean;
}

export type Connection = ReturnType<typeof createConnection>;

/** Rejects every open request of a target that went away. */
export class TargetGoneError extends Error {}

/** The browser can't do what it was asked. */
export class LackingError extends Error {}

const UNKNOWN_COMMAND = -32601;

/** A window that closes while it is asked something needs no answer. */
export function ignoreGone(error: unknown) {
  if (!(error instanceof TargetGoneError) && !/not found|No target|Cannot find/i.test((error as Error).message))
    throw error;
}

export function createConnection(toBrowser: Writable, fromBrowser: Readable) {
  const waiting = new Map<number, Waiting>();
  const sessions = new Map<string, ReturnType<typeof createSession>>();
  let lastId = 0;
  let isClosed = false;

  function createSession(sessionId: string | undefined) {
    const events = createEmitter<Record<string, [params: Json]>>();
    let isSessionClosed = false;
    const session: Session = {
      get isClosed() {
        return isSessionClosed || isClosed;
      },
      send(method, params = {}) {
        if (session.isClosed) return Promise.reject(new TargetGoneError(`${method}: the page is gone`));
        const { promise, resolve, reject } = Promise.withResolvers<Json>();
        const id = ++lastId;
        waiting.set(id, { method, done: resolve, fail: reject, sessionId });
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
        return promise;
      },
      tell(method, params) {
        session.send(method, params).catch(() => {});
      },
      on: events.on,
    };
    function close() {
      isSessionClosed = true;
      if (sessionId !== undefined) sessions.delete(sessionId);
      for (const [id, { method, fail, sessionId: owner }] of waiting) {
        if (owner !== sessionId) continue;
        waiting.delete(id);
        fail(new TargetGoneError(`${method}: the page is gone`));
      }
    }
    return { events, session, close };
  }

  const browser = createSession(undefined);

  function receive(message: Incoming) {
    if (message.id !== undefined) {
      const request = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) {
        const Failure = message.error.code === UNKNOWN_COMMAND ? LackingError : Error;
        request?.fail(new Failure(`${request.method}: ${message.error.message}`));
      } else request?.done(message.result);
      return;
    }
    const { method = '', params } = message;
    const target = message.sessionId === undefined ? browser : sessions.get(message.sessionId);
    for (const listener of target?.events.listeners(method) ?? []) {
      try {
        listener(params);
      } catch (error) {
        // It travels on by itself: thrown here, it would take the messages behind it along.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
    if (method === 'Target.detachedFromTarget') sessions.get(params.sessionId)?.close();
  }

  let parts: Buffer[] = [];
  fromBrowser.on('data', (chunk: Buffer) => {
    let rest = chunk;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      parts.push(rest.subarray(0, end));
      const text = (parts.length === 1 ? parts[0]! : Buffer.concat(parts)).toString();
      parts = [];
      rest = rest.subarray(end + 1);
      receive(JSON.parse(text) as Incoming);
    }
    if (rest.length > 0) parts.push(rest);
  });
  function close() {
    if (isClosed) return;
    isClosed = true;
    for (const { method, fail } of waiting.values()) fail(new TargetGoneError(`${method}: the browser has ended`));
    waiting.clear();
  }
  toBrowser.on('error', close);
  fromBrowser.on('error', close);
  fromBrowser.on('close', close);

  return {
    browser: browser.session,
    /** The session of a target that has attached. */
    session(sessionId: string): Session {
      const known = sessions.get(sessionId) ?? createSession(sessionId);
      sessions.set(sessionId, known);
      return known.session;
    },
  };
}

/** The value of an expression in a page, awaited and as JSON. What it throws rejects. */
export async function evaluate(session: Session, expression: string, contextId?: number): Promise<unknown> {
  const call = { expression, contextId, awaitPromise: true, returnByValue: true };
  const answer = await session.send('Runtime.evaluate', call);
  const { result, exceptionDetails: fault } = answer;
  if (fault) throw new Error(fault.exception?.description ?? fault.text);
  return result.value as unknown;
}
