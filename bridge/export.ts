/** Messages that leave the application as paper or files. Every dialog and every write is the main process's. */
import type { AccountId } from '../src/engine/accounts.ts';

export interface ExportAddress {
  email: string;
  name?: string;
}

export interface ExportAttachmentPart {
  attachmentId: string;
  filename: string;
  mime: string;
  /** Absent or empty when the bytes are not at hand. */
  contentBase64?: string;
}

export interface ExportMessage {
  accountId: AccountId;
  messageId: string;
  subject: string | null;
  from: ExportAddress;
  to: ExportAddress[];
  cc?: ExportAddress[];
  bcc?: ExportAddress[];
  date: string;
  messageIdHeader: string | null;
  inReplyTo: string | null;
  bodyHtml: string | null;
  bodyText: string | null;
  /** The body as the reading pane shows it, with its inline pictures. */
  renderedHtml?: string;
  attachments?: ExportAttachmentPart[];
}

export interface ExportConversation {
  messages: ExportMessage[];
}

interface Refusal {
  ok: false;
  reason: string;
  canceled?: true;
}

export type PrintMessageResult = { ok: true } | Refusal;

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
  attachments: { attachmentId: string; filename?: string }[];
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

export interface MboxExportProgress {
  messagesWritten: number;
  messagesTotal: number;
  bytesWritten: number;
}
