/** Keeps how each account's synchronisation last went, for pages that were not there to hear it. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';

type SyncReport = EventOf<'sync_status'>;

const isVerdict = ({ state: { state } }: SyncReport) => state === 'idle' || state === 'error';

export function createSyncReports(now: () => number) {
  /** The last verdict, and what came after it: a new attempt does not yet mend a fault. */
  const reports = new Map<AccountId, SyncReport[]>();

  return {
    observe(event: EngineEvent): void {
      if (event.event === 'account_state' && event.state.state === 'removed') reports.delete(event.account_id);
      if (event.event !== 'sync_status') return;
      const report = { ...event, said_ms: now() };
      const earlier = event.state.starts_over ? undefined : reports.get(event.account_id);
      const verdict = earlier?.findLast(isVerdict);
      reports.set(event.account_id, isVerdict(report) || !verdict ? [report] : [verdict, report]);
    },
    all: (): SyncReport[] => [...reports.values()].flat(),
  };
}
