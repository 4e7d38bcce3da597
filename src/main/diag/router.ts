/** Finds the handler of a request, and writes every answer the same way. No answer lets a web page read it. */
import { createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { endWithJson } from '../pace/longJson.ts';

export type DiagMethod = 'GET' | 'POST' | 'DELETE';

export interface DiagCall {
  /** Parts of the path, by their names in the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  /** Empty for a GET. */
  body: string;
}

/** Writes one answer. What it throws is told as a fault of the program. */
export type DiagRouteHandler = (request: IncomingMessage, response: ServerResponse, call: DiagCall) => unknown;

export interface DiagRoute {
  method: DiagMethod;
  /** ":name" stands for any one part. */
  path: string;
  handler: DiagRouteHandler;
}

/** Something is wrong with the request itself. */
export class BadDiagRequest extends Error {
  override readonly name = 'BadDiagRequest';
}

const partsOf = (path: string) => path.split('/').filter(Boolean);

function decoded(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    throw new BadDiagRequest('a part of the path has a broken percent escape');
  }
}

export class DiagRouterImpl {
  readonly #routes: (DiagRoute & { parts: string[] })[] = [];

  add(method: DiagMethod, path: string, handler: DiagRouteHandler): void {
    this.#routes.push({ method, path, handler, parts: partsOf(path) });
  }

  routes(): readonly DiagRoute[] {
    return this.#routes;
  }

  /** The first that fits. Throws for a parameter that nobody can read. */
  match(method: string, pathname: string): { handler: DiagRouteHandler; params: Record<string, string> } | undefined {
    const asked = partsOf(pathname);
    const fits = (part: string, index: number) => part.startsWith(':') || part === asked[index];
    const route = this.#routes.find(
      (one) => one.method === method && one.parts.length === asked.length && one.parts.every(fits),
    );
    if (!route) return undefined;
    const named = route.parts.flatMap((part, index) =>
      part.startsWith(':') ? [[part.slice(1), decoded(asked[index]!)] as const] : [],
    );
    return { handler: route.handler, params: Object.fromEntries(named) };
  }
}

export async function json(response: ServerResponse, status: number, body: object): Promise<void> {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' });
  await endWithJson(response, body);
}

export const sendError = (response: ServerResponse, status: number, error: string, message: string): Promise<void> =>
  json(response, status, { error, message });

const digestOf = (text: string) => createHash('sha256').update(text).digest();

/** Takes the same time wherever the two differ. */
export function requireAuth({ headers }: Pick<IncomingMessage, 'headers'>, token: string): boolean {
  return timingSafeEqual(digestOf(headers.authorization ?? ''), digestOf(`Bearer ${token}`));
}

/** Hears of whatever `write` is given, until the client goes or `close` is called. Returns what ends that. */
export type SseProducer<Context> = (
  context: Context,
  write: (event: string, data: unknown) => void,
  close: () => void,
) => (() => void) | void;

/** A client that doesn't read would have all that it misses pile up here. One event alone can hold as much. */
export const MOST_UNREAD_BYTES = 16 * 1024 * 1024;

export function sse<Context>(
  router: DiagRouterImpl,
  path: string,
  context: Context,
  producer: SseProducer<Context>,
): void {
  router.add('GET', path, (request, response) => {
    let isClosed = false;
    let unsubscribe: (() => void) | void;
    const quietly = (work: () => void) => {
      try {
        work();
      } catch {
        // The client has gone, and nobody waits for this.
      }
    };
    function close(): void {
      if (isClosed) return;
      isClosed = true;
      quietly(() => unsubscribe?.());
      quietly(() => void response.end());
    }
    function write(event: string, data: unknown): void {
      if (isClosed) return;
      if (response.writableLength > MOST_UNREAD_BYTES) {
        close();
        response.destroy();
        return;
      }
      quietly(() => {
        response.write(`event: ${event}\n`);
        response.write(`data: ${JSON.stringify(data)}\n\n`);
      });
    }
    request.once('error', close);
    response.once('close', close);
    response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      'cache-control': 'no-store',
      connection: 'keep-alive',
    });
    response.write(': diag-sse open\n\n');
    unsubscribe = producer(context, write, close);
    if (isClosed) quietly(() => unsubscribe?.());
  });
}
