/** The calendar in the real window, by keyboard, against two servers that do much differently, beside another program. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { buildApplication } from '../tools/build.ts';
import { startCalendarServers, type CalendarServers } from '../tools/calendarServers.ts';
import { openOtherCalendarClient, type OtherCalendarClient } from '../tools/otherCalendarClient.ts';
import { enginePid } from '../tools/processes.ts';
import { until } from '../tools/until.ts';

const DAY_MS = 86_400_000;
/** In three days, so that it is ahead whenever this runs. */
const DAY = new Date(Date.now() + 3 * DAY_MS).toISOString().slice(0, 10);
const compact = (day: string) => day.replaceAll('-', '');
const dayAfter = (days: number) => new Date(Date.parse(DAY) + days * DAY_MS).toISOString().slice(0, 10);

let folder: string;
let servers: CalendarServers;
let application: Application;
let other: OtherCalendarClient;

async function open(zone = 'UTC'): Promise<void> {
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: { env: { ...servers.environment, TZ: zone, LC_ALL: 'en_GB.UTF-8' } },
  });
  await application.ready();
}

async function openCalendar(): Promise<void> {
  await application.press('Ctrl+4');
  await application.until(`!!document.querySelector('.calendar')`);
}

beforeAll(async () => {
  await buildApplication({ isPackaged: false });
});
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'calendar-journey-'));
  servers = await startCalendarServers(join(folder, 'servers'));
  await open();
});
afterEach(async () => {
  await application?.quit();
  await servers?.remove();
  rmSync(folder, { recursive: true, force: true });
});
afterAll(() => {});

async function connect(address: string): Promise<void> {
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Accounts', 'ArrowDown');
  await application.goTo('Add a calendar');
  await application.press('Enter');
  await application.goTo('Email');
  await application.type('alice@harbour.example');
  await application.goTo('CalDAV server');
  await application.type(address);
  await application.goTo('App password / bearer');
  await application.type('pw1');
  await application.goTo('Allow changes to this calendar');
  await application.press('Space');
  await application.goTo('Add calendar');
  await application.press('Enter');
  await application.untilShown('Synced');
  await application.press('Escape');
}

async function say(question: RegExp, button: string): Promise<string> {
  const asked = await application.untilAsked(question);
  await application.act({ do: 'answerDialog', button });
  return asked;
}

const shown = (title: string) => `[aria-label^=${JSON.stringify(title)}]`;

/** What the other program sees of these days. */
async function elsewhere(days = 14): Promise<string[]> {
  await other.sync();
  return other.list(DAY, days);
}

for (const name of ['radicale', 'xandikos'] as const) {
  test(`${name}: an event is entered, changed and deleted by keyboard, another program sees each, and all outlives a kill without a network`, async () => {
    const server = servers[name];
    other = await openOtherCalendarClient(join(folder, 'other'), servers, server);
    await connect(server.url);
    await openCalendar();

    await application.press('n');
    await application.untilFocusOn('Event title');
    await application.type('Crane; inspection, Größe');
    await application.goTo('Starts');
    await application.type(`${DAY} 10:00`);
    await application.press('Enter');
    const asked = await say(/Create this event\?/, 'Create');
    assert.match(asked, /Crane; inspection, Größe[^]*10:00/);
    await application.until(`!!document.querySelector('[aria-label^="Event detail: Crane"]')`);
    assert.deepEqual(await elsewhere(), [`${DAY} 10:00 - ${DAY} 11:00 Crane; inspection, Größe`]);

    await application.goTo('Edit');
    await application.press('Enter');
    await application.untilFocusOn('Event title');
    await application.goTo('Starts');
    await application.press('ArrowDown', 'ArrowDown', 'Enter');
    await say(/Update this event\?/, 'Update');
    await until('the other program sees the new time', async () =>
      (await elsewhere()).includes(`${DAY} 10:30 - ${DAY} 11:30 Crane; inspection, Größe`),
    );
    await application.until(`document.querySelector('.event-detail')?.innerText.includes('10:30')`);

    // The program dies, the network goes: what was read is there.
    process.kill(enginePid(join(folder, 'profile'))!, 'SIGKILL');
    await application.quit();
    await servers.stop();
    await open();
    await openCalendar();
    await application.untilShown('Crane; inspection');
    await servers.start();

    await application.press('Enter');
    await application.until(`!!document.querySelector('.event-detail')`);
    await application.goTo('Delete');
    await application.press('Enter');
    await application.untilShown('This cannot be undone from Tavren.');
    await application.goTo('Delete');
    await application.press('Enter');
    await say(/Delete this event\?/, 'Delete');
    await application.untilShown('Nothing scheduled.');
    assert.deepEqual(await elsewhere(), []);
  });
}
