/** Loads the pictures of one letter through the main process, some at a time, and shows them in batches. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { SAFE_PROXIED_IMAGE, type BlockedImageState } from '../../../data/render/remoteImages.ts';
import { createStore } from '../../createStore.ts';
import { createRecentPictures, type RecentPictures } from '../../message/recentPictures.ts';
import type { ProxyRemoteImage } from './readerProps.ts';

/**
 * The first answer that comes in starts this wait, and those that follow within it join the same
 * commit, so that many pictures cost one redraw.
 */
const REMOTE_COMMIT_INTERVAL_MS = 250;
const MOST_IN_FLIGHT = 8;

export interface RemotePicturesState {
  /** From an address to the picture as data. */
  resolved: ReadonlyMap<string, string>;
  /**
   * Addresses whose request was refused or whose answer was no acceptable picture. A later success
   * takes an address out again.
   */
  failed: ReadonlySet<string>;
}

const EMPTY_REMOTE_MAP: ReadonlyMap<string, string> = new Map();
const EMPTY_FAILED_SET: ReadonlySet<string> = new Set();
const NOTHING_LOADED: RemotePicturesState = { resolved: EMPTY_REMOTE_MAP, failed: EMPTY_FAILED_SET };

/** Beside the cache on the disk */
const kept = new WeakMap<ProxyRemoteImage, RecentPictures>();

/**
 * Pictures are kept for each proxy function, by its identity. A letter opened again with the same
 * function finds them here, while a function made anew starts with none.
 */
function recentOf(proxy: ProxyRemoteImage): RecentPictures {
  const recent = kept.get(proxy) ?? createRecentPictures();
  kept.set(proxy, recent);
  return recent;
}

export type RemotePictures = ReturnType<typeof createRemotePictures>;

/**
 * Pictures that are already kept count as resolved from the start, so they show without a request.
 * Nothing is fetched until `load` is called.
 */
export function createRemotePictures(refs: readonly string[], proxy: ProxyRemoteImage | undefined) {
  const known = new Map(
    refs.flatMap((url) => (proxy ? [[url, recentOf(proxy).get(url)] as const] : [])).filter(isLoaded),
  );
  const { snapshot, subscribe, set } = createStore<RemotePicturesState>(
    known.size > 0 ? { resolved: known, failed: EMPTY_FAILED_SET } : NOTHING_LOADED,
  );
  // Addresses that need no request: answered, failed, waiting or on their way. `load` skips them,
  // so an address must be taken out of here before it can be asked for again.
  const tried = new Set(known.keys());

  /** Ends with the letter; what was still on its way is asked for again by the next run. */
  function load(): () => void {
    if (!proxy) return () => {};
    const queue = refs.filter((url) => !tried.has(url));
    for (const url of queue) tried.add(url);
    // Holds the addresses that still wait in the queue as well as those asked for. It is empty
    // only when each one has its answer.
    const inFlight = new Set(queue);
    const loaded = new Map<string, string>();
    const failed = new Set<string>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;

    function commit(): void {
      // The last answer or the end of the run may commit while the timer is still waiting, which
      // would then commit a second time.
      clearTimeout(timer);
      timer = undefined;
      const before = snapshot();
      // New collections are built because the snapshot before may still be in use by a render.
      const resolved = new Map([...before.resolved, ...loaded]);
      const allFailed = new Set([...before.failed].filter((url) => !loaded.has(url)).concat([...failed]));
      loaded.clear();
      failed.clear();
      set({ resolved, failed: allFailed });
    }

    // The workers share one queue. With 20 addresses, 8 go out at once, and each answer lets its
    // worker take the next. Taking one is synchronous, so no two workers get the same entry.
    async function work(): Promise<void> {
      for (let url = queue.shift(); url !== undefined; url = queue.shift()) {
        // A rejected request counts as a failed picture, and the worker goes on with the next.
        const answer = await proxy!(url).catch(() => null);
        // The run has ended and given this address back, so a late answer must not reach the
        // state.
        if (isOver) return;
        inFlight.delete(url);
        if (answer && SAFE_PROXIED_IMAGE.test(answer)) {
          recentOf(proxy!).put(url, answer);
          loaded.set(url, answer);
        } else failed.add(url);
        if (inFlight.size === 0) commit();
        else timer ??= setTimeout(commit, REMOTE_COMMIT_INTERVAL_MS);
      }
    }
    for (let worker = 0; worker < Math.min(MOST_IN_FLIGHT, inFlight.size); worker++) void work();
    return () => {
      isOver = true;
      // Answers that wait for the timer must be shown now: their addresses remain in `tried`, so
      // no later run would fetch them.
      if (timer !== undefined) commit();
      for (const url of inFlight) tried.delete(url);
    };
  }

  return {
    snapshot,
    subscribe,
    load,
    /** Makes the failed ones due again. */
    forgetFailures(): void {
      // This only makes them due and shows them as loading. The requests go out with the next
      // `load`.
      const { resolved, failed } = snapshot();
      for (const url of failed) tried.delete(url);
      set({ resolved, failed: EMPTY_FAILED_SET });
    },
    // While inactive, an address is blocked even if its picture is already here.
    stateOf(url: string, isActive: boolean): BlockedImageState {
      const { resolved, failed } = snapshot();
      if (!isActive) return 'blocked';
      if (resolved.has(url)) return 'resolved';
      return failed.has(url) ? 'failed' : 'loading';
    },
  };
}

const isLoaded = (entry: readonly [string, string | undefined]): entry is [string, string] => entry[1] !== undefined;

export function useRemotePictures(
  refs: readonly string[],
  proxy: ProxyRemoteImage | undefined,
  isActive: boolean,
): { pictures: RemotePictures; state: RemotePicturesState; retry(): void } {
  // Another array or function means a new store and a new run, so callers must keep both the same
  // between renders.
  const pictures = useMemo(() => createRemotePictures(refs, proxy), [refs, proxy]);
  const state = useSyncExternalStore(pictures.subscribe, pictures.snapshot);
  // Each retry makes the failures due again, and their number zero.
  const round = useMemo(() => createStore(0), []);
  const turn = useSyncExternalStore(round.subscribe, round.snapshot);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each turn loads what is due
  useEffect(() => (isActive ? pictures.load() : undefined), [pictures, isActive, turn]);
  return {
    pictures,
    state,
    // The new turn ends the running load, which gives back its unanswered addresses, and begins
    // one that asks for these and for the forgotten failures.
    retry() {
      pictures.forgetFailures();
      round.set(round.snapshot() + 1);
    },
  };
}
