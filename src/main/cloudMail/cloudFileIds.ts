/** How a file is named that lies in the cloud, also within a message that the engine has named. */
import type { AccountId } from '../../engine/accounts.ts';
import type { AttachmentRef, MessageModel } from '../../engine/mail.ts';
import { messageIdFromThreadId } from '../../shared/cloudIds.ts';

export interface MessageFileName {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
}

const FILE_MARK = '::file:';

/** Their ids then lead to the cloud from wherever they are shown. */
export function withCloudFileIds(message: MessageModel): MessageModel {
  const named = (ref: AttachmentRef) => ({
    ...ref,
    attachment_id: `${message.message_id}${FILE_MARK}${ref.attachment_id}`,
  });
  const { attachments, inline_attachments } = message;
  return { ...message, attachments: attachments.map(named), inline_attachments: inline_attachments.map(named) };
}

/** The cloud's names of a file; undefined for one of the engine's. */
export function cloudFileOf({ accountId, messageId, attachmentId }: MessageFileName) {
  const isCloudMessage = (id: string) => messageIdFromThreadId(accountId, id) !== null;
  const mark = attachmentId.indexOf(FILE_MARK);
  const owner = attachmentId.slice(0, Math.max(mark, 0));
  if (isCloudMessage(owner)) {
    return { accountId, threadId: owner, attachmentId: attachmentId.slice(mark + FILE_MARK.length) };
  }
  return isCloudMessage(messageId) ? { accountId, threadId: messageId, attachmentId } : undefined;
}
