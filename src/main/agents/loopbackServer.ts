/** The bare port: it listens on this computer alone, reads bodies within a bound, and writes every answer the same way. */
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { isRecord } from '../../../bridge/values.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import { endWithJson } from '../pace/longJson.ts';

export const AGENT_BIND_HOST = '127.0.0.1';
export const AGENT_MAX_BODY_BYTES = 256 * 1024;
/** Whoever calls is on this computer, and quick. Only the answer may take long. */
const LONGEST_HEADERS_MS = 5000;
const LONGEST_REQUEST_MS = 30_000;
/** Many more would take the files away that the rest of the program needs. */
const MOST_CONNECTIONS = 256;

const kept = new WeakSet<Socket>();
/** For whoever has shown the token. Of the others, the one that came first makes room where there are too many. */
export const keepConnection = (socket: Socket): void => void kept.add(socket);

export interface AgentBoundServer {
  port: number;
  /** Ends every connection, also those that are in the middle of something. */
  close(): void;
}

export type AgentBindFn = (onRequest: RequestListener, port: number) => Promise<AgentBoundServer>;

export const defaultAgentBind: AgentBindFn = async (onRequest, port) => {
  // Whoever names no host is answered like whoever names a wrong one.
  const server = createServer({ requireHostHeader: false, connectionsCheckingInterval: 1000 }, onRequest);
  server.headersTimeout = LONGEST_HEADERS_MS;
  server.requestTimeout = LONGEST_REQUEST_MS;
  // Nobody who waits for his answers has a second one on the way, and thousands behind one another would hold the program.
  server.maxRequestsPerSocket = 1;
  server.on('dropRequest', (_request, socket) => socket.destroy());
  const connections = new Set<Socket>();
  server.on('connection', (socket) => {
    connections.add(socket);
    socket.once('close', () => connections.delete(socket));
    if (connections.size <= MOST_CONNECTIONS) return;
    const first = connections.values().find((one) => !kept.has(one))!;
    first.destroy();
    connections.delete(first);
  });
  await new Promise<void>((listening, fail) => {
    // Stays: a computer that has no room for another connection says so here, and nothing may end by it.
    server.on('error', fail);
    server.listen(port, AGENT_BIND_HOST, listening);
  });
  const close = () => {
    server.close();
    for (const socket of connections) socket.destroy();
    connections.clear();
  };
  const address = server.address();
  if (address === null || typeof address === 'string') {
    close();
    throw new Error('agent plane bind: no AddressInfo from listen()');
  }
  return { port: address.port, close };
};

/** `outcome` is for the log. Without a `body` the answer consists of its error and message. */
export interface Answer {
  status: number;
  outcome: string;
  error?: string;
  message?: string;
  body?: object;
}

export const refusal = (status: number, error: string, message: string, outcome = error): Answer => ({
  status,
  outcome,
  error,
  message,
});

/** Nothing here ever lets a web page read an answer. */
export async function respond(
  response: ServerResponse,
  status: number,
  error = 'error',
  message = '',
  body: object = { error, message },
): Promise<void> {
  response.statusCode = status;
  response.setHeader('content-type', 'application/json; charset=utf-8');
  response.setHeader('cache-control', 'no-store');
  await endWithJson(response, body);
}

/** An empty body means no arguments. */
export async function readArguments(request: IncomingMessage): Promise<{ args: ToolArguments } | { refused: Answer }> {
  const body = await readBody(request);
  if (body === 'too_large') {
    const most = `${AGENT_MAX_BODY_BYTES / 1024} KB`;
    return { refused: refusal(413, 'body_too_large', `the body is larger than ${most}; nothing was done`) };
  }
  const args = body === 'cut_off' ? null : parseArguments(body.toString());
  return isRecord(args)
    ? { args }
    : { refused: refusal(400, 'bad_request', 'the body must be one JSON object; nothing was done') };
}

function parseArguments(text: string): unknown {
  if (text === '') return {};
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function readBody(request: IncomingMessage): Promise<Buffer | 'too_large' | 'cut_off'> {
  const { promise: body, resolve } = Promise.withResolvers<Buffer | 'too_large' | 'cut_off'>();
  let parts: Buffer[] = [];
  let sizeBytes = 0;
  request.on('data', (part: Buffer) => {
    sizeBytes += part.length;
    if (sizeBytes <= AGENT_MAX_BODY_BYTES) {
      parts.push(part);
      return;
    }
    // The rest is still taken in: many a caller listens only once it has said everything.
    parts = [];
    resolve('too_large');
  });
  request.once('end', () => resolve(Buffer.concat(parts)));
  request.once('close', () => resolve('cut_off'));
  if (request.destroyed) resolve('cut_off');
  return body;
}
