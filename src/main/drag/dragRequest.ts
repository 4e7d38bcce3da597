/** What a page asks when files are dragged out of its window, and what it is told. */
import * as z from 'zod';
import type {
  StartAttachmentDragItem,
  StartAttachmentDragRequest,
  StartAttachmentDragResult,
} from '../../../bridge/export.ts';
import { lenientObject, listOf, perhaps, present, trimmedName } from '../channels/schemas.ts';

/** A page draws its picture on 48 by 48 pixels. */
const MOST_ICON_CHARS = 100_000;
const PNG_DATA_URL = /^data:image\/png;base64,[a-z\d+/]+={0,2}$/i;

export const isSafeDragIconDataUrl = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MOST_ICON_CHARS && PNG_DATA_URL.test(value);

const ITEM = z
  .object({
    accountId: trimmedName,
    messageId: trimmedName,
    attachmentId: trimmedName,
    filename: perhaps(z.string().min(1)),
  })
  .transform(present);

const REQUEST = lenientObject({
  items: listOf(ITEM),
  iconDataUrl: perhaps(z.string().refine(isSafeDragIconDataUrl)),
}).transform(present);

export const parseStartAttachmentDragRequest = (raw: unknown): StartAttachmentDragRequest => REQUEST.parse(raw);

/** Tells copies apart. It is no part of a path. */
export const stagingKey = ({ accountId, messageId, attachmentId }: StartAttachmentDragItem): string =>
  [accountId, messageId, attachmentId].join('\0');

export type AttachmentDragResult =
  | { ok: true; token: string; files: string[]; skipped: { filename: string; reason: string }[] }
  | { ok: false; reason: string };

export function toWireResult(result: AttachmentDragResult): StartAttachmentDragResult {
  if (!result.ok) return { ok: false, reason: result.reason };
  const { token, files, skipped } = result;
  return { ok: true, token, fileCount: files.length, skipped };
}
