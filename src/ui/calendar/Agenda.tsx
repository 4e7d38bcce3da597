/** What is ahead, day by day. Only as much is drawn as somebody has come near to. */
import { useId, useState, useSyncExternalStore, type UIEvent } from 'react';
import type { EventsOfDay } from './arrangement.ts';
import { formatDayHeading, formatShortDay, sameEvent } from './calendarModel.ts';
import { AgendaEvent, eventKey, isSelectedBy } from './EventButtons.tsx';
import type { PeriodViewProps } from './TimeGrid.tsx';
import type { DisplayEvent } from './types.ts';

const ROW_PX = 36;
/** Each time the end comes near. Before, there are as many as the window could hold. */
const ROWS_AT_ONCE = 40;
const NEAR_PX = 1500;

const rowsInWindow = () => Math.ceil(innerHeight / ROW_PX);
function followSize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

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

/** As many as it takes to have the event among them. */
function rowsUntil(event: DisplayEvent | null, days: readonly EventsOfDay[]): number {
  if (!event) return 0;
  return 1 + days.flatMap(({ events }) => events).findIndex((placed) => sameEvent(placed.event, event));
}

export function Agenda({ days, today, scene, selected }: Omit<PeriodViewProps, 'onOpenDay'>) {
  const [furtherRows, setFurtherRows] = useState(0);
  const mostRows = useSyncExternalStore(followSize, rowsInWindow) + furtherRows;
  const id = useId();
  const drawn = firstRows(days, Math.max(mostRows, rowsUntil(selected, days)));
  const count = days.reduce((sum, { events }) => sum + events.length, 0);
  const drawOn = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent<HTMLElement>) => {
    const isNearEnd = scrollTop + clientHeight + NEAR_PX > scrollHeight;
    if (isNearEnd && mostRows < count) setFurtherRows(furtherRows + ROWS_AT_ONCE);
  };
  return (
    <div className="agenda" onScroll={drawOn}>
      {drawn.map((ofDay) => {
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
