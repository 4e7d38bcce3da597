/** Keeps the latest quota of each mailbox for pages that were not there to hear it: the engine reads it every half hour. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';

export function createQuotaReports() {
  const latest = new Map<AccountId, EventOf<'mailbox_quota'>>();
  return {
    observe(event: EngineEvent): void {
      if (event.event === 'account_state' && event.state.state === 'removed') latest.delete(event.account_id);
      if (event.event === 'mailbox_quota') latest.set(event.account_id, event);
    },
    all: (): EventOf<'mailbox_quota'>[] => [...latest.values()],
  };
}
