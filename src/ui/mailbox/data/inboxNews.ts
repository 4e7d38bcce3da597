/** What the lists of cloud mailboxes learn from changes that the user has made there: nothing announces those to them. */
import type { PlatformTriageRequest } from '../../../../bridge/cloud.ts';
import type { AccountId } from '../../../engine/accounts.ts';

export interface InboxNews {
  /** Settles when the shown lists say how the mailbox stands by now; false where they can't. */
  readAgain(accountId: AccountId): Promise<boolean>;
  /** The cloud has done it. */
  done(change: PlatformTriageRequest): void;
}

const lists = new Set<InboxNews>();
const archived = new Set<string>();

export const inboxNews: InboxNews = {
  readAgain: async (accountId) =>
    (await Promise.all(Array.from(lists, (list) => list.readAgain(accountId)))).every(Boolean),
  done(change) {
    if (change.action === 'archive') archived.add(change.threadId);
    for (const list of lists) list.done(change);
  },
};

/** For as long as the list is shown. */
export function followInboxNews(list: InboxNews): () => void {
  lists.add(list);
  return () => void lists.delete(list);
}

/** Where no new page reaches, the list would keep it for good. */
export const isArchived = (threadId: string): boolean => archived.has(threadId);
/** The cloud lists them by now, whatever became of them before. */
export const noteListed = (threadIds: Iterable<string>): void => {
  for (const threadId of threadIds) archived.delete(threadId);
};
