/** What is ahead, from every connected calendar: those of the cloud and those that this computer keeps. */
import { useEffect, useId, useMemo, useRef, useState, useSyncExternalStore, type KeyboardEvent } from 'react';
import { commandKey } from '../../shared/commandKey.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { calendarSyncs, type CalendarSyncs } from '../accountsHub/calendarSyncs.ts';
import { IconButton } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { TICK_MS, useClock } from '../useClock.ts';
import { CalendarBar } from './CalendarBar.tsx';
import { CalendarBody } from './CalendarBody.tsx';
import { calendarLooks } from './calendarLooks.ts';
import type { CalendarGridMode } from './calendarModel.ts';
import { CalendarSide } from './CalendarSide.tsx';
import { CalendarSignIn } from './CalendarSignIn.tsx';
import { storeOfPage } from './calendarOfPage.ts';
import { listedAccounts, type CalendarAccountsState } from './calendarStore.ts';
import { isCut, isSavedOnly, isSignInMissed, savedEventsNote, statusLine } from './calendarWords.ts';
import { EventDialogs } from './event/EventDialogs.tsx';
import { eventDeskOf } from './event/eventDesk.ts';
import { NewEventButton } from './event/NewEventButton.tsx';
import { WaitingEvents } from './event/WaitingEvents.tsx';
import { showNow } from './TimeGrid.tsx';
import { useSideDrawer } from './useSideDrawer.ts';
import { useWantedEvent } from './useWantedEvent.ts';
import { takeNewEventKey } from './wantedEvent.ts';
import { MINUTE_MS } from './zoneClock.ts';
import './calendar.css';

export type CalendarViewProps = object;

/**
 * Where a letter is meant as text. Checkboxes take no letters, so the shortcuts go on working
 * while one of them has the focus.
 */
const TYPING = 'input:not([type="checkbox"]), select, textarea, [role="dialog"]';

/** Of removed accounts nobody wants to hear any more. */
function useSyncsOf(accounts: CalendarAccountsState, mailboxes: readonly AccountSummary[]): CalendarSyncs {
  const syncs = useSyncExternalStore(calendarSyncs.subscribe, calendarSyncs.snapshot);
  return useMemo(() => {
    // Until the accounts are listed, nobody can tell a removed one from one not yet heard of, so
    // nothing is left out.
    if (accounts.kind !== 'listed') return syncs;
    // Both lists count, since the statuses may be of calendars or of mailboxes. With only the
    // first, those of the mailboxes would be dropped.
    const known = new Set([...accounts.accounts, ...mailboxes].map(({ accountId }) => accountId));
    return new Map([...syncs].filter(([accountId]) => known.has(accountId)));
  }, [syncs, accounts, mailboxes]);
}

/**
 * The store holds what is shown. Its snapshot goes down to the bar, the side and the body, which
 * get the store as well to act on it, and each change comes back as a new snapshot. Only the
 * clock, the accounts, the sync statuses and the drawer come from elsewhere.
 */
export function CalendarView(_props: CalendarViewProps) {
  // Passed and not called, so that React asks for it once and this view keeps the same store
  // however often it is drawn.
  const [store] = useState(storeOfPage);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const now = useClock();
  // What `attend` returns is run when the view goes. It stands before `followClock`, as effects
  // run in this order, so the store is attended before it first hears the time.
  useEffect(() => store.attend(), [store]);
  useEffect(() => store.followClock(now), [store, now]);
  useWantedEvent(store);
  const { accounts: mailboxes } = useAccounts();
  // Worked out once for the status line, the note and the body, so that they cannot disagree about
  // the cloud.
  const isWithoutCloud = isSavedOnly(state);
  const calendars = listedAccounts(state);
  const syncs = useSyncsOf(state.accounts, mailboxes);
  // Goes down to event buttons that are memoized. A new function with each tick of the clock would
  // draw all of them again.
  const looks = useMemo(() => calendarLooks(calendars, mailboxes), [calendars, mailboxes]);
  const side = useSideDrawer();
  const id = useId();
  // The bar names its tabs by this and the body its panel, so both must use the same function;
  // `id` keeps them apart from others in the page.
  const tabIdOf = (mode: CalendarGridMode) => `${id}${mode}`;
  const rootRef = useRef<HTMLDivElement>(null);
  // `showNow` finds the line of the current time only if today is already drawn. If another period
  // is shown it does nothing, and `TimeGrid` scrolls there itself once today is among its days.
  const goToToday = () => {
    // Whoever has read on from today comes back to it.
    const list = rootRef.current?.querySelector('.agenda');
    if (list) list.scrollTop = 0;
    if (rootRef.current) showNow(rootRef.current);
    store.goToToday();
  };

  // Keys come up from all controls of the view. The drawer has the first say, then typing is ruled
  // out, then come "new event" and "today".
  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    const { target, currentTarget } = event;
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    if (side.takesKey(event)) return event.preventDefault();
    if (!(target instanceof Element)) return;
    // Dialogs that were opened from here stand elsewhere in the page. Beside its details an event is still among the days.
    const place = target.closest('.event-detail') ? currentTarget.querySelector('[data-selected]') : target;
    // React passes keys up through the components, so those pressed in a dialog arrive here
    // although its elements stand outside. `contains` rules them out. Details without a selected
    // event among the days give no place at all.
    if (!place || !currentTarget.contains(place) || place.closest(TYPING)) return;
    const day = place.closest<HTMLElement>('[data-day]')?.dataset['day'];
    // Only a month leads the keyboard to every day. Elsewhere it may have come to an earlier one for want of events.
    const isMeant = state.mode === 'month' || (state.mode === 'week' && day !== undefined && day >= state.today);
    // Keys of days are written year first, so comparing them as text compares the dates. In a week
    // seen on Wednesday, "n" on Friday begins an event for Friday; on Monday it passes no day.
    takeNewEventKey(event, isMeant ? day : undefined);
    if (commandKey(event) !== 't') return;
    event.preventDefault();
    // The keyboard comes along when it is at work among the days.
    moveFocus(place.closest<HTMLElement>('[role="tabpanel"]'));
    // After the focus has moved to the panel, since going to today may replace the days. An event
    // that had the focus would take it along, and the keys would no longer arrive here.
    goToToday();
  }

  // The body gets the time cut to the minute, 09:30:45 as 09:30:00, so that the ticks in between
  // change nothing for its events. The note gets one tick more than the clock shows: a sync that
  // ended since the last tick would otherwise lie in the future.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its keys also work from the controls
    <div
      ref={rootRef}
      className="calendar"
      data-side={side.isShown ? 'shown' : undefined}
      onFocus={side.followFocus}
      onKeyDown={handleKey}
      // Also in the details of an event, which stand beside it.
      onPointerMove={store.point}
      onWheel={store.point}
      onPointerLeave={store.letGo}
    >
      <p className="calendar-status" role="status">
        {statusLine(state, eventDeskOf(store).isWired(), isWithoutCloud)}
      </p>
      <CalendarSide {...{ store, state, looks, syncs }} ref={side.sideRef} id={`${id}side`} />
      <div className="calendar-main">
        <CalendarBar
          {...{ store, state, tabIdOf, goToToday }}
          start={
            <IconButton
              ref={side.toggleRef}
              className="side-toggle"
              icon="sidebar"
              label="Show calendars"
              aria-controls={`${id}side`}
              aria-expanded={side.isShown}
              onClick={side.toggle}
            />
          }
          end={<NewEventButton store={store} isSmall className="side-toggle" />}
        />
        {isWithoutCloud && (
          <div className="calendar-note">
            <TavrenIcon name="cloud-unreachable" />
            <span role="status">{savedEventsNote(syncs, now + TICK_MS)}</span>
            {isSignInMissed(state) && <CalendarSignIn heirs=".calendar-body" />}
          </div>
        )}
        {isCut(state) && (
          <p className="calendar-note" role="status">
            <TavrenIcon name="status-warning" /> Not all events of this period could be read. A shorter one shows the
            rest.
          </p>
        )}
        <CalendarBody
          {...{ store, state, looks, isWithoutCloud }}
          now={Math.floor(now / MINUTE_MS) * MINUTE_MS}
          tabId={tabIdOf(state.mode)}
        />
        <WaitingEvents store={store} />
      </div>
      <EventDialogs store={store} looks={looks} />
    </div>
  );
}
