/** What is ahead, from every connected calendar: those of the cloud and those that this computer keeps. */
import { memo, useEffect, useId, useMemo, useState, useSyncExternalStore, type KeyboardEvent } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { IconButton } from '../design/Button.tsx';
import { Select } from '../design/Field.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { useClock } from '../useClock.ts';
import { CalendarBar } from './CalendarBar.tsx';
import { CalendarBody } from './CalendarBody.tsx';
import { calendarLooks, type CalendarLooks } from './calendarLooks.ts';
import type { CalendarGridMode } from './calendarModel.ts';
import { createCalendarStore, listedAccounts, type CalendarState, type CalendarStore } from './calendarStore.ts';
import { CalendarSyncBadge } from './CalendarSyncBadge.tsx';
import { EventDialogs } from './event/EventDialogs.tsx';
import { eventDeskOf } from './event/eventDesk.ts';
import { NewEventButton } from './event/NewEventButton.tsx';
import { WriteAccess } from './event/WriteAccess.tsx';
import { ReminderChoice } from './reminders/ReminderChoice.tsx';
import { useWantedEvent } from './useWantedEvent.ts';
import { isSavedOnly, savedEventsNote, statusLine } from './calendarWords.ts';
import { zoneOptions } from './zoneOptions.ts';
import { MINUTE_MS } from './zoneClock.ts';
import './calendar.css';

export type CalendarViewProps = object;

const rest = () => new Promise((done) => requestIdleCallback(done));

function storeOfPage(): CalendarStore {
  const { live, calendar } = getBridge() as Partial<ReturnType<typeof getBridge>>;
  return createCalendarStore({ ...live, ...calendar, rest: 'requestIdleCallback' in window ? rest : undefined });
}

const TYPING = 'input, select, textarea, [role="dialog"]';

export function CalendarView(_props: CalendarViewProps) {
  const [store] = useState(storeOfPage);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const now = useClock();
  useEffect(() => store.attend(), [store]);
  useEffect(() => store.followClock(now), [store, now]);
  useWantedEvent(store);
  const { accounts: mailboxes } = useAccounts();
  const calendars = listedAccounts(state);
  const looks = useMemo(() => calendarLooks(calendars, mailboxes), [calendars, mailboxes]);
  const [isSideShown, setSideShown] = useState(false);
  const id = useId();
  const tabIdOf = (mode: CalendarGridMode) => `${id}${mode}`;

  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    const { key, target, currentTarget } = event;
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    // Dialogs that were opened from here stand elsewhere in the page.
    if (!(target instanceof Element) || !currentTarget.contains(target) || target.closest(TYPING)) return;
    const run = { t: store.goToToday, n: eventDeskOf(store).openNew }[key];
    if (!run) return;
    event.preventDefault();
    run();
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its keys also work from the controls
    <div className="calendar" data-side={isSideShown ? 'shown' : undefined} onKeyDown={handleKey}>
      <p className="calendar-status" role="status">
        {statusLine(state, eventDeskOf(store).isWired())}
      </p>
      <Side {...{ store, state, looks }} id={`${id}side`} />
      <div className="calendar-main">
        <CalendarBar
          {...{ store, state, tabIdOf }}
          start={
            <IconButton
              className="side-toggle"
              icon="sidebar"
              label="Show calendars"
              aria-controls={`${id}side`}
              aria-expanded={isSideShown}
              onClick={() => setSideShown(!isSideShown)}
            />
          }
          end={<NewEventButton store={store} isSmall className="side-toggle" />}
        />
        {isSavedOnly(state) && (
          <p className="calendar-note" role="status">
            <TavrenIcon name="cloud-unreachable" /> {savedEventsNote(state.syncs, now)}
          </p>
        )}
        <CalendarBody
          {...{ store, state, looks }}
          now={Math.floor(now / MINUTE_MS) * MINUTE_MS}
          tabId={tabIdOf(state.mode)}
        />
      </div>
      <EventDialogs store={store} looks={looks} />
    </div>
  );
}

/** Drawn for itself, because there are hundreds of zones. */
const ZoneChoice = memo(function ZoneChoice({ zone, onChange }: { zone: string; onChange(zone: string): void }) {
  return <Select label="Time zone" value={zone} options={zoneOptions()} onChange={onChange} />;
});

interface SideProps {
  store: CalendarStore;
  state: CalendarState;
  looks: CalendarLooks;
  id: string;
}

function Side({ store, state, looks, id }: SideProps) {
  return (
    <aside id={id} className="calendar-side" aria-label="Calendars">
      <NewEventButton store={store} className="compose-button" />
      <WriteAccess store={store} looks={looks} />
      <div className="calendar-choices">
        <ZoneChoice zone={state.zone} onChange={store.setZone} />
        <ReminderChoice />
      </div>
      <div className="sync-badges">
        {[...state.syncs].map(([accountId, snapshot]) => (
          <CalendarSyncBadge key={accountId} label={looks(accountId).label} snapshot={snapshot} />
        ))}
      </div>
    </aside>
  );
}
