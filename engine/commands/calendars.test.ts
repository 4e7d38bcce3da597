/** The engine as a program, among two real calendar servers and a line that fails. */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, test } from 'vitest';
import { type CalendarEventWire, CALENDAR_REFUSALS } from '../../src/engine/calendar.ts';
import type { EngineEvent } from '../../src/engine/events.ts';
import { until } from '../../tools/until.ts';
import { type CalendarDoor, openCalendarDoor } from '../../tools/calendarDoor.ts';
import { type CalendarServer, type CalendarServers, startCalendarServers } from '../../tools/calendarServers.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import { startSchedulingServer } from '../../tools/schedulingServer.ts';

/**
 * The default account for the whole test. connect registers it, and create, update and remove
 * address it, so a test that connects under another id has to send its own commands for that one.
 */
const ID = 'cal:caldav:alice@far.example';
const ALICE = { username: 'alice', password: 'pw1' };

let folder = '';
let servers: CalendarServers;
/**
 * start and the tests add to these two lists and afterEach empties them, so the processes and
 * doors of a test that failed halfway are ended as well.
 */
let engines: EngineProcess[] = [];
let doors: CalendarDoor[] = [];
/**
 * Counts on through the whole run and is never set back. both and yes share it, so no calendar
 * name and no confirmation comes up twice.
 */
let lastNumber = 0;
// The folder has to exist first: the servers live in a part of it, and newStore puts its stores
// beside them.
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'calendars-'));
  servers = await startCalendarServers(join(folder, 'servers'));
  servers.trustHere();
});
afterEach(async () => {
  for (const engine of engines) engine.kill();
  for (const door of doors) door.close();
  engines = [];
  doors = [];
});
afterAll(() => servers.remove());

/** An empty calendar on each server. */
async function both(): Promise<CalendarServer[]> {
  // A new name at each call keeps the tests out of each other's calendars, even though they share
  // two running servers. The order is fixed, Radicale first and Xandikos second, and some tests
  // pick one by its place.
  const name = `calendar-${++lastNumber}`;
  // Each server is copied and only the address is replaced. The name is resolved against the old
  // address, so /alice/calendar/ becomes /alice/calendar-1/. Without the slash at the end, file
  // names would later replace the calendar's name instead of following it.
  const all = [servers.radicale, servers.xandikos].map((server) => ({
    ...server,
    calendarUrl: new URL(`../${name}/`, server.calendarUrl).href,
  }));
  const wanted = '<C:mkcalendar xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><set><prop/></set></C:mkcalendar>';
  // send asserts that the server agreed, so a calendar that could not be made fails here and not
  // later as a puzzling empty list.
  for (const { calendarUrl } of all) await send(calendarUrl, 'MKCALENDAR', '', wanted);
  return all;
}

// ------------------------------------------------------------------------------------------ the server

async function send(calendarUrl: string, method: string, name: string, body?: string): Promise<string> {
  // In this file a PUT carries an event, while the other bodies are WebDAV requests in XML.
  const type = method === 'PUT' ? 'text/calendar' : 'text/xml';
  // Depth 1 makes a PROPFIND list the members of the calendar as well as the calendar itself,
  // which filesOn depends on.
  const headers = { authorization: `Basic ${btoa('alice:pw1')}`, 'content-type': type, depth: '1' };
  // An empty name resolves to the calendar itself. That is how MKCALENDAR, PROPFIND and the
  // deletion of a whole calendar are sent.
  const answer = await fetch(new URL(name, calendarUrl), { method, headers, ...(body === undefined ? {} : { body }) });
  assert.ok(answer.ok, `${method} ${name}: ${answer.status}`);
  return answer.text();
}

/**
 * Asks the server directly, past the engine, so that a test can tell what was really written from
 * what the engine believes.
 */
async function filesOn(calendarUrl: string): Promise<string[]> {
  const listed = await send(calendarUrl, 'PROPFIND', '', '<propfind xmlns="DAV:"><prop><getetag/></prop></propfind>');
  // Takes what follows the last slash of each address: /alice/calendar-1/evt-1.ics gives
  // evt-1.ics. The calendar's own address ends in a slash, has nothing after it and so drops out.
  // The prefix before href is optional because servers are free to choose it.
  return [...listed.matchAll(/<(?:\w+:)?href>[^<]*\/([^</]+)<\//g)].map(([, name]) => decodeURIComponent(name!));
}

/** Lines of an event stand as they are; any other text is its title. */
function ics(uid: string, ...lines: string[]): string {
  // Capitals or hyphens followed by a colon or semicolon mark a finished line, so RRULE:FREQ=DAILY
  // stays, while weekly becomes SUMMARY:weekly.
  const own = lines.map((line) => (/^[A-Z-]+[:;]/.test(line) ? line : `SUMMARY:${line}`)).join('\n');
  // Without a start of its own, an event lasts from 8 to 9 UTC on 5 January 2027, inside the month
  // that january asks for. The check looks for DTSTART anywhere in the text, so a line X-DTSTART
  // also suppresses these times and leaves an event that has no start at all.
  const times = own.includes('DTSTART') ? '' : 'DTSTART:20270105T080000Z\nDTEND:20270105T090000Z\n';
  // The lines go in between BEGIN and END unchecked. A test can therefore close the event among
  // its lines and open a second one in the same file.
  const event = `BEGIN:VEVENT\nUID:${uid}\nDTSTAMP:20270101T000000Z\n${times}${own}\nEND:VEVENT`;
  // iCalendar wants CRLF at the end of each line. Replacing them last lets the parts above be
  // joined with plain newlines.
  return `BEGIN:VCALENDAR\nVERSION:2.0\nPRODID:test\n${event}\nEND:VCALENDAR\n`.replaceAll('\n', '\r\n');
}
/**
 * The file is named after the uid, so putting the same uid again replaces the event. That is how
 * the tests play another person who changes it.
 */
const put = (server: { calendarUrl: string }, uid: string, ...lines: string[]) =>
  send(server.calendarUrl, 'PUT', `${uid}.ics`, ics(uid, ...lines));

// ------------------------------------------------------------------------------------------ the engine

const newStore = () => join(mkdtempSync(join(folder, 'store-')), 'store.sqlite');

/**
 * The engine is listed before anybody waits for it, so afterEach can kill it whatever happens
 * next. The given environment is spread last and wins over that of the servers. Passing the same
 * store again continues where an earlier process left off.
 */
function start(store: string, environment: NodeJS.ProcessEnv = {}): EngineProcess {
  const among = { command: [], environment: { ...servers.environment, ...environment } };
  const engine = new EngineProcess(store, { among });
  engines.push(engine);
  return engine;
}

/**
 * Marks the end of a reading that went well. It matches the status of any account, so with two
 * accounts it does not say which one was read.
 */
const isOk = (event: EngineEvent) => event.event === 'calendar_sync_status' && event.state === 'ok';

interface Connection {
  isNew?: boolean;
  mayWrite?: boolean;
  credential?: typeof ALICE;
  accountId?: string;
}

/**
 * Registers or changes an account and gives the error of the answer, null if it was accepted. It
 * does not wait for the events to be read. Whoever needs them sets up engine.until(isOk) before
 * calling, as startWith does.
 */
async function connect(engine: EngineProcess, { calendarUrl }: { calendarUrl: string }, how: Connection = {}) {
  const { isNew = false, mayWrite = true, credential = ALICE, accountId = ID } = how;
  const answer = await engine.ask({
    command: 'upsert_calendar_account',
    account: {
      account_id: accountId,
      provider: 'caldav',
      write_enabled: mayWrite,
      email: 'alice@far.example',
      display_name: null,
    },
    config_json: JSON.stringify({ calendar_url: calendarUrl }),
    credential,
    ...(isNew ? { is_new: true as const } : {}),
  });
  assert.equal(answer.event, 'task_result');
  return answer.error;
}

/** With all that its calendars hold. */
async function startWith(server: { calendarUrl: string }, store = newStore()): Promise<EngineProcess> {
  const engine = start(store);
  const read = engine.until(isOk);
  assert.equal(await connect(engine, server), null);
  await read;
  return engine;
}

/**
 * Makes the engine read again by telling it that the network changed, then waits for the next good
 * end. If the reading ends in an error this waits on, so tests that expect trouble wait for that
 * status themselves.
 */
async function look(engine: EngineProcess): Promise<void> {
  const read = engine.until(isOk);
  engine.tell({ command: 'network_changed' });
  await read;
}

/**
 * Asks across all accounts, since account_id is null. The limit of 1000 is well above what the
 * tests put into one period, so nothing is cut off unnoticed.
 */
async function list(engine: EngineProcess, since: string | null, until: string, limit = 1000) {
  const answer = await engine.ask({ command: 'list_calendar_events', account_id: null, since, until, limit });
  assert.ok(answer.event === 'calendar_events' && answer.error === undefined);
  return answer.events;
}
const january = (engine: EngineProcess) => list(engine, '2027-01-01T00:00:00Z', '2027-02-01T00:00:00Z');
const titles = async (engine: EngineProcess) => (await january(engine)).map(({ subject }) => subject);

/**
 * A confirmation serves for one change only. Each call gives a new one, and a test that wants to
 * see the refusal passes the same one twice.
 */
const yes = () => `yes ${++lastNumber}`;

/**
 * The times carry an offset of one hour, so noon here is 11:00 UTC, which is how the engine gives
 * the event back.
 */
const newEvent = (event_id: string, subject: string): CalendarEventWire => ({
  event_id,
  account_id: ID,
  subject,
  start: '2027-01-07T12:00:00+01:00',
  end: '2027-01-07T13:00:00+01:00',
  all_day: false,
  organizer_email: null,
  location: null,
  show_as: 'busy',
  attendees: [],
  etag: null,
  sequence: 0,
});

/** What came of a change: the title as it is stored now, or why not. */
async function outcome(answering: Promise<EngineEvent>): Promise<string | null | undefined> {
  const answer = await answering;
  if (answer.event === 'calendar_event_result') return answer.error ?? answer.item?.subject;
  return answer.event === 'task_result' ? answer.error : answer.event;
}
const create = (engine: EngineProcess, event: CalendarEventWire, intent = yes()) =>
  outcome(engine.ask({ command: 'create_calendar_event', account_id: ID, event, intent }));
/**
 * The etag travels inside the event. Passing on a row that was listed earlier thus tells the
 * engine which version the change was made from.
 */
const update = (engine: EngineProcess, event: CalendarEventWire) =>
  outcome(
    engine.ask({ command: 'update_calendar_event', account_id: ID, event_id: event.event_id, event, intent: yes() }),
  );
/**
 * A deletion sends no event, so the etag of the row goes along by itself. With an old one the
 * engine answers that the event has changed.
 */
const remove = (engine: EngineProcess, { event_id, etag }: CalendarEventWire) =>
  outcome(engine.ask({ command: 'delete_calendar_event', account_id: ID, event_id, etag, intent: yes() }));

// --------------------------------------------------------------------------------------------- reading

test('events are here after kill -9 in the middle of the first reading, and without a network; the rest is fetched once', async () => {
  for (const server of await both()) {
    const names = Array.from({ length: 130 }, (_, n) => `meeting-${n}`);
    for (const name of names) await put(server, name, name);
    const door = await openCalendarDoor(servers, server);
    doors.push(door);
    // Only REPORT is disturbed, so other requests go through and the engine learns which files
    // there are, but can't get all their contents undisturbed.
    door.fault = (request) => (request.startsWith('REPORT') ? 'stops near the end' : undefined);
    const store = newStore();
    const first = start(store);
    // Not startWith, which would wait for a good end that this fault may never allow.
    await connect(first, door);
    let some: string[] = [];
    // Each round waits for the engine's answer. The loop ends once at least one event has come
    // through, while the reading is still unfinished.
    while (some.length === 0) some = await titles(first);
    first.kill();

    // The same store, but no account is sent to this process. What it lists can only come from
    // what the killed one had already written down.
    const offline = start(store);
    const accounts = await offline.ask({ command: 'list_calendar_accounts' });
    assert.ok(accounts.event === 'calendar_accounts' && accounts.accounts[0]?.account_id === ID);
    // More may have been stored between the last listing and the kill, so the number may have
    // grown but must not have shrunk.
    assert.ok((await titles(offline)).length >= some.length);
    await offline.stop();

    door.fault = () => undefined;
    const second = await startWith(door, store);
    assert.deepEqual((await titles(second)).sort(), names.toSorted());
    await second.stop();
    // Emptied in place, because the door goes on writing to this same array.
    door.requests.length = 0;
    // An unchanged replay begins nothing anew.
    const third = await startWith(door, store);
    await look(third);
    assert.ok(door.requests.filter((request) => request.startsWith('REPORT')).length === 0, door.requests.join());
  }
});

test('what others change, add and delete follows; a calendar that can’t be read keeps its events', async () => {
  for (const server of await both()) {
    await put(server, 'stays', 'stays');
    await put(server, 'changes', 'before');
    await put(server, 'goes', 'goes');
    const door = await openCalendarDoor(servers, server);
    doors.push(door);
    const engine = await startWith(door);
    await put(server, 'changes', 'after');
    await put(server, 'comes', 'comes');
    await send(server.calendarUrl, 'DELETE', 'goes.ics');
    await look(engine);
    assert.deepEqual((await titles(engine)).sort(), ['after', 'comes', 'stays']);

    // The change gives the engine a reason to fetch something, and the fault then answers that
    // fetch without naming a file. An answer that lacks an event must not be taken for its
    // deletion, so three are still there.
    await put(server, 'changes', 'after all');
    door.fault = (request) => (request.startsWith('REPORT') ? 'names no file' : undefined);
    await look(engine);
    assert.equal((await titles(engine)).length, 3);
    // A refused password is an error that somebody has to mend. The other three are troubles that
    // may pass, so the engine backs off, each with its own class.
    for (const [fault, state, error_class] of [
      [401, 'error', 'auth'],
      [503, 'backoff', 'busy'],
      ['loses the request', 'backoff', 'network'],
      ['names no file', 'backoff', 'strange'],
    ] as const) {
      door.fault = () => fault;
      const trouble = engine.until((event) => event.event === 'calendar_sync_status' && event.state !== 'syncing');
      // The password differs each time, pw1401 and then pw1503, so that each call is a change of
      // the account. An unchanged one would begin no new reading, and the awaited trouble would
      // not come.
      await connect(engine, door, { credential: { ...ALICE, password: `pw1${fault}` } });
      const told = await trouble;
      // The time of the last good reading survives the trouble, and a next attempt is announced
      // even after a refused password.
      assert.ok(told.event === 'calendar_sync_status' && told.last_ok_ms && told.next_retry_ms);
      assert.deepEqual([told.state, told.error_class], [state, error_class]);
      assert.equal((await titles(engine)).length, 3);
    }

    // All calendars of the server, until this one is deleted there.
    const whole = await startWith({ calendarUrl: server.url });
    assert.ok((await titles(whole)).includes('comes'));
    await send(server.calendarUrl, 'DELETE', '');
    await look(whole);
    assert.ok(!(await titles(whole)).includes('comes'));
  }
});

test('what others change is asked for at once when somebody opens the calendar or comes back, though not nine times a minute', async () => {
  for (const server of await both()) {
    await put(server, 'first', 'first');
    const door = await openCalendarDoor(servers, server);
    doors.push(door);
    const engine = await startWith(door);
    const comeBack = () => engine.ask({ command: 'set_app_activity', active: true });
    const openCalendar = () => engine.tell({ command: 'look_at_calendars' });
    for (const [title, act] of [
      ['opened', openCalendar],
      ['back', comeBack],
    ] as const) {
      await put(server, title, title);
      const read = engine.until(isOk);
      void act();
      // The key is missing altogether when the reading brought something new. It is there, and
      // true, only when nothing had changed, as in the check after this loop.
      assert.ok(!('is_unchanged' in (await read)));
      assert.ok((await titles(engine)).includes(title));
      // Lets enough time go by for the next look to be let through. Looks that follow more closely
      // are held back, which the nine openings below rely on.
      await engine.pass(21_000);
    }
    const unchanged = engine.until(isOk);
    openCalendar();
    assert.partialDeepStrictEqual(await unchanged, { is_unchanged: true });
    await engine.pass(21_000);

    door.requests.length = 0;
    // Nine openings six seconds apart take 54 seconds, and one return follows. These ten occasions
    // together may cost four requests at most.
    for (let opening = 0; opening < 9; opening++) {
      openCalendar();
      await engine.pass(6000);
    }
    await comeBack();
    assert.ok(door.requests.length <= 4, door.requests.join());

    // A wrong password that is tried again and again locks the account.
    door.fault = () => 401;
    let isRefused = false;
    const trouble = engine.until((event) => event.event === 'calendar_sync_status' && event.state === 'error');
    void trouble.then(() => (isRefused = true));
    // A look that is still under way has been let in already.
    await engine.afterRests('the password is refused', () => {
      openCalendar();
      return isRefused;
    });
    door.requests.length = 0;
    // The gaps are as long as those that let a look through before, so it is the refused password
    // and not the pace that keeps the engine quiet.
    for (let opening = 0; opening < 3; opening++) {
      await engine.pass(21_000);
      openCalendar();
    }
    // Telling brings no answer. A question asked after it makes sure that the engine has got past
    // the last opening before the requests are counted.
    await titles(engine);
    assert.deepEqual(door.requests, []);
  }
});

test('a calendar that is added by its own address beside its whole account shows each event once; either may go', async () => {
  for (const server of await both()) {
    await put(server, 'meeting', 'meeting');
    const engine = await startWith(server);
    const read = engine.until(isOk);
    // A second id for the same address, so that both accounts exist side by side and cover the
    // same calendar.
    const accountId = `${ID}:2`;
    assert.equal(await connect(engine, { calendarUrl: server.url }, { isNew: true, accountId }), null);
    await read;
    // The whole account may also show what earlier tests left on this server, so only this title
    // is counted.
    const meetings = async () => (await titles(engine)).filter((title) => title === 'meeting').length;
    assert.equal(await meetings(), 1);
    // The account that goes is the one with the calendar's own address. The event has to stay,
    // because the other account still holds it.
    await engine.ask({ command: 'remove_calendar_account', account_id: ID });
    assert.equal(await meetings(), 1);
    await send(server.calendarUrl, 'DELETE', '');
  }
});

test('events show in every period that they touch, however odd their files are', async () => {
  // Each entry is one file with its title and lines. Breakfast has no Z and so no time zone,
  // backwards ends ten hours before it starts, and the rule of ceaseless gives an event for each
  // second of February, over two million a year.
  const files = {
    once: ['once'],
    // Two files say that they are the same event.
    'once again': ['once again'],
    long: ['for ten years', 'DTSTART:20200301T080000Z', 'DTEND:20300301T080000Z'],
    daily: ['daily', 'DTSTART:20170101T070000Z', 'DTEND:20170101T071500Z', 'RRULE:FREQ=DAILY'],
    breakfast: ['breakfast', 'DTSTART:20270105T060000', 'DTEND:20270105T063000'],
    holiday: ['holiday', 'DTSTART;VALUE=DATE:20270105', 'DTEND;VALUE=DATE:20270106'],
    backwards: ['backwards', 'DTSTART:20270105T200000Z', 'DTEND:20270105T100000Z'],
    ceaseless: ['ceaseless', 'DTSTART:20270105T210000Z', 'RRULE:FREQ=SECONDLY;BYMONTH=2'],
  };
  const { calendarFolder } = servers.radicale;
  for (const [name, lines] of Object.entries(files)) {
    // Written straight into the server's folder, so no PUT can be refused on the way. The uid is
    // the first word of the name, which gives once and once again the same one.
    writeFileSync(join(calendarFolder, `${name}.ics`), ics(name.split(' ')[0]!, ...lines));
  }
  const store = newStore();
  const engine = await startWith(servers.radicale, store);
  // Cuts the start down to minutes, so 2027-01-05T07:00:00.000Z becomes 2027-01-05T07:00, followed
  // by the title.
  const shown = async (from: EngineProcess, day: string) =>
    (await list(from, `${day}T00:00:00Z`, `${day}T23:59:59Z`)).map(
      ({ subject, start }) => `${start.slice(0, 16)} ${subject}`,
    );
  // The long event is listed with its own start in 2020, because it touches the day without
  // beginning on it. The one that runs backwards still shows at its start.
  const fifth = [
    '2020-03-01T08:00 for ten years',
    '2027-01-05T00:00 holiday',
    '2027-01-05T06:00 breakfast',
    '2027-01-05T07:00 daily',
    '2027-01-05T08:00 once',
    '2027-01-05T08:00 once again',
    '2027-01-05T20:00 backwards',
    '2027-01-05T21:00 ceaseless',
  ];
  assert.deepEqual((await shown(engine, '2027-01-05')).sort(), fifth);
  // Sixteen years on, the daily event is the only one left: the long one ended in 2030, and the
  // rule of the ceaseless one is bound to February.
  assert.deepEqual(await shown(engine, '2043-06-07'), ['2043-06-07T07:00 daily']);
  const ids = (await january(engine)).map(({ event_id }) => event_id);
  // Two files with one uid must still give two ids, or a change to one of them could reach the
  // other.
  assert.equal(new Set(ids).size, ids.length);
  const earliest = await list(engine, null, '2027-02-01T00:00:00Z', 2);
  assert.equal(earliest[0]?.subject, 'for ten years');

  await engine.stop();

  // Breakfast is at six wherever one is, and also without a network.
  const inTokyo = start(store, { TZ: 'Asia/Tokyo' });
  // Tokyo is nine hours ahead of UTC, so six in the morning there is 21:00 on the day before. The
  // pattern fits breakfast alone; the others have fixed places and stay.
  const moved = fifth.map((event) => event.replace('05T06:00 b', '04T21:00 b'));
  // Both days are asked for, because breakfast has moved to the fourth in UTC.
  const both = [...(await shown(inTokyo, '2027-01-04')), ...(await shown(inTokyo, '2027-01-05'))];
  // The set merges what touches both days, like the long event. The filter drops rows that belong
  // to the fourth only, such as that day's daily event, but lets breakfast at its old time
  // through, so that it would fail the comparison.
  assert.deepEqual(
    [...new Set(both)].filter((event) => fifth.includes(event) || moved.includes(event)).sort(),
    moved.toSorted(),
  );
});

test('an event that nobody can read keeps no other away, and is not fetched again', async () => {
  const [, xandikos] = (await both()) as [CalendarServer, CalendarServer];
  // The X-DTSTART line keeps ics from adding times, so the file holds an event without a start.
  await put(xandikos, 'never', 'never', 'X-DTSTART:nobody knows');
  await put(xandikos, 'meeting', 'meeting');
  const door = await openCalendarDoor(servers, xandikos);
  doors.push(door);
  const engine = await startWith(door);
  assert.deepEqual(await titles(engine), ['meeting']);
  await put(xandikos, 'another', 'another');
  door.bodies.length = 0;
  await look(engine);
  assert.deepEqual((await titles(engine)).sort(), ['another', 'meeting']);
  // The bodies name the files that the engine asks for. The new one has to be among them, and the
  // unreadable one must not be fetched a second time although it never became an event.
  assert.ok(door.bodies.join().includes('another.ics') && !door.bodies.join().includes('never.ics'));
});

test('the accounts: who is let in, what is kept, and what is forgotten', async () => {
  const [server] = (await both()) as [CalendarServer];
  await put(server, 'meeting', 'meeting');
  const store = newStore();
  const engine = start(store);
  const wrong = { username: 'alice', password: 'not this one' };
  // The password is tried before anything is kept, so the refused account does not appear in the
  // list below.
  assert.match(String(await connect(engine, server, { isNew: true, credential: wrong })), /^auth_required: /);
  const accounts = async () => {
    const answer = await engine.ask({ command: 'list_calendar_accounts' });
    return answer.event === 'calendar_accounts' && answer.accounts;
  };
  assert.deepEqual(await accounts(), []);
  const read = engine.until(isOk);
  assert.equal(await connect(engine, server, { isNew: true }), null);
  await read;
  // Serves as the command and as the expected answer. The name and the missing right to write are
  // new against what connect sent.
  const account = {
    account_id: ID,
    provider: 'caldav' as const,
    write_enabled: false,
    email: 'alice@far.example',
    display_name: 'Harbour',
    sends_invitations: false,
  };
  // Without an address and a password, both stay.
  await engine.ask({ command: 'upsert_calendar_account', account, config_json: '' });
  assert.deepEqual(await accounts(), [account]);
  assert.equal(await create(engine, newEvent('evt-1', 'new')), CALENDAR_REFUSALS.writes_off);
  assert.deepEqual(await filesOn(server.calendarUrl), ['meeting.ics']);
  // A good reading shows that the address and password, which the last command left out, are still
  // in use.
  await look(engine);

  // Another user has other calendars.
  const bob = { username: 'bob', password: 'pw2' };
  const readAnew = engine.until(isOk);
  // The same account id with another user. Alice's events have to be gone as soon as the change is
  // accepted, not only after Bob's calendar was read, hence one check on either side of the wait.
  assert.equal(await connect(engine, { calendarUrl: `${server.url}bob/calendar/` }, { credential: bob }), null);
  assert.deepEqual(await titles(engine), []);
  await readAnew;
  assert.deepEqual(await titles(engine), []);

  const removal = () => outcome(engine.ask({ command: 'remove_calendar_account', account_id: ID }));
  assert.equal(await removal(), null);
  // Removing it twice is answered with an error, so the caller learns that there was nothing left
  // to remove.
  assert.equal(await removal(), 'unknown calendar account');
  assert.deepEqual(await accounts(), []);
  await engine.stop();
  const { errorOutput } = await engine.ended;
  assert.equal(errorOutput, '');
});

test('a published calendar is only read, and its link stays secret', async () => {
  const [server] = (await both()) as [CalendarServer];
  await put(server, 'meeting', 'meeting');
  const engine = start(newStore());
  const read = engine.until(isOk);
  await engine.ask({
    command: 'upsert_calendar_account',
    account: { account_id: ID, provider: 'proton', write_enabled: true, email: null, display_name: null },
    config_json: JSON.stringify({ ics_feed_url: `${server.calendarUrl}?key=secret` }),
    credential: { username: '', password: '', auth_header: `Basic ${btoa('alice:pw1')}` },
  });
  await read;
  const [meeting] = await january(engine);
  assert.deepEqual([meeting!.subject, meeting!.read_only], ['meeting', true]);
  assert.equal(await update(engine, meeting!), 'refused: this calendar can only be read');
  // With the server gone, the engine has to report a failed request, the moment when an address is
  // most easily copied into a message.
  await server.stop();
  const trouble = engine.until((event) => event.event === 'calendar_sync_status' && event.state === 'backoff');
  engine.tell({ command: 'network_changed' });
  await trouble;
  await server.start();
  await engine.stop();
  // Searches the recorded events and the error output together, after the engine has ended, so
  // that its last words are included.
  assert.doesNotMatch(JSON.stringify(engine.events) + (await engine.ended).errorOutput, /secret/);
});

// --------------------------------------------------------------------------------------------- writing

test('an event is entered, changed, answered and deleted, and its file keeps what rows do not show', async () => {
  for (const server of await both()) {
    const guests = ['ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:alice@far.example', 'ORGANIZER:mailto:bea@far.example'];
    // Five days from 5 to 9 January, each at 8 UTC. The X-ROPE line stands for what the engine has
    // no column for and must hand back untouched.
    await put(server, 'daily', 'daily', 'RRULE:FREQ=DAILY;COUNT=5', 'X-ROPE:blue', ...guests);
    const engine = await startWith(server);
    const fileOf = (name: string) => send(server.calendarUrl, 'GET', name);

    const intent = yes();
    assert.equal(await create(engine, newEvent('evt-1', 'new'), intent), 'new');
    // The confirmation was used up by the event before. The next attempt brings a new one and is
    // refused for its id instead.
    assert.equal(await create(engine, newEvent('evt-2', 'twice'), intent), 'refused: this change was not confirmed');
    assert.equal(await create(engine, newEvent('evt-1', 'over it')), 'refused: another event has this id');
    // The fourth row by start: the daily event on the fifth, sixth and seventh at 8 UTC come
    // first, then this one on the seventh at 11.
    const [, , , created] = await january(engine);
    assert.deepEqual([created!.event_id, created!.start], ['evt-1', '2027-01-07T11:00:00.000Z']);
    assert.equal(await update(engine, { ...created!, subject: 'newer' }), 'newer');
    assert.match(await fileOf('evt-1.ics'), /SUMMARY:newer/);

    const [first, second] = (await january(engine)).filter(({ repeats }) => repeats);
    assert.equal(await update(engine, { ...second!, subject: 'this one' }), 'this one');
    // All days of the series live in one file. The change to the sixth gave that file a new
    // version, so the row of the fifth that was read before it is out of date and has to be read
    // again.
    assert.equal(await remove(engine, first!), CALENDAR_REFUSALS.changed);
    const [firstNow] = await january(engine);
    assert.equal(await remove(engine, firstNow!), null);
    // An invitation names the series.
    const series = await engine.ask({ command: 'fetch_calendar_event', account_id: ID, event_id: 'daily' });
    assert.ok(series.event === 'calendar_event_result' && series.item?.event_id === 'daily');
    // The id of the series stands for all its days. A new title for all of them is refused, while
    // the answer to the invitation below is accepted for the whole.
    assert.match(String(await update(engine, { ...series.item, subject: 'all' })), /one by one$/);
    const attendees = series.item.attendees.map((guest) => ({ ...guest, status: 'ACCEPTED' }));
    assert.equal(await update(engine, { ...series.item, attendees }), 'daily');
    // To where nobody has looked yet.
    const fifth = (await january(engine)).find(({ start }) => start.startsWith('2027-01-09'))!;
    const later = { start: '2035-03-01T08:00:00.000Z', end: '2035-03-01T09:00:00.000Z' };
    assert.equal(await update(engine, { ...fifth, ...later }), 'daily');
    // Three are left in January: the fifth was deleted and the ninth moved to 2035. The answer
    // given for the series also reached the sixth, which had a title of its own.
    const rows = (await january(engine)).filter(({ repeats }) => repeats);
    assert.deepEqual(
      rows.map(({ subject, start, attendees: [guest] }) => [subject, start.slice(0, 10), guest?.status]),
      [
        ['this one', '2027-01-06', 'ACCEPTED'],
        ['daily', '2027-01-07', 'ACCEPTED'],
        ['daily', '2027-01-08', 'ACCEPTED'],
      ],
    );
    assert.match(await fileOf('daily.ics'), /X-ROPE:blue/);
    // One after the other, from what was there before the first.
    assert.deepEqual([await remove(engine, rows[1]!), await remove(engine, rows[2]!)], [null, null]);

    // A page may call an event as it likes.
    assert.equal(await create(engine, newEvent('../../bob/evt', 'elsewhere')), 'elsewhere');
    const elsewhere = (await january(engine)).find(({ subject }) => subject === 'elsewhere')!;
    // The three are daily.ics, evt-1.ics and the new one. An id with slashes and dots must not
    // lead the file out of this calendar.
    assert.equal((await filesOn(server.calendarUrl)).length, 3);
    assert.equal(await remove(engine, elsewhere), null);

    const one = (await january(engine)).find(({ event_id }) => event_id === 'evt-1')!;
    assert.equal(await remove(engine, one), null);
    // The file of the series stays although the single days were deleted one by one, because the
    // sixth and the moved ninth are still in it.
    assert.deepEqual(await filesOn(server.calendarUrl), ['daily.ics']);
    assert.equal(await update(engine, one), CALENDAR_REFUSALS.gone);
  }
});

test('guests are invited by the owner of the calendar, whom no line of other programs is taken from', async () => {
  const guest = (email: string) => ({ email, name: null, status: null });
  for (const server of await both()) {
    const scheduling = await startSchedulingServer(servers, server, ['alice@far.example', 'alice@office.example']);
    const { invited } = scheduling;
    const organizers = async (name: string) =>
      [...(await send(server.calendarUrl, 'GET', name)).matchAll(/^ORGANIZER.*:(.*?)\r?$/gm)].map(([, email]) => email);
    // As this program once wrote it, and with a meeting that was moved.
    const bob = 'ATTENDEE:mailto:bob@two.example';
    // Closes the event that ics has begun and opens a second one in the same file, which moves the
    // meeting of 12 January to the 13th. ics then closes this one.
    const moved = ['END:VEVENT', 'BEGIN:VEVENT', 'UID:weekly', 'RECURRENCE-ID:20270112T080000Z', 'SUMMARY:weekly'];
    const old = ['weekly', 'RRULE:FREQ=WEEKLY;COUNT=3', 'DTSTART:20270105T080000Z', bob];
    await put(server, 'weekly', ...old, ...moved, 'DTSTART:20270113T080000Z', bob);
    await put(server, 'theirs', 'theirs', bob, 'ORGANIZER;CN=Bea:mailto:bea@far.example');
    const engine = await startWith(scheduling);

    const lunch = { ...newEvent('lunch', 'Lunch'), attendees: [guest('bob@two.example')] };
    assert.equal(await create(engine, lunch), 'Lunch');
    // splice empties the list while reading it, so the later checks see only the invitations that
    // came after.
    assert.deepEqual(invited.splice(0), ['bob@two.example to Lunch']);
    assert.deepEqual(await organizers('lunch.ics'), ['alice@far.example']);
    const rows = await january(engine);
    // Ids are compared by their beginning, since a day of a series has more in its id than the
    // uid.
    const row = (id: string) => rows.find(({ event_id }) => event_id.startsWith(id))!;
    assert.equal(row('lunch').organizer_email, 'alice@far.example');

    // An answer calls nobody.
    const answer = { email: 'alice@far.example', name: null, status: 'ACCEPTED' };
    assert.equal(await update(engine, { ...row('weekly'), attendees: [...row('weekly').attendees, answer] }), 'weekly');
    // The file had no organizer and still has none. Recording an answer must not make Alice the
    // owner, as that would send invitations out.
    assert.deepEqual([await organizers('weekly.ics'), invited], [[], []]);
    // Read again, because the answer has just given the file a new version.
    const weekly = (await january(engine)).find(({ event_id }) => event_id.startsWith('weekly'))!;
    assert.equal(await update(engine, { ...weekly, location: 'Quay 4' }), 'weekly');
    // The file holds the series and the moved meeting, so the address may stand there more than
    // once. The set only asks that no other is found.
    assert.deepEqual(new Set(await organizers('weekly.ics')), new Set(['alice@far.example']));
    assert.ok(invited.splice(0).includes('bob@two.example to weekly'));

    const theirs = { ...row('theirs'), attendees: [...row('theirs').attendees, guest('cid@two.example')] };
    assert.equal(await update(engine, theirs), 'theirs');
    // Bea's meeting keeps its organizer even though a guest was added here, and nobody is invited
    // in her name.
    assert.deepEqual([await organizers('theirs.ics'), invited], [['bea@far.example'], []]);

    const listed = await engine.ask({ command: 'list_calendar_accounts' });
    assert.ok(listed.event === 'calendar_accounts');
    const { sends_invitations, addresses } = listed.accounts[0]!;
    assert.deepEqual([sends_invitations, addresses], [true, ['alice@office.example', 'alice@far.example']]);
    scheduling.close();
  }
});

test('who was slower changes nothing, and sees the new version; an answer is given to that one', async () => {
  for (const server of await both()) {
    const guest = 'ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:alice@far.example';
    await put(server, 'meeting', 'before', guest);
    const engine = await startWith(server);
    const [seen] = await january(engine);
    await put(server, 'meeting', 'by Bea', guest);
    assert.equal(await update(engine, { ...seen!, subject: 'by Alice' }), CALENDAR_REFUSALS.changed);
    // The refusal already brought the new version along: no look lies between the two.
    assert.deepEqual(await titles(engine), ['by Bea']);
    assert.equal(await remove(engine, seen!), CALENDAR_REFUSALS.changed);

    const [fresh] = await january(engine);
    await put(server, 'meeting', 'by Bea again', guest);
    const attendees = [{ ...fresh!.attendees[0]!, status: 'DECLINED' }];
    // This row is out of date as well, but only the answer in it differs from what was read. It is
    // therefore entered in the newest version, whose title comes back, instead of being refused.
    assert.equal(await update(engine, { ...fresh!, attendees }), 'by Bea again');
    assert.match(await send(server.calendarUrl, 'GET', 'meeting.ics'), /DECLINED/);

    const [latest] = await january(engine);
    // Both start from the same row and neither waits for the other. The first to be sent wins, and
    // the second finds a version that it did not know.
    const both = ['one', 'other'].map((subject) => update(engine, { ...latest!, subject }));
    assert.deepEqual(await Promise.all(both), ['one', CALENDAR_REFUSALS.changed]);
  }
});

test('what is changed here and undone elsewhere is undone here too, though the server has no news', async () => {
  for (const server of await both()) {
    await put(server, 'meeting', 'meeting');
    const engine = await startWith(server);
    const [meeting] = await january(engine);
    // The file is kept word for word, so that putting it back leaves the server with just what it
    // had when the engine last read it.
    const file = await send(server.calendarUrl, 'GET', 'meeting.ics');
    assert.equal(await create(engine, newEvent('evt-1', 'short-lived')), 'short-lived');
    assert.equal(await remove(engine, meeting!), null);
    await send(server.calendarUrl, 'DELETE', 'evt-1.ics');
    await send(server.calendarUrl, 'PUT', 'meeting.ics', file);
    await look(engine);
    assert.deepEqual(await titles(engine), ['meeting']);
  }
});

test('an answer that is overtaken by news brings no older version back', async () => {
  const [, server] = (await both()) as [CalendarServer, CalendarServer];
  await put(server, 'meeting', 'one');
  const door = await openCalendarDoor(servers, server);
  doors.push(door);
  const engine = await startWith(door);
  const [seen] = await january(engine);
  await put(server, 'meeting', 'two');
  // The first REPORT hands the door a function to run while that request is under way. The fault
  // is taken away before that, or the look inside would run into it again.
  door.fault = (request) => {
    if (!request.startsWith('REPORT')) return undefined;
    door.fault = () => undefined;
    return async () => {
      await put(server, 'meeting', 'three');
      await look(engine);
    };
  };
  // The made-up etag forces the refusal, and with it the fetch of the current version, which the
  // look above then overtakes.
  assert.equal(await update(engine, { ...seen!, etag: 'of long ago' }), CALENDAR_REFUSALS.changed);
  await look(engine);
  const [newest] = await january(engine);
  assert.equal(newest!.subject, 'three');

  // What is saved is saved, though nobody can show it here any more.
  door.fault = (request) =>
    request.startsWith('PUT') ? () => engine.ask({ command: 'remove_calendar_account', account_id: ID }) : undefined;
  // The account disappears while the change is being written. The engine reports no error, but has
  // no title to give back either.
  assert.equal(await update(engine, { ...newest!, subject: 'four' }), null);
  assert.match(await send(server.calendarUrl, 'GET', 'meeting.ics'), /SUMMARY:four/);
});

test('after a lost answer it is known what became of the change, and no event is written twice', async () => {
  for (const server of await both()) {
    await put(server, 'meeting', 'before');
    const door = await openCalendarDoor(servers, server);
    doors.push(door);
    const store = newStore();
    const engine = await startWith(door, store);
    // Sets which requests fail, by how they begin. The first pair that fits counts, requests
    // without one pass, and a call without pairs clears all faults.
    const faults = (...list: [start: string, fault: ReturnType<CalendarDoor['fault']>][]) => {
      door.fault = (request) => list.find(([beginning]) => request.startsWith(beginning))?.[1];
    };
    const [seen] = await january(engine);

    // It can't say what it has saved, but that it has.
    faults(['REPORT', 404]);
    assert.equal(await update(engine, { ...seen!, subject: 'saved' }), 'saved');
    faults();
    await look(engine);
    const [saved] = await january(engine);

    faults(['PUT', 'loses the answer']);
    // The change reached the server and only the answer was lost. The engine has to find that out
    // by asking, and must not report a failure or write again over it.
    assert.equal(await update(engine, { ...saved!, subject: 'arrived' }), 'arrived');
    assert.equal(await create(engine, newEvent('evt-1', 'arrived too')), 'arrived too');
    faults(['PUT', 'loses the request']);
    const [arrived] = await january(engine);
    // Here nothing arrived, and the engine can say so for certain. The pattern also rules out a
    // message that goes on with the word nobody.
    assert.match(String(await update(engine, { ...arrived!, subject: 'lost' })), /^offline: (?!nobody)/);
    assert.match(String(await create(engine, newEvent('evt-2', 'lost'))), /^offline: (?!nobody)/);
    // A page for people, in the place of the server, says yes to everything.
    faults(['PUT', 200], ['DELETE', 200]);
    // All three changes are under way together. A bare 200 is not taken as proof that anything was
    // written or deleted.
    const answers = [update(engine, { ...arrived!, subject: 'lost' }), create(engine, newEvent('evt-2', 'lost'))];
    for (const answer of [...answers, remove(engine, arrived!)]) {
      assert.match(String(await answer), /^temporarily unavailable: /);
    }
    faults(['DELETE', 'loses the answer']);
    assert.equal(await remove(engine, arrived!), null);

    const broken: ReturnType<CalendarDoor['fault']>[] = ['loses the answer', ...Array(2).fill('loses the request')];
    // Requests pass until the first PUT, which is carried out but loses its answer. The next two,
    // whatever they are, get lost, and then the list is empty and all pass again. So the event is
    // written while the engine's first attempts to make sure of it fail.
    door.fault = (request) => (request.startsWith('PUT') || broken.length < 3 ? broken.shift() : undefined);
    assert.equal(await create(engine, newEvent('evt-3', 'unsure')), CALENDAR_REFUSALS.unsure);
    await until('it shows by itself', async () => (await titles(engine)).includes('unsure'));
    engine.kill();
    faults();
    const next = await startWith(door, store);
    // The id is already on the server, from the attempt that ended in doubt. Trying again replaces
    // that event instead of being refused or adding a second, which the single evt-3.ics confirms.
    assert.equal(await create(next, newEvent('evt-3', 'tried again')), 'tried again');
    assert.deepEqual((await titles(next)).sort(), ['arrived too', 'tried again']);
    assert.deepEqual((await filesOn(server.calendarUrl)).sort(), ['evt-1.ics', 'evt-3.ics']);

    // Without a network there is no doubt, however often somebody tries.
    door.close();
    // The second attempt checks that the first left no doubt behind: a request that could not be
    // sent is known not to have arrived.
    for (const subject of ['offline', 'offline still']) {
      assert.match(String(await create(next, newEvent('evt-4', subject))), /^offline: (?!nobody)/);
    }
  }
});
