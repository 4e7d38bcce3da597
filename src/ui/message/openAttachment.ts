/** Has a file of a message opened, wherever its mailbox is read. */
import type { OpenAttachmentResult } from '../../../bridge/attachments.ts';
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';

/**
 * Sends a file of a message to one of two bridge calls, chosen by the shape of its account id, and
 * returns that call's own promise.
 */
export interface OpenedFile {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
  filename: string;
  mime?: string;
}

export function openAttachment({ messageId, mime, ...rest }: OpenedFile): Promise<OpenAttachmentResult> {
  const { engineDownloadAttachment, platformOpenAttachment } = getBridge().live;
  // A falsy `mime` leaves the key out altogether, so neither call gets one set to undefined.
  const file = { ...rest, ...(mime && { mime }) };
  return isPlatformShapedAccountId(file.accountId)
    ? platformOpenAttachment({ ...file, threadId: messageId })
    : engineDownloadAttachment({ ...file, messageId });
}
