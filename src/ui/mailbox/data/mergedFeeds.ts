/** The lists of several mailboxes as one. Each is read and fails alone. */
import { compareNewestFirst, type ThreadOrder } from '../../../data/live/listRules.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { createStore } from '../../createStore.ts';
import type { AccountLoadStatuses } from '../accountLoad.ts';
import type { ThreadFeed } from './threadFeed.ts';

/** Two mailboxes may hold conversations of one name; they are two rows. */
export function mergeHeadersByRecency(
  headersByAccount: ReadonlyMap<AccountId, readonly ThreadHeader[]>,
  order: ThreadOrder = compareNewestFirst,
): ThreadHeader[] {
  const seen = new Map<AccountId, Set<string>>();
  const isFirst = ({ account_id, thread_id }: ThreadHeader) => {
    const ids = seen.get(account_id) ?? new Set();
    seen.set(account_id, ids);
    return ids.size < ids.add(thread_id).size;
  };
  return [...headersByAccount.values()].flat().filter(isFirst).sort(order);
}

export interface MergedState {
  headers: readonly ThreadHeader[];
  statusByAccount: AccountLoadStatuses;
  hasMore: boolean;
}

/** The lists of a computer's own mailboxes come within moments of each other; so they are shown together. */
const PATIENCE_MS = 100;

export type MergedFeeds = Omit<ThreadFeed, 'snapshot' | 'reload'> & { snapshot(): MergedState; reload(): void };

export function createMergedFeeds(feeds: ReadonlyMap<AccountId, ThreadFeed>, order?: ThreadOrder): MergedFeeds {
  const all = [...feeds.values()];
  let isPatient = true;

  function read(): MergedState {
    const states = Array.from(feeds, ([accountId, feed]) => [accountId, feed.snapshot()] as const);
    const statusByAccount = Object.fromEntries(states.map(([accountId, { status }]) => [accountId, status]));
    const hasMore = states.some(([, state]) => state.hasMore);
    const [only] = states;
    if (states.length === 1) return { headers: only![1].headers, statusByAccount, hasMore };
    // Behind the end of one mailbox's rows, its next ones are missing among the others'.
    const ends = states.flatMap(([, state]) => (state.hasMore && !state.isHeldUp && state.headers.at(-1)) || []);
    const end = ends.sort(order ?? compareNewestFirst)[0];
    const merged = mergeHeadersByRecency(new Map(states.map(([id, { headers }]) => [id, headers])), order);
    return { headers: end ? merged.slice(0, merged.indexOf(end) + 1) : merged, statusByAccount, hasMore };
  }
  const { snapshot, subscribe, set } = createStore(read());
  const update = () => {
    const isWaiting = all.some((feed) => feed.snapshot().status === 'loading');
    if (!isPatient || !isWaiting) set(read());
  };

  return {
    snapshot,
    subscribe,
    showUpTo: (end: number) => all.forEach((feed) => feed.showUpTo(end)),
    follow(): () => void {
      const stops = all.flatMap((feed) => [feed.subscribe(update), feed.follow()]);
      const timer = setTimeout(() => {
        isPatient = false;
        update();
      }, PATIENCE_MS);
      return () => {
        clearTimeout(timer);
        stops.forEach((stop) => stop());
      };
    },
    reload: () => all.forEach((feed) => void feed.reload()),
  };
}
