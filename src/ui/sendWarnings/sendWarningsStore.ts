/**
 * What a delivered send left behind that its writer must know: a copy missing from Sent, a recipient whom the server turned
 * away, an answer that never came. The engine tells of each once; after a restart its journal does.
 */
import type { ListUnfiledSendsResult, UnfiledSendRow } from '../../data/sendJournal.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';

export interface SendWarningsRow {
  requestId: number;
  accountId: AccountId;
  subject?: string;
  /** In the engine's own words. */
  warnings: readonly string[];
}

/** `inert`: there is no engine store, so nothing was sent from here. `unavailable`: there may be rows that nobody sees. */
export type PersistedSendsStatus = 'unsupported' | 'loading' | 'ready' | 'inert' | 'unavailable';

export interface SendWarningsSnapshot {
  rows: readonly SendWarningsRow[];
  persisted: readonly UnfiledSendRow[];
  persistedStatus: PersistedSendsStatus;
  persistedError: string | null;
}

export interface SendWarningsBridge {
  onEngineEvent(callback: (event: EngineEvent) => void): () => void;
  listUnfiledSends?(): Promise<ListUnfiledSendsResult>;
}

const READ_AGAIN_MS = 15_000;
/** Most copies for Sent are there a moment later. */
const FILED_WITHIN_MS = 60_000;
const isBeingFiled = ({ phase, submittedAt }: UnfiledSendRow) =>
  phase === 'accepted' && Date.now() - Date.parse(submittedAt) < FILED_WITHIN_MS;

export type SendWarningsStore = ReturnType<typeof createSendWarningsStore>;

export function createSendWarningsStore({ onEngineEvent, listUnfiledSends }: SendWarningsBridge) {
  const store = createStore<SendWarningsSnapshot>({
    rows: [],
    persisted: [],
    persistedStatus: listUnfiledSends ? 'loading' : 'unsupported',
    persistedError: null,
  });
  const dismissed = new Set<string>();
  /** Whether the last good read found a send whose fate may change. */
  let isSomethingOpen = false;
  let lastRead = 0;
  let lastOwnId = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;
  const publish = (change: Partial<SendWarningsSnapshot>) => {
    if (!isDisposed) store.set({ ...store.snapshot(), ...change });
  };

  async function refresh(): Promise<void> {
    if (!listUnfiledSends) return;
    const read = ++lastRead;
    const journal = await listUnfiledSends().catch(
      (error: unknown) => ({ ok: false, reason: 'read_failed', error: String(error) }) as const,
    );
    if (read !== lastRead || isDisposed) return;
    clearTimeout(timer);
    if (journal.ok) {
      isSomethingOpen = journal.rows.length > 0;
      const persisted = journal.rows.filter(
        (row) => !row.inFlight && !dismissed.has(row.draftId) && !isBeingFiled(row),
      );
      if (isSomethingOpen) timer = setTimeout(() => void refresh(), READ_AGAIN_MS);
      publish({ persisted, persistedStatus: 'ready', persistedError: null });
    } else if (journal.reason === 'no_local_store') {
      publish({ persisted: [], persistedStatus: 'inert', persistedError: null });
    } else {
      // An erase, or an engine that has started again, may have put it right, and nothing else tells of that.
      timer = setTimeout(() => void refresh(), READ_AGAIN_MS);
      publish({ persistedStatus: 'unavailable', persistedError: journal.error });
    }
  }

  const leave = onEngineEvent((event) => {
    if (event.event === 'task_result' && isSomethingOpen) void refresh();
    if (event.event === 'sync_status' && event.state?.state === 'idle') void refresh();
    if (event.event !== 'send_warnings') return;
    // A letter that left at its time was nobody's request.
    const { request_id: requestId = --lastOwnId, account_id: accountId, warnings, subject } = event;
    const isWhole =
      typeof requestId === 'number' &&
      typeof accountId === 'string' &&
      Array.isArray(warnings) &&
      warnings.length > 0 &&
      warnings.every((line) => typeof line === 'string');
    const { rows } = store.snapshot();
    if (!isWhole || rows.some((row) => row.requestId === requestId)) return;
    const isNamed = typeof subject === 'string' && subject.trim() !== '';
    publish({ rows: [...rows, { requestId, accountId, ...(isNamed && { subject: subject.trim() }), warnings }] });
  });
  void refresh();

  return {
    getSnapshot: store.snapshot,
    subscribe: store.subscribe,
    refresh,
    dismiss: (requestId: number) =>
      publish({ rows: store.snapshot().rows.filter((row) => row.requestId !== requestId) }),
    dismissPersisted(draftId: string): void {
      dismissed.add(draftId);
      publish({ persisted: store.snapshot().persisted.filter((row) => row.draftId !== draftId) });
    },
    dispose(): void {
      isDisposed = true;
      clearTimeout(timer);
      leave();
    },
  };
}
