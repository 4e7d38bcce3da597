/** A month in whole weeks. A day shows as much as it has room for, and counts the rest. */
import { useLayoutEffect, useRef } from 'react';
import type { EventsOfDay } from './arrangement.ts';
import { formatDay, formatGridDayHead, isInPeriod, periodLabel } from './calendarModel.ts';
import { describedByDay, eventKey, isSelectedBy, MonthChip } from './EventButtons.tsx';
import { cellsOfWeek, MONTH_MAX_CHIPS, type MonthCell } from './monthCells.ts';
import type { PeriodViewProps } from './TimeGrid.tsx';

const DAYS_IN_WEEK = 7;
/** Those of the weekdays stand above all. */
const NAMES_PX = 24;
/** Of a day: its number, and then each line. */
const HEAD_PX = 26;
/**
 * Rows are reckoned from these heights and not measured, so the styles have to keep to them.
 * Otherwise lines are cut off or room stays empty.
 */
const ROW_PX = 20;

/**
 * Expects whole weeks: 35 days give five rows. Days beyond the last full week would be left out
 * without a word.
 */
const weeksOf = (days: readonly EventsOfDay[]) =>
  Array.from({ length: days.length / DAYS_IN_WEEK }, (_, week) =>
    days.slice(week * DAYS_IN_WEEK, (week + 1) * DAYS_IN_WEEK),
  );

/** With the line that counts the rest. */
const LEAST_ROWS = MONTH_MAX_CHIPS + 1;

/** How many lines a day has room for. */
const roomOf = (heightPx: number, weekCount: number): number =>
  Math.floor(((heightPx - NAMES_PX) / weekCount - HEAD_PX) / ROW_PX);

export interface MonthGridProps extends PeriodViewProps {
  /**
   * A day of the month that is shown. Its first seven characters, year and month, tell which cells
   * lie outside.
   */
  anchor: string;
  /** Of the place that it fills. */
  heightPx: number | null;
}

export function MonthGrid({ days, anchor, heightPx, ...props }: MonthGridProps) {
  const ref = useRef<HTMLDivElement>(null);
  const weeks = weeksOf(days);
  // With 724 px and five weeks, each has (724 − 24) / 5 = 140 px. Less the 26 of the head, that is
  // 114, or five lines of 20. A height not yet known counts as 0 and comes out negative, so the
  // least number holds.
  const rowCount = Math.max(roomOf(heightPx ?? 0, weeks.length), LEAST_ROWS);
  const cells = weeks.map((week) => cellsOfWeek(week, rowCount, props.selected));
  // The fullest day sets the height of its week: three events and the line for the rest need 26 +
  // 4 × 20 = 106 px.
  const leastPx = cells.map((week) => HEAD_PX + ROW_PX * Math.max(...week.map(lineCount)));
  // Before the height is known nothing exceeds it, so nothing scrolls on a guess.
  const isHigher = NAMES_PX + leastPx.reduce((sum, px) => sum + px, 0) > (heightPx ?? Infinity);
  const hasToday = isInPeriod(props.today, { mode: 'month', anchor });
  // Before the browser paints, so that no jump is seen. It runs again only when one of the two
  // changes; otherwise each new event or selection would pull a reader back to today.
  useLayoutEffect(() => {
    if (isHigher && hasToday) ref.current!.querySelector('[aria-current]')?.scrollIntoView?.({ block: 'nearest' });
  }, [isHigher, hasToday]);
  return (
    <div ref={ref} className="month" role="grid" aria-label={periodLabel({ mode: 'month', anchor })}>
      <div role="row">
        {days.slice(0, DAYS_IN_WEEK).map(({ day }) => (
          <span key={day} role="columnheader">
            {formatGridDayHead(day).weekday}
          </span>
        ))}
      </div>
      {cells.map((week, at) => (
        <div key={week[0]!.day} role="row" style={{ minHeight: leastPx[at] }}>
          {week.map((cell) => (
            <Cell key={cell.day} {...props} cell={cell} isOutside={!cell.day.startsWith(anchor.slice(0, 7))} />
          ))}
        </div>
      ))}
    </div>
  );
}

/**
 * Gaps count too, as they take up a line like an event does.
 */
const lineCount = ({ rows, moreCount }: MonthCell): number => rows.length + Number(moreCount > 0);

interface CellProps extends Omit<PeriodViewProps, 'days'> {
  cell: MonthCell;
  isOutside: boolean;
}

function Cell({ cell, isOutside, today, scene, selected, onOpenDay }: CellProps) {
  const { day, rows, moreCount } = cell;
  // Shared by the number and the line that counts the rest, so both open the same day. `data-day`
  // is where the key handler of the calendar finds the day for a new event.
  const open = { type: 'button' as const, tabIndex: -1, 'data-day': day, onClick: () => onOpenDay(day) };
  // The number loses its leading zero: a key that ends in `05` is shown as 5.
  return (
    <div role="gridcell" data-outside={isOutside || undefined} aria-current={day === today ? 'date' : undefined}>
      <button className="day-number" aria-label={`View ${formatDay(day)}`} {...open}>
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
        <button className="more" {...describedByDay(day)} {...open}>
          {`+${moreCount} more`}
        </button>
      )}
    </div>
  );
}
