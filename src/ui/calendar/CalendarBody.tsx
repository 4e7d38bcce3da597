/** The events of the period that was read, or why there are none to be seen. */
import { useEffect, useMemo, useRef, useState, type RefObject } from 'react';
import { Button } from '../design/Button.tsx';
import { useFocusHeir } from '../design/focusHeir.ts';
import { EmptyState } from '../design/EmptyState.tsx';
import { ADD_CALENDAR } from './addCalendar.ts';
import { Agenda } from './Agenda.tsx';
import { arrangePeriod } from './arrangement.ts';
import type { CalendarLooks } from './calendarLooks.ts';
import { CalendarSkeleton } from './CalendarSkeleton.tsx';
import type { CalendarState, CalendarStore, LoadedPeriod } from './calendarStore.ts';
import { CalendarUnavailable } from './CalendarUnavailable.tsx';
import type { EventScene } from './EventButtons.tsx';
import { MonthGrid } from './MonthGrid.tsx';
import { TimeGrid } from './TimeGrid.tsx';
import { useBodyKeyboard } from './useBodyKeyboard.ts';
import { clockAt } from './zoneClock.ts';

export interface CalendarBodyProps {
  store: CalendarStore;
  state: CalendarState;
  looks: CalendarLooks;
  /** The cloud has an answer to this no more, so that no day may be called free. */
  isWithoutCloud: boolean;
  /** To the minute. */
  now: number;
  /** Of the tab that it belongs to. */
  tabId: string;
}

/** It mostly opens as high as it was, and a month is then drawn once. */
let lastHeightPx: number | null = null;

/** Told by the browser when it has laid out the page, so that nobody makes it do so earlier. */
function useHeight(ref: RefObject<HTMLElement | null>): number | null {
  const [heightPx, setHeight] = useState(lastHeightPx);
  useEffect(() => {
    if (!('ResizeObserver' in window)) return undefined;
    const observer = new ResizeObserver(([entry]) => {
      lastHeightPx = entry!.contentRect.height;
      setHeight(lastHeightPx);
    });
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, [ref]);
  return heightPx;
}

export function CalendarBody({ store, state, looks, isWithoutCloud, now, tabId }: CalendarBodyProps) {
  const { load, mode } = state;
  const bodyRef = useRef<HTMLDivElement>(null);
  const heightPx = useHeight(bodyRef);
  const keyboard = useBodyKeyboard(bodyRef, store, state);
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the arrows go through what lies in it
    <div ref={bodyRef} className="calendar-body" role="tabpanel" aria-labelledby={tabId} tabIndex={-1} {...keyboard}>
      {load.kind === 'loading' && <CalendarSkeleton mode={mode} />}
      {load.kind === 'loaded' && <Loaded {...{ store, state, looks, isWithoutCloud, now, load, heightPx }} />}
    </div>
  );
}

/** It goes by itself once a calendar that was just added is known, perhaps with the keyboard. */
function AddCalendar() {
  const ref = useRef<HTMLButtonElement>(null);
  useFocusHeir(ref, '.calendar-body');
  return (
    <Button ref={ref} onClick={ADD_CALENDAR.run}>
      {ADD_CALENDAR.label}
    </Button>
  );
}

interface LoadedProps extends Omit<CalendarBodyProps, 'tabId'> {
  load: LoadedPeriod;
  heightPx: number | null;
}

function Loaded({ store, state, looks, isWithoutCloud, now, load, heightPx }: LoadedProps) {
  const { events, selected, today } = state;
  const { mode, anchor, zone } = load.period;
  const days = arrangePeriod(events, load.period);
  const isMixed = useMemo(() => events.some(({ account }) => account !== events[0]!.account), [events]);
  const scene = useMemo(
    (): EventScene => ({ looks, zone, nowMs: clockAt(now, zone), isMixed, onSelect: store.select }),
    [looks, zone, now, isMixed, store],
  );
  if (load.cloud?.ok === false && load.local === null) {
    return <CalendarUnavailable reason={load.cloud.reason} onRetry={() => void store.read(false)} />;
  }
  if (days.every(({ events: ofDay }) => ofDay.length === 0)) {
    if (!load.isDone) return <CalendarSkeleton mode={mode} />;
    if (isWithoutCloud) {
      return <EmptyState title="No saved events." hint="Your cloud calendars may have some for this period." />;
    }
    return (
      <EmptyState
        title="Nothing scheduled."
        hint="No events on your connected calendars for this period."
        visual={{ state: 'calendar_empty' }}
        action={state.accounts.kind === 'listed' && state.accounts.accounts.length === 0 && <AddCalendar />}
      />
    );
  }
  const shared = { days, today, scene, selected };
  switch (mode) {
    case 'agenda':
      return <Agenda key={anchor} {...shared} />;
    case 'month':
      return <MonthGrid {...shared} anchor={anchor} heightPx={heightPx} onOpenDay={store.openDay} />;
    case 'day':
      return <TimeGrid key="day" {...shared} onOpenDay={store.openAgenda} />;
    case 'week':
      return <TimeGrid key="week" {...shared} onOpenDay={store.openDay} />;
  }
}
