/**
 * Keeps the latest of what the engine tells at most every half hour, for pages that were not there to hear it: how full a
 * mailbox is, and what its provider lets us read.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';

type Report = EventOf<'mailbox_quota'> | EventOf<'provider_capability_status'>;

export function createLatestReports() {
  const latest = new Map<AccountId, Map<string, Report>>();
  const keep = (subject: string, report: Report) => {
    latest.set(report.account_id, new Map(latest.get(report.account_id)).set(subject, report));
  };
  return {
    observe(event: EngineEvent): void {
      if (event.event === 'account_state' && event.state.state === 'removed') latest.delete(event.account_id);
      if (event.event === 'mailbox_quota') keep('quota', event);
      if (event.event === 'provider_capability_status') keep(event.capability, event);
    },
    all: (): Report[] => [...latest.values()].flatMap((reports) => [...reports.values()]),
  };
}
