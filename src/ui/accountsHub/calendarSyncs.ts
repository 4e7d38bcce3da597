/** How the calendars of each account were last heard to be doing, and the words for it. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { formatLastSynced } from '../accountStatus/freshness.ts';
import { createStore } from '../createStore.ts';

export interface CalendarSyncSnapshot {
  /** `ok`, `syncing`, `error` or `backoff`. */
  state: string;
  lastOkMs: number | null;
  errorClass: string | null;
  nextRetryMs: number | null;
}

const syncSnapshotOf = (event: EventOf<'calendar_sync_status'>): CalendarSyncSnapshot => ({
  state: event.state,
  lastOkMs: event.last_ok_ms ?? null,
  errorClass: event.error_class ?? null,
  nextRetryMs: event.next_retry_ms ?? null,
});

export type CalendarSyncs = ReadonlyMap<AccountId, CalendarSyncSnapshot>;

const { snapshot, subscribe, set } = createStore<CalendarSyncs>(new Map());

/** The page's one store. The live account store hands it every event of the engine, so views that open late know too. */
export const calendarSyncs = {
  snapshot,
  subscribe,
  push(event: EngineEvent): void {
    if (event.event !== 'calendar_sync_status') return;
    set(new Map(snapshot()).set(event.calendar_account_id, syncSnapshotOf(event)));
  },
};

const ERROR_CLASSES: Partial<Record<string, string>> = {
  auth: 'sign-in failed',
  network: 'server not reached',
  tls: 'its certificate isn’t trusted',
  busy: 'server is busy',
  full: 'no space left on the server',
  not_found: 'calendar not found',
  refused: 'server refused',
  strange: 'the answer is no calendar',
};

/** Such as "5 min ago". */
export const timeAgo = (thenMs: number, now: number): string => formatLastSynced(thenMs, now)!.replace('Just', 'just');

export function syncBadgeText({ state, lastOkMs, errorClass, nextRetryMs }: CalendarSyncSnapshot, now: number): string {
  const fault = errorClass && (ERROR_CLASSES[errorClass] ?? errorClass.replaceAll('_', ' '));
  switch (state) {
    case 'ok':
      return lastOkMs === null ? 'Synced' : `Synced ${timeAgo(lastOkMs, now)}`;
    case 'syncing':
      return 'Syncing…';
    case 'backoff': {
      const trouble = fault ? `Sync paused (${fault})` : 'Sync paused';
      // Made each time, because the computer may be in another time zone by now.
      const clock = localTimeFormat({ hour: '2-digit', minute: '2-digit' });
      return nextRetryMs === null ? trouble : `${trouble} — retrying at ${clock.format(nextRetryMs)}`;
    }
    default:
      return fault ? `Sync failed — ${fault}` : 'Sync failed';
  }
}
