/** What the view knows of the files. The first ones show at once; older ones join while the user looks at those. */
import { createStore } from '../createStore.ts';
import type { AttachmentsLoadResult, Coverage } from './attachmentsData.ts';
import type { AttachmentRow } from './attachmentsModel.ts';

export type AttachmentsLoadState =
  | { kind: 'loading' }
  | { kind: 'empty' }
  | { kind: 'ready'; rows: readonly AttachmentRow[] }
  | { kind: 'error'; reason: string };

export interface AttachmentsState {
  load: AttachmentsLoadState;
  /** Given while there are more. */
  nextCursor: string | null;
  isLoadingMore: boolean;
  loadMoreError: string | null;
  coverage: Coverage | null;
}

export interface FileReads {
  readFirst(): Promise<AttachmentsLoadResult>;
  readMore(cursor: string): Promise<AttachmentsLoadResult>;
}

export type AttachmentsStore = ReturnType<typeof createAttachmentsStore>;

/** So many join by themselves; further ones when the user comes near the end. */
const ROWS_AHEAD = 10_000;

const NOTHING_YET: AttachmentsState = {
  load: { kind: 'loading' },
  nextCursor: null,
  isLoadingMore: false,
  loadMoreError: null,
  coverage: null,
};

const loaded = (rows: readonly AttachmentRow[]): AttachmentsLoadState =>
  rows.length > 0 ? { kind: 'ready', rows } : { kind: 'empty' };

export function createAttachmentsStore() {
  const { snapshot, subscribe, set } = createStore(NOTHING_YET);
  const change = (part: Partial<AttachmentsState>) => set({ ...snapshot(), ...part });
  let generation = 0;
  let reads: FileReads | undefined;

  async function readOn(): Promise<void> {
    const { nextCursor, isLoadingMore } = snapshot();
    if (!reads || nextCursor === null || isLoadingMore) return;
    const { readMore } = reads;
    const own = generation;
    let cursor: string | null = nextCursor;
    let waiting: AttachmentRow[] = [];
    const publish = (part: Partial<AttachmentsState>) => {
      const { load } = snapshot();
      const rows = [...(load.kind === 'ready' ? load.rows : []), ...waiting];
      waiting = [];
      change({ load: loaded(rows), nextCursor: cursor, ...part });
    };
    change({ isLoadingMore: true, loadMoreError: null });
    for (let added = 0; cursor !== null && added < ROWS_AHEAD;) {
      const page = await readMore(cursor);
      if (own !== generation) return;
      if (!page.ok) return publish({ isLoadingMore: false, loadMoreError: page.reason });
      // Whoever answers with the place that it was asked for would be asked for ever.
      cursor = page.nextCursor === cursor ? null : (page.nextCursor ?? null);
      waiting.push(...page.items);
      added += page.items.length || 1;
      const { load } = snapshot();
      // The list is counted and sorted anew each time, so each time it at least doubles.
      if (load.kind !== 'ready' || waiting.length >= load.rows.length) publish({});
    }
    publish({ isLoadingMore: false });
  }

  async function load(from: FileReads): Promise<void> {
    const own = ++generation;
    reads = from;
    set(NOTHING_YET);
    const result = await from.readFirst();
    if (own !== generation) return;
    if (!result.ok) return change({ load: { kind: 'error', reason: result.reason } });
    const { items, nextCursor = null, coverage = 'harvest' } = result;
    change({ load: loaded(items), nextCursor, coverage });
    await readOn();
  }

  return {
    snapshot,
    subscribe,
    load,
    reload: (): void => void (reads && load(reads)),
    loadMore: (): void => void readOn(),
    /** Shows what the host has, and reads nothing. */
    provide(rows: readonly AttachmentRow[]): void {
      generation += 1;
      reads = undefined;
      set({ ...NOTHING_YET, load: loaded(rows), coverage: 'provided' });
    },
    /** What is still on its way comes too late. */
    stop(): void {
      generation += 1;
    },
  };
}
