/*
 * Runs calendar changes from the page's channel to a fake engine and checks the command that
 * arrives, or the reason for which none does. The helper change() plays both halves: it mints a
 * token bound to the confirmed request and then calls the channel with the sent one, which is the
 * same unless a test passes another. Expected reasons depend on the order of the checks: ids and
 * the kind of reply first, then the token, then the account and the event. The last tests fix how
 * the engine's answers are turned into what the page is told.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CALENDAR_IPC } from '../../../bridge/channels.ts';
import { CALENDAR_REFUSALS, type CalendarEventWire } from '../../engine/calendar.ts';
import { type CalendarOperation, canonicalCalendarWrite } from '../../shared/sending/calendarWrite.ts';
import { calendarWriteBind } from '../sending/digests.ts';
import { setUpCalendars } from './fakeCalendarEngine.ts';

const ANN = 'cal:caldav:ann@one.example';
const refusal = (reason: string) => ({ ok: false, reason });

/**
 * Being a Record over CalendarOperation, this fails to type-check when an operation is added
 * without its channel.
 */
const CHANNELS: Record<CalendarOperation, string> = {
  create: CALENDAR_IPC.createEvent,
  update: CALENDAR_IPC.updateEvent,
  delete: CALENDAR_IPC.deleteEvent,
  rsvp: CALENDAR_IPC.rsvp,
};

/**
 * Untidy on purpose: the line break and outer spaces in the subject and the capital in the address
 * have to be gone when the engine gets the event.
 */
const lunch = {
  eventId: 'e1',
  subject: ' Lunch\nwith Bob ',
  start: '2026-11-05T13:00:00+01:00',
  end: '2026-11-05T14:00:00+01:00',
  attendees: [{ email: 'Bob@two.test', name: 'Bob' }],
};

function setUp() {
  const set = setUpCalendars();
  const row = { account_id: ANN, provider: 'caldav', email: 'Ann@one.example', display_name: null } as const;
  set.engine.rows.set(ANN, { ...row, write_enabled: true });
  set.engine.rows.set('off', { ...row, account_id: 'off', write_enabled: false });
  // The switch is on here, so a refusal can only come from the provider, not from the switch.
  set.engine.rows.set('feed', { ...row, account_id: 'feed', provider: 'proton', write_enabled: true });
  /** As the user confirmed it; what is sent may be something else. */
  const change = (op: CalendarOperation, confirmed: object, sent: object = confirmed) => {
    // The given request is spread last, so a test can replace the account by naming its own
    // accountId.
    const write = canonicalCalendarWrite(op, { accountId: ANN, ...confirmed });
    // Where the request yields no canonical write, the token is minted without a bind.
    // validateWriteIntent passes none either in that case, so a malformed event can get as far as
    // the check that names its real fault.
    const { token } = set.gate.mint({
      operationId: 'op',
      kind: 'send',
      ...(write && { bind: calendarWriteBind(write) }),
    });
    return set.call(CHANNELS[op], { accountId: ANN, operationId: 'op', intentToken: token, ...sent });
  };
  return { ...set, change };
}

test('what the user confirmed is what the engine gets, cleaned and with the token', async () => {
  const { change, heard } = setUp();
  const answer = await change('create', { event: lunch });
  const event: CalendarEventWire = {
    event_id: 'e1',
    account_id: ANN,
    subject: 'Lunch with Bob',
    start: lunch.start,
    end: lunch.end,
    all_day: false,
    organizer_email: null,
    location: null,
    show_as: 'busy',
    attendees: [{ email: 'bob@two.test', name: 'Bob', status: null }],
    etag: null,
    sequence: 0,
  };
  assert.deepEqual(answer, { ok: true, event });
  const [created] = heard();
  // The minted token stays inside change(), so the test can only see that a text of some length
  // came along as the intent.
  assert.ok(created?.command === 'create_calendar_event' && created.intent.length > 20);
  assert.deepEqual([created.account_id, created.event], [ANN, event]);

  const rest = { organizerEmail: 'cy@two.test', notes: 'a\r\nb', location: ' Bar ', etag: 'v1' };
  await change('update', { eventId: 'e2', event: { ...lunch, ...rest } });
  // heard() gives only what came since it was last called; otherwise the first entry would still
  // be the creation.
  const [updated] = heard();
  assert.ok(updated?.command === 'update_calendar_event' && updated.event_id === 'e2');
  // The event id of the request wins over the one inside the event: e2, not e1. Notes keep their
  // line break, as a plain \n, while the one in the subject has become a space.
  assert.deepEqual(updated.event, {
    ...event,
    event_id: 'e2',
    organizer_email: 'cy@two.test',
    location: 'Bar',
    etag: 'v1',
    notes: 'a\nb',
  });
});

test('guests are invited where the server does that, and the owner of the calendar calls them', async () => {
  const { engine, call, calendars } = setUp();
  // Undefined is neither yes nor no: the accounts have not been listed yet in this test.
  assert.equal(calendars.invitesGuests(ANN, null), undefined);
  const row = engine.rows.get(ANN)!;
  engine.rows.set(ANN, { ...row, sends_invitations: true, addresses: ['ann@office.example'] });
  engine.rows.set('off', { ...row, account_id: 'off', sends_invitations: false });
  await call(CALENDAR_IPC.listAccounts);
  // No organizer counts as the owner. So do the account's own email and its further address, both
  // without regard to capitals; Bob is somebody else.
  const organizers = [null, 'ann@one.example', 'Ann@office.example', 'bob@two.test'];
  assert.deepEqual(
    organizers.map((organizer) => calendars.invitesGuests(ANN, organizer)),
    [true, true, true, false],
  );
  assert.equal(calendars.invitesGuests('off', null), false);
});

test('a change that differs from the confirmed one, or has no yes at all, never reaches the engine', async () => {
  const { change, call, engine } = setUp();
  // Only the guest differs from the confirmed event, which is enough to break the bind. The etag
  // of a deletion and the response to an invitation are bound in the same way.
  const stranger = { event: { ...lunch, attendees: [{ email: 'eve@two.test' }] } };
  assert.deepEqual(await change('create', { event: lunch }, stranger), refusal('intent_bind_mismatch'));
  assert.deepEqual(
    await change('delete', { eventId: 'e', etag: 'v1' }, { eventId: 'e', etag: 'v2' }),
    refusal('intent_bind_mismatch'),
  );
  assert.deepEqual(
    await change('rsvp', { eventId: 'e', response: 'accept' }, { eventId: 'e', response: 'decline' }),
    refusal('intent_bind_mismatch'),
  );
  const bare = { accountId: ANN, event: lunch };
  // One piece is added at a time, in the order of the checks: no token, then a token without an
  // operation id, then both, with a token that the gate never minted.
  assert.deepEqual(await call(CALENDAR_IPC.createEvent, bare), refusal('intent_missing'));
  const named = { ...bare, intentToken: 'made up' };
  assert.deepEqual(await call(CALENDAR_IPC.createEvent, named), refusal('operation_id_required'));
  assert.deepEqual(await call(CALENDAR_IPC.createEvent, { ...named, operationId: 'op' }), refusal('intent_unknown'));
  // All of these are refused before commandOfChange is given the port, so there is no command of
  // any kind to hear.
  assert.deepEqual(engine.heard, []);
});

// The first three fail before the token is looked at. The others need a valid token first, or
// their reason would begin with "intent_". The year 10000 is one that Date can parse, yet it is
// refused, and the last event ends one millisecond before its start at 13:00.
test.for<[name: string, op: CalendarOperation, request: object, reason: string]>([
  ['in no account', 'create', { accountId: ' ', event: lunch }, 'account_id_required'],
  ['of no event', 'delete', { eventId: '' }, 'account_and_event_required'],
  ['with no answer', 'rsvp', { eventId: 'e', response: 'perhaps' }, 'invalid_rsvp_response'],
  ['in an unknown account', 'create', { accountId: 'x', event: lunch }, 'unknown_account'],
  ['where changes are off', 'create', { accountId: 'off', event: lunch }, 'write_disabled'],
  ['in a feed', 'delete', { accountId: 'feed', eventId: 'e' }, 'provider_read_only'],
  ['without an event', 'create', { event: 'lunch' }, 'event_required'],
  ['without a title', 'create', { event: { ...lunch, subject: ' \n' } }, 'subject_required'],
  ['without an end', 'create', { event: { ...lunch, end: '' } }, 'start_end_required'],
  ['at no time', 'update', { eventId: 'e', event: { ...lunch, start: 'noon' } }, 'invalid_datetime'],
  ['in a year that no calendar knows', 'create', { event: { ...lunch, end: '+010000-01-01' } }, 'invalid_datetime'],
  [
    'that ends a moment before it begins',
    'create',
    { event: { ...lunch, end: '2026-11-05T12:59:59.999+01:00' } },
    'end_before_start',
  ],
])('no change is made %s', async ([, op, request, reason]) => {
  const { change, heard } = setUp();
  assert.deepEqual(await change(op, request), refusal(reason));
  assert.deepEqual(heard(), []);
});

// The start goes back to midnight UTC and the end goes forward to the next one, so 7 November at
// 10:00 becomes 8 November. A day without length still gets one whole day, as the end is
// exclusive.
test.for<[name: string, start: string, end: string, days: [string, string]]>([
  ['a day until its last second', '2026-11-05T00:00:00Z', '2026-11-05T23:59:59Z', ['2026-11-05', '2026-11-06']],
  ['a day without length', '2026-11-05', '2026-11-05', ['2026-11-05', '2026-11-06']],
  ['days by their hours', '2026-11-05T10:00Z', '2026-11-07T10:00Z', ['2026-11-05', '2026-11-08']],
])('whole days run from midnight to midnight: %s', async ([, start, end, days]) => {
  const { change, heard } = setUp();
  await change('create', { event: { ...lunch, start, end, allDay: true } });
  const [created] = heard();
  assert.ok(created?.command === 'create_calendar_event' && created.event.all_day);
  assert.deepEqual(
    [created.event.start, created.event.end],
    days.map((day) => `${day}T00:00:00.000Z`),
  );
});

test('as many are invited as an event may have, and only those with an address', async () => {
  const { change, heard } = setUp();
  // These nine stand before the sixty good addresses. If they used up places, only 41 of the 50
  // would be left for real guests.
  const wrong = [
    'a@b',
    '@two.test',
    'a@b@two.test',
    'a@.test',
    'a@two.',
    'a b@two.test',
    'a\u{202e}@two.test',
    7,
    null,
  ];
  const people = Array.from({ length: 60 }, (_, index) => `P${index}@two.test`);
  await change('create', { event: { ...lunch, attendees: [...wrong, ...people].map((email) => ({ email })) } });
  const [created] = heard();
  assert.ok(created?.command === 'create_calendar_event');
  // The first fifty good ones stay, in their order and in small letters.
  assert.deepEqual(
    created.event.attendees.map(({ email }) => email),
    people.slice(0, 50).map((email) => email.toLowerCase()),
  );
});

/**
 * Free time, sequence 3 and the repeat differ from what a new event gets or lacks, so a field lost
 * on the way would show. Ann's address is spelt otherwise than in her account.
 */
const meeting: CalendarEventWire = {
  event_id: 'e#20270105T080000Z',
  account_id: ANN,
  subject: 'Plans',
  start: '2027-01-05T08:00:00.000Z',
  end: '2027-01-05T09:00:00.000Z',
  all_day: false,
  organizer_email: 'bo@two.test',
  location: null,
  show_as: 'free',
  attendees: [
    { email: 'cy@two.test', name: 'Cy', status: 'ACCEPTED' },
    { email: 'ANN@one.example', name: 'Ann', status: 'NEEDS-ACTION' },
  ],
  etag: 'v7',
  sequence: 3,
  repeats: true,
};

test('an answer to an invitation changes nothing but that answer', async () => {
  const { change, engine, heard } = setUp();
  // Only the fetch gets this answer. An rsvp request holds no event, so what is written back has
  // to be built from the one fetched here.
  engine.answer = ({ command }) =>
    command === 'fetch_calendar_event' ? { event: 'calendar_event_result', item: meeting } : undefined;
  const sent = async (request: object) => {
    await change('rsvp', { eventId: meeting.event_id, ...request });
    // The fetch comes before the update, so the last command is the one to look at.
    const update = heard().at(-1);
    assert.ok(update?.command === 'update_calendar_event');
    return update.event;
  };
  const [cy, ann] = meeting.attendees;
  // Ann is found although the capitals differ, and her address keeps the spelling of the
  // invitation.
  assert.deepEqual(await sent({ response: 'accept' }), {
    ...meeting,
    attendees: [cy, { ...ann, status: 'ACCEPTED' }],
  });
  // An address that is not among the guests is added with its answer, and Ann's own entry stays
  // unanswered.
  assert.deepEqual((await sent({ response: 'tentative', attendeeEmail: 'List@one.example' })).attendees, [
    cy,
    ann,
    { email: 'list@one.example', name: null, status: 'TENTATIVE' },
  ]);
  // Without a fetched event there is nothing to put the answer into, so the change is refused.
  engine.answer = () => undefined;
  const gone = { eventId: 'gone', response: 'decline' };
  assert.deepEqual(await change('rsvp', gone), refusal('event_not_found'));
});

// An error wins over an item that comes with it: the page gets the reason alone. A dead engine
// gives "unsure", where a read would give engine_unavailable, because the deletion may have been
// done.
test.for<[name: string, answer: object, outcome: object]>([
  ['a deletion', { event: 'task_result', ok: true, error: null }, { ok: true, event: null }],
  ['a refusal', { event: 'task_result', ok: false, error: 'read-only' }, refusal('read-only')],
  [
    'a newer version, which comes along',
    { event: 'calendar_event_result', item: meeting, error: CALENDAR_REFUSALS.changed },
    refusal(CALENDAR_REFUSALS.changed),
  ],
  ['nothing', { event: 'calendar_event_result' }, refusal('write_failed')],
  ['something else', { event: 'rules' }, refusal('unexpected_event:rules')],
  ['nothing, because the engine died', new Error('engine died'), refusal(CALENDAR_REFUSALS.unsure)],
])('the page is told what came of it: %s', async ([, answer, outcome]) => {
  const { change, engine } = setUp();
  // The answer is tied to the deletion, so that any other command on the way to it does not fail
  // first and give a reason of its own.
  engine.answer = ({ command }) => (command === 'delete_calendar_event' ? answer : undefined);
  assert.deepEqual(await change('delete', { eventId: 'e', etag: 'v1' }), outcome);
});
