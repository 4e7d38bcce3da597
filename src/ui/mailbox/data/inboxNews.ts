/** What the lists of cloud mailboxes learn from changes that the user has made there: nothing announces those to them. */
import type { AccountId } from '../../../engine/accounts.ts';

export interface InboxNews {
  /** Settles when the shown lists say how the mailbox stands by now; false where they can't. */
  readAgain(accountId: AccountId): Promise<boolean>;
  archived(threadId: string): void;
}

const readers = new Set<InboxNews['readAgain']>();
const archived = new Set<string>();

export const inboxNews: InboxNews = {
  readAgain: async (accountId) => (await Promise.all(Array.from(readers, (read) => read(accountId)))).every(Boolean),
  archived: (threadId) => void archived.add(threadId),
};

/** Until the function that it returns is called, a list is shown that can be read again. */
export function offerReading(read: InboxNews['readAgain']): () => void {
  readers.add(read);
  return () => void readers.delete(read);
}

/** Where no new page reaches, the list would keep it for good. */
export const isArchived = (threadId: string): boolean => archived.has(threadId);
/** The cloud lists them by now, whatever became of them before. */
export const noteListed = (threadIds: Iterable<string>): void => {
  for (const threadId of threadIds) archived.delete(threadId);
};
