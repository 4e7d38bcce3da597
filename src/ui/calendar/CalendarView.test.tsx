// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { CALENDAR_IPC, IPC, PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { calendarSyncs } from '../accountsHub/calendarSyncs.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { formatDay, todayKey } from './calendarModel.ts';
import { CalendarView } from './CalendarView.tsx';
import { testEvent } from './testEvent.ts';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// Each test draws a calendar of its own. One left standing would be found by the queries of the
// next, which search the whole document.
afterEach(cleanup);

const ACCOUNT: CalendarWriteAccount = {
  accountId: 'cal:a',
  provider: 'caldav',
  writeEnabled: true,
  email: 'ada@x.example',
  displayName: 'Harbour Line',
  readOnlyProvider: false,
};

/**
 * Local time of today, written as UTC. The labels are read back in local time, so `at(8, 30)` is
 * expected as 08:30 wherever the tests run.
 */
const at = (hour: number, minute = 0) => new Date(new Date().setHours(hour, minute, 0, 0)).toISOString();
/**
 * Earlier than Crane, and both end on the day they begin. The keyboard test counts on that order
 * and on labels without "continues".
 */
const BRIEFING = testEvent('Briefing', { start: at(8, 30), end: at(9) });
const CRANE = testEvent('Crane', { start: at(10), end: at(11, 30) });

const refused = (reason: string) => ({ ok: false, reason });

/** Of the mail engine. */
let isRunning = true;

/**
 * `events: null` lets the read of saved events fail, while `[]` lets it succeed with nothing in
 * it; the view words these differently. The bridge is installed before the view is drawn, so that
 * its first reads already find these answers. The returned `push` sends what the engine would
 * report by itself.
 */
function open({ cloud = 'not_live', events = [BRIEFING, CRANE] as CalendarEventWire[] | null, isMissed = false } = {}) {
  const { push } = installTestBridge({
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [PLATFORM_READ_IPC.platformCalendar]: () => ({ ...refused(cloud), isMissed }),
    [CALENDAR_IPC.listAccounts]: () => (isRunning ? { ok: true, accounts: [ACCOUNT] } : refused('engine_unavailable')),
    [CALENDAR_IPC.listLocalEvents]: () => (events ? { ok: true, events } : refused('engine_unavailable')),
    [IPC.confirmIntent]: () => ({ ok: true, token: 'yes' }),
    // Its server takes its time.
    [CALENDAR_IPC.createEvent]: () => new Promise(() => {}),
  });
  render(<CalendarView />);
  return push;
}

const line = () => document.querySelector('.calendar-status')?.textContent;
/**
 * Several buttons may share a name, and the first stands for them. Without any, the query throws
 * instead of passing for one that is switched on.
 */
const isOff = (name: string) => screen.getAllByRole<HTMLButtonElement>('button', { name })[0]!.disabled;

// Five calendars one after another, with `cleanup` between them. Otherwise a text of the state
// before could satisfy a query, or spoil one that expects nothing.
test('each state says what is missing, and nothing that is not', async () => {
  // Both sources fail, so there is nothing to show. Writing is off, but "Next" still works: moving
  // to another period needs no events.
  open({ cloud: 'not_live', events: null });
  await screen.findByText('Calendar unavailable');
  assert.ok(screen.getByText('Sign in to Tavren to see your connected calendars.'));
  assert.ok(screen.getByRole('button', { name: 'Sign in to Tavren' }));
  assert.deepEqual(
    [line(), isOff('New event'), isOff('Next')],
    ['Writes stay off until the calendar loads', true, false],
  );
  cleanup();

  // A fault of the server is not cured by signing in, so only the retry is offered.
  open({ cloud: 'http_500', events: null });
  await screen.findByText('Calendar unavailable');
  assert.equal(screen.queryByText('Sign in to Tavren'), null);
  assert.ok(screen.getByRole('button', { name: 'Try again' }));
  cleanup();

  // Here the saved events can be read, so the failing cloud costs a note above them and not the
  // whole view.
  open({ cloud: 'network:offline' });
  await screen.findByText('Crane');
  assert.ok(screen.getByText(/showing saved events — last sync time unknown/));
  assert.equal(line(), 'Saved on this device · cloud calendar unreachable');
  // It goes straight into the shared store, past the bridge. `act` lets the view draw the change
  // before the next line looks. Five times 60,000 ms is the "5 min ago" expected below.
  act(() =>
    calendarSyncs.push({
      event: 'calendar_sync_status',
      calendar_account_id: ACCOUNT.accountId,
      state: 'ok',
      last_ok_ms: Date.now() - 5 * 60_000,
    }),
  );
  assert.ok(screen.getByText(/showing saved events — last synced 5 min ago/));
  assert.ok(screen.getByRole('status', { name: 'Harbour Line: Synced 5 min ago' }));
  cleanup();

  // Who is signed out has no outage.
  open({ cloud: 'no_jwt', events: [] });
  await screen.findByText('Nothing scheduled.');
  assert.deepEqual([screen.queryByText(/saved events/), screen.queryByRole('list', { name: /^Today/ })], [null, null]);
  assert.match(line()!, /You can add events to your CalDAV calendars\.$/);
  cleanup();

  // Unless the session ended by itself: the cloud may know of a meeting.
  open({ cloud: 'no_jwt', events: [], isMissed: true });
  // The pattern ends before the time of the last sync, so it holds whether or not the status
  // pushed earlier in this test is still known.
  await screen.findByText(/^Cloud calendar unavailable — showing saved events/);
  await screen.findByText('No saved events.');
  assert.ok(screen.getByRole('button', { name: 'Sign in to Tavren' }));
  assert.equal(screen.queryByText(/Nothing scheduled/), null);
});

test('events are found, opened and left by keyboard alone, in each view', async () => {
  open();
  await screen.findByRole('list', { name: /^Today/ });
  // Goes to whatever has the focus, so each press starts where the last one led. A step that loses
  // the focus makes the next ones fail.
  const press = (key: string) => act(async () => void fireEvent.keyDown(document.activeElement!, { key }));
  // Events and day numbers carry a label; a tab has only its text.
  const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;

  await act(async () => screen.getByRole('tab', { name: 'Agenda' }).focus());
  await press('End');
  const month = screen.getByRole('grid');
  assert.deepEqual([focused(), screen.getByRole('tabpanel', { name: 'Month' }).contains(month)], ['Month', true]);
  const today = within(month).getByRole('button', { name: `View ${formatDay(todayKey())}` });
  // `MonthGrid` draws each day with `tabIndex` -1, so the 0 shows that the calendar has made today
  // the one stop for Tab. `aria-current` sits on the cell around the button.
  assert.deepEqual([today.tabIndex, today.parentElement?.getAttribute('aria-current')], [0, 'date']);
  await act(async () => today.focus());
  // Down from the number of the day comes its first event, and then the second.
  await press('ArrowDown');
  assert.equal(focused(), 'Briefing, 08:30–09:00');
  await press('ArrowDown');
  await act(async () => fireEvent.click(document.activeElement!));
  await screen.findByRole('dialog', { name: 'Event detail: Crane' });
  await press('Escape');
  // Closing the details must give the focus back to the event they were opened from, or the
  // keyboard would have to start over.
  await waitFor(() => assert.equal(focused(), 'Crane, 10:00–11:30'));

  await act(async () => fireEvent.click(today));
  await waitFor(() => assert.ok(screen.getByRole('tabpanel', { name: 'Day' })));
  // Leads to tomorrow, which has no events.
  await press('ArrowRight');
  assert.ok(await screen.findByText('Nothing scheduled.'));
  await press('t');
  // Either event will do, since which one gets the focus may depend on the time of day at which
  // the test runs.
  await waitFor(() => assert.match(focused()!, /^(Briefing|Crane)/));
});

test('the agenda has as many events as fit, also once the window is larger', async () => {
  // jsdom lays nothing out, so the height of the window is set by hand. The old one is kept
  // because the tests of a file share one window.
  const [smallPx, largePx] = [innerHeight, 4000];
  open({
    events: Array.from({ length: 90 }, (_, index) => testEvent(`Meeting ${index}`, { start: at(23), end: at(23, 30) })),
  });
  fireEvent.click(screen.getByRole('tab', { name: 'Agenda' }));
  const shown = async () => (await screen.findAllByText(/^Meeting/)).length;
  assert.ok((await shown()) < 90);
  window.innerHeight = largePx;
  // Setting `innerHeight` tells nobody; the event has to be sent as well.
  await act(async () => window.dispatchEvent(new Event('resize')));
  assert.equal(await shown(), 90);
  window.innerHeight = smallPx;
});

const titleField = () => screen.findByLabelText<HTMLInputElement>('Event title');
/**
 * Replaces the whole text at once and presses no keys, so letters such as the "n" in "Lunch"
 * cannot set off a shortcut.
 */
const type = async (text: string) => fireEvent.change(await titleField(), { target: { value: text } });
/**
 * Pressed among the days and not in a field, where it would be text. `.calendar-body` has to be
 * drawn already.
 */
const pressNew = () => fireEvent.keyDown(document.querySelector('.calendar-body')!, { key: 'n' });

test('an event that is half written when mail is opened waits in the calendar, beside new ones', async () => {
  open();
  await screen.findByText('Crane');
  pressNew();
  await type('Lunch');
  // The calendar goes with all that is open in it.
  cleanup();

  open();
  const bar = await screen.findByRole('button', { name: /^New event\s*Lunch/ });
  // The new form starts empty and leaves the waiting one where it is. Escape then closes it, and
  // `Lunch` can still be taken up from its bar.
  pressNew();
  assert.equal((await titleField()).value, '');
  fireEvent.keyDown(await titleField(), { key: 'Escape' });
  fireEvent.click(bar);
  // Once it is open again, it must no longer be listed as waiting; otherwise the same event would
  // stand there twice.
  assert.deepEqual(
    [(await titleField()).value, screen.queryByRole('list', { name: 'Unsaved events' })],
    ['Lunch', null],
  );
  fireEvent.keyDown(await titleField(), { key: 'Escape' });
  // Escape has thrown the text away, and the newest toast offers it back. With the calendar on the
  // screen, undoing opens the form again.
  act(() => toasts.undo(toasts.snapshot()[0]!.id));
  assert.equal((await titleField()).value, 'Lunch');

  fireEvent.keyDown(await titleField(), { key: 'Escape' });
  cleanup();
  // Now no calendar is drawn that could open a form. The event is kept for the next one, and a
  // further toast says so. Nothing is mounted, so no `act` is needed.
  toasts.undo(toasts.snapshot()[0]!.id);
  assert.match(toasts.snapshot()[0]!.message, /^“Lunch” waits in the calendar/);
});

test('an event can be begun while the mail engine starts again, and is saved once that knows its calendar', async () => {
  // The handlers of `open` look at this with each call, so changing it later changes their answers
  // without another bridge.
  isRunning = false;
  const push = open();
  pressNew();
  await type('Lunch');
  fireEvent.click(screen.getByRole('button', { name: 'Save' }));
  await screen.findByText('There is no calendar yet that could take this event.');
  isRunning = true;
  // The view has asked for the accounts in vain. This sign of life from the engine makes it ask
  // again, and the form picks up the calendar without being opened anew.
  push(IPC.engineEvent, { event: 'calendar_sync_status', calendar_account_id: ACCOUNT.accountId, state: 'syncing' });
  await waitFor(() => assert.equal(screen.getByLabelText<HTMLSelectElement>('Calendar account').value, 'cal:a'));
  // The refused save and the late calendar must both leave the text as it was.
  assert.equal((await titleField()).value, 'Lunch');
});

test('whoever begins the next event while one is being saved writes it at once', async () => {
  open();
  await screen.findByText('Crane');
  pressNew();
  await type('Lunch');
  // `createEvent` never settles here, so the form stays in the middle of saving for the rest of
  // the test.
  fireEvent.click(screen.getByRole('button', { name: 'Save' }));
  await screen.findByRole('button', { name: 'Close, and go on saving' });
  // In this field "n" would normally be a letter. While the event is being saved there is nothing
  // to write in it, so the key begins the next one.
  fireEvent.keyDown(await titleField(), { key: 'n' });
  assert.equal((await titleField()).value, '');
});
