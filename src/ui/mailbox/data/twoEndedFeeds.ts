/**
 * A long list from its beginning, or from its end, without what lies between: whoever wants to see the oldest letter of
 * a mailbox need not wait for all of it.
 */
import { createStore } from '../../createStore.ts';
import type { MergedFeeds, MergedState } from './mergedFeeds.ts';

export interface TwoEndedState extends MergedState {
  /** The last row is here, and `hasMore` tells of rows before the first. */
  isFromEnd: boolean;
}

export interface TwoEndedFeeds extends Omit<MergedFeeds, 'snapshot'> {
  snapshot(): TwoEndedState;
  /** False where the rows that are here reach that end. Otherwise they are replaced as soon as its own have come. */
  goTo(end: 'first' | 'last'): boolean;
}

/** `open` gives the list in its order, or else from its last row on. */
export function createTwoEndedFeeds(open: (fromEnd: boolean) => MergedFeeds): TwoEndedFeeds {
  const forwards = open(false);
  let backwards: { feeds: MergedFeeds; stop(): void } | undefined;
  let isFromEnd = false;

  function read(): TwoEndedState {
    if (!backwards || !isFromEnd) return { ...forwards.snapshot(), isFromEnd: false };
    const state = backwards.feeds.snapshot();
    return { ...state, headers: state.headers.toReversed(), isFromEnd };
  }
  const { snapshot, subscribe, set } = createStore(read());

  function readEnd(): void {
    const feeds = open(true);
    const update = () => {
      const { headers, statusByAccount } = feeds.snapshot();
      isFromEnd ||= headers.length > 0 || !Object.values(statusByAccount).includes('loading');
      if (isFromEnd) set(read());
    };
    const stops = [feeds.subscribe(update), feeds.follow()];
    backwards = { feeds, stop: () => stops.forEach((stop) => stop()) };
  }
  function leaveEnd(): void {
    backwards?.stop();
    backwards = undefined;
    if (!isFromEnd) return;
    isFromEnd = false;
    set(read());
  }

  return {
    snapshot,
    subscribe,
    showUpTo: (end) => (isFromEnd && backwards ? backwards.feeds : forwards).showUpTo(end),
    follow() {
      const stops = [forwards.subscribe(() => isFromEnd || set(read())), forwards.follow()];
      return () => {
        leaveEnd();
        stops.forEach((stop) => stop());
      };
    },
    reload() {
      forwards.reload();
      backwards?.feeds.reload();
    },
    goTo(end) {
      const isElsewhere = end === 'first' ? isFromEnd : !isFromEnd && snapshot().hasMore;
      if (end === 'first') leaveEnd();
      else if (isElsewhere && !backwards) readEnd();
      return isElsewhere;
    },
  };
}
