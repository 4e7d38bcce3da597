/** The calendar in the real window, with ten years of events in it, and how they get there from a real server. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineEvent } from '../../src/engine/events.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startCalendarServers, type CalendarServers } from '../calendarServers.ts';
import { EngineProcess } from '../engineProcess.ts';
import { sampleAccount, startSampleMailbox } from '../sampleMailbox.ts';
import { startScreen } from '../screen.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { addCalendar } from './calendarFiles.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { showMailbox } from './showMailbox.ts';
import { buildHost } from './starts.ts';

/**
 * Starts calendar servers and a screen, then measures in three stages: the engine alone, a new
 * calendar arriving in the window, and the keys that switch views in a large calendar. The first
 * two read the same calendar of 5,000 events, and the large one is added after they are done.
 * Calendars are requested once from this process before they are measured. Each window gets a user
 * folder of its own and is closed by the function that measures with it, while the servers and the
 * screen last until the end.
 */
const ALL = { events: 10_000, series: 300 };
const ARRIVING = { events: 5000, series: 150 };
const ROUNDS = 9;
const ARRIVALS = 5;
/** As long as somebody looks before the next key. */
const LOOK_MS = 1000;

const ALICE = { username: 'alice', password: 'pw1' };
const EMAIL = 'alice@quay.example';
const ACCOUNT_ID = `cal:caldav:${EMAIL}`;

const median = (values: number[]) => percentile(values, 0.5);

export async function benchCalendar(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-calendar-'));
  const [servers, screen] = await Promise.all([startCalendarServers(join(folder, 'servers')), startScreen()]);
  // Comes before the first request, since ask fetches from this very process, which does not run
  // in the environment given to the application and the engine.
  servers.trustHere();
  const environment = { ...servers.environment, DISPLAY: screen.display };
  // Each name stands for a separate user folder, so the second window does not begin with what the
  // first one stored.
  const open = (name: string) =>
    Application.open({ userData: join(folder, name), isVisible: true, among: { env: environment } }, host);
  try {
    const arriving = addCalendar(servers, 'arriving', ARRIVING);
    // Has to be finished before anything is timed, or the first measurement would also pay for the
    // server's reading of the files.
    await accept(arriving);
    const engine = await measureEngine(servers, folder, arriving);
    const shown = await measureArrival(await open('new'), arriving);
    const all = addCalendar(servers, 'all', ALL);
    await accept(all);
    return [...(await measurePeriods(await open('full'), all)), shown, ...engine];
  } finally {
    screen.stop();
    await servers.remove();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * The filter names no time range, so events of any year match, and calendar-data brings their full
 * text along with the etag.
 */
const ALL_EVENTS = `<C:calendar-query xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav">
  <prop><getetag/><C:calendar-data/></prop>
  <C:filter><C:comp-filter name="VCALENDAR"><C:comp-filter name="VEVENT"/></C:comp-filter></C:filter>
</C:calendar-query>`;

async function ask(calendarUrl: string, method: string, body: string): Promise<void> {
  const authorization = `Basic ${btoa(`${ALICE.username}:${ALICE.password}`)}`;
  // Depth 1 lets the report reach the entries inside the calendar, while 0 keeps PROPFIND to the
  // calendar itself.
  const headers = { authorization, depth: method === 'REPORT' ? '1' : '0', 'content-type': 'application/xml' };
  const answer = await fetch(calendarUrl, { method, headers, body });
  // A calendar server answers these methods with 207, which counts as ok like any status from 200
  // to 299.
  if (!answer.ok) throw new Error(`the calendar server answers ${answer.status}`);
  // The body is read to its end, so a timed report includes the transfer and not just the headers.
  await answer.text();
}

/** The bare thing: everything in the calendar, as one answer of its server. */
const report = (calendarUrl: string) => ask(calendarUrl, 'REPORT', ALL_EVENTS);

/** The server reads new files once, and takes its time. */
async function accept(calendarUrl: string): Promise<void> {
  await ask(calendarUrl, 'PROPFIND', '<propfind xmlns="DAV:"><prop><sync-token/></prop></propfind>');
  await report(calendarUrl);
}

// ---------------------------------------------------------------------------------------------- window

const addAccount = (calendarUrl: string) =>
  `tavren.calendar.addAccount(${JSON.stringify({ provider: 'caldav', email: EMAIL, calendarUrl, password: ALICE.password })})
    .then(({ ok, reason }) => { if (!ok) throw new Error(reason); })`;

const HAS_EVENTS = `document.querySelector('.calendar [data-event]') !== null`;

/**
 * Takes over the application and quits it at the end, even after an error. The calendar is fully
 * read before the first key is timed.
 */
async function measurePeriods(application: Application, calendarUrl: string): Promise<Figure[]> {
  const mailFolder = mkdtempSync(join(tmpdir(), 'tavren-mail-'));
  const mail = await startSampleMailbox(mailFolder, 200);
  try {
    await showMailbox(application, sampleAccount(mail));
    // The listener is set up before the account is added, so an early 'ok' is not lost. The 0 at
    // the end lets this evaluate return at once instead of handing back the open promise, which is
    // awaited after the account is added.
    await application.evaluate(`globalThis.calendarRead = new Promise((done) => tavren.live.onEngineEvent((event) => {
      if (event.event === 'calendar_sync_status' && event.state === 'ok') done(true);
    })); 0`);
    await application.evaluate(addAccount(calendarUrl));
    await application.evaluate('calendarRead');
    await application.settled();

    const window = new BenchedWindow(application);
    await window.prepare();
    // Slowed down only now, so that filling the calendar still runs at full speed.
    await window.atHalfSpeed();
    const names = ['agenda', 'day', 'week', 'next week', 'month', 'month, opened again'];
    // The order of the names is also the order of the figures, since the entries are read back as
    // they were put in.
    const times: Record<string, number[]> = Object.fromEntries(names.map((name) => [name, []]));
    // The focus is moved and the pause taken before the watch starts, so neither is part of the
    // time. Without a selector the key goes to whatever has the focus.
    const press = async (name: string, key: string, focused?: string) => {
      if (focused) await application.evaluate(`document.querySelector('.calendar ${focused}').focus()`);
      await sleep(LOOK_MS);
      times[name]!.push(await window.time('keydown', 'period', () => application.press(key)));
    };
    const mode = '[role=tab][aria-selected=true]';
    // A round walks along the tabs from agenda to day, week and month, with one step to the next
    // week in between. The steps depend on each other: each ArrowRight starts from the tab that
    // the one before selected, so leaving out or swapping a step would put times under the wrong
    // name.
    for (let round = 0; round < ROUNDS; round++) {
      await press('agenda', 'Ctrl+4');
      await press('day', 'ArrowRight', mode);
      await press('week', 'ArrowRight', mode);
      await press('next week', 'Enter', '[aria-label=Next]');
      await press('month', 'ArrowRight', mode);
      await application.press('Escape');
      await press('month, opened again', 'Ctrl+4');
      // It opens in the view in which it was left.
      await application.evaluate(`document.querySelector('.calendar ${mode}').focus()`);
      // Goes back to the first tab, the agenda. Otherwise the next round would open on the month
      // and count it as the agenda.
      await application.press('Home');
      await application.press('Escape');
    }
    return Object.entries(times).map(([name, ms]) =>
      figure(`the calendar's ${name} by key, 300 meetings a day, half speed`, median(ms), 'ms', 50),
    );
  } finally {
    await application.quit();
    await mail.remove();
  }
}

/** From the moment at which the user adds the calendar until its events stand in the open list. */
async function measureArrival(application: Application, calendarUrl: string): Promise<Figure> {
  const ratios: number[] = [];
  try {
    await application.ready();
    // An arrival leaves things as it found them: the account is removed and the calendar closed,
    // so the next one begins without events again.
    for (let arrival = 0; arrival < ARRIVALS; arrival++) {
      await application.settled();
      await application.press('Ctrl+4');
      // Waits until the events of the arrival before are gone. If some were left, the loop in the
      // window would end on its first look.
      await application.until(`document.querySelector('.calendar') !== null && !${HAS_EVENTS}`);
      // Measured anew for each arrival, right before it, so that both parts of a ratio meet the
      // server in a similar state. A report of 2 s and events shown after 6 s give 3.
      const bareMs = await timed(() => report(calendarUrl));
      // The clock runs inside the window, which keeps the way between the processes out of the
      // time. After the account is added, the page is looked at once per frame until the first
      // event stands in it.
      const shownMs = await application.evaluate<number>(`(async () => {
        const started = performance.now();
        await ${addAccount(calendarUrl)};
        do await new Promise(requestAnimationFrame); while (!(${HAS_EVENTS}));
        return performance.now() - started;
      })()`);
      ratios.push(shownMs / bareMs);
      await application.evaluate(`tavren.calendar.removeAccount({ accountId: '${ACCOUNT_ID}' }).then(() => 0)`);
      await application.press('Escape');
    }
  } finally {
    await application.quit();
  }
  return figure('5,000 events of a calendar server show, times the bare report', median(ratios), 'x', 6);
}

// ---------------------------------------------------------------------------------------------- engine

async function connect(engine: EngineProcess, accountId: string, calendarUrl: string): Promise<void> {
  // The wait starts before the command is sent, so a calendar that is read quickly is not missed.
  // It ends with this account's event alone; those of another account pass by.
  const read = engine.until((event) => isRead(event, accountId));
  const answer = await engine.ask({
    command: 'upsert_calendar_account',
    account: { account_id: accountId, provider: 'caldav', write_enabled: false, email: EMAIL, display_name: null },
    config_json: JSON.stringify({ calendar_url: calendarUrl }),
    credential: ALICE,
    is_new: true,
  });
  // A refusal ends here, instead of leaving the caller to wait for a calendar that was not taken.
  if (answer.event !== 'task_result' || !answer.ok) throw new Error('the engine did not take the calendar');
  await read;
}

const isRead = (event: EngineEvent, accountId: string) =>
  event.event === 'calendar_sync_status' && event.calendar_account_id === accountId && event.state === 'ok';

/**
 * Each arrival gets a new store and a new engine, so nothing is left from the one before and the
 * calendar is read from the beginning. An empty calendar is connected first and takes the cost of
 * the first connection, and the full one follows under the watch.
 */
async function measureEngine(servers: CalendarServers, folder: string, calendarUrl: string): Promise<Figure[]> {
  const empty = addCalendar(servers, 'empty', { events: 0, series: 0 });
  const blocksMs: number[] = [];
  let requests = 0;
  for (let arrival = 0; arrival < ARRIVALS; arrival++) {
    const among = { command: [], environment: servers.environment };
    const engine = new EngineProcess(join(folder, `store-${arrival}.sqlite`), { isBuilt: true, among });
    // Before its first connection it reads whom the system trusts.
    await connect(engine, 'first', empty);
    const waitsMs: number[] = [];
    const look = () => timed(() => engine.ask({ command: 'list_accounts' }));
    // A small question is sent every 5 ms whether or not the last is answered. The longest wait
    // among them shows how long the engine was busy with something else.
    const watch = setInterval(() => void look().then((ms) => waitsMs.push(ms)), 5);
    await connect(engine, 'second', calendarUrl);
    clearInterval(watch);
    blocksMs.push(Math.max(...waitsMs));

    // Both calendars are unchanged since they were read, so what the server's list of requests
    // gains from here on is the price of finding that out.
    const before = servers.radicale.requests().length;
    // Both waits are in place before the engine is told about the network, and the count is taken
    // when both calendars have reported 'ok'.
    const looked = Promise.all(['first', 'second'].map((id) => engine.until((event) => isRead(event, id))));
    engine.tell({ command: 'network_changed' });
    await looked;
    // Keeps the worst arrival and not the median: one with 3 requests is enough to pass the bound
    // of 2, which leaves one request for each calendar.
    requests = Math.max(requests, servers.radicale.requests().length - before);
    await engine.stop();
  }
  return [
    figure('the engine meanwhile, longest block, median', median(blocksMs), 'ms', 50),
    figure('two calendars without changes synchronised', requests, 'requests', 2),
  ];
}
