/** The calendar's store with all that this page has for it. */
import { addressOf } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { onSignInChange } from '../tavrenSession/tavrenSession.ts';
import { type CalendarOpening, createCalendarStore, type CalendarStore } from './calendarStore.ts';
import { createPeriodShelf } from './periodShelf.ts';

/** For browsers that say when they are at rest. */
const ahead = 'requestIdleCallback' in window && {
  rest: () => new Promise((done) => requestIdleCallback(done)),
  shelf: createPeriodShelf(),
};

/** Whoever plans by the week finds the week each time. */
const opening: CalendarOpening = { mode: 'agenda' };

export function storeOfPage(): CalendarStore {
  const { live, calendar } = getBridge() as Partial<ReturnType<typeof getBridge>>;
  return createCalendarStore({ ...live, ...calendar, ...ahead, opening, addressOf, onSignInChange });
}
