/** Where saving, exporting and dragging get the bytes of a file from. */
import type { AccountId } from '../../engine/accounts.ts';
import { fetchAttachmentFromEngine, untilArrived, type EngineFetchPort } from '../attachments/engineFetch.ts';

export interface AttachmentBytesRequest {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
}

export type FetchAttachmentBytes = (
  request: AttachmentBytesRequest,
) => Promise<{ ok: true; bytes: Uint8Array } | { ok: false; reason: string }>;

/** Mailboxes in the cloud have no copy on this computer. */
export const isCloudAccount = (accountId: AccountId): boolean => accountId.startsWith('platform:');

const NO_CLOUD: FetchAttachmentBytes = async () => ({ ok: false, reason: 'no_cloud' });

/** The engine is looked for at each call: it starts after whoever asks. */
export function routeAttachmentBytes(
  engineSource: () => FetchAttachmentBytes | undefined,
  fromCloud = NO_CLOUD,
): FetchAttachmentBytes {
  return async (request) => {
    const source = isCloudAccount(request.accountId) ? fromCloud : engineSource();
    return source ? source(request) : { ok: false, reason: 'no_engine' };
  };
}

export const engineFetchBytes =
  (port: EngineFetchPort, nextId: () => number): FetchAttachmentBytes =>
  (request) =>
    untilArrived(() => fetchAttachmentFromEngine(port, nextId, request));
