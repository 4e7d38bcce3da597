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
  return (
    <p className="sync-badge" role="status" data-state={snapshot.state} aria-label={`${label}: ${text}`}>
      {`${label} — ${text}`}
    </p>
  );
}
