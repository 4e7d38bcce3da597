/** The calendars that Google and Microsoft keep, as the engine takes them over. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { OAuthProvider } from '../../src/engine/accounts.ts';
import type { CalendarEventWire } from '../../src/engine/calendar.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { accountAmong, connectAmong, endEngineAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import type { GoogleEvent } from '../../tools/providers/googleCalendars.ts';
import type { MicrosoftEvent } from '../../tools/providers/microsoftCalendars.ts';
import { startProviders, type Providers } from '../../tools/providers/providers.ts';

/**
 * Runs the engine as a process of its own against simulated Google and Microsoft servers and
 * compares what it reports with what was put on those servers. The servers live for the whole run,
 * while folder, database, engine and tokens are new for each test, so a changed mailbox is still
 * changed for the tests that follow. A typical check changes the live event array of a mailbox,
 * lets time pass with `nextReading`, then asks for the stored events through `rows`. `told` writes
 * one plan in the form of either provider, so that both go through the same test.
 */
let providers: Providers;
let folder: string;
let engine: EngineProcess;
/**
 * The tokens by account id. They outlive an engine process, so a test can stop the engine, change
 * the scopes here and start the next one on the same database.
 */
const kept = new Map<string, OAuthTokensWire>();

/** Far from UTC: a day that is taken for a moment is another day here. */
const startEngine = () =>
  startEngineAmong(providers, join(folder, 'mail.sqlite'), kept, {
    ...providers.environment,
    TZ: 'America/Los_Angeles',
  });

// Vitest takes a function that this hook returns for a teardown. `void` keeps the value of the
// assignment from being returned at all.
beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'provider-calendars-'));
  engine = startEngine();
});
// The engine ends before its folder goes, since its database lies there. The servers stay for the
// next test, so their conduct is set back here. `which` and `times` keep their last values:
// whoever changes the conduct has to set them too.
afterEach(async () => {
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
  kept.clear();
  for (const { settings } of [providers.google, providers.microsoft]) settings.behaviour.conduct = 'well';
});

const SCOPES = {
  google: 'https://www.googleapis.com/auth/calendar.readonly',
  m365: 'https://graph.microsoft.com/Calendars.Read',
};
/**
 * Matches a request as the server notes it, method first, then path. The tests count requests with
 * it and also hand it to the server as `which`, so that a fault hits the calendar and leaves
 * requests of other kinds alone.
 */
const ASKED = { google: /^GET \/calendar\/v3\//, m365: /^GET \/v1\.0\/me\/calendars/ };
/**
 * The engine says `m365` where the simulated servers say `microsoft`.
 */
const siteOf = (provider: OAuthProvider) => providers[provider === 'google' ? 'google' : 'microsoft'].settings;

/** The first report of this kind on the permission. */
async function heard(state: string): Promise<EngineEvent> {
  const isIt = (event: EngineEvent) =>
    event.event === 'provider_capability_status' && event.capability === 'calendar' && event.state === state;
  // The report may have come before anyone asks, so the past ones are searched first. A state that
  // was already reported therefore answers at once, with its first report.
  return engine.events.find(isIt) ?? (await engine.until(isIt, 60_000));
}

const isSync = (event: EngineEvent): event is EventOf<'calendar_sync_status'> => event.event === 'calendar_sync_status';
const syncs = () => engine.events.filter(isSync);

/** Answers how the next reading ended. */
async function nextReading(): Promise<EngineEvent> {
  // The wait is set up before time passes, or a quick reading could end unseen. `syncing` is
  // passed over, and the state that follows counts as the end, good or bad.
  const end = engine.until((event) => isSync(event) && event.state !== 'syncing', 60_000);
  await engine.pass(11 * 60_000);
  return end;
}
const readAgain = async () => assert.partialDeepStrictEqual(await nextReading(), { state: 'ok' });

/** In the order of their times, as the windows get them. */
async function rows(): Promise<CalendarEventWire[]> {
  // Wider than what the engine reads: `periodAt` goes from 366 days back to 732 days ahead, so
  // this question cuts off none of the stored events.
  const [since, until] = [-400, 800].map((count) => `${day(count)}T00:00:00Z`);
  const asked = {
    command: 'list_calendar_events',
    account_id: null,
    since: since!,
    until: until!,
    limit: 5000,
  } as const;
  return ((await engine.ask(asked)) as EventOf<'calendar_events'>).events;
}
/** Whose calendars the rest of the program takes for kept here. */
const owners = async () =>
  ((await engine.ask({ command: 'list_calendar_accounts' })) as EventOf<'calendar_accounts'>).mailboxes;
const titles = async () => (await rows()).map(({ subject }) => subject);

/** A day that is `count` from today, as "2027-01-05". */
const day = (count: number) => new Date(Date.now() + count * 86_400_000).toISOString().slice(0, 10);

/**
 * For whole days `end` is the first day that is free again: from day 5 to day 7 is two days.
 * `start` and `end` must be of the same kind, because `m365` decides by `start` alone whether the
 * event is all day.
 */
interface Plan {
  id: string;
  title: string;
  start: string;
  end: string;
  series?: string;
}

/** Times with a "T" are in UTC, others are days. */
const told = {
  // A time gets its seconds and its zone here: `T09:00` becomes `T09:00:00Z`. Without `series` the
  // spread adds nothing, so a single event has no `recurringEventId` at all.
  google: ({ id, title, start, end, series }: Plan): GoogleEvent => ({
    id,
    summary: title,
    start: start.includes('T') ? { dateTime: `${start}:00Z` } : { date: start },
    end: end.includes('T') ? { dateTime: `${end}:00Z` } : { date: end },
    ...(series && { recurringEventId: series }),
  }),
  // A whole day is told as midnight plus `isAllDay`, not as a bare date as for Google, so the
  // engine has to find the day from a time and a zone.
  m365: ({ id, title, start, end, series }: Plan): MicrosoftEvent => ({
    id,
    subject: title,
    isAllDay: !start.includes('T'),
    start: { dateTime: start.includes('T') ? `${start}:00.0000000` : `${start}T00:00:00.0000000`, timeZone: 'UTC' },
    end: { dateTime: end.includes('T') ? `${end}:00.0000000` : `${end}T00:00:00.0000000`, timeZone: 'UTC' },
    ...(series && { seriesMasterId: series, type: 'occurrence' }),
  }),
};

/**
 * Answers the server's own array, not a copy: what a test pushes or removes there shows in the
 * server's next answer.
 */
function eventsOf(provider: OAuthProvider, email: string, calendar = 0): (GoogleEvent | MicrosoftEvent)[] {
  return siteOf(provider).mailbox(email).calendars[calendar]!.events;
}

for (const [provider, email] of [
  ['google', 'alice@gmail.com'],
  ['m365', 'bob@contoso.com'],
] as const) {
  test(`${provider}: a calendar is read once the user allows it, follows what changes there, and goes with the permission`, async () => {
    const site = siteOf(provider);
    const events = eventsOf(provider, email);
    // The line break in the title is expected to arrive as a space.
    const [meeting, holiday] = [
      { id: 'one', title: 'Budget\nreview', start: `${day(3)}T09:00`, end: `${day(3)}T10:30` },
      { id: 'days', title: 'Holiday', start: day(5), end: day(7) },
    ];
    const weekly = [10, 17, 24].map((count) => {
      const id = `series_${day(count).replaceAll('-', '')}`;
      return { id, title: 'Stand-up', start: `${day(count)}T08:00`, end: `${day(count)}T08:15`, series: 'series' };
    });
    // The order counts further down, where events are replaced and removed by index: the meeting
    // is 0, the holiday 1, the stand-ups are 2 to 4.
    events.push(...[meeting, holiday, ...weekly].map(told[provider]));

    const { account_id } = await connectAmong(providers, engine, provider, email, []);
    assert.deepEqual(await heard('not_connected'), {
      event: 'provider_capability_status',
      account_id,
      capability: 'calendar',
      state: 'not_connected',
    });
    const asked = () => site.answered.filter((one) => ASKED[provider].test(one)).length;
    // The state was told without one request to the calendar, so the engine must see from the
    // scopes that the permission is lacking, not from a refusal.
    assert.deepEqual([asked(), syncs(), await owners()], [0, [], []]);

    await connectAmong(providers, engine, provider, email, [SCOPES[provider]]);
    await heard('ok');
    assert.deepEqual(await owners(), [account_id]);
    const [first, ...others] = await rows();
    // A full comparison, so a field that is added to the row has to be added here too. `etag` is
    // compared with itself, as its value is up to the provider.
    assert.deepEqual(first, {
      event_id: 'one',
      account_id,
      subject: 'Budget review',
      start: `${day(3)}T09:00:00.000Z`,
      end: `${day(3)}T10:30:00.000Z`,
      all_day: false,
      organizer_email: null,
      location: null,
      show_as: 'busy',
      attendees: [],
      sequence: 0,
      etag: first!.etag,
      read_only: true,
    });
    // Although the engine runs in Los Angeles time, a whole day must begin at midnight UTC of its
    // own date. Taken for a local moment, it would begin hours away from that.
    assert.partialDeepStrictEqual(others, [
      { all_day: true, start: `${day(5)}T00:00:00.000Z`, end: `${day(7)}T00:00:00.000Z` },
      ...weekly.map(({ id }) => ({ event_id: id, repeats: true })),
    ]);
    // One `syncing` and one `ok`, however many answers the first reading took. The time without
    // permission has added no report.
    assert.deepEqual(
      syncs().map(({ calendar_account_id, state }) => `${calendar_account_id} ${state}`),
      [`${account_id} syncing`, `${account_id} ok`],
    );

    // Without a change it is one look at the list and one at the calendar.
    const before = asked();
    await readAgain();
    assert.equal(asked() - before, 2);

    // Whoever opens the calendar waits for no rest.
    const atOnce = engine.until((event) => isSync(event) && event.state === 'ok', 60_000);
    // `tell` brings no answer to wait for, so the end of the reading is awaited instead.
    engine.tell({ command: 'look_at_calendars' });
    await atOnce;
    assert.equal(asked() - before, 4);

    // The same id with a new title is a change, not another event. Removing two from index 1 takes
    // the holiday and the stand-up of day 10, so those of days 17 and 24 remain, and Lunch on day
    // 4 comes between them and the meeting.
    events[0] = told[provider]({ ...meeting, title: 'Budget' });
    events.splice(1, 2);
    events.push(told[provider]({ id: 'new', title: 'Lunch', start: `${day(4)}T12:00`, end: `${day(4)}T13:00` }));
    await readAgain();
    assert.deepEqual(await titles(), ['Budget', 'Lunch', 'Stand-up', 'Stand-up']);

    // Whatever is wrong there, what was read stays.
    for (const [conduct, error_class] of [
      ['page', 'strange'],
      ['cut', 'network'],
    ] as const) {
      // `Infinity` keeps the fault up, so that trying again cannot get past it and the reading has
      // to end in `backoff`.
      Object.assign(site.behaviour, { conduct, which: ASKED[provider], times: Infinity });
      assert.partialDeepStrictEqual(await nextReading(), { state: 'backoff', error_class });
      assert.equal((await rows()).length, 4, conduct);
    }
    // A single busy answer must be overcome within the same reading: `readAgain` takes the first
    // state after `syncing` and accepts nothing but `ok`.
    Object.assign(site.behaviour, { conduct: 'busy', which: ASKED[provider], times: 1 });
    await readAgain();
    assert.equal((await rows()).length, 4);

    // The next start finds that the user has taken the permission back.
    await engine.stop();
    const tokens = kept.get(account_id)!;
    // Changed while no engine runs, so the next process starts with tokens that differ from the
    // earlier ones in this scope alone.
    kept.set(account_id, { ...tokens, scopes: tokens.scopes!.filter((scope) => scope !== SCOPES[provider]) });
    engine = startEngine();
    await engine.ask({ command: 'add_account', config: accountAmong(providers, provider, email) });
    await heard('not_connected');
    // The database is the one from before, with four events in it, so they had to be deleted.
    // `syncs` looks at the reports of the new process, which has read nothing.
    assert.deepEqual([await rows(), syncs(), await owners()], [[], [], []]);
    // The mailbox outlives this test. The Google test below adds to this same calendar and expects
    // no titles but its own.
    events.length = 0;
  });
}

const GUEST_COUNT = 60;
const guests = Array.from({ length: GUEST_COUNT }, (_, index) => `guest${index}@example.com`);

test('Google: of the calendars that the user looks at, each event is told once and in plain words', async () => {
  const email = 'alice@gmail.com';
  const mailbox = providers.google.settings.mailbox(email);
  const [main] = mailbox.calendars;
  // Unless `more` says otherwise, each event has the same hour of the same day. Their order by
  // time is therefore open, and the titles are compared as sets.
  const event = (id: string, title: string, more: object = {}): GoogleEvent => ({
    ...told.google({ id, title, start: `${day(2)}T09:00`, end: `${day(2)}T10:00` }),
    ...more,
  });
  const calendar = (id: string, events: GoogleEvent[], more: object = {}) =>
    ({ id, summary: id, accessRole: 'reader', selected: true, events, ...more }) as const;
  // The expected notes show the rules: a link becomes its text with the target in brackets, a
  // break tag becomes a new line, and an escaped sign becomes the sign itself.
  const description = 'See <a href="https://meet.test/1">the room</a>,<br>then a &lt; b';
  const talk = event('talk', ' Talk ', {
    location: 'Room 1',
    description,
    organizer: { email: 'ann@example.com' },
    attendees: guests.map((address, index) => ({
      email: address,
      ...(index === 0 ? { displayName: 'Guest', responseStatus: 'tentative' } : { responseStatus: 'needsAction' }),
    })),
  });
  main!.events.push(talk, event('office', 'Office', { eventType: 'workingLocation' }));
  // `talk` lies in two calendars, and the main one must win although it is second here: `list`
  // puts it first, and `readCalendars` drops ids that an earlier calendar had. The `#` in the
  // first id has to be escaped in a request path, or what follows would count as a fragment. The
  // closed calendar must not keep the reading from ending in `ok`.
  mailbox.calendars = [
    calendar('holidays#team@group.v.calendar.google.com', [event('talk', 'Busy'), event('other', 'Other')]),
    main!,
    calendar('closed', [], { isClosed: true }),
    calendar('off', [event('off', 'Off')], { selected: false }),
    calendar('hidden', [event('hidden', 'Hidden')], { hidden: true }),
  ];
  const { account_id } = await connectAmong(providers, engine, 'google', email, [SCOPES.google]);
  await heard('ok');
  assert.deepEqual(new Set(await titles()), new Set(['Other', 'Talk']));
  const { attendees, ...shown } = (await rows()).find(({ event_id }) => event_id === 'talk')!;
  assert.partialDeepStrictEqual(shown, {
    subject: 'Talk',
    organizer_email: 'ann@example.com',
    location: 'Room 1',
    notes: 'See the room (https://meet.test/1),\nthen a < b',
    attendee_count: GUEST_COUNT,
  });
  // A guest without a name gets null, not his address. The provider's own words for an answer
  // become those of iCalendar.
  assert.deepEqual(attendees.slice(0, 2), [
    { email: 'guest0@example.com', name: 'Guest', status: 'TENTATIVE' },
    { email: 'guest1@example.com', name: null, status: 'NEEDS-ACTION' },
  ]);

  // Google keeps no mark for ever. What happened since shows all the same.
  main!.hasForgotten = true;
  // `talk` is gone from the main calendar but still lies in the team's, and `readCalendars` lets
  // go only of ids that are in none. The team's copy is unchanged and so no news, which is why the
  // row keeps the title Talk and does not turn into Busy.
  main!.events = [event('late', 'Late')];
  await readAgain();
  assert.deepEqual(new Set(await titles()), new Set(['Late', 'Other', 'Talk']));

  assert.partialDeepStrictEqual(await engine.ask({ command: 'remove_account', account_id }), { ok: true });
  assert.deepEqual(await rows(), []);
});

test('Microsoft: whole days stay on their day, what was cancelled and what belongs to others is left out', async () => {
  const email = 'bob@contoso.com';
  const mailbox = providers.microsoft.settings.mailbox(email);
  const owner = { name: 'Bob', address: email };
  // The days repeat after 300, so event 300 falls on today again, like event 0. None lies before
  // today, so the events on earlier days come first in `rows`.
  const events = Array.from({ length: 1100 }, (_, index) =>
    told.m365({
      id: `e${index}`,
      title: `Event ${index}`,
      start: `${day(index % 300)}T09:00`,
      end: `${day(index % 300)}T10:00`,
    }),
  );
  const days = { ...told.m365({ id: 'days', title: 'Fair', start: day(-9), end: day(-7) }) };
  // As a program in Berlin wrote it.
  const zoned = {
    ...told.m365({ id: 'zoned', title: 'Trip', start: `${day(-6)}T23:00`, end: `${day(-5)}T23:00` }),
    isAllDay: true,
  };
  const talk = {
    ...told.m365({ id: 'talk', title: 'Talk', start: `${day(-3)}T09:00`, end: `${day(-3)}T10:00` }),
    showAs: 'tentative',
    body: { contentType: 'html', content: '<html><body><p>Bring <b>cake</b></p></body></html>' },
    location: { displayName: 'Room 1' },
    organizer: { emailAddress: { name: 'Ann', address: 'ann@example.com' } },
    attendees: [{ emailAddress: { name: 'Bob', address: email }, status: { response: 'tentativelyAccepted' } }],
  } as MicrosoftEvent;
  // Its day lies between the talk and the 1100 events, so if it were let through it would be
  // counted among `others`.
  const gone = { ...told.m365({ id: 'gone', title: 'Gone', start: day(-2), end: day(-1) }), isCancelled: true };
  // The first calendar has another owner. Its event has an id of its own, so it could not be
  // dropped as a copy of `talk` and would be a row too many. The default calendar comes last, so
  // its place in the answer must not matter.
  mailbox.calendars = [
    { id: 'ann=', name: 'Ann', owner: { name: 'Ann', address: 'ann@contoso.com' }, events: [{ ...talk, id: 'hers' }] },
    { id: 'birthdays=', name: 'Birthdays', owner, events: [days, zoned, gone] },
    { id: 'main=', name: 'Calendar', owner, isDefaultCalendar: true, events: [talk, ...events] },
  ];
  await connectAmong(providers, engine, 'm365', email, [SCOPES.m365]);
  await heard('ok');
  const [fair, trip, first, ...others] = await rows();
  assert.equal(others.length, events.length);
  // Trip goes from 23:00 UTC on day -6 to 23:00 on day -5, which is midnight to midnight in
  // Berlin's winter time. It must be shown as day -5 until day -4; cutting the time off in UTC
  // would put it a day early.
  assert.partialDeepStrictEqual(
    [fair, trip, first],
    [
      { subject: 'Fair', start: `${day(-9)}T00:00:00.000Z`, end: `${day(-7)}T00:00:00.000Z` },
      { subject: 'Trip', start: `${day(-5)}T00:00:00.000Z`, end: `${day(-4)}T00:00:00.000Z` },
      {
        subject: 'Talk',
        organizer_email: 'ann@example.com',
        location: 'Room 1',
        show_as: 'tentative',
        attendees: [{ email, name: 'Bob', status: 'TENTATIVE' }],
        notes: 'Bring cake',
      },
    ],
  );
});
