/** Where saving, exporting and dragging get the bytes of a file from. */
import type { AccountId } from '../../engine/accounts.ts';
import { fetchAttachmentFromEngine, untilArrived, type EngineFetchPort } from '../attachments/engineFetch.ts';
import type { CloudFiles } from '../cloudMail/cloudFiles.ts';

export interface AttachmentBytesRequest {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
}

export type FetchAttachmentBytes = (
  request: AttachmentBytesRequest,
) => Promise<{ ok: true; bytes: Uint8Array } | { ok: false; reason: string }>;

/** The engine is looked for at each call: it starts after whoever asks. */
export function routeAttachmentBytes(
  engineSource: () => FetchAttachmentBytes | undefined,
  cloudFiles: Pick<CloudFiles, 'fetchBytes' | 'has'>,
): FetchAttachmentBytes {
  return async (request) => {
    if (cloudFiles.has(request)) return cloudFiles.fetchBytes(request);
    const source = engineSource();
    return source ? source(request) : { ok: false, reason: 'no_engine' };
  };
}

export const engineFetchBytes =
  (port: EngineFetchPort, nextId: () => number): FetchAttachmentBytes =>
  (request) =>
    untilArrived(() => fetchAttachmentFromEngine(port, nextId, request));
