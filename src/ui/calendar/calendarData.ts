/** What comes over the bridge, in the forms that the calendar's views use. */
import type { CalendarWriteAccount, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { EventOf } from '../../engine/events.ts';
import { formatLastSynced } from '../accountStatus/freshness.ts';
import { formatClock } from './calendarModel.ts';
import type { DisplayEvent } from './types.ts';
import { clockAt } from './zoneClock.ts';

export const accountLabel = ({ displayName, email, accountId }: CalendarWriteAccount): string =>
  displayName?.trim() || email?.trim() || accountId;

export const isWritable = ({ writeEnabled, readOnlyProvider }: CalendarWriteAccount): boolean =>
  writeEnabled && !readOnlyProvider;

/** `account` is the calendar account that it came from. Events of a mailbox's own calendar have none. */
export function wireToDisplayEvent(record: CalendarEventWire, account?: CalendarWriteAccount): DisplayEvent {
  const { attendees } = record;
  return {
    eventId: record.event_id,
    account: record.account_id,
    provider: account?.provider ?? '',
    title: record.subject,
    location: record.location,
    organizer: record.organizer_email,
    startTime: record.start,
    endTime: record.end,
    isAllDay: record.all_day,
    attendees,
    attendeeCount: record.attendee_count ?? attendees.length,
    notes: record.notes ?? '',
    etag: record.etag,
    localAccountId: account?.accountId ?? null,
    repeats: record.repeats === true,
    isReadOnly: record.read_only === true,
    source: 'local',
  };
}

export const platformToDisplayEvent = (event: PlatformCalendarEvent): DisplayEvent => ({
  ...event,
  attendees: [],
  attendeeCount: 0,
  notes: '',
  etag: null,
  localAccountId: null,
  repeats: false,
  isReadOnly: true,
  source: 'platform',
});

/** How the calendars of one account were last heard to be doing. */
export interface CalendarSyncSnapshot {
  /** `ok`, `syncing`, `error` or `backoff`. */
  state: string;
  lastOkMs: number | null;
  errorClass: string | null;
  nextRetryMs: number | null;
}

export const syncSnapshotOf = (event: EventOf<'calendar_sync_status'>): CalendarSyncSnapshot => ({
  state: event.state,
  lastOkMs: event.last_ok_ms ?? null,
  errorClass: event.error_class ?? null,
  nextRetryMs: event.next_retry_ms ?? null,
});

export type CalendarSyncs = ReadonlyMap<AccountId, CalendarSyncSnapshot>;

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
      return nextRetryMs === null ? trouble : `${trouble} — retrying at ${formatClock(clockAt(nextRetryMs, ''))}`;
    }
    default:
      return fault ? `Sync failed — ${fault}` : 'Sync failed';
  }
}
