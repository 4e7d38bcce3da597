/*
 * Two tests cover the calendar stores that answer the assistant. The first drives the
 * platform-backed store through a stub whose answer the test swaps half way, and records the
 * periods it is asked for. The second drives the store that chooses between the engine on this
 * computer and the cloud one. Its fake engine reads the variables accounts and mailboxes at each
 * command, so reassigning them changes what the same store finds. The steps therefore depend on
 * their order, as do the calls of heard(), which hand over what was recorded since the call
 * before.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { PlatformCalendarAnswer, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import { setUpCalendars } from '../calendar/fakeCalendarEngine.ts';
import { createLocalOrPlatformCalendarStore } from './localMailCalendarStore.ts';
import { PlatformBackedMailCalendarStore } from './platformBackedCalendarStore.ts';

const since = '2026-11-05T00:00:00.000Z';
const until = '2026-11-19T00:00:00.000Z';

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
/**
 * The same event as the tools answer it: snake_case keys, with the times and the organizer
 * unchanged.
 */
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
  // The stub reads this variable at each call, so the failure set further down reaches the store
  // that already exists.
  let answer: PlatformCalendarAnswer = { ok: true, events: [cloudEvent] };
  const asked: object[] = [];
  const store = new PlatformBackedMailCalendarStore({
    async list(period) {
      asked.push(period);
      return answer;
    },
  });
  // An until that is no string is dropped, not refused: the first entry of asked below holds since
  // and limit alone.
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
  // Five periods for six calls, since getEvent without an id fails before it asks for anything.
  // Looking up one event lists up to 200, a brief up to 50.
  assert.deepEqual(asked, [{ since, limit: 3 }, { limit: 200 }, { limit: 200 }, { limit: 50 }, { limit: 50 }]);
  answer = { ok: false, reason: 'no_jwt' };
  assert.deepEqual(await store.listEvents({}), { events: [], error: 'no_jwt', source: 'platform' });
  assert.deepEqual(await store.getEvent({ id: 'c1' }), { error: 'no_jwt' });
  assert.deepEqual(await store.meetingBrief({}), { error: 'no_jwt', attendees: [], events: [] });
});

test('the assistant prefers the calendars on this computer, and changes them only with a yes', async () => {
  const { engine, heard } = setUpCalendars();
  // Records each command before answering it. The answer function is looked up at each call, so
  // the one assigned below takes effect for a store built earlier.
  const port = {
    async sendCommand(command: Parameters<typeof engine.answer>[0]) {
      engine.heard.push(command);
      return engine.answer(command) as never;
    },
  };
  const cloud = new PlatformBackedMailCalendarStore({ list: async () => ({ ok: true, events: [cloudEvent] }) });
  // Without a port to the engine there is nothing to choose, and the cloud store itself comes
  // back.
  assert.equal(
    createLocalOrPlatformCalendarStore(null, () => 1, cloud),
    cloud,
  );
  const store = createLocalOrPlatformCalendarStore(port, () => 1, cloud);
  const account = { account_id: 'a', provider: 'caldav', write_enabled: true };
  let accounts: object[] = [];
  let mailboxes: string[] = [];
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
  // Creating and updating both fall to the default and get the same event back, so what was really
  // asked for has to be read from heard().
  engine.answer = ({ command }) => {
    switch (command) {
      case 'list_calendar_accounts':
        return { event: 'calendar_accounts', accounts, mailboxes };
      case 'list_calendar_events':
        return { event: 'calendar_events', events: [event] };
      case 'delete_calendar_event':
        return { event: 'task_result', ok: true };
      default:
        return { event: 'calendar_event_result', item: event };
    }
  };
  const readOnly = { error: 'provider_read_only: this calendar can only be read here' };
  // With neither an account nor a mailbox on this computer, reading falls back to the cloud, where
  // a deletion is refused even with a token.
  assert.equal((await store.listEvents({}))['source'], 'platform');
  assert.deepEqual(await store.deleteEvent?.({ account_id: 'ann@one.example', event_id: 'c1' }, 'token'), readOnly);
  // Google's and Microsoft's calendars come with the mailbox.
  mailboxes = ['acc:ann@gmail.com'];
  const picnic = { account_id: 'acc:ann@gmail.com', subject: 'Picnic', start: since, end: until, all_day: true };
  assert.deepEqual(await store.createEvent?.(picnic, 'token'), readOnly);
  // One mailbox is enough to make all three ways of reading local, although writing to it was just
  // refused.
  for (const answer of [await store.listEvents({}), await store.getEvent({ id: 'e' }), await store.meetingBrief({})]) {
    assert.equal(answer['source'], 'local');
  }
  mailboxes = [];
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
  // Empties the record, so that the check below concerns only the two refused creations.
  heard();

  const lunch = { account_id: 'a', subject: 'Lunch', start: since, end: until, all_day: true };
  // A blank token counts as none. The next call has a token and is refused for its rrule instead.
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
  // These checks also narrow the command types, without which event and intent could not be read
  // below.
  assert.ok(created?.command === 'create_calendar_event' && deleted?.command === 'delete_calendar_event');
  assert.deepEqual([created.event.all_day, created.intent, deleted.intent], [true, 'token', 'token']);

  // What a change does not name stays as it is.
  const update = async (change: object) => {
    await store.updateEvent?.({ account_id: 'a', event_id: 'e', ...change }, 'token');
    const updated = heard().at(-1);
    assert.ok(updated?.command === 'update_calendar_event');
    // Laid over the event as it was, so a field that the command leaves out shows its old value.
    return { ...event, ...updated.event };
  };
  const renamed = await update({ subject: 'Board lunch' });
  // Putting the old event back over the result must change nothing but the subject. Extra fields
  // in the command stand on both sides and do no harm.
  assert.deepEqual({ ...renamed, ...event, subject: 'Board lunch' }, renamed);
  // The event lasted all day. New times that don't say all_day turn it into one with hours.
  assert.equal((await update({ start: since, end: until })).all_day, false);

  // The engine now reports the account as closed to writing, and the token doesn't help.
  accounts = [{ ...account, write_enabled: false }];
  assert.deepEqual(await store.createEvent?.(lunch, 'token'), { error: 'write_disabled' });
});
