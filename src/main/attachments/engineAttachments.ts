/** Opens a file of a message behind the safety gate, or hands its bytes to a page that shows them. */
import * as z from 'zod';
import type { AttachmentContentResult, OpenAttachmentResult } from '../../../bridge/attachments.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { lenientObject, perhaps, present, trimmedName, trimmedText } from '../channels/schemas.ts';
import {
  DEFAULT_ATTACHMENT_CACHE_BUDGET_BYTES,
  readThroughAttachmentCache,
  type CachePlace,
} from './attachmentCache.ts';
import {
  ENGINE_ATTACHMENT_OPEN_MAX_BYTES,
  fetchAttachmentFromEngine,
  SHOWN_CONTENT_MAX_BYTES,
  untilArrived,
  type EngineAttachmentRequest,
  type EngineFetchPort,
  type FetchedBytes,
} from './engineFetch.ts';
import { mimeFromFilename, sanitizeAttachmentFilename } from './fileNames.ts';
import { noteCopy } from './givenCopies.ts';
import { pathForOpenedCopy } from './openedFiles.ts';
import { planAttachmentOpen } from './safety.ts';
import { unlinkWrittenAttachment, writeAttachmentSafely, type SafeWriteOptions } from './safeWrite.ts';

/** An invitation is a short text. */
export const ENGINE_INVITE_CONTENT_MAX_BYTES = 1_000_000;

export interface PartNames {
  filename?: string;
  mime?: string;
}

export type EngineOpenRequest = EngineAttachmentRequest & PartNames;

const PART = {
  accountId: trimmedText,
  messageId: trimmedText,
  attachmentId: trimmedText,
  filename: perhaps(trimmedName),
  mime: perhaps(trimmedName),
};
/**
 * What passes is the request of an open. A limit sent along has no effect there, since
 * openEngineAttachment sets its own.
 */
const OPEN_REQUEST = lenientObject(PART).transform(present);
const CONTENT_REQUEST = lenientObject({
  ...PART,
  maxBytes: perhaps(z.number().positive().transform(Math.floor)),
}).transform(present);

/**
 * Both parsers throw on input that does not fit, so the functions below only meet requests of the
 * right shape.
 */
export const parseEngineDownloadAttachmentRequest = (raw: unknown): EngineOpenRequest => OPEN_REQUEST.parse(raw);
export const parseEngineFetchAttachmentContentRequest = (raw: unknown): EngineOpenRequest => CONTENT_REQUEST.parse(raw);

export interface EngineAttachmentPorts {
  port: EngineFetchPort;
  nextId(): number;
  /** Without it every file comes from the engine. */
  cache?: CachePlace | undefined;
}

/** What opening a file takes, wherever it came from. */
export interface OpenPorts {
  /** The system's refusal as text, or the empty text. */
  openPath(path: string, accountId: AccountId): Promise<string>;
  /**
   * The folder in which pathForOpenedCopy finds a place for the copy that is opened.
   */
  tempDir: string;
  warnDangerous(typeLabel: string, filename: string): Promise<'save' | 'cancel'>;
  confirmOpen(typeLabel: string, filename: string): Promise<boolean>;
  /**
   * Asked only for a file that may not be opened. Its reason for failing goes back to the caller
   * unchanged.
   */
  saveToDownloads(
    filename: string,
    bytes: Uint8Array,
    typeLabel: string,
  ): Promise<{ ok: true } | { ok: false; reason: string }>;
  write?: SafeWriteOptions;
}

export type EngineOpenPorts = EngineAttachmentPorts & OpenPorts;

/**
 * Goes through the cache when there is one and all three ids are filled, for together they are the
 * key. The engine is asked inside the callback, and a refusal is handed on there as it is, without
 * bytes.
 */
export async function fetchCached(
  { port, nextId, cache }: EngineAttachmentPorts,
  request: EngineOpenRequest,
): Promise<FetchedBytes> {
  const { accountId, messageId, attachmentId, filename, mime } = request;
  const fetch = () => fetchAttachmentFromEngine(port, nextId, request);
  // What no cache can keep gets its reason from the engine's side.
  if (!cache || !accountId || !messageId || !attachmentId) return fetch();
  const read = await readThroughAttachmentCache(
    cache,
    { accountId, messageId, attachmentId },
    DEFAULT_ATTACHMENT_CACHE_BUDGET_BYTES,
    async () => {
      const fetched = await fetch();
      if (!fetched.ok) return fetched;
      return {
        ok: true,
        bytes: fetched.bytes,
        filename: filename || attachmentId,
        mime: mime || 'application/octet-stream',
      };
    },
  );
  if (!read.ok) return read;
  // Kept bytes may have come in under a larger limit than this request allows, so they are
  // measured again. A file of 30 MiB that was kept after an open is still too_large for a page
  // that takes 25 MiB.
  const limit = request.maxBytes ?? ENGINE_ATTACHMENT_OPEN_MAX_BYTES;
  if (read.bytes.length > limit) return { ok: false, reason: 'too_large' };
  return { ok: true, bytes: read.bytes, sizeBytes: read.bytes.length };
}

/**
 * The limit of the request is overwritten, because an opened file may be as large as the engine
 * can give. Each repeat by untilArrived runs the whole of fetchCached, cache included. A failed
 * fetch returns before the gate, so the user is asked nothing about a file that did not arrive.
 */
export async function openEngineAttachment(
  ports: EngineOpenPorts,
  request: EngineOpenRequest,
): Promise<OpenAttachmentResult> {
  const file = { ...request, maxBytes: ENGINE_ATTACHMENT_OPEN_MAX_BYTES };
  const fetched = await untilArrived(() => fetchCached(ports, file));
  return fetched.ok ? openFetchedFile(ports, request, fetched.bytes) : fetched;
}

/** Behind the safety gate: nothing dangerous is opened, and the user is asked about what may be. */
export async function openFetchedFile(
  ports: OpenPorts,
  request: Pick<EngineOpenRequest, 'accountId' | 'attachmentId' | 'filename'>,
  bytes: Uint8Array,
): Promise<OpenAttachmentResult> {
  // The plan is made from both the name and the bytes. From here on only the sanitized name is
  // used, in questions, paths and results alike, so the user agrees to the same name that is
  // written.
  const plan = planAttachmentOpen(request.filename, bytes, `attachment-${request.attachmentId}`);
  const { typeLabel, sanitizedBasename: filename } = plan.classification;
  const refuse = (reason: string) => ({ ok: false, reason, typeLabel, filename }) as const;

  // This branch always returns, so such a file never reaches openPath. Saving it counts as success
  // with opened: false, and any answer but 'save' ends as dangerous_type.
  if (plan.action === 'save-only') {
    if ((await ports.warnDangerous(typeLabel, filename)) !== 'save') return refuse('dangerous_type');
    const saved = await ports.saveToDownloads(filename, bytes, typeLabel);
    return saved.ok ? { ok: true, opened: false, filename } : refuse(saved.reason);
  }
  // Asked before anything is written, so a canceled open leaves no copy behind.
  if (plan.action === 'confirm' && !(await ports.confirmOpen(typeLabel, filename))) return refuse('canceled');

  const path = pathForOpenedCopy(ports.tempDir, filename);
  if (!path) return refuse('write_failed');
  const written = await writeAttachmentSafely(path, bytes, ports.write);
  if (!written.ok) {
    // Whatever a failed write left at this path is removed before the refusal goes out.
    unlinkWrittenAttachment(path);
    return refuse(written.reason);
  }
  // Noted before the system is asked, so the copy is on record even when opening it fails.
  noteCopy(path);
  // Success is the empty text, so a rejected promise is turned into a filled one and ends as
  // open_failed too. The text itself goes no further.
  const refusal = await ports.openPath(path, request.accountId).catch(() => 'failed');
  return refusal.trim() ? { ok: false, reason: 'open_failed' } : { ok: true, opened: true, filename };
}

/**
 * Either sign is enough: "text/calendar; method=REQUEST" counts whatever the name, and
 * "invite.ICS" counts without a type. The ending must come last, so "invite.ics.pdf" is none by
 * its name.
 */
export const isCalendarPart = ({ filename = '', mime = '' }: PartNames) =>
  /text\/calendar|application\/ics/i.test(mime) || /\.(?:ics|vcs)$/i.test(filename);

export async function fetchEngineAttachmentContent(
  ports: EngineAttachmentPorts,
  request: EngineOpenRequest,
): Promise<AttachmentContentResult> {
  // An invitation can lower its limit but not raise it: without one it gets 1,000,000, with
  // 5,000,000 still 1,000,000, and with 200,000 just that. For other files the caller's number
  // stands as given, and 25 MiB applies when there is none.
  const maxBytes = isCalendarPart(request)
    ? Math.min(request.maxBytes ?? Infinity, ENGINE_INVITE_CONTENT_MAX_BYTES)
    : (request.maxBytes ?? SHOWN_CONTENT_MAX_BYTES);
  const fetched = await untilArrived(() => fetchCached(ports, { ...request, maxBytes }));
  if (!fetched.ok) return fetched;
  // Only the answer carries the cleaned name; the fetch above ran with the request as it came. A
  // type given in the request wins over one read from the ending, so "photo.png" becomes image/png
  // only when no type was sent.
  const filename = sanitizeAttachmentFilename(request.filename ?? '', `attachment-${request.attachmentId}`);
  return {
    ok: true,
    contentBase64: Buffer.from(fetched.bytes).toString('base64'),
    sizeBytes: fetched.sizeBytes,
    mime: request.mime || mimeFromFilename(filename),
    filename,
  };
}
