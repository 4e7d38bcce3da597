/** What a page asks when files are dragged out of its window, and what it is told. */
import type {
  StartAttachmentDragItem,
  StartAttachmentDragRequest,
  StartAttachmentDragResult,
} from '../../../bridge/export.ts';
import { fieldsOf, isNonEmptyText } from '../../../bridge/values.ts';

/** A page draws its picture on 48 by 48 pixels. */
const MOST_ICON_CHARS = 100_000;
const PNG_DATA_URL = /^data:image\/png;base64,[a-z\d+/]+={0,2}$/i;

export const isSafeDragIconDataUrl = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MOST_ICON_CHARS && PNG_DATA_URL.test(value);

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function parseItem(raw: unknown): StartAttachmentDragItem[] {
  const fields = fieldsOf(raw);
  const [accountId, messageId, attachmentId] = [fields['accountId'], fields['messageId'], fields['attachmentId']].map(
    trimmed,
  );
  if (!accountId || !messageId || !attachmentId) return [];
  const { filename } = fields;
  return [{ accountId, messageId, attachmentId, ...(isNonEmptyText(filename) && { filename }) }];
}

export function parseStartAttachmentDragRequest(raw: unknown): StartAttachmentDragRequest {
  const { items, iconDataUrl } = fieldsOf(raw);
  return {
    items: Array.isArray(items) ? items.flatMap(parseItem) : [],
    ...(isSafeDragIconDataUrl(iconDataUrl) && { iconDataUrl }),
  };
}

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
