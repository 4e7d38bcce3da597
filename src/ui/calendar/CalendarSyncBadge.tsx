/** How the calendars of one account are doing. */
import { TICK_MS, useClock } from '../useClock.ts';
import { syncBadgeText, type CalendarSyncSnapshot } from '../accountsHub/calendarSyncs.ts';

export interface CalendarSyncBadgeProps {
  label: string;
  snapshot: CalendarSyncSnapshot;
  /** By default the present. */
  nowMs?: number;
}

export function CalendarSyncBadge({ label, snapshot, nowMs }: CalendarSyncBadgeProps) {
  const clock = useClock();
  const text = syncBadgeText(snapshot, nowMs ?? clock + TICK_MS);
  const { state } = snapshot;
  // That all is well is not said aloud anew with each minute.
  const live = state === 'ok' || state === 'syncing' ? 'off' : 'polite';
  return (
    <p className="sync-badge" role="status" aria-live={live} data-state={state} aria-label={`${label}: ${text}`}>
      {`${label} — ${text}`}
    </p>
  );
}
