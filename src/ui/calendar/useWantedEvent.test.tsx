// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { CalendarPeriod } from '../../../bridge/calendar.ts';
import { CALENDAR_IPC, IPC, PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { wireToDisplayEvent } from './calendarData.ts';
import { CalendarView } from './CalendarView.tsx';
import { testEvent } from './testEvent.ts';
import { wantedEvent } from './wantedEvent.ts';

afterEach(() => {
  cleanup();
  // The toasts outlive a test, and the cases check that there are none or what the first one says.
  toasts.clear();
});

/**
 * A local hour of today plus whole days of 24 hours. Expected times go through the same function,
 * so a clock change on the way shifts both alike.
 */
const inDays = (days: number, hour: number) =>
  new Date(new Date().setHours(hour, 0, 0, 0) + days * 86_400_000).toISOString();
/**
 * The subject is Crane whatever the id, so the dialog's name is the same in each case that shows
 * one.
 */
const eventAt = (id: string, days: number, hour: number, more: Partial<CalendarEventWire> = {}) => ({
  ...testEvent('Crane', { start: inDays(days, hour), end: inDays(days, hour + 1) }),
  event_id: id,
  ...more,
});
const ofSeries = { repeats: true } as const;

const SHOWN = eventAt('crane', 0, 10);
for (const { name, told = SHOWN, stored, shows } of [
  { name: 'it stands where it stood', stored: SHOWN, shows: SHOWN.start },
  { name: 'it was moved to another month', stored: eventAt('crane', 40, 15), shows: inDays(40, 15) },
  {
    name: 'its whole series was moved',
    told: eventAt('crane#20300107T100000Z', 0, 10, ofSeries),
    stored: eventAt('crane#20300107T110000Z', 0, 11, ofSeries),
    shows: inDays(0, 11),
  },
  { name: 'it is gone', stored: eventAt('other', 0, 10), shows: null },
]) {
  test(`an event that something told of is shown as it is by now: ${name}`, async () => {
    installTestBridge({
      [IPC.accountsList]: () => ({ accounts: [] }),
      [IPC.accountsGetDisplayNameOverrides]: () => ({}),
      [PLATFORM_READ_IPC.platformCalendar]: () => ({ ok: false, reason: 'not_live' }),
      [CALENDAR_IPC.listAccounts]: () => ({ ok: true, accounts: [] }),
      // Only what starts in the asked period is told. The event moved by 40 days is thus found
      // only if a period that holds its new start is read.
      [CALENDAR_IPC.listLocalEvents]: ({ since, until }: CalendarPeriod) => ({
        ok: true,
        events: [stored].filter(({ start }) => start >= String(since) && start < String(until)),
      }),
    });
    wantedEvent.set(wireToDisplayEvent(told));
    render(<CalendarView />);
    if (shows) {
      const details = await screen.findByRole('dialog', { name: 'Event detail: Crane' });
      const time = new Date(shows).toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' });
      // The dash after the time makes it match a start, not an end. It waits because the old time
      // may stand there first.
      await waitFor(() => assert.match(details.textContent, new RegExp(`${time}–`)));
      assert.deepEqual(toasts.snapshot(), []);
    } else {
      await waitFor(() => assert.equal(toasts.snapshot()[0]?.message, '“Crane” was deleted or moved.'));
      // Lets updates under way finish, since the next check looks only once and a dialog that came
      // late would slip by.
      await act(async () => {});
      assert.equal(screen.queryByRole('dialog'), null);
    }
  });
}
