import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CALENDAR_IPC, PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import type { PlatformCalendarAnswer, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import { MAX_LOCAL_EVENT_LIMIT, MAX_LOCAL_EVENT_WINDOW_MS, DEFAULT_LOCAL_EVENT_LIMIT } from './calendarLocalRead.ts';
import { setUpCalendars } from './fakeCalendarEngine.ts';
import { createLocalOrPlatformCalendarStore } from '../mailTools/localMailCalendarStore.ts';
import { PlatformBackedMailCalendarStore } from '../mailTools/platformBackedCalendarStore.ts';

const since = '2026-11-05T00:00:00.000Z';
const until = '2026-11-19T00:00:00.000Z';
const refusal = (reason: string) => ({ ok: false, reason });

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

const cloudEvent: PlatformCalendarEvent = {
  eventId: 'c1',
  account: 'ann@one.example',
  provider: 'google',
  title: 'Board meeting',
  location: null,
  organizer: 'bo@two.test',
  startTime: since,
  endTime: until,
  isAllDay: false,
};
const summary = {
  event_id: 'c1',
  title: 'Board meeting',
  start_time: since,
  end_time: until,
  is_all_day: false,
  location: null,
  organizer: 'bo@two.test',
  account: 'ann@one.example',
  provider: 'google',
};

test('the assistant reads the calendars in the cloud, and hears of every failure', async () => {
  let answer: PlatformCalendarAnswer = { ok: true, events: [cloudEvent] };
  const asked: object[] = [];
  const store = new PlatformBackedMailCalendarStore({
    async list(period) {
      asked.push(period);
      return answer;
    },
  });
  assert.deepEqual(await store.listEvents({ since, until: 7, limit: 3 }), {
    events: [summary],
    source: 'platform',
    count: 1,
  });
  assert.deepEqual(await store.getEvent({ id: 'c1' }), { event: summary, source: 'platform' });
  assert.deepEqual(await store.getEvent({ event_id: 'x' }), { error: 'event not found in current calendar window' });
  assert.deepEqual(await store.getEvent({}), { error: 'event_id required' });
  assert.deepEqual((await store.meetingBrief({ title: 'BO@two' }))['events'], [summary]);
  assert.deepEqual(await store.meetingBrief({ query: 'dentist' }), {
    source: 'platform',
    events: [],
    attendees: [],
    note: 'No matching events in the platform calendar window.',
  });
  assert.deepEqual(asked, [{ since, limit: 3 }, { limit: 200 }, { limit: 200 }, { limit: 50 }, { limit: 50 }]);
  answer = { ok: false, reason: 'no_jwt' };
  assert.deepEqual(await store.listEvents({}), { events: [], error: 'no_jwt', source: 'platform' });
  assert.deepEqual(await store.getEvent({ id: 'c1' }), { error: 'no_jwt' });
  assert.deepEqual(await store.meetingBrief({}), { error: 'no_jwt', attendees: [], events: [] });
});

test('the assistant prefers the calendars on this computer, and changes them only with a yes', async () => {
  const { engine, heard } = setUpCalendars();
  const port = {
    async sendCommand(command: Parameters<typeof engine.answer>[0]) {
      engine.heard.push(command);
      return engine.answer(command) as never;
    },
  };
  const cloud = new PlatformBackedMailCalendarStore({ list: async () => ({ ok: true, events: [cloudEvent] }) });
  assert.equal(
    createLocalOrPlatformCalendarStore(null, () => 1, cloud),
    cloud,
  );
  const store = createLocalOrPlatformCalendarStore(port, () => 1, cloud);
  const account = { account_id: 'a', provider: 'caldav', write_enabled: true };
  let accounts: object[] = [];
  const event = {
    event_id: 'e',
    subject: 'Board meeting',
    start: since,
    end: until,
    all_day: true,
    organizer_email: null,
    location: 'Harbour',
    attendees: [{ email: 'bo@two.test', name: 'Bo', status: 'ACCEPTED' }],
    notes: 'Bring the plans',
  };
  engine.answer = ({ command }) => {
    switch (command) {
      case 'list_calendar_accounts':
        return { event: 'calendar_accounts', accounts };
      case 'list_calendar_events':
        return { event: 'calendar_events', events: [event] };
      case 'delete_calendar_event':
        return { event: 'task_result', ok: true };
      default:
        return { event: 'calendar_event_result', item: event };
    }
  };
  assert.equal((await store.listEvents({}))['source'], 'platform');
  accounts = [account];
  assert.deepEqual(await store.listEvents({ since, until }), { events: [event], source: 'local' });
  for (const account_id of [undefined, 'acc:ann@one.example']) {
    assert.deepEqual(await store.getEvent({ event_id: 'e', account_id }), { event, source: 'local' });
  }
  assert.deepEqual(await store.meetingBrief({ query: 'board', since }), {
    source: 'local',
    events: [event],
    attendees: ['bo@two.test'],
  });
  heard();

  const lunch = { account_id: 'a', subject: 'Lunch', start: since, end: until, all_day: true };
  assert.match(String((await store.createEvent?.(lunch, ' '))?.['error']), /intent/);
  assert.match(String((await store.createEvent?.({ ...lunch, rrule: 'FREQ=DAILY' }, 't'))?.['error']), /repeating/);
  assert.deepEqual(heard(), []);
  assert.deepEqual(await store.createEvent?.(lunch, 'token'), { event, source: 'local' });
  assert.deepEqual(await store.updateEvent?.({ account_id: 'a', event_id: 'e', event: lunch }, 'token'), {
    event,
    source: 'local',
  });
  assert.deepEqual(await store.deleteEvent?.({ account_id: 'a', event_id: 'e' }, 'token'), { ok: true });
  const changes = heard();
  const [created, deleted] = [changes[0], changes.at(-1)];
  assert.ok(created?.command === 'create_calendar_event' && deleted?.command === 'delete_calendar_event');
  assert.deepEqual([created.event.all_day, created.intent, deleted.intent], [true, 'token', 'token']);

  // What a change does not name stays as it is.
  const update = async (change: object) => {
    await store.updateEvent?.({ account_id: 'a', event_id: 'e', ...change }, 'token');
    const updated = heard().at(-1);
    assert.ok(updated?.command === 'update_calendar_event');
    return { ...event, ...updated.event };
  };
  const renamed = await update({ subject: 'Board lunch' });
  assert.deepEqual({ ...renamed, ...event, subject: 'Board lunch' }, renamed);
  assert.equal((await update({ start: since, end: until })).all_day, false);

  accounts = [{ ...account, write_enabled: false }];
  assert.deepEqual(await store.createEvent?.(lunch, 'token'), { error: 'write_disabled' });
});
