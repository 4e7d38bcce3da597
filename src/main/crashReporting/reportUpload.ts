/** Sends one crash report, in the form that receivers of minidumps know. */
import { randomUUID } from 'node:crypto';
import { Agent, request } from 'node:https';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { systemAuthorities } from '../network/systemAuthorities.ts';

/** 'absent' is certain: the server never got all of it, or says that it could not take it now. */
export type UploadOutcome = 'accepted' | 'refused' | 'unknown' | 'absent';

export interface CrashReport {
  name: string;
  dump: Uint8Array;
  fields: Record<string, string>;
}

export type UploadReport = (
  url: string,
  report: CrashReport,
  options: { compress: boolean; signal: AbortSignal },
) => Promise<UploadOutcome>;

const TIMEOUT_MS = 60_000;

function outcomeOf(status: number): UploadOutcome {
  if (status >= 200 && status < 300) return 'accepted';
  return status === 429 || status >= 500 ? 'absent' : 'refused';
}

/** Written by hand: the first use of Node's own forms would hold the main process for longer than a window may wait. */
function formOf(boundary: string, { name, dump, fields }: CrashReport): Buffer {
  const part = (field: string, more = '') =>
    `--${boundary}\r\nContent-Disposition: form-data; name="${field}"${more}\r\n\r\n`;
  const texts = Object.entries(fields).map(([field, value]) => `${part(field)}${value}\r\n`);
  const type = '\r\nContent-Type: application/octet-stream';
  const file = part('upload_file_minidump', `; filename="${encodeURIComponent(name)}"${type}`);
  return Buffer.concat([Buffer.from(texts.join('') + file), dump, Buffer.from(`\r\n--${boundary}--\r\n`)]);
}

export const uploadReport: UploadReport = async (url, { name, dump, fields }, { compress, signal }) => {
  const boundary = `tavren-${randomUUID()}`;
  const plain = formOf(boundary, { name, dump, fields });
  const body = compress ? await promisify(gzip)(plain) : plain;

  const agent = new Agent({ secureContext: await systemAuthorities() });

  return new Promise((settle) => {
    let isHandedOver = false;
    const post = request(url, {
      method: 'POST',
      headers: {
        'Content-Type': `multipart/form-data; boundary=${boundary}`,
        'Content-Length': body.length,
        ...(compress && { 'Content-Encoding': 'gzip' }),
      },
      agent,
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
    post.on('finish', () => (isHandedOver = true));
    post.on('error', () => settle(isHandedOver ? 'unknown' : 'absent'));
    // An answer that changes the protocol is neither a response nor an error.
    post.on('close', () => settle(isHandedOver ? 'unknown' : 'absent'));
    // No redirect is followed: the report is for the one address that the build names.
    post.on('response', (response) => {
      response.on('error', () => {});
      response.resume();
      settle(outcomeOf(response.statusCode ?? 0));
    });
    post.end(body);
  });
};
