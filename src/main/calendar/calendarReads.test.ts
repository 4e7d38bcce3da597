/*
 * Sends page requests for local events through the channel to a fake engine, and checks both what
 * the engine is asked and what the page is told. Requests that fail validation must leave nothing
 * for the engine to hear. Good ones must arrive in one normal form, and failures of the engine
 * must come back as a reason.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CALENDAR_IPC, PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import { MAX_LOCAL_EVENT_LIMIT, MAX_LOCAL_EVENT_WINDOW_MS, DEFAULT_LOCAL_EVENT_LIMIT } from './calendarLocalRead.ts';
import { setUpCalendars } from './fakeCalendarEngine.ts';

const since = '2026-11-05T00:00:00.000Z';
const until = '2026-11-19T00:00:00.000Z';
const refusal = (reason: string) => ({ ok: false, reason });

// 1e300 is a number, yet no Date can hold it. The long period is one millisecond over the 400 days
// allowed, and its since of 0 counts as a moment, not as a missing value.
test.for<[name: string, request: unknown]>([
  ['nothing', {}],
  ['a text', 'today'],
  ['an end that is no moment', { until: 'not-a-date' }],
  ['an end beyond all dates', { until: 1e300 }],
  ['a period without length', { since, until: since }],
  ['a longer one than anybody looks at', { since: 0, until: MAX_LOCAL_EVENT_WINDOW_MS + 1 }],
  ['no events', { until, limit: 0 }],
  ['a number in words', { until, limit: '10' }],
])('the engine is not asked for %s', async ([, request]) => {
  const { call, heard } = setUpCalendars();
  assert.deepEqual(await call(CALENDAR_IPC.listLocalEvents, request), refusal('bad_request'));
  assert.deepEqual(heard(), []);
});

test('events are read for a period, and a failed read is no empty calendar', async () => {
  const { call, engine, heard } = setUpCalendars();
  let answer: object = { event: 'calendar_events', events: [{ event_id: 'e' }] };
  engine.answer = () => answer;
  const list = (request: object) => call(CALENDAR_IPC.listLocalEvents, request);
  // A since in milliseconds reaches the engine as ISO text. The limit 9999.5 is floored to 9999
  // and then cut to 5000.
  assert.deepEqual(await list({ since: Date.parse(since), until, limit: 9999.5 }), {
    ok: true,
    events: [{ event_id: 'e' }],
  });
  await list({ until: ` ${until} ` });
  const asked = heard().map((command) => ({ ...command, request_id: 0 }));
  const question = { command: 'list_calendar_events', request_id: 0, account_id: null, until };
  assert.deepEqual(asked, [
    { ...question, since, limit: MAX_LOCAL_EVENT_LIMIT },
    { ...question, since: null, limit: DEFAULT_LOCAL_EVENT_LIMIT },
  ]);

  // An error counts before the events: the empty list beside it must not pass for a calendar
  // without events.
  const failures: [object, string][] = [
    [{ event: 'calendar_events', events: [], error: 'store locked' }, 'store locked'],
    [{ event: 'calendar_events' }, 'bad_response'],
    [{ event: 'task_result', ok: true }, 'unexpected_event:task_result'],
    [new Error('engine died'), 'engine_unavailable'],
  ];
  for (const [failure, reason] of failures) {
    answer = failure;
    assert.deepEqual(await list({ until }), refusal(reason));
  }
  engine.phase = 'stopped';
  assert.deepEqual(await list({ until }), refusal('engine_unavailable'));
  assert.deepEqual(await call(PLATFORM_READ_IPC.platformCalendar, { until }), refusal('no_jwt'));
});
