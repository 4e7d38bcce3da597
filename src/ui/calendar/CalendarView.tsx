/** What is ahead, from every connected calendar: those of the cloud and those that this computer keeps. */
import { useEffect, useId, useMemo, useState, useSyncExternalStore, type KeyboardEvent } from 'react';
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
import { isSavedOnly, savedEventsNote, statusLine } from './calendarWords.ts';
import { zoneOptions } from './zoneOptions.ts';
import { MINUTE_MS } from './zoneClock.ts';
import './calendar.css';

export type CalendarViewProps = object;

function storeOfPage(): CalendarStore {
  const { live, calendar } = getBridge() as Partial<ReturnType<typeof getBridge>>;
  return createCalendarStore({ ...live, ...calendar });
}

const TYPING = 'input, select, textarea, [role="dialog"]';

export function CalendarView(_props: CalendarViewProps) {
  const [store] = useState(storeOfPage);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const now = useClock();
  useEffect(() => store.attend(), [store]);
  useEffect(() => store.followClock(now), [store, now]);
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
    if (key !== 't') return;
    event.preventDefault();
    store.goToToday();
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its keys also work from the controls
    <div className="calendar" data-side={isSideShown ? 'shown' : undefined} onKeyDown={handleKey}>
      <p className="calendar-status" role="status">
        {statusLine(state, true)}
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
          end={null}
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
    </div>
  );
}

interface SideProps {
  store: CalendarStore;
  state: CalendarState;
  looks: CalendarLooks;
  id: string;
}

function Side({ store, state, looks, id }: SideProps) {
  return (
    <aside id={id} className="calendar-side" aria-label="Calendars">
      <div className="calendar-choices">
        <Select label="Time zone" value={state.zone} options={zoneOptions()} onChange={store.setZone} />
      </div>
      <div className="sync-badges">
        {[...state.syncs].map(([accountId, snapshot]) => (
          <CalendarSyncBadge key={accountId} label={looks(accountId).label} snapshot={snapshot} />
        ))}
      </div>
    </aside>
  );
}
