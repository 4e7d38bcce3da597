/**
 * Keeps the changes made offline that will never reach the provider. The engine tells of each once, often before there
 * is a window, so its own list is read first, and what it tells afterwards is added.
 */
import type { DismissOfflineOpResult, ListOfflineOpsResult } from '../../../bridge/reader.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, OfflineOpFailure } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';

export interface OfflineOpRow {
  readonly failure: OfflineOpFailure;
  /** Its acknowledgement is under way. */
  readonly dismissing: boolean;
  /** Why the last acknowledgement was refused. */
  readonly dismissError: string | null;
}

export interface OfflineOpsSnapshot {
  /** `inert`: there is no engine, so nothing can have failed. `unavailable`: there may be failures that nobody sees. */
  readonly status: 'loading' | 'ready' | 'inert' | 'unavailable';
  readonly rows: readonly OfflineOpRow[];
  /** Why the last read failed, while `unavailable`. */
  readonly error: string | null;
}

export interface OfflineOpsBridge {
  onEngineEvent(callback: (event: EngineEvent) => void): () => void;
  listOfflineOps(): Promise<ListOfflineOpsResult>;
  dismissOfflineOp(accountId: AccountId, opId: number): Promise<DismissOfflineOpResult>;
}

export type OfflineOpsStore = ReturnType<typeof createOfflineOpsStore>;

const READ_FAILED = 'The mail engine gave no reason.';
const DISMISS_FAILED = 'This couldn’t be dismissed. Please try again.';

const textOf = (error: unknown) => (error instanceof Error ? error.message : '');
const rowFor = (failure: OfflineOpFailure): OfflineOpRow => ({ failure, dismissing: false, dismissError: null });

export function createOfflineOpsStore(bridge: OfflineOpsBridge) {
  const { snapshot, subscribe, set } = createStore<OfflineOpsSnapshot>({ status: 'loading', rows: [], error: null });
  let isDisposed = false;
  let lastRead = 0;
  /** Told since the last read began, whose answer may be older. */
  const justTold = new Set<number>();
  /** One read by itself for each time that the engine could not answer. */
  let mayReadAgain = true;

  const publish = (change: Partial<OfflineOpsSnapshot>) => {
    if (!isDisposed) set({ ...snapshot(), ...change });
  };
  const rowOf = (opId: number) => snapshot().rows.find(({ failure }) => failure.op_id === opId);
  const changeRow = (opId: number, change: Partial<OfflineOpRow>) =>
    publish({ rows: snapshot().rows.map((row) => (row.failure.op_id === opId ? { ...row, ...change } : row)) });

  async function refresh(): Promise<void> {
    const read = ++lastRead;
    justTold.clear();
    let answer: ListOfflineOpsResult;
    try {
      answer = await bridge.listOfflineOps();
    } catch (error) {
      answer = { ok: false, reason: 'read_failed', error: textOf(error) };
    }
    if (read !== lastRead) return;
    const { rows } = snapshot();
    if (answer.ok) {
      mayReadAgain = true;
      const listed = new Set(answer.ops.map(({ op_id }) => op_id));
      const others = rows.filter(
        ({ dismissing, failure: { op_id } }) => !listed.has(op_id) && (dismissing || justTold.has(op_id)),
      );
      const held = answer.ops.map((failure) => rowOf(failure.op_id) ?? rowFor(failure));
      publish({ status: 'ready', rows: [...held, ...others], error: null });
    } else if (answer.reason === 'no_engine') {
      // Rows can only come from an engine.
      publish({ status: rows.length > 0 ? 'ready' : 'inert', error: null });
    } else {
      publish({ status: 'unavailable', error: answer.error.trim() || READ_FAILED });
    }
  }

  const unsubscribe = bridge.onEngineEvent((event) => {
    if (event.event === 'mail_erased') return void refresh();
    const { status, rows } = snapshot();
    if (event.event === 'offline_op_failed' && !rowOf(event.op_id)) {
      const { event: _name, ...failure } = event;
      justTold.add(failure.op_id);
      publish({ status: status === 'inert' ? 'ready' : status, rows: [...rows, rowFor(failure)] });
    }
    if (status !== 'unavailable' || !mayReadAgain) return;
    // An engine that speaks has started, and can be asked.
    mayReadAgain = false;
    void refresh();
  });
  void refresh();

  return {
    getSnapshot: snapshot,
    subscribe: (callback: () => void) => subscribe(callback),
    refresh,
    async dismiss(opId: number): Promise<void> {
      const row = rowOf(opId);
      if (!row || row.dismissing) return;
      changeRow(opId, { dismissing: true, dismissError: null });
      let answer: DismissOfflineOpResult;
      try {
        answer = await bridge.dismissOfflineOp(row.failure.account_id, opId);
      } catch (error) {
        answer = { ok: false, error: textOf(error) };
      }
      if (answer.ok) publish({ rows: snapshot().rows.filter(({ failure }) => failure.op_id !== opId) });
      else changeRow(opId, { dismissing: false, dismissError: answer.error.trim() || DISMISS_FAILED });
    },
    dispose(): void {
      isDisposed = true;
      unsubscribe();
    },
  };
}
