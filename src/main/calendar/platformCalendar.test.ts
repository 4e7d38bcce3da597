/*
 * Checks what becomes of the cloud's calendar answers, with a fake cloud in place of the network.
 * Each row of the table pairs an answer with the expected result, and its test also compares the
 * paths that were asked for. A missing session has a test of its own, because its result depends
 * on whether a user is still signed in.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createFakeCloud, type FakeAnswer, ok } from '../auth/fakeCloud.ts';
import { PlatformCalendarSource } from './platformCalendar.ts';

const ROW = { event_id: 'e1', start_time: '2030-01-07T12:00:00Z', end_time: '2030-01-07T13:00:00Z' };
/**
 * What the smallest complete row turns into, so it also fixes the defaults for absent fields.
 */
const EVENT = {
  eventId: 'e1',
  account: '',
  provider: '',
  title: '(No title)',
  location: null,
  organizer: null,
  startTime: ROW.start_time,
  endTime: ROW.end_time,
  isAllDay: false,
};
const FULL = { account: 'ann@mail.example', provider: 'google', location: 'Room 1', organizer: 'bo@mail.example' };
const refused = (reason: string) => ({ ok: false, reason });

/**
 * In the first case, a row without times, one with a numeric id and a null each drop out alone,
 * and `ROW` stays. In the second, `subject` serves as the title, and `yes` does not make a whole
 * day.
 */
const reads: [what: string, answer: FakeAnswer, expected: object][] = [
  ['whole events only', ok([{ event_id: 'e0' }, { ...ROW, event_id: 7 }, ROW, null]), { ok: true, events: [EVENT] }],
  [
    'all that they say',
    ok({ total: 1, items: [{ ...ROW, ...FULL, subject: 'Board', is_all_day: 'yes' }] }),
    { ok: true, events: [{ ...EVENT, ...FULL, title: 'Board' }] },
  ],
  ['no events', ok({ events: [] }), { ok: true, events: [] }],
  ['an answer without a list', ok({ total: 0 }), refused('bad_response')],
  ['a plan without a calendar', { status: 403, body: {} }, refused('http_403')],
  ['a broken line', 'timeout', refused('network:timeout')],
];

for (const [what, answer, expected] of reads) {
  test(`the cloud’s calendars tell ${what}`, async () => {
    const { api, asked } = createFakeCloud({ 'GET /api/v1/calendar/events?': answer });
    const calendars = new PlatformCalendarSource(api, () => false);
    // The empty `until` is left out of the query. The text `today` is no request object, so the
    // second read falls back to a limit of 200.
    assert.deepEqual(await calendars.list({ since: '2030-01-07', until: '', limit: 25 }), expected);
    await calendars.list('today');
    assert.deepEqual(asked, [
      'GET /api/v1/calendar/events?since=2030-01-07&limit=25',
      'GET /api/v1/calendar/events?limit=200',
    ]);
  });
}

test('a session that ended by itself is told from a sign-out', async () => {
  for (const hasUser of [true, false]) {
    const calendars = new PlatformCalendarSource({ get: async () => refused('no_jwt') as never }, () => hasUser);
    // The key must be absent after a sign-out; the strict comparison would not accept `isMissed:
    // false`.
    assert.deepEqual(await calendars.list({}), { ...refused('no_jwt'), ...(hasUser && { isMissed: true }) });
  }
});
