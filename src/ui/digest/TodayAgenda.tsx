/** What today's calendars hold, at the edge of the brief. */
import { useEffect, useId, useMemo, useState, useSyncExternalStore } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { ADD_CALENDAR } from '../calendar/addCalendar.ts';
import { groupEventsByDay, type PlacedEvent } from '../calendar/arrangement.ts';
import { calendarLooks, type CalendarLooks } from '../calendar/calendarLooks.ts';
import { formatClock, formatEventTime, titleOf } from '../calendar/calendarModel.ts';
import { storeOfPage } from '../calendar/calendarOfPage.ts';
import { type CalendarState, isUnavailable, listedAccounts } from '../calendar/calendarStore.ts';
import { calendarErrorCopy, isSavedOnly, isSignInMissed } from '../calendar/calendarWords.ts';
import { drawnBy, eventKey } from '../calendar/EventButtons.tsx';
import type { DisplayEvent } from '../calendar/types.ts';
import { CalendarSignIn } from '../calendar/CalendarSignIn.tsx';
import { clockAt } from '../calendar/zoneClock.ts';
import { Button } from '../design/Button.tsx';
import { useClock } from '../useClock.ts';
import { keepFocus } from './keepFocus.ts';

/**
 * Receives the event as the calendar shows it; TodayAgenda passes it on unchanged from the click.
 */
export type OpenEvent = (event: DisplayEvent) => void;

/**
 * Connects the page's calendar store to the list: it subscribes, keeps the store attended while
 * mounted and passes the clock on. Events then draws from the snapshot alone.
 */
export function TodayAgenda({ onOpenEvent }: { onOpenEvent?: OpenEvent | undefined }) {
  // The initializer runs once, so the same store serves subscription, effects and retry for as
  // long as the agenda is mounted.
  const [store] = useState(storeOfPage);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const now = useClock();
  // What attend returns becomes the cleanup, so attending ends when the agenda is unmounted.
  useEffect(() => store.attend(), [store]);
  // Runs again with each new clock value, which keeps the store's idea of today in step with the
  // time shown here.
  useEffect(() => store.followClock(now), [store, now]);
  const { accounts } = useAccounts();
  const calendars = listedAccounts(state);
  // Worked out again only when one of the two lists is a new object, not on each tick of the
  // clock.
  const looks = useMemo(() => calendarLooks(calendars, accounts), [calendars, accounts]);
  const titleId = useId();
  return (
    <section className="today" aria-labelledby={titleId}>
      <h3 id={titleId}>Calendar</h3>
      <Events
        state={state}
        looks={looks}
        now={clockAt(now, '')}
        {...{ onOpenEvent }}
        onRetry={() => store.read(false)}
      />
    </section>
  );
}

interface EventsProps {
  state: CalendarState;
  looks: CalendarLooks;
  /** What the clock shows. */
  now: number;
  onOpenEvent: OpenEvent | undefined;
  onRetry(): unknown;
}

/**
 * Tests the unavailable calendar first, then loading, then draws the day. The order matters: an
 * empty list means “nothing scheduled” only after the first two are ruled out.
 */
function Events({ state, looks, now, onOpenEvent, onRetry }: EventsProps) {
  const { events, today, load, accounts } = state;
  const isWithoutCloud = isSavedOnly(state);
  // One day is asked for, so the first group is the whole answer. If there is none, ofToday falls
  // back to an empty list.
  const [day] = useMemo(() => groupEventsByDay(events, [today]), [events, today]);
  const ofToday = day?.events ?? [];
  if (load.kind === 'loaded' && isUnavailable(state)) {
    return (
      <div role="alert">
        <p>{calendarErrorCopy(load.cloud?.ok === false ? load.cloud.reason : '')}</p>
        <Button
          size="small"
          onClick={(event) => {
            // Before the retry, because reading again can replace this alert together with its
            // button.
            keepFocus(event);
            void onRetry();
          }}
        >
          Try again
        </Button>
      </div>
    );
  }
  // The shapes stand only while there is nothing to show and the load isn't finished. Events that
  // are already there are drawn at once, even if more may follow.
  if (ofToday.length === 0 && !(load.kind === 'loaded' && load.isDone)) {
    return (
      <div className="digest-shapes" role="status" aria-label="Loading your calendar">
        <b />
        <b />
        <b />
      </div>
    );
  }
  // The first timed event that starts after now; all-day events are passed over, as they have no
  // place on the clock. At 10:30, with an all-day event and others at 9:00, 11:00 and 14:00, this
  // is 2, and the line goes above 11:00.
  const nextAt = ofToday.findIndex(({ fromMs, isBand }) => !isBand && fromMs > now);
  // When nothing is left to come, findIndex gives -1 and the line moves to the end. An index
  // inside the list never equals its length, so the line is drawn once, either between events or
  // after the last.
  const isNow = (index: number) => index === (nextAt < 0 ? ofToday.length : nextAt);
  // Carries a key because it is placed in an array beside the event's own item.
  const nowLine = (
    <li key="now" className="today-now" aria-label={`Now: ${formatClock(now)}`}>
      {formatClock(now)}
    </li>
  );
  return (
    <>
      {isWithoutCloud && (
        <>
          <p>
            {ofToday.length > 0
              ? 'The cloud’s calendars can’t be reached. These are the events saved here.'
              : 'The cloud’s calendars can’t be reached, and no event of today is saved here.'}
          </p>
          {isSignInMissed(state) && <CalendarSignIn heirs=".brief" />}
        </>
      )}
      {ofToday.length === 0 && !isWithoutCloud && (
        <>
          <p>Nothing scheduled today.</p>
          {accounts.kind === 'listed' && accounts.accounts.length === 0 && (
            <Button size="small" onClick={ADD_CALENDAR.run}>
              {ADD_CALENDAR.label}
            </Button>
          )}
        </>
      )}
      {ofToday.length > 0 && (
        <ul>
          {ofToday.map((placed, index) => [
            isNow(index) && nowLine,
            <li key={eventKey(placed.event)} data-past={placed.untilMs <= now || undefined}>
              <EventOfToday {...{ placed, looks, onOpenEvent }} startMs={day!.startMs} />
            </li>,
          ])}
          {isNow(ofToday.length) && nowLine}
        </ul>
      )}
    </>
  );
}

interface EventOfTodayProps extends Pick<EventsProps, 'looks' | 'onOpenEvent'> {
  placed: PlacedEvent;
  /**
   * Start of the shown day, needed to recognise an event that began before it.
   */
  startMs: number;
}

/** As in the calendar its name is its one text; the styles write the rest. */
function EventOfToday({ placed, looks, startMs, onOpenEvent }: EventOfTodayProps) {
  const { event, fromMs, untilMs, isBand } = placed;
  // For an event that began before today its start would mislead, so the end is given: one from
  // 22:00 yesterday to 01:00 reads “until” and that end. An all-day event shows “All day” in
  // either case.
  const time = fromMs < startMs ? `until ${formatClock(untilMs)}` : formatClock(fromMs);
  // The label gives title and time together, since the visible time comes from an attribute and is
  // no text of the button. Without onOpenEvent a click does nothing.
  return (
    <button
      type="button"
      aria-label={`${titleOf(event)}, ${formatEventTime(event)}`}
      style={drawnBy({ '--account-color': looks(event.account).color })}
      onClick={() => onOpenEvent?.(event)}
    >
      <time data-text={isBand ? 'All day' : time} />
      <i />
      <span>
        {titleOf(event)}
        {event.location && <small data-text={event.location} />}
      </span>
    </button>
  );
}
