/** The calendars with an address of their own: how they are doing, what may be done with them, and the form that adds one. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { calendarAccountsBridge, type CalendarAccountsBridge } from '../accounts/calendarAccount.ts';
import { CalendarAccountSetup } from '../accounts/CalendarAccountSetup.tsx';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Inset } from '../design/Inset.tsx';
import { Card } from '../design/ListRow.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { CalendarCard } from './CalendarCard.tsx';
import { createCalendarList } from './calendarList.ts';

/**
 * Draws the calendar list from a store that it makes for itself. The cards get that same store, so
 * a change or a removal in one of them comes back here as a new snapshot.
 */
export function CalendarAccounts({ bridge }: { bridge?: CalendarAccountsBridge }) {
  // The initialiser runs for the first drawing only, so a bridge passed in later is not taken up.
  const [calendars] = useState(() => bridge ?? calendarAccountsBridge());
  // Kept in state because a store made at each drawing would lose its list and be subscribed to
  // anew.
  const [store] = useState(() => createCalendarList(calendars));
  // React compares snapshots by identity, so the store must return the same object until something
  // changed. Both functions are passed without their object and can't rely on “this”.
  const list = useSyncExternalStore(store.subscribe, store.snapshot);
  const [isAdding, setAdding] = useState(false);
  // What follow returns is handed to React as the effect's cleanup, which ends the following on
  // unmount.
  useEffect(() => store.follow(), [store]);

  // An unreadable list shows its reason and a retry, a ready one its cards and the way to add. In
  // any other state only the heading stands. The form closes by its own close action, by a second
  // click on the row, or once a calendar was added.
  return (
    <section className="tavren-calendars" aria-label="Calendar accounts">
      <h2>Calendars</h2>
      {list.kind === 'unreadable' && (
        <Banner
          tone="danger"
          actions={
            <Button size="small" onClick={() => void store.read()}>
              Try again
            </Button>
          }
        >{`Couldn’t load your calendars: ${list.reason}`}</Banner>
      )}
      {list.kind === 'ready' && (
        <>
          {list.accounts.map((account) => (
            <CalendarCard key={account.accountId} account={account} bridge={calendars} list={store} />
          ))}
          {calendars.add ? (
            <Card label="Add a calendar account">
              <button
                type="button"
                className="tavren-row"
                aria-expanded={isAdding}
                onClick={() => setAdding(!isAdding)}
              >
                <TavrenIcon name="calendar-add" size={20} />
                <span className="tavren-row-text">
                  <span className="tavren-row-title">Add a calendar</span>
                  <span className="tavren-row-detail">From a CalDAV server, or by a link from Proton Calendar</span>
                </span>
              </button>
              {isAdding && (
                <Inset label="A new calendar" className="tavren-calendar-inset" onClose={() => setAdding(false)}>
                  <CalendarAccountSetup bridge={calendars} onAdded={() => setAdding(false)} />
                </Inset>
              )}
            </Card>
          ) : (
            <Banner tone="danger">
              {calendars.unavailableReason ?? 'Calendar account add is unavailable (bridge not wired).'}
            </Banner>
          )}
        </>
      )}
    </section>
  );
}
