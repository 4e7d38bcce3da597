/**
 * The line on which the assistant in the Tavren cloud asks this computer for something, open as long as the user is signed in.
 * While it is open, the cloud knows that there is a mailbox to ask.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { createParser } from 'eventsource-parser';
import { fieldsOf } from '../../../bridge/values.ts';
import { surfaceToolResultBody } from './toolResultBody.ts';
import type { MailToolRequest, MailToolResult, MailToolRunner } from './toolRequest.ts';
import { type AskCloud, causeOf, createDeadline, type Fetch, isSuccess, SENDABLE_TOKEN } from './cloudRequests.ts';

export interface SseEvent {
  event: string;
  data: string;
}

export type UnsupportedSurfaceToolRequest = Record<
  'id' | 'correlation_id' | 'tool_use_id' | 'tool' | 'surface',
  string
>;

export interface SurfaceStreamConfig {
  baseUrl: string;
  surfaceToken: string;
  streamFetch: Fetch;
  /** Hears of each connection that stands. */
  onOpen?(): void;
  /** Hears the `correlation_id` of what is not done here. */
  onToolRequest?(correlationId: string): void;
  /** Has to answer it, or the assistant waits in vain. */
  onUnsupportedToolRequest?(request: UnsupportedSurfaceToolRequest): void;
  onMailToolRequest?(request: MailToolRequest): Promise<unknown>;
  log(line: string): void;
  wait?(ms: number, signal: AbortSignal): Promise<unknown>;
  silenceMs?: number;
}

const STREAM_PATH = '/api/v1/surfaces/stream';
const RESULT_PATH = '/api/v1/surfaces/tool-result';
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;
/** The cloud sends a heartbeat every 25 seconds. Without three of them the line is dead, as after a laptop's sleep. */
const LONGEST_SILENCE_MS = 75_000;
/** A question that left the cloud before the next line stood is here by then. */
const OVERLAP_MS = 10_000;
/** A draft with much markup fits in. */
const LONGEST_EVENT = 8 * 1024 * 1024;

/** Takes the text of a stream in pieces that end anywhere. Throws at an event without end. */
export function parseSseFrames(emit: (event: SseEvent) => void): (text: string) => void {
  const parser = createParser({
    maxBufferSize: LONGEST_EVENT,
    onEvent: ({ event = 'message', data }) => emit({ event: event.trim(), data }),
    onError(error) {
      if (error.type === 'max-buffer-size-exceeded') throw new Error('an event without end');
    },
  });
  return (text) => parser.feed(text);
}

export class SurfaceStreamClient {
  readonly #config: SurfaceStreamConfig;
  readonly #stopped = new AbortController();
  #isReplaced = false;

  constructor(config: SurfaceStreamConfig) {
    this.#config = config;
  }

  /** Connects anew until it is stopped or replaced. Never rejects. */
  async run(): Promise<void> {
    const { log, onOpen, wait = (ms, signal) => sleep(ms, undefined, { signal, ref: false }) } = this.#config;
    const { signal } = this.#stopped;
    let pauseMs = FIRST_PAUSE_MS;
    while (!signal.aborted && !this.#isReplaced) {
      try {
        await this.#listen(() => {
          pauseMs = FIRST_PAUSE_MS;
          onOpen?.();
        });
      } catch (error) {
        if (!signal.aborted) log(`surface stream dropped: ${causeOf(error)}`);
      }
      if (!signal.aborted) await wait(pauseMs, signal).catch(() => {});
      pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
    }
  }

  stop(): void {
    this.#stopped.abort();
  }

  /** Another line stands. This one only hears what is on its way. */
  replace(): void {
    if (this.#isReplaced) return;
    this.#isReplaced = true;
    setTimeout(() => this.stop(), OVERLAP_MS).unref();
  }

  async #listen(onOpen: () => void): Promise<void> {
    const { baseUrl, surfaceToken, streamFetch, silenceMs = LONGEST_SILENCE_MS } = this.#config;
    if (!SENDABLE_TOKEN.test(surfaceToken)) throw new Error('unusable token');
    const deadline = createDeadline(this.#stopped.signal);
    let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
    try {
      deadline.set(silenceMs);
      const response = await deadline.orEnd(
        streamFetch(baseUrl.replace(/\/+$/, '') + STREAM_PATH, {
          redirect: 'manual',
          headers: { authorization: `Bearer ${surfaceToken}`, accept: 'text/event-stream' },
          signal: deadline.signal,
        }),
      );
      reader = response.body?.getReader();
      if (response.status !== 200 || !reader) throw new Error(`stream http ${response.status}`);
      onOpen();
      const feed = parseSseFrames((event) => this.#take(event));
      const decoder = new TextDecoder();
      for (;;) {
        deadline.set(silenceMs);
        const { done: isEnd, value } = await deadline.orEnd(reader.read());
        if (isEnd) return;
        feed(decoder.decode(value, { stream: true }));
      }
    } finally {
      deadline.clear();
      reader?.cancel().catch(() => {});
    }
  }

  #take({ event, data }: SseEvent): void {
    if (event !== 'surface_tool_request') return;
    const { log, onToolRequest, onUnsupportedToolRequest, onMailToolRequest } = this.#config;
    let request: unknown;
    try {
      request = JSON.parse(data);
    } catch {
      log('surface_tool_request frame was not valid JSON — ignored');
      return;
    }
    const fields = fieldsOf(request);
    if (fields['surface'] === 'mail' && onMailToolRequest) {
      onMailToolRequest(fields as unknown as MailToolRequest).catch((error: unknown) =>
        log(`mail tool dispatch error: ${causeOf(error)}`),
      );
      return;
    }
    const textOf = (name: string) => (typeof fields[name] === 'string' ? fields[name] : '');
    const ids = {
      id: textOf('id'),
      correlation_id: textOf('correlation_id'),
      tool_use_id: textOf('tool_use_id'),
      tool: textOf('tool'),
      surface: textOf('surface'),
    };
    onToolRequest?.(ids.correlation_id);
    if (ids.id && ids.correlation_id && onUnsupportedToolRequest) onUnsupportedToolRequest(ids);
    else log('surface_tool_request without id/correlation_id — cannot be answered');
  }
}

export interface ToolStreamPorts {
  baseUrl(): string;
  fetch: Fetch;
  ask: AskCloud;
  /** Does what the assistant asks for, and once what two lines bring that are open together. */
  tools: Pick<MailToolRunner, 'execute'>;
}

export function createToolStream({ baseUrl, fetch, ask, tools }: ToolStreamPorts) {
  const log = (line: string) => console.warn(`[tavren-mail][surface] ${line}`);
  let clients: SurfaceStreamClient[] = [];
  /** Aborted with the sign-in, for which all of it is done. */
  let signedIn = new AbortController();

  async function post(what: string, token: string, result: MailToolResult): Promise<void> {
    const answer = await ask({ method: 'POST', path: RESULT_PATH, bearer: token, body: surfaceToolResultBody(result) });
    if (!answer.isAnswered) log(`${what} POST failed: ${answer.cause}`);
    else if (!isSuccess(answer.status)) log(`${what} POST HTTP ${answer.status}`);
  }

  function refuse(token: string, request: UnsupportedSurfaceToolRequest): void {
    const { id, surface, ...echoed } = request;
    const error = `surface tool '${echoed.tool || 'unknown'}' (surface '${surface || 'unknown'}') is not supported by Tavren Mail desktop`;
    const output = JSON.stringify({ error });
    void post('unsupported tool-result', token, { ...echoed, request_id: id, success: false, output, error });
  }

  async function run(token: string, request: MailToolRequest): Promise<void> {
    const { signal } = signedIn;
    const result = await tools.execute({ ...request, signal });
    if (!signal.aborted) await post('tool-result', token, result);
  }

  return {
    /** Aborted when the user signs out. */
    signedIn: (): AbortSignal => signedIn.signal,

    /** Takes the place of the line before, which goes on until this one stands and nothing is lost between them. */
    open(surfaceToken: string): void {
      const client = new SurfaceStreamClient({
        baseUrl: baseUrl(),
        surfaceToken,
        streamFetch: fetch,
        onOpen() {
          for (const former of clients.slice(0, clients.indexOf(client))) former.replace();
        },
        onUnsupportedToolRequest: (request) => refuse(surfaceToken, request),
        onMailToolRequest: (request) => run(surfaceToken, request),
        log,
      });
      clients.push(client);
      void client.run().then(() => {
        clients = clients.filter((one) => one !== client);
      });
    },

    /** At once, with what the assistant has begun here. */
    close(): void {
      for (const client of clients) client.stop();
      clients = [];
      signedIn.abort();
      signedIn = new AbortController();
    },
  };
}
