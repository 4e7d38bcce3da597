/** Reads conversations from wherever their mailbox is read: the store of this computer, or the cloud. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../../engine/mail.ts';
import { accountIdOfCloudThread, isNamedByCloud } from '../../../shared/cloudIds.ts';
import type { TavrenBridge } from '../../bridge/bridge.ts';
import { isPlatformAccountId } from '../accountLoad.ts';

export type ReadConversation = (threadId: string, accountId?: AccountId) => Promise<MessageModel[]>;

export const conversationReader =
  (live: Pick<TavrenBridge['live'], 'getThreadMessages' | 'platformGetThreadMessages'>): ReadConversation =>
  async (threadId, accountId) => {
    if (!isPlatformAccountId(accountId)) return live.getThreadMessages(threadId);
    const messages = await live.platformGetThreadMessages({ accountId, threadId });
    // What is open must not turn empty because it could not be read again.
    if (messages.length === 0) throw new Error('this conversation could not be read');
    // The cloud sends all of a letter at once: what has no text there has none to be fetched.
    return isNamedByCloud(threadId) ? messages.map(withText) : messages;
  };

/** Null when it can't be found. */
export async function findConversation(
  threadId: string,
  { getThread }: Pick<TavrenBridge['live'], 'getThread'>,
  read: ReadConversation,
): Promise<ThreadHeader | null> {
  const accountId = accountIdOfCloudThread(threadId);
  if (accountId === null) return getThread({ threadId });
  const messages = await read(threadId, accountId);
  return messages.length > 0 ? headerOf(threadId, accountId, messages) : null;
}

const withText = (message: MessageModel): MessageModel =>
  message.body_html === null && message.body_text === null ? { ...message, body_text: '' } : message;

function headerOf(threadId: string, accountId: AccountId, messages: readonly MessageModel[]): ThreadHeader {
  const newest = messages.at(-1)!;
  return {
    thread_id: threadId,
    account_id: accountId,
    subject: newest.subject,
    snippet: null,
    participants: [newest.from],
    message_count: messages.length,
    unread_count: messages.filter(({ is_read: isRead }) => !isRead).length,
    has_attachment: messages.some(({ attachments }) => attachments.length > 0),
    labels: newest.labels,
    last_message_at: newest.date,
    importance: newest.importance,
    starred: messages.some(({ is_starred: isStarred }) => isStarred),
  };
}
