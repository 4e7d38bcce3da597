/** What the Outbox shows and does. Nobody is told of changes there, so each action is followed by a look. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import type { OutboxItem } from '../../../bridge/outbox.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { wasSendCompleted } from '../composer/model/sendCompletion.ts';
import { onCloudLeft } from '../mailboxRemovals.ts';
import { toasts } from '../toast/toasts.ts';
import { drainOutbox, replayItem, type ReplayerBridge } from './replayer.ts';
import { sendAgain, type ResendBridge } from './settleSend.ts';
import { shownFailure } from '../shownFailure.ts';

const LOOK_MS = 5000;
const BEING_SENT = 'This message is being sent now, so it was not discarded.';
const ALREADY_SENT = 'This message had been sent already. Nothing could be discarded.';

export type OutboxView =
  | { kind: 'loading' }
  | { kind: 'unreadable'; error: string }
  /** `unreadable` further records are there that nobody can read. */
  | { kind: 'ready'; items: readonly OutboxItem[]; unreadable: number };

export interface OutboxState {
  view: OutboxView;
  /** Letters whose action is under way. */
  busy: ReadonlySet<string>;
  /** Why the last action on a letter came to nothing. */
  notes: ReadonlyMap<string, string>;
  isSendingAll: boolean;
}

export type OutboxBridge = ReplayerBridge & { live: ResendBridge & Pick<TavrenBridge['live'], 'outboxUnreadable'> };

export function createOutboxView(bridge: OutboxBridge) {
  const { snapshot, subscribe, set } = createStore<OutboxState>({
    view: { kind: 'loading' },
    busy: new Set(),
    notes: new Map(),
    isSendingAll: false,
  });
  // Merges into the state as it is at this moment, so actions on several letters that overlap do
  // not put back each other's old values.
  const change = (patch: Partial<OutboxState>) => set({ ...snapshot(), ...patch });
  const fail = (error: unknown) => change({ view: { kind: 'unreadable', error: shownFailure(error, '') } });
  let lastRead = 0;

  async function read(): Promise<void> {
    // Looks may overlap, from the timer and after an action. If look 4 answers after look 5 began,
    // 4 is no longer `lastRead`, and neither its list nor its failure is shown.
    const read = ++lastRead;
    try {
      const [items, unreadable] = await Promise.all([bridge.live.outboxList(), bridge.live.outboxUnreadable()]);
      if (read === lastRead) change({ view: { kind: 'ready', items, unreadable } });
    } catch (error) {
      if (read === lastRead) fail(error);
    }
  }

  // Runs one action for a letter and drops a second while the first is under way; the mark is set
  // before anything is awaited, so a fast second click finds it. A string from `work` becomes the
  // letter's note, and anything else clears the old one. If `work` throws, the notes stay and the
  // view turns unreadable until a later look succeeds.
  async function act(id: string, work: () => Promise<unknown>): Promise<void> {
    if (snapshot().busy.has(id)) return;
    change({ busy: new Set(snapshot().busy).add(id) });
    try {
      const note = await work();
      const notes = new Map(snapshot().notes);
      if (typeof note === 'string') notes.set(id, note);
      else notes.delete(id);
      change({ notes });
      // Handles a failed look itself, so that does not land in the `catch` below. The letter stays
      // busy until this look is over.
      await read();
    } catch (error) {
      fail(error);
    }
    change({ busy: new Set([...snapshot().busy].filter((one) => one !== id)) });
  }

  /** Whoever asks is its own schedule. */
  async function retry(item: OutboxItem): Promise<string | undefined> {
    const { id, status, rail } = item;
    if (status === 'uncertain' && rail === 'native') {
      const answer = await sendAgain(bridge.live, item);
      if (answer.ok) {
        // The second send has gone through the bridge, so the item must not stay here to be
        // retried as well.
        await bridge.live.outboxRemove(id);
        return undefined;
      }
      // Without a record of that send nothing speaks against an ordinary one.
      if (answer.reason !== 'not_unconfirmed') return answer.error && shownFailure(answer.error, '');
    }
    // Makes the item due now, with its attempts reset, before the replay that follows asks for
    // this one alone.
    await bridge.live.outboxUpdateStatus({ id, status: 'queued', resetAttempts: true, nextAttemptAt: 0 });
    return (await replayItem(bridge, { id })) === 'retry' ? 'Tried just now: it could not be sent yet.' : undefined;
  }

  return {
    snapshot,
    subscribe,
    read,
    retry: (item: OutboxItem) => act(item.id, () => retry(item)),
    discard: ({ id, draftId }: OutboxItem) =>
      act(id, async () => {
        const left = await bridge.live.outboxRemove(id);
        // The list may be a few seconds old.
        if (wasSendCompleted(id) || wasSendCompleted(draftId)) toasts.info(ALREADY_SENT);
        // The list that comes back from the removal tells whether it worked: an item still in it
        // was kept.
        return left.some((item) => item.id === id) ? BEING_SENT : undefined;
      }),
    async sendAll(): Promise<void> {
      if (snapshot().isSendingAll) return;
      change({ isSendingAll: true });
      // `read` runs after a drain that succeeded, `fail` after one that did not. Either way the
      // wait ends normally, so the flag below is cleared.
      await drainOutbox(bridge, { respectBackoff: false }).then(read, fail);
      change({ isSendingAll: false });
    },
  };
}

export function useOutbox() {
  // One view per mounted component, kept across renders, so the effect below does not start its
  // timer anew at each render.
  const outbox = useMemo(() => createOutboxView(getBridge()), []);
  useEffect(() => {
    void outbox.read();
    const timer = setInterval(() => void outbox.read(), LOOK_MS);
    const stopHearing = onCloudLeft(() => void outbox.read());
    return () => {
      clearInterval(timer);
      stopHearing();
    };
  }, [outbox]);
  return { ...useSyncExternalStore(outbox.subscribe, outbox.snapshot), outbox };
}
