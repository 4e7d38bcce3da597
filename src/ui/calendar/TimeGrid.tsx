/** A day or a week by its hours. Whole days stand above them. */
import { useLayoutEffect, useRef } from 'react';
import { bandsOf, blocksOfDay, type Band, type EventsOfDay } from './arrangement.ts';
import {
  formatGridDayHead,
  formatHourLabel,
  fractionOfDay,
  GRID_HOUR_START,
  GRID_TOTAL_HOURS,
} from './calendarModel.ts';
import {
  BandEvent,
  describedByDay,
  drawnBy,
  drawnInDay,
  eventKey,
  HourEvent,
  isSelectedBy,
  type EventScene,
} from './EventButtons.tsx';
import type { DisplayEvent } from './types.ts';

export interface PeriodViewProps {
  days: readonly EventsOfDay[];
  today: string;
  scene: EventScene;
  selected: DisplayEvent | null;
  /** Shows all of a day of which only a part has room. */
  onOpenDay(day: string): void;
}

/** The hour that stands at the top at first. */
const OPENS_AT = 7;
const MOST_BANDS = { week: 3, day: 6 };
/** Side by side with more, none of them could be read. */
const LANES = { week: { most: 3, crowded: 2 }, day: { most: 6, crowded: 6 } };

/** Of a day of the week: less than that holds no time beside a name. */
const NARROW = 0.4;

/** A line for each. At the first, the day begins. */
const hourLabels = () =>
  Array.from({ length: GRID_TOTAL_HOURS }, (_, hour) => (hour === 0 ? '' : formatHourLabel(GRID_HOUR_START + hour)));

/** Scrolls no further than it takes to have the current time in sight. */
export const showNow = (within: ParentNode): void =>
  within.querySelector('.now')?.scrollIntoView?.({ block: 'nearest' });

export function TimeGrid({ days, today, scene, selected, onOpenDay }: PeriodViewProps) {
  const hoursRef = useRef<HTMLDivElement>(null);
  const size = days.length > 1 ? 'week' : 'day';
  useLayoutEffect(() => {
    const hours = hoursRef.current!;
    // A little of the hour before shows that there is more.
    hours.scrollTop = (hours.scrollHeight / GRID_TOTAL_HOURS) * OPENS_AT - 10;
  }, []);
  const hasToday = days.some(({ day }) => day === today);
  // In the afternoon, further down.
  useLayoutEffect(() => {
    if (hasToday) showNow(hoursRef.current!);
  }, [hasToday]);

  return (
    <div className="time-grid" style={drawnBy({ '--days': days.length })}>
      <div className="day-heads">
        {days.map(({ day }) => {
          const { weekday, day: number } = formatGridDayHead(day);
          return (
            <h4 key={day} aria-current={day === today ? 'date' : undefined}>
              {weekday} <b>{number}</b>
            </h4>
          );
        })}
      </div>
      <AllDay {...{ days, scene, selected, onOpenDay }} mostRows={MOST_BANDS[size]} />
      <div ref={hoursRef} className="hours">
        <p aria-hidden="true">{hourLabels().join('\n')}</p>
        {days.map((ofDay) => (
          <div key={ofDay.day} className="hours-of-day" data-today={ofDay.day === today || undefined}>
            {blocksOfDay(ofDay, LANES[size], selected).map(({ placed, count, ...place }) =>
              placed ? (
                <HourEvent
                  key={eventKey(placed.event)}
                  {...{ placed, scene, day: ofDay, ...place }}
                  isNarrow={size === 'week' && place.width / place.lanes < NARROW}
                  isSelected={isSelectedBy(selected, placed)}
                />
              ) : (
                <button
                  key={`more from ${place.fromHour}`}
                  type="button"
                  className="calendar-event more"
                  tabIndex={-1}
                  {...describedByDay(ofDay.day)}
                  data-day={ofDay.day}
                  style={drawnInDay(place)}
                  onClick={() => onOpenDay(ofDay.day)}
                >
                  {`+${count} more`}
                </button>
              ),
            )}
            {ofDay.day === today && <i className="now" style={{ top: `${fractionOfDay(scene.nowMs) * 100}%` }} />}
          </div>
        ))}
      </div>
    </div>
  );
}

function AllDay({ days, scene, selected, onOpenDay, mostRows }: Omit<PeriodViewProps, 'today'> & { mostRows: number }) {
  // One more than that fits too, in the line that would count it.
  const all = bandsOf(days, mostRows + 1);
  const countOf = (bands: readonly Band[], at: number) =>
    bands.reduce((count, { first, last }) => count + Number(first <= at && at <= last), 0);
  const missing = (bands: readonly Band[]) =>
    days.map(({ events }, at) => events.filter(({ isBand }) => isBand).length - countOf(bands, at));
  const isCrowded = missing(all).some((count) => count > 0);
  const bands = isCrowded ? all.filter(({ row }) => row < mostRows) : all;
  const more = missing(bands);
  return (
    <div className="all-day" role="group" aria-label="All day">
      <span aria-hidden="true">All day</span>
      {bands.map(({ placed, first, last, row }) => (
        <BandEvent
          key={eventKey(placed.event)}
          {...{ placed, scene, day: days[first]! }}
          isSelected={isSelectedBy(selected, placed)}
          gridArea={`${row + 1} / ${first + 2} / auto / ${last + 3}`}
        />
      ))}
      {more.map(
        (count, at) =>
          count > 0 && (
            <button
              key={days[at]!.day}
              type="button"
              className="more"
              tabIndex={-1}
              {...describedByDay(days[at]!.day)}
              data-day={days[at]!.day}
              style={{ gridArea: `${mostRows + 1} / ${at + 2}` }}
              onClick={() => onOpenDay(days[at]!.day)}
            >
              {`+${count} more`}
            </button>
          ),
      )}
    </div>
  );
}
