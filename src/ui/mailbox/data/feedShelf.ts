/** Keeps the lists that were just left, and keeps them current: whoever comes back sees them with the click. */
import type { TwoEndedFeeds } from './twoEndedFeeds.ts';

const MOST_LEFT = 8;

interface Kept {
  feeds: TwoEndedFeeds;
  /** Present once it follows the engine. */
  stop?: () => void;
  /** How many views show it now. */
  users: number;
}

export function createFeedShelf() {
  /** The one that was left last stands last. */
  const kept = new Map<string, Kept>();

  function dropOldest(): void {
    const left = [...kept].filter(([, { users }]) => users === 0);
    for (const [key, { stop }] of left.slice(0, Math.max(0, left.length - MOST_LEFT))) {
      stop?.();
      kept.delete(key);
    }
  }

  return {
    get(key: string, open: () => TwoEndedFeeds): TwoEndedFeeds {
      const known = kept.get(key) ?? { feeds: open(), users: 0 };
      kept.set(key, known);
      return known.feeds;
    },
    /** Until the function that it returns is called, the list is open. */
    open(key: string, feeds: TwoEndedFeeds): () => void {
      const entry = kept.get(key) ?? { feeds, users: 0 };
      kept.delete(key);
      kept.set(key, entry);
      entry.users += 1;
      // What it shows is right as far as the engine has told; a look at the store makes sure.
      if (entry.stop) feeds.reload();
      else entry.stop = feeds.follow();
      return () => {
        entry.users -= 1;
        // Each list begins at its top.
        if (entry.users === 0) entry.feeds.goTo('first');
        dropOldest();
      };
    },
  };
}

export type FeedShelf = ReturnType<typeof createFeedShelf>;
