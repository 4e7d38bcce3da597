/**
 * Reads what is to be sent through the cloud service. The user confirms exactly what comes out here, and that is what is
 * sent: a file that cannot travel refuses the whole message and is never left out in silence.
 */
import * as z from 'zod';
import {
  type AttachmentExclusionReason,
  attachmentsRejectedReason,
  planAttachmentBudget,
} from '../../shared/compose/attachmentBudget.ts';
import { base64Length, digestInMark } from '../../shared/compose/stagedFiles.ts';
import type { FlowingText } from '../auth/flowingText.ts';
import { lenientObject, listOf, perhaps, present, trimmedName, trimmedText } from '../channels/schemas.ts';

export interface PlatformSendAttachment {
  filename: string;
  mimeType: string;
  base64: string | FlowingText;
}

export interface PlatformSendRequest {
  /** Empty when none was given. */
  accountId: string;
  /** Absent: the mailbox's own address. */
  from?: string;
  to: string[];
  cc: string[];
  bcc: string[];
  references: string[];
  subject?: string;
  html?: string | FlowingText;
  text?: string;
  inReplyTo?: string;
  attachments?: PlatformSendAttachment[];
  /** The same for every attempt at one message, so that the service takes only one. */
  idempotencyKey?: string;
}

/** As somebody wrote it: marks may stand in it for files. */
export interface WrittenPlatformSend extends PlatformSendRequest {
  html?: string;
  attachments?: WrittenAttachment[];
}

interface WrittenAttachment extends PlatformSendAttachment {
  base64: string;
}

export interface PlatformSendExclusion {
  filename: string;
  reason: 'malformed' | AttachmentExclusionReason;
}

export type ParsedPlatformSendRequest =
  | { ok: true; sendRequest: WrittenPlatformSend; operationId: string; intentToken: string }
  | { ok: false; reason: string; excluded: PlatformSendExclusion[] };

const text = z.string().catch('');
const texts = listOf(z.string());

const FILES = z.array(lenientObject({ filename: trimmedText, mimeType: trimmedText, base64: text })).catch([]);

const REQUEST = lenientObject({
  accountId: text,
  from: perhaps(trimmedName),
  to: texts,
  cc: texts,
  bcc: texts,
  references: texts,
  subject: perhaps(z.string()),
  html: perhaps(z.string()),
  text: perhaps(z.string()),
  inReplyTo: perhaps(z.string()),
  idempotencyKey: perhaps(trimmedName),
  attachments: z.unknown().optional(),
  operationId: text,
  intentToken: text,
});

/** Of a staged file, in bytes; undefined for one that was neither taken in nor filled in since the start. */
type SizeOfFile = (sha256: string) => number | undefined;

/** Undefined for what is no mark, too. */
export function sizeBehindMark({ base64 }: WrittenAttachment, sizeOf: SizeOfFile): number | undefined {
  const sha256 = digestInMark(base64);
  return sha256 === undefined ? undefined : sizeOf(sha256);
}

export function parsePlatformSendAttachmentsDetailed(
  value: unknown,
  sizeOf: SizeOfFile = () => undefined,
): {
  attachments: WrittenAttachment[];
  excluded: PlatformSendExclusion[];
} {
  const files: WrittenAttachment[] = [];
  const excluded: PlatformSendExclusion[] = [];
  for (const { filename, mimeType, base64 } of FILES.parse(value)) {
    if (!filename || !base64) excluded.push({ filename, reason: 'malformed' });
    else files.push({ filename, mimeType: mimeType || 'application/octet-stream', base64 });
  }
  const plan = planAttachmentBudget(
    files.map((file) => {
      const sizeBytes = sizeBehindMark(file, sizeOf);
      return { name: file.filename, b64Length: sizeBytes ? base64Length(sizeBytes) : file.base64.length };
    }),
  );
  excluded.push(...plan.excluded.map(({ name, reason }) => ({ filename: name, reason })));
  return { attachments: plan.acceptedIndexes.map((index) => files[index]!), excluded };
}

export function parsePlatformSendRequest(payload: unknown, sizeOf?: SizeOfFile): ParsedPlatformSendRequest {
  const { attachments: files, operationId, intentToken, ...letter } = REQUEST.parse(payload);
  const { attachments, excluded } = parsePlatformSendAttachmentsDetailed(files, sizeOf);
  if (excluded.length > 0) {
    return { ok: false, reason: attachmentsRejectedReason(excluded.map(({ filename }) => filename)), excluded };
  }
  const sendRequest = present({ ...letter, ...(attachments.length > 0 && { attachments }) });
  return { ok: true, sendRequest, operationId, intentToken };
}
