/** Fills in the lists of files that the engine still lacks, from the same conversation as the cloud has it. */
import type { MessageModel } from '../../engine/mail.ts';

export type AttachmentMergeMessage = Pick<MessageModel, 'message_id' | 'attachments' | 'inline_attachments'> &
  Partial<Pick<MessageModel, 'thread_id' | 'message_id_header'>>;

/** Who has the whole conversation: the engine, both together, or the cloud alone. */
export type AttachmentFallback = { kind: 'engine' | 'merge' | 'platform-full' };

export const messageAttachmentMetaEmpty = ({ attachments, inline_attachments }: AttachmentMergeMessage): boolean =>
  attachments.length === 0 && inline_attachments.length === 0;

/** `hint` is what the list says of the conversation; undefined when it says nothing. */
export const engineAttachmentMetaPending = (
  messages: readonly AttachmentMergeMessage[],
  hint: boolean | undefined,
): boolean => messages.length > 0 && hint === true && messages.every(messageAttachmentMetaEmpty);

export function decideThreadMessagesAttachmentFallback(
  messages: readonly AttachmentMergeMessage[],
  hint: boolean | undefined,
): AttachmentFallback {
  if (messages.length === 0) return { kind: 'platform-full' };
  return { kind: engineAttachmentMetaPending(messages, hint) ? 'merge' : 'engine' };
}

export function mergePlatformAttachmentMeta<Message extends AttachmentMergeMessage>(
  ours: readonly Message[],
  theirs: readonly AttachmentMergeMessage[],
): Message[] {
  const byId = new Map(theirs.map((message) => [message.message_id, message]));
  const byHeader = new Map(theirs.map((message) => [headerOf(message), message]));
  const only = ours.length === 1 && theirs.length === 1 ? theirs[0] : undefined;
  return ours.map((message) => {
    if (!messageAttachmentMetaEmpty(message)) return message;
    const header = headerOf(message);
    const twin = byId.get(message.message_id) ?? (header ? byHeader.get(header) : undefined) ?? only;
    if (!twin || messageAttachmentMetaEmpty(twin)) return message;
    return { ...message, attachments: twin.attachments, inline_attachments: twin.inline_attachments };
  });
}

const headerOf = ({ message_id_header }: AttachmentMergeMessage) => message_id_header?.trim() ?? '';
