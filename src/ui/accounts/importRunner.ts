/** Follows one import of mail: the engine does the work and reports it in events that carry the request's number. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import type { CancelImportResult, StartImportResult } from '../../../bridge/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';
import {
  IMPORT_ABANDONED_MESSAGE,
  IMPORT_CANCELLED_MESSAGE,
  IMPORT_ERASED_MESSAGE,
  type ImportCounts,
  type ImportProgressTick,
  WantedEnd,
} from './importProgress.ts';
import type { ImportSource } from './importSource.ts';

/**
 * The promise done settles once: with the counts, with WantedEnd if the import was cancelled or
 * mail was being erased, or with a plain Error. Calling cancel only asks; the end still arrives
 * through done.
 */
export interface ImportRunner {
  requestId: number;
  subscribe(listener: (tick: ImportProgressTick) => void): () => void;
  done: Promise<ImportCounts>;
  cancel(): Promise<CancelImportResult>;
  /** Stops following the import, which goes on. */
  dispose?(): void;
}

export type StartImport = (source: ImportSource) => Promise<ImportRunner>;

export interface ImportBridge {
  accounts: {
    startImport(accountId: AccountId, sourcePath: string): Promise<StartImportResult>;
    cancelImport(accountId: AccountId): Promise<CancelImportResult>;
  };
  live: { onEngineEvent(listener: (event: EngineEvent) => void): () => void };
}

export function makeImportRunner(accountId: AccountId, bridge: ImportBridge = getBridge()): StartImport {
  const { accounts, live } = bridge;
  return async (source) => {
    const answer = await accounts.startImport(accountId, source.path);
    if (!answer.accepted) throw new Error(answer.error || 'Import rejected');
    const { requestId } = answer;
    if (requestId === undefined) throw new Error('Import rejected');

    const listeners = new Set<(tick: ImportProgressTick) => void>();
    const outcome = Promise.withResolvers<ImportCounts>();
    // Whoever left before the end awaits no outcome.
    outcome.promise.catch(() => {});
    // The outcome takes its counts from the last import_progress event, not from task_result. If
    // no progress was reported, a good end gives zeros.
    let counts: ImportCounts = { imported: 0, skipped: 0, failed: 0 };
    let isCancelled = false;

    // Events of other requests arrive here too, hence the comparison of request ids.
    const unsubscribe = live.onEngineEvent((event) => {
      if (event.event === 'import_progress' && event.request_id === requestId) {
        const { imported, skipped, failed } = event;
        counts = { imported, skipped, failed };
        // Stays true once set: the task_result that follows is judged by it, and a later progress
        // event in another phase must not turn a cancellation into a failure.
        isCancelled ||= event.phase === 'cancelled';
        const tick = tickOf(event);
        for (const listener of listeners) listener(tick);
      } else if (event.event === 'task_result' && event.request_id === requestId) {
        unsubscribe();
        if (event.ok) outcome.resolve(counts);
        else if (isCancelled) outcome.reject(new WantedEnd(IMPORT_CANCELLED_MESSAGE));
        else outcome.reject(new Error(event.error || 'Import failed'));
      } else if (event.event === 'mail_erasing') {
        // No request id is compared here: the erasing of local mail ends whichever import is being
        // followed.
        unsubscribe();
        outcome.reject(new WantedEnd(IMPORT_ERASED_MESSAGE));
      }
    });

    return {
      requestId,
      subscribe(listener) {
        // Earlier ticks aren't replayed; a listener hears only those that come after it joined.
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      done: outcome.promise,
      // Goes by account, not by request id, and leaves the outcome open until an event settles it.
      cancel: () => accounts.cancelImport(accountId),
      dispose() {
        unsubscribe();
        listeners.clear();
        // Without this, whoever awaits done would wait forever, as no event can settle it after
        // unsubscribing. Once the outcome is settled, it does nothing.
        outcome.reject(new Error(IMPORT_ABANDONED_MESSAGE));
      },
    };
  };
}

const tickOf = (event: EventOf<'import_progress'>): ImportProgressTick => ({
  messagesDone: event.messages_done,
  messagesTotal: event.messages_total,
  imported: event.imported,
  skipped: event.skipped,
  failed: event.failed,
  currentFile: event.current_file,
  bytesDone: event.bytes_done,
  bytesTotal: event.bytes_total,
  etaSecs: event.eta_secs ?? undefined,
});
