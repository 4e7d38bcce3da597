/**
 * One request over TLS, on a connection of its own, to a server that this system trusts. No switch weakens that, no
 * redirect is followed, and a server that falls silent ends it.
 */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { pipeline, Readable } from 'node:stream';
import type { ConnectionOptions } from 'node:tls';
import { systemAuthorities } from './systemAuthorities.ts';

export interface SecureMessage {
  method: string;
  headers: Headers;
  /** A Blob flows: it may be too long to be encrypted at once. */
  body?: Uint8Array | Blob | undefined;
  signal?: AbortSignal | undefined;
}

/** As long as Node.js's own fetch waits. */
const SILENT_MS = 300_000;
/** The standard allows them no body, not even an empty one. */
const BODILESS = new Set([204, 205, 304]);

export async function sendSecurely(
  url: URL,
  { method, headers, body, signal }: SecureMessage,
  tlsOptions: ConnectionOptions = {},
): Promise<Response> {
  signal?.throwIfAborted();
  const authorities = tlsOptions.ca ? {} : { secureContext: await systemAuthorities() };
  signal?.throwIfAborted();
  return new Promise((answer, fail) => {
    const sending = request(url, {
      ...authorities,
      ...tlsOptions,
      rejectUnauthorized: true,
      // Else a header of the caller could name the server that is believed.
      servername: url.hostname,
      agent: false,
      auth: null,
      method,
      headers: {
        ...Object.fromEntries(headers),
        ...(body && { 'content-length': body instanceof Blob ? body.size : body.byteLength }),
      },
      timeout: SILENT_MS,
    });
    let response: IncomingMessage | undefined;
    const end = (reason: Error) => {
      response?.destroy(reason);
      sending.destroy(reason);
      fail(reason);
    };
    const abort = () => end(signal?.reason as Error);
    signal?.addEventListener('abort', abort, { once: true });
    sending.on('timeout', () => end(new Error(`${url.hostname} does not answer`)));
    sending.on('error', fail);
    sending.on('close', () => {
      signal?.removeEventListener('abort', abort);
      // An answer that changes the protocol is neither a response nor an error.
      fail(new Error(`${url.hostname} answers in another protocol`));
    });
    // Nothing is written before the server has shown who it is.
    const write = () => {
      if (!(body instanceof Blob)) sending.end(body);
      else pipeline(body.stream(), sending, () => {});
    };
    sending.on('socket', (socket) => socket.once('secureConnect', write));
    sending.on('response', (incoming) => {
      response = incoming;
      incoming.on('error', () => {});
      try {
        answer(responseOf(incoming, method));
      } catch (error) {
        end(error as Error);
      }
    });
  });
}

function responseOf(incoming: IncomingMessage, method: string): Response {
  const { statusCode: status = 0, statusMessage: statusText = '' } = incoming;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(incoming.headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  if (method !== 'HEAD' && !BODILESS.has(status)) {
    return new Response(Readable.toWeb(incoming) as ReadableStream<Uint8Array>, { status, statusText, headers });
  }
  incoming.destroy();
  return new Response(null, { status, statusText, headers });
}
