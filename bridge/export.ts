/** Messages that leave the application as paper or files. Every dialog and every write is the main process's. */
import type { AccountId } from '../src/engine/accounts.ts';

export type {
  ExportAddress,
  ExportAttachmentPart,
  ExportConversation,
  ExportMessage,
} from '../src/shared/export/exportMessage.ts';

interface Refusal {
  ok: false;
  reason: string;
  canceled?: true;
}

/** With the file, where it went into one. */
export type PrintMessageResult = { ok: true; path?: string } | Refusal;

export type SaveAsEmlResult =
  | { ok: true; path: string; raw?: true; partial?: string[]; reconstructed?: true }
  | Refusal;

export interface SaveMessageAttachmentRequest {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
  filename?: string;
}

export type SaveAttachmentResult =
  | { ok: true; path: string; filename: string }
  | { ok: false; reason: string; filename?: string };

export interface SaveAllMessageAttachmentsRequest {
  accountId: AccountId;
  messageId: string;
  /** A file of another message of the account names that one. */
  attachments: { attachmentId: string; filename?: string; messageId?: string }[];
}

/** `ok` only when nothing failed; some files may have been saved all the same. */
export interface SaveAllAttachmentsResult {
  ok: boolean;
  saved: { path: string; filename: string }[];
  failed: { filename: string; reason: string }[];
  canceled?: true;
}

export interface FetchRawMessageRequest {
  accountId: AccountId;
  messageId: string;
}

export type FetchRawResult = { ok: true; bytes: Uint8Array } | { ok: false; reason: string };

export type MboxExportResult =
  | { ok: true; path: string; messages: number; bytesWritten: number; bodiesMissing: number }
  | Refusal;

/** On their way to where the user wants them. */
export interface FilesBeingSaved {
  count: number;
  /** The names of those that have no words of their own in the window. */
  told: readonly string[];
}

export interface MboxExportProgress {
  messagesWritten: number;
  messagesTotal: number;
  bytesWritten: number;
}

// ------------------------------------------------------------------------- the files of all mailboxes

export interface AttachmentIndexEntry {
  accountId: AccountId;
  threadId: string;
  messageId: string;
  attachmentId: string;
  filename: string;
  mimeType: string;
  sizeBytes: number;
  subject: string | null;
  fromEmail: string;
  fromName: string | null;
  dateMs: number;
}

export interface ListAttachmentsRequest {
  /** Left out for all mailboxes. */
  accountId?: AccountId;
  folder?: string;
  limit?: number;
  /** The `nextCursor` of the page before. */
  cursor?: string;
}

/** The newest first. */
export type AttachmentIndexResult =
  | { ok: true; items: AttachmentIndexEntry[]; nextCursor: string | null }
  | { ok: false; reason: string };

// ------------------------------------------------------------------------- files dragged out of a window

export interface StartAttachmentDragItem {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
  filename?: string;
}

export interface StartAttachmentDragRequest {
  items: StartAttachmentDragItem[];
  /** What is seen under the pointer, as a `data:` address of a PNG. */
  iconDataUrl?: string;
}

/** No page learns where the copies lie. */
export type StartAttachmentDragResult =
  | { ok: true; token: string; fileCount: number; skipped: { filename: string; reason: string }[] }
  | { ok: false; reason: string };
