/**
 * Files of messages that lie in the cloud. It names an address for each that is good for a short while; nothing but this
 * module ever asks there, and no page or browser learns it.
 */
import type { AttachmentContentResult } from '../../../bridge/attachments.ts';
import { isSafeExternalUrl } from '../../shared/externalUrl.ts';
import { failureText } from '../../shared/failureText.ts';
import { ENGINE_INVITE_CONTENT_MAX_BYTES, isCalendarPart, type PartNames } from '../attachments/engineAttachments.ts';
import { ENGINE_ATTACHMENT_OPEN_MAX_BYTES, SHOWN_CONTENT_MAX_BYTES } from '../attachments/engineFetch.ts';
import { isBlockedHost } from '../network/blockedHosts.ts';
import { followRedirects, readCapped, refuse, Refused } from '../network/boundedDownload.ts';
import type { GuardedFetch } from '../network/guardedFetch.ts';
import { cloudFileOf, type MessageFileName } from './cloudFileIds.ts';
import type { PlatformDownload, PlatformMail } from './platformMail.ts';

/** One limit, whoever serves the mailbox. */
export const PLATFORM_READ_OPEN_MAX_BYTES = ENGINE_ATTACHMENT_OPEN_MAX_BYTES;
/** How long nothing may arrive. */
const STANDSTILL_MS = 30_000;
/** For a file that drips. */
const LONGEST_DOWNLOAD_MS = 10 * 60_000;

interface Failure {
  ok: false;
  reason: string;
}

export interface CloudFile {
  ok: true;
  bytes: Uint8Array;
  filename: string;
  mime: string;
}

export interface CloudFilesPorts {
  cloud: Pick<PlatformMail, 'resolveAttachmentDownloads'>;
  fetch?: GuardedFetch;
}

export type CloudFiles = ReturnType<typeof createCloudFiles>;

const failure = (reason: string): Failure => ({ ok: false, reason });

export const isAllowedAttachmentUrl = (url: unknown): url is string =>
  isSafeExternalUrl(url) && /^https:\/\//i.test(url) && !isBlockedHost(URL.parse(url)?.hostname ?? '');

/** An invitation is a short text, whatever is asked for and whoever says that it is one. */
export function platformAttachmentMaxBytes(
  requested: number | undefined,
  defaultMax: number,
  ...parts: readonly PartNames[]
): number {
  const wanted = requested ?? defaultMax;
  return parts.some(isCalendarPart) ? Math.min(wanted, ENGINE_INVITE_CONTENT_MAX_BYTES) : wanted;
}

export async function fetchPlatformAttachmentBytes(
  fetch: GuardedFetch,
  url: string,
  maxBytes: number,
  { standstillMs = STANDSTILL_MS, longestMs = LONGEST_DOWNLOAD_MS } = {},
): Promise<{ ok: true; bytes: Uint8Array } | Failure> {
  if (!isAllowedAttachmentUrl(url)) return failure('unsafe_url');
  const abort = new AbortController();
  const late = setTimeout(() => abort.abort(), standstillMs);
  const signal = AbortSignal.any([abort.signal, AbortSignal.timeout(longestMs)]);
  try {
    const request = (next: string) => fetch(next, { headers: { Accept: '*/*' }, signal });
    const response = await followRedirects(url, request, isAllowedAttachmentUrl);
    if (!response.ok) refuse(response, `http_${response.status}`);
    const bytes = await readCapped(response, maxBytes, abort, () => void late.refresh());
    return bytes.length > 0 ? { ok: true, bytes } : failure('empty_data');
  } catch (error) {
    if (error instanceof Refused) return failure(error.message);
    const cause = signal.aborted ? 'timeout' : failureText(error, '');
    return failure(cause ? `network:${cause}` : 'network');
  } finally {
    clearTimeout(late);
  }
}

export function createCloudFiles({ cloud, fetch }: CloudFilesPorts) {
  let loading: Promise<GuardedFetch> | undefined;
  // Node.js loads a browser's whole way of fetching along with it, for which no start should wait.
  const load = async () =>
    fetch ?? (loading ??= import('../network/guardedFetch.ts').then(({ createGuardedFetch }) => createGuardedFetch()));

  async function readPlatformAttachmentBytes(
    wanted: MessageFileName,
    maxBytesOf: (download: PlatformDownload) => number,
  ): Promise<CloudFile | Failure> {
    const { accountId, threadId, attachmentId } = cloudFileOf(wanted) ?? { ...wanted, threadId: wanted.messageId };
    if (!attachmentId.trim()) return failure('missing_id');
    const resolved = await cloud.resolveAttachmentDownloads({ accountId, threadId });
    if (!resolved.ok) return resolved;
    const download = resolved.downloads.find(({ id }) => id === attachmentId.trim());
    if (!download) return failure('not_found');
    const maxBytes = maxBytesOf(download);
    if (download.size_bytes > maxBytes) return failure('too_large');
    const fetched = await fetchPlatformAttachmentBytes(await load(), download.url, maxBytes);
    return fetched.ok ? { ...fetched, filename: download.filename, mime: download.mime_type } : fetched;
  }

  return {
    /** Whether the file lies there, and not with the engine. */
    has: (file: MessageFileName): boolean => cloudFileOf(file) !== undefined,

    /** For a file that is opened or leaves the program. */
    fetchBytes: (file: MessageFileName) => readPlatformAttachmentBytes(file, () => PLATFORM_READ_OPEN_MAX_BYTES),

    /** For what a page shows. */
    async fetchPlatformAttachmentContent(
      request: MessageFileName & PartNames & { maxBytes?: number },
    ): Promise<AttachmentContentResult> {
      const fetched = await readPlatformAttachmentBytes(request, (download) =>
        platformAttachmentMaxBytes(request.maxBytes, SHOWN_CONTENT_MAX_BYTES, request, {
          filename: download.filename,
          mime: download.mime_type,
        }),
      );
      if (!fetched.ok) return fetched;
      const { bytes, filename, mime } = fetched;
      return {
        ok: true,
        contentBase64: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64'),
        sizeBytes: bytes.length,
        mime: request.mime?.trim() || mime || 'application/octet-stream',
        filename: request.filename?.trim() || filename || 'attachment',
      };
    },
  };
}
