/**
 * Keeps the latest of what the engine tells now and then, for pages that were not there to hear it: how full a mailbox is, what
 * its provider lets us read, and how the synchronisation of a calendar went.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';

type Report = EventOf<'mailbox_quota' | 'provider_capability_status' | 'calendar_sync_status'>;

const CALENDAR_ID = /^cal:/;

export function createLatestReports() {
  const latest = new Map<AccountId, Map<string, Report>>();
  const keep = (accountId: AccountId, subject: string, report: Report) => {
    latest.set(accountId, new Map(latest.get(accountId)).set(subject, report));
  };
  const all = (): Report[] => [...latest.values()].flatMap((reports) => [...reports.values()]);
  return {
    observe(event: EngineEvent): void {
      switch (event.event) {
        case 'account_state':
          if (event.state.state === 'removed') latest.delete(event.account_id);
          break;
        case 'calendar_accounts': {
          const ids = new Set(event.accounts.map(({ account_id }) => account_id));
          for (const id of latest.keys()) if (CALENDAR_ID.test(id) && !ids.has(id)) latest.delete(id);
          break;
        }
        case 'mailbox_quota':
          keep(event.account_id, 'quota', event);
          break;
        case 'provider_capability_status':
          keep(event.account_id, event.capability, event);
          break;
        case 'calendar_sync_status':
          keep(event.calendar_account_id, 'calendar events', event);
          break;
        default:
      }
    },
    all,
    ofCalendars: (): Report[] => all().filter(({ event }) => event === 'calendar_sync_status'),
  };
}
