/** What is ahead, day by day. Only as much is drawn as somebody has come near to. */
import { useId, useState, type UIEvent } from 'react';
import type { EventsOfDay } from './arrangement.ts';
import { formatDayHeading, formatShortDay } from './calendarModel.ts';
import { AgendaEvent, eventKey, isSelectedBy } from './EventButtons.tsx';
import type { PeriodViewProps } from './TimeGrid.tsx';

/** At first, and each time the end comes near. */
const ROWS_AT_ONCE = 40;
const NEAR_PX = 1500;

/** Of the days with events, so many events as are to be drawn. */
function firstRows(days: readonly EventsOfDay[], mostRows: number): EventsOfDay[] {
  const shown: EventsOfDay[] = [];
  let left = mostRows;
  for (const day of days) {
    if (left <= 0) break;
    if (day.events.length === 0) continue;
    shown.push(day.events.length > left ? { ...day, events: day.events.slice(0, left) } : day);
    left -= day.events.length;
  }
  return shown;
}

export function Agenda({ days, today, scene, selected }: Omit<PeriodViewProps, 'onOpenDay'>) {
  const [mostRows, setMostRows] = useState(ROWS_AT_ONCE);
  const id = useId();
  const count = days.reduce((sum, { events }) => sum + events.length, 0);
  const drawOn = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent<HTMLElement>) => {
    const isNearEnd = scrollTop + clientHeight + NEAR_PX > scrollHeight;
    if (isNearEnd && mostRows < count) setMostRows(mostRows + ROWS_AT_ONCE);
  };
  return (
    <div className="agenda" onScroll={drawOn}>
      {firstRows(days, mostRows).map((ofDay) => {
        const { day, events } = ofDay;
        const heading = formatDayHeading(day, today);
        const date = formatShortDay(day);
        return (
          <section key={day}>
            <h4 id={id + day} aria-current={day === today ? 'date' : undefined}>
              {heading}
              {heading !== date && <span>{` ${date}`}</span>}
            </h4>
            <ul aria-labelledby={id + day}>
              {events.map((placed) => (
                <li key={eventKey(placed.event)}>
                  <AgendaEvent placed={placed} day={ofDay} scene={scene} isSelected={isSelectedBy(selected, placed)} />
                </li>
              ))}
            </ul>
          </section>
        );
      })}
    </div>
  );
}
