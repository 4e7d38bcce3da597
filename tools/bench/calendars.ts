/** The mail engine on a calendar server with 5,000 events, beside the bare report that holds all of them. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildApplication } from '../build.ts';
import { type CalendarServer, startCalendarServers } from '../calendarServers.ts';
import { EngineProcess } from '../engineProcess.ts';
import { figure, timed, type Figure } from './figure.ts';

/**
 * With one in 33 repeating, counted from number 0, this makes 152 daily series and 4,848 single
 * events.
 */
const EVENTS = 5000;
/** One in so many takes place every day, and began ten years ago. */
const SERIES = 33;
const DAY_MS = 86_400_000;

const ALICE = { username: 'alice', password: 'pw1' };
const REPORT = `<C:calendar-query xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><prop><getetag/><C:calendar-data/></prop>
  <C:filter><C:comp-filter name="VCALENDAR"><C:comp-filter name="VEVENT"/></C:comp-filter></C:filter></C:calendar-query>`;

/**
 * The compact UTC form of iCalendar, such as 20240506T080000Z.
 */
const stamp = (ms: number) => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '');

/** Spread over eight years, in an order that looks like none. */
export function sampleEvent(number: number, todayMs: number): string {
  // Depends on the number alone, so the same number and day give the same event in each run.
  const isSeries = number % SERIES === 0;
  // 997 shares no factor with 2920, so 2,920 numbers in a row reach each day once before one
  // repeats. Number 1 lands on day -463 and number 3 on day -1389, within a range of -1460 to
  // 1459.
  const day = isSeries ? -3650 : ((number * 997) % 2920) - 1460;
  // Counts half hours from midnight UTC: 16 is 08:00, and the latest, 35, is 17:30.
  const startMs = todayMs + day * DAY_MS + (16 + (number % 20)) * 1_800_000;
  return `BEGIN:VCALENDAR
VERSION:2.0
PRODID:bench
BEGIN:VEVENT
UID:event-${number}
DTSTAMP:${stamp(todayMs)}
DTSTART:${stamp(startMs)}
DTEND:${stamp(startMs + 3_600_000)}
${isSeries ? 'RRULE:FREQ=DAILY\n' : ''}SUMMARY:Meeting ${number}
LOCATION:Quay 7
DESCRIPTION:Bring the log and the list of all ropes.
ATTENDEE;PARTSTAT=ACCEPTED;CN=Ann:mailto:ann@far.example
END:VEVENT
END:VCALENDAR
`.replaceAll('\n', '\r\n');
}

/**
 * Reads the answer to its end, so a time taken around it holds the whole transfer and not just the
 * headers.
 */
async function ask({ calendarUrl }: CalendarServer, method: string, body: string): Promise<void> {
  const authorization = `Basic ${btoa(`${ALICE.username}:${ALICE.password}`)}`;
  // A report must reach the events inside the calendar, hence depth 1, while the properties of the
  // calendar itself need depth 0.
  const headers = { authorization, depth: method === 'REPORT' ? '1' : '0', 'content-type': 'text/xml' };
  await (await fetch(calendarUrl, { method, headers, body })).text();
}

async function connect(engine: EngineProcess, account_id: string, { calendarUrl }: CalendarServer): Promise<void> {
  // Listens before the account is sent, as the engine could report the finished sync before the
  // command is answered.
  const read = engine.until(
    (event) =>
      event.event === 'calendar_sync_status' && event.calendar_account_id === account_id && event.state === 'ok',
  );
  await engine.ask({
    command: 'upsert_calendar_account',
    account: { account_id, provider: 'caldav', write_enabled: false, email: null, display_name: null },
    config_json: JSON.stringify({ calendar_url: calendarUrl }),
    credential: ALICE,
  });
  // Returns once the account has reported the state ok, so a time around connect covers the whole
  // first sync and not just the saving of the account.
  await read;
}

export async function benchCalendars(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const folder = mkdtempSync(join(tmpdir(), 'tavren-calendars-'));
  const servers = await startCalendarServers(folder);
  const { radicale, xandikos } = servers;
  try {
    // Midnight UTC, so that the half hours in sampleEvent count from the start of a day.
    const todayMs = Math.floor(Date.now() / DAY_MS) * DAY_MS;
    for (let number = 0; number < EVENTS; number++) {
      // Goes straight into the folder of the server, without 5,000 uploads.
      writeFileSync(join(radicale.calendarFolder, `event-${number}.ics`), sampleEvent(number, todayMs));
    }
    servers.trustHere();
    // It takes its time to accept new files, once.
    await ask(radicale, 'PROPFIND', '<propfind xmlns="DAV:"><prop><sync-token/></prop></propfind>');
    // The same report as the timed one below, with its time thrown away, so that the bare figure
    // is that of a server that has answered it before.
    await ask(radicale, 'REPORT', REPORT);
    const bareMs = await timed(() => ask(radicale, 'REPORT', REPORT));

    const among = { command: [], environment: servers.environment };
    const engine = new EngineProcess(join(folder, 'store.sqlite'), { isBuilt: true, among });
    // Whom the system trusts is read before the first connection.
    await connect(engine, 'cal:caldav:first', xandikos);
    const waitsMs: number[] = [];
    const look = () => timed(() => engine.ask({ command: 'list_accounts' }));
    // Asks every 5 ms without waiting for the answer before. When the engine stalls, questions
    // pile up, and the one asked first shows nearly the whole length of the stall.
    const watch = setInterval(() => void look().then((ms) => waitsMs.push(ms)), 5);
    const readMs = await timed(() => connect(engine, 'cal:caldav:second', radicale));
    clearInterval(watch);

    // Counted before the nudge, so that the difference below leaves out the requests of the first
    // sync.
    const asked = radicale.requests().length;
    // Takes a status of any state for this account, and is set up before the engine is told, so
    // that a quick answer is not missed.
    const looked = engine.until(
      (event) => event.event === 'calendar_sync_status' && event.calendar_account_id === 'cal:caldav:second',
    );
    engine.tell({ command: 'network_changed' });
    await looked;
    const requests = radicale.requests().length - asked;
    await engine.stop();
    // The fourth value of the first figure moves with the speed of the machine: a bare report of
    // 2,000 ms makes it 12 seconds.
    return [
      figure('5,000 events of a calendar server are here', readMs / 1000, 's', (bareMs * 6) / 1000),
      figure('longest wait for the engine meanwhile', Math.max(...waitsMs), 'ms', 50),
      figure('a look without changes: requests', requests, 'x', 1),
    ];
  } finally {
    // Runs after a failure too, so the servers do not outlive a broken run.
    await servers.remove();
  }
}
