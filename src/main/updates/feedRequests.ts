/** Reads from a feed. It trusts the authorities that the system trusts, follows nobody elsewhere, and reads no endless answer. */
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { getCACertificates } from 'node:tls';
import { UpdateFailure } from './updateFailure.ts';

const SILENT_MS = 30_000;

export interface ReadLimits {
  /** A longer answer is given up. */
  maxBytes: number;
  withinMs: number;
}

export async function readFromFeed(url: URL, { maxBytes, withinMs }: ReadLimits): Promise<Buffer> {
  const ca = [...new Set([...getCACertificates('default'), ...getCACertificates('system')])];
  const signal = AbortSignal.timeout(withinMs);
  const response = await new Promise<IncomingMessage>((done, fail) => {
    const request = get(url, { ca, signal, agent: false, timeout: SILENT_MS }, done);
    request.on('timeout', () => request.destroy(new UpdateFailure('the server does not answer')));
    request.on('error', fail);
    // An answer that changes the protocol is neither a response nor an error.
    request.on('close', () => fail(new UpdateFailure('the server answers with something else than updates')));
  });
  if (response.statusCode !== 200) {
    response.destroy();
    throw new UpdateFailure(`HTTP ${response.statusCode} from feed`);
  }
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw new UpdateFailure('the server’s answer is longer than it should be');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
