/** The Inboxes of all mailboxes in scope that this computer keeps, as one list. */
import type { AccountId } from '../../../engine/accounts.ts';
import { INBOX_FOLDER_KEY } from '../../../data/threadLists.ts';
import { isPlatformAccountId } from '../accountLoad.ts';
import { useFeeds, type Feeds, type ListWindow } from './useFeeds.ts';

export interface UnifiedLocalInbox extends Feeds {
  active: boolean;
  /** Some mailbox could be read, so there is a reader. */
  usedReader: boolean;
}

/** `skipAccountId` is served already. */
export function useUnifiedLocalInbox(
  scopeAccountIds: readonly AccountId[],
  skipAccountId?: AccountId,
  window: ListWindow = {},
): UnifiedLocalInbox {
  const isWanted = (accountId: AccountId) => !isPlatformAccountId(accountId) && accountId !== skipAccountId;
  const accountIds = scopeAccountIds.filter(isWanted).sort((a, b) => (a < b ? -1 : 1));
  const scopes = accountIds.map((accountId) => ({
    kind: 'folder' as const,
    accountIds: [accountId],
    folder: INBOX_FOLDER_KEY,
  }));
  const feeds = useFeeds({ ...window, scopes });
  const usedReader = Object.values(feeds.statusByAccount).some((status) => status === 'loaded' || status === 'empty');
  return { ...feeds, active: scopes.length > 0, usedReader };
}
