/** Grey shapes where events will be, for reads that take long enough to be noticed. */
import type { CalendarGridMode } from './calendarModel.ts';
import { drawnBy } from './EventButtons.tsx';

const BODY_ROWS = 4;
const AGENDA_ROWS = 3;
/** Beside a narrow first one. */
const COLUMNS = { agenda: 2, day: 1, week: 7, month: 7 };

export function CalendarSkeleton({ mode }: { mode: CalendarGridMode }) {
  const isAgenda = mode === 'agenda';
  const columns = COLUMNS[mode];
  const rowCount = isAgenda ? AGENDA_ROWS : 1 + BODY_ROWS;
  return (
    <div
      className={isAgenda ? 'calendar-skeleton calendar-skeleton--agenda' : 'calendar-skeleton'}
      role="status"
      aria-live="polite"
      aria-label={isAgenda ? 'Loading your calendar' : 'Loading calendar'}
      style={drawnBy({ '--days': columns })}
    >
      <span className="tavren-visually-hidden">Loading your calendar…</span>
      {Array.from({ length: rowCount }, (_, row) => (
        // oxlint-disable-next-line react/no-array-index-key -- grey shapes, all alike
        <div key={row} aria-hidden="true">
          {Array.from({ length: 1 + columns }, (_, column) => (
            // oxlint-disable-next-line react/no-array-index-key -- as above
            <b key={column} />
          ))}
        </div>
      ))}
    </div>
  );
}
