/** Files of a message, opened or read. A page never learns where one lies on the disk. */
import type { AccountId } from '../src/engine/accounts.ts';

export interface OpenAttachmentRequest {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
  filename?: string;
  mime?: string;
}

/** Not `opened` means that the user chose to save it instead. */
export type OpenAttachmentResult =
  | { ok: true; opened: boolean; filename: string }
  | { ok: false; reason: string; typeLabel?: string; filename?: string };

export interface AttachmentContentRequest extends OpenAttachmentRequest {
  maxBytes?: number;
}

export type AttachmentContentResult =
  | { ok: true; contentBase64: string; sizeBytes: number; mime: string; filename: string }
  | { ok: false; reason: string };
