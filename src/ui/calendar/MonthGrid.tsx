/** A month in whole weeks. A day shows as much as it has room for, and counts the rest. */
import type { EventsOfDay } from './arrangement.ts';
import { formatGridDayHead, periodLabel } from './calendarModel.ts';
import { eventKey, isSelectedBy, MonthChip } from './EventButtons.tsx';
import { cellsOfWeek, MONTH_MAX_CHIPS, type MonthCell } from './monthCells.ts';
import type { PeriodViewProps } from './TimeGrid.tsx';

const DAYS_IN_WEEK = 7;
/** Those of the weekdays stand above all. */
const NAMES_PX = 24;
/** Of a day: its number, and then each line. */
const HEAD_PX = 26;
const ROW_PX = 20;

const weeksOf = (days: readonly EventsOfDay[]) =>
  Array.from({ length: days.length / DAYS_IN_WEEK }, (_, week) =>
    days.slice(week * DAYS_IN_WEEK, (week + 1) * DAYS_IN_WEEK),
  );

/** How many lines a day has room for. Until it is known how high the calendar is, as many as there may be. */
function roomOf(heightPx: number | null, weekCount: number): number {
  const ofWeek = heightPx === null ? Infinity : (heightPx - NAMES_PX) / weekCount;
  return Math.max(1, Math.min(Math.floor((ofWeek - HEAD_PX) / ROW_PX), MONTH_MAX_CHIPS));
}

export interface MonthGridProps extends PeriodViewProps {
  anchor: string;
  /** Of the place that it fills. */
  heightPx: number | null;
}

export function MonthGrid({ days, anchor, heightPx, ...props }: MonthGridProps) {
  const weeks = weeksOf(days);
  const rowCount = roomOf(heightPx, weeks.length);
  return (
    <div className="month" role="grid" aria-label={periodLabel({ mode: 'month', anchor })}>
      <div role="row">
        {days.slice(0, DAYS_IN_WEEK).map(({ day }) => (
          <span key={day} role="columnheader">
            {formatGridDayHead(day).weekday}
          </span>
        ))}
      </div>
      <div className="month-weeks" role="rowgroup">
        {weeks.map((week) => (
          <div key={week[0]!.day} role="row">
            {cellsOfWeek(week, rowCount).map((cell) => (
              <Cell key={cell.day} {...props} cell={cell} isOutside={!cell.day.startsWith(anchor.slice(0, 7))} />
            ))}
          </div>
        ))}
      </div>
    </div>
  );
}

interface CellProps extends Omit<PeriodViewProps, 'days'> {
  cell: MonthCell;
  isOutside: boolean;
}

function Cell({ cell, isOutside, today, scene, selected, onOpenDay }: CellProps) {
  const { day, rows, moreCount } = cell;
  const open = { type: 'button' as const, tabIndex: -1, 'data-day': day, onClick: () => onOpenDay(day) };
  return (
    <div role="gridcell" data-outside={isOutside || undefined} aria-current={day === today ? 'date' : undefined}>
      <button className="day-number" aria-label={`View ${day}`} {...open}>
        {Number(day.slice(8))}
      </button>
      {rows.map((chip, row) =>
        chip ? (
          <MonthChip
            key={eventKey(chip.placed.event)}
            placed={chip.placed}
            nameDays={chip.nameDays}
            day={cell}
            scene={scene}
            isSelected={isSelectedBy(selected, chip.placed)}
          />
        ) : (
          // oxlint-disable-next-line react/no-array-index-key -- it keeps a place free
          <i key={row} className="month-gap" />
        ),
      )}
      {moreCount > 0 && (
        <button className="more" {...open}>
          {`+${moreCount} more`}
        </button>
      )}
    </div>
  );
}
