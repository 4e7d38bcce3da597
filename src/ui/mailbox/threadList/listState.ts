/**
 * Where the keyboard stands in a list and what is selected, by conversation and never by place. Rows ask for their own
 * part of it, so a cursor that runs through the list draws two of them anew.
 */
import { createStore } from '../../createStore.ts';
import { selectRange, toggleId } from '../triage/bulkActions.ts';

export interface ThreadListState {
  cursorId: string | null;
  selected: ReadonlySet<string>;
  /** What is being asked about the selection: where it is to go, or which label it gets. The question goes with it. */
  asks: 'folder' | 'label' | null;
  /** What was selected before the question marked what it is about. Its mark goes with it. */
  selectedBefore: ReadonlySet<string> | null;
  /** Where a range begins. */
  anchorId: string | null;
  /** What was selected before the range, which takes none of it away. */
  besideRange: ReadonlySet<string>;
  /** Its row is on its way back into the list, and takes the cursor unless that is moved before. */
  returningId: string | null;
  /** All that came back, or will, by the same step. */
  takenBack: ReadonlySet<string>;
  /**
   * What followed the cursor's row until that went elsewhere by itself, as a conversation goes to the top once its answer has
   * left. Whoever steps on goes on here.
   */
  followerId: string | null;
  /** The cursor is drawn only for whoever uses it. */
  isByKeyboard: boolean;
  /** How often the list that was open already was chosen again. */
  returns: number;
}

export type ThreadListStore = ReturnType<typeof createThreadListState>;

const NOTHING: ReadonlySet<string> = new Set();
/** A cursor that stands on none. */
const NO_ROW = '';

export function createThreadListState() {
  const { snapshot, subscribe, set } = createStore<ThreadListState>({
    cursorId: null,
    selected: NOTHING,
    asks: null,
    selectedBefore: null,
    anchorId: null,
    besideRange: NOTHING,
    returningId: null,
    takenBack: NOTHING,
    followerId: null,
    isByKeyboard: false,
    returns: 0,
  });
  let place = 0;
  const change = (part: Partial<ThreadListState>) => {
    const next = { ...snapshot(), ...(part.selected && { selectedBefore: null, besideRange: NOTHING }), ...part };
    set(next.selected.size === 0 ? { ...next, asks: null } : next);
  };
  return {
    snapshot,
    subscribe,
    /** Where the row stands that the keys mean, or stood until it went. Nothing is drawn for it. */
    place: () => place,
    notePlace: (at: number) => void (place = at),
    moveTo: (cursorId: string, isByKeyboard: boolean) =>
      change({ cursorId, isByKeyboard, returningId: null, followerId: null }),
    /** Another conversation is read than any that is listed here: no key may act on the row of before. */
    leave: () => change({ cursorId: null, anchorId: null, returningId: null, followerId: null, isByKeyboard: false }),
    awaitReturn: (returningId: string, others: readonly string[] = []) =>
      change({ returningId, takenBack: new Set([returningId, ...others]) }),
    beginAnew: () => change({ returns: snapshot().returns + 1 }),
    /** The next key points out the first row, whatever is read. Whoever uses keys has their cursor there already. */
    startAtTop(): void {
      if (snapshot().cursorId !== null) return;
      place = 0;
      change({ cursorId: NO_ROW });
    },
    goOnAt: (followerId: string) => change({ followerId }),
    useKeys(): void {
      if (!snapshot().isByKeyboard) change({ isByKeyboard: true });
    },
    usePointer(): void {
      if (snapshot().isByKeyboard) change({ isByKeyboard: false });
    },
    toggleId(threadId: string): void {
      const selected = toggleId(snapshot().selected, threadId);
      change({ selected, besideRange: selected, anchorId: selected.size > 0 ? threadId : null });
    },
    /** From the anchor, or the cursor, to the given row. */
    selectRange(rowIds: readonly string[], threadId: string): void {
      const { anchorId, cursorId, besideRange } = snapshot();
      const from = rowIds.indexOf(anchorId ?? cursorId ?? threadId);
      const to = rowIds.indexOf(threadId);
      const range = selectRange(rowIds, from < 0 ? to : from, to);
      change({ selected: besideRange.union(new Set(range)), besideRange, anchorId: anchorId ?? cursorId ?? threadId });
    },
    selectAll: (rowIds: readonly string[]) => change({ selected: new Set(rowIds) }),
    /** About what is selected. */
    ask: (asks: 'folder' | 'label') => change({ asks }),
    /** These are marked for as long as the question is open, so that nobody files the wrong conversation. */
    askAbout: (rowIds: readonly string[], asks: 'folder' | 'label') =>
      change({ selected: new Set(rowIds), asks, selectedBefore: snapshot().selectedBefore ?? snapshot().selected }),
    /** The question is left without an answer. */
    stopAsking(): void {
      const { selected: asked, selectedBefore } = snapshot();
      const selected = selectedBefore ?? asked;
      change({ asks: null, selected, besideRange: selected });
    },
    clearSelection: () => change({ selected: NOTHING, anchorId: null }),
    /** For another list. */
    reset: () =>
      change({
        cursorId: null,
        selected: NOTHING,
        anchorId: null,
        returningId: null,
        takenBack: NOTHING,
        followerId: null,
      }),
  };
}
