/** Sends one crash report, in the form that receivers of minidumps know. */
import { Agent, request } from 'node:https';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { systemAuthorities } from '../network/systemAuthorities.ts';

/** 'absent' is certain: the server never got all of it, or says that it could not take it now. */
export type UploadOutcome = 'accepted' | 'refused' | 'unknown' | 'absent';

export interface CrashReport {
  name: string;
  dump: Uint8Array<ArrayBuffer>;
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

export const uploadReport: UploadReport = async (url, { name, dump, fields }, { compress, signal }) => {
  const form = new FormData();
  for (const [field, value] of Object.entries(fields)) form.set(field, value);
  form.set('upload_file_minidump', new File([dump], name, { type: 'application/octet-stream' }));
  const encoded = new Response(form);
  const type = encoded.headers.get('content-type')!;
  const plain = await encoded.bytes();
  const body = compress ? await promisify(gzip)(plain) : plain;

  return new Promise((settle) => {
    let isHandedOver = false;
    const post = request(url, {
      method: 'POST',
      headers: {
        'Content-Type': type,
        'Content-Length': body.length,
        ...(compress && { 'Content-Encoding': 'gzip' }),
      },
      agent: new Agent({ secureContext: systemAuthorities() }),
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
    post.on('finish', () => (isHandedOver = true));
    post.on('error', () => settle(isHandedOver ? 'unknown' : 'absent'));
    // No redirect is followed: the report is for the one address that the build names.
    post.on('response', (response) => {
      response.on('error', () => {});
      response.resume();
      settle(outcomeOf(response.statusCode ?? 0));
    });
    post.end(body);
  });
};
