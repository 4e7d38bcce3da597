/*
 * Checks that calendarLooks hands out the whole palette before a colour repeats, and that a
 * mailbox and the calendar with its address share one.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { ACCOUNT_ACCENT_PALETTE, accountAccentColor } from '../accountsHub/accountLooks.ts';
import { calendarLooks } from './calendarLooks.ts';

const calendar = (email: string): CalendarWriteAccount => ({
  accountId: `cal:caldav:${email}`,
  provider: 'caldav',
  writeEnabled: true,
  email,
  displayName: null,
  readOnlyProvider: false,
});
const mailbox = (email: string) => ({ accountId: `imap:${email}`, email, displayName: email });

test('no two calendars share a colour while one is free, and a mailbox’s has the colour of its mail', () => {
  const mailboxes = [mailbox('ada@x.example'), mailbox('bo@x.example')];
  const addresses = ['ada@x.example', ...Array.from({ length: 5 }, (_, number) => `room${number}@x.example`)];
  const calendars = addresses.map(calendar);
  const looks = calendarLooks(calendars, mailboxes);
  // The cloud knows one more.
  const names = [...calendars.map(({ accountId }) => accountId), 'bo@x.example', 'cleo@y.example'];
  const colors = names.map((name) => looks(name).color);
  // Eight names are asked for, so this can hold only while the palette has no more than eight
  // colours.
  assert.equal(new Set(colors).size, ACCOUNT_ACCENT_PALETTE.length);
  // Their ids differ, so ada's calendar, at index 0, finds its mailbox by address; index 6 is bo's
  // mailbox itself.
  assert.deepEqual(
    [colors[0], colors[6]],
    mailboxes.map(({ accountId }) => accountAccentColor(accountId)),
  );
  // With no colour left free, a name falls back to its own accent.
  assert.ok(looks('one too many').color);
});
