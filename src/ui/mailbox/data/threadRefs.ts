/** Finds the messages of a conversation that an action is to reach: real ones, and none when nobody knows them. */
import type { RealDataSource } from '../../../data/live/dataSource.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';
import { isPlatformShapedAccountId } from '../../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../../engine/mail.ts';
import { mockBodiesFor } from './demonstrationMail.ts';

type Refs = ThreadMessageRef[] | null;
/** Null: nothing may be changed, because nobody knows what. */
export type ThreadMessagesAnswer = Refs | Promise<Refs>;

export interface ThreadRefsPorts {
  source: Pick<RealDataSource, 'reader'> | null;
  /** Reads any conversation of the engine's, whoever's list it is in. */
  getThreadMessages?: ((threadId: string) => Promise<MessageModel[]>) | undefined;
  allowMock: boolean;
  headerOf(threadId: string): ThreadHeader | undefined;
}

const refOf = ({ message_id, is_read, is_starred, labels, date }: MessageModel): ThreadMessageRef => ({
  messageId: message_id,
  unread: !is_read,
  starred: is_starred,
  labels,
  date,
});

export function createThreadMessageResolver({ source, getThreadMessages, allowMock, headerOf }: ThreadRefsPorts) {
  /** Two actions at once are served by one read. */
  const reading = new Map<string, Promise<Refs>>();

  /** Two mailboxes may hold conversations of one name. */
  const refsOf = (messages: unknown, accountId: string): Refs =>
    Array.isArray(messages)
      ? (messages as MessageModel[]).filter(({ account_id }) => account_id === accountId).map(refOf)
      : null;

  return (threadId: string, accountId: string): ThreadMessagesAnswer => {
    // The cloud acts on a conversation as a whole.
    if (isPlatformShapedAccountId(accountId)) {
      return [{ messageId: threadId, unread: false, starred: false, labels: [], date: '' }];
    }
    if (!source && allowMock) return mockBodiesFor(threadId, headerOf(threadId)).map(refOf);
    const read = source ? (id: string) => source.reader.getThreadMessages(id) : getThreadMessages;
    if (!read) return null;
    const key = JSON.stringify([accountId, threadId]);
    const known = reading.get(key);
    if (known) return known;
    let answer: ReturnType<typeof read>;
    try {
      answer = read(threadId);
    } catch {
      return null;
    }
    if (!(answer instanceof Promise)) return refsOf(answer, accountId);
    const pending = answer
      .then(
        (messages) => refsOf(messages, accountId),
        () => null,
      )
      .finally(() => reading.delete(key));
    reading.set(key, pending);
    return pending;
  };
}

export type ThreadMessageResolver = ReturnType<typeof createThreadMessageResolver>;
