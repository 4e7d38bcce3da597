/** One folder of several mailboxes in a single read, which is much faster than one each. */
import type { AccountId } from '../../../engine/accounts.ts';
import { createStore } from '../../createStore.ts';
import type { AccountLoadStatus } from '../accountLoad.ts';
import type { MergedFeeds, MergedState } from './mergedFeeds.ts';
import type { ThreadFeed } from './threadFeed.ts';

/** Where that read fails, each mailbox is read alone: one that cannot be read must not hide the others. */
export function createJointFeed(
  feed: ThreadFeed,
  accountIds: readonly AccountId[],
  openEach: () => MergedFeeds,
): MergedFeeds {
  let each: MergedFeeds | undefined;
  let stop = () => {};
  let shownEnd = 0;

  function read(): MergedState {
    if (each) return each.snapshot();
    const { headers, status, hasMore } = feed.snapshot();
    const statusOf = (accountId: AccountId): AccountLoadStatus => {
      if (status === 'loading' || status === 'error') return status;
      // Its mail may come with a later page.
      return hasMore || headers.some(({ account_id }) => account_id === accountId) ? 'loaded' : 'empty';
    };
    return { headers, statusByAccount: Object.fromEntries(accountIds.map((id) => [id, statusOf(id)])), hasMore };
  }
  const { snapshot, subscribe, set } = createStore(read());

  function update(): void {
    const { status, headers } = feed.snapshot();
    if (!each && status === 'error' && headers.length === 0) {
      stop();
      each = openEach();
      stop = begin(each);
      each.showUpTo(shownEnd);
    }
    set(read());
  }
  function begin(source: Pick<ThreadFeed, 'subscribe' | 'follow'>): () => void {
    const stops = [source.subscribe(update), source.follow()];
    return () => stops.forEach((end) => end());
  }

  return {
    snapshot,
    subscribe,
    showUpTo(end) {
      shownEnd = end;
      (each ?? feed).showUpTo(end);
    },
    follow() {
      stop = begin(each ?? feed);
      return () => stop();
    },
    reload: () => void (each ?? feed).reload(),
  };
}
