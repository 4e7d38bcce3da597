/** A calendar's account in the settings, worked by keyboard: refused, added, there again after a crash, mended and removed. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { type CalendarServers, startCalendarServers } from '../tools/calendarServers.ts';

const PASSWORD = 'App password / bearer';

let servers: CalendarServers;
/**
 * One profile for the whole file, so that the second start finds the account that the first one
 * added.
 */
let userData: string;
let application: Application;

beforeAll(async () => {
  servers = await startCalendarServers(mkdtempSync(join(tmpdir(), 'calendar-journey-server-')));
  userData = mkdtempSync(join(tmpdir(), 'calendar-journey-'));
});

afterEach(() => application?.quit());

afterAll(async () => {
  await servers.remove();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * Used for both starts, before and after the crash. It ends with the focus somewhere in the
 * accounts and “Add a calendar” on show.
 */
async function openAccounts(): Promise<void> {
  application = await Application.open({ userData, among: { env: servers.environment } });
  await application.ready();
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Accounts', 'ArrowDown');
  await application.untilShown('Add a calendar');
}

async function fill(name: string, text: string): Promise<void> {
  await application.goTo(name);
  await application.type(text);
}

/**
 * Sends the form from the password field and does not wait for the outcome, since callers expect a
 * refusal, a new account or none.
 */
async function beginToAdd(address: string, password: string): Promise<void> {
  await application.goTo('Add a calendar');
  await application.press('Enter');
  await application.untilFocusOn('Email');
  await application.type('alice@harbour.example');
  await fill('CalDAV server', address);
  await fill(PASSWORD, password);
  await application.press('Enter');
}

const calendars = () =>
  application.evaluate<string[]>(
    `[...document.querySelectorAll('.tavren-calendars .tavren-account-heading h2')].map((name) => name.innerText)`,
  );

test('a calendar is added by keyboard, outlives a crash and a server that is away, and goes after a question', async () => {
  const { url, calendarUrl } = servers.radicale;
  await openAccounts();
  await beginToAdd(url, 'wrong');
  await application.untilShown('Could not add calendar: localhost does not accept this sign-in');
  assert.deepEqual(await calendars(), []);
  // The focus goes back to the password. Address and email are not typed again, so the form has to
  // have kept them.
  await application.untilFocusOn(PASSWORD);
  await application.type('pw1');
  await application.goTo('Allow changes to this calendar');
  // Space turns on the switch that has the focus, and Enter sends the form from there.
  await application.press('Space', 'Enter');
  await application.untilShown('Synced just now');
  await application.untilFocusOn('Add a calendar');

  // Listens before the kill, so that the exit cannot slip by unheard.
  const crashed = new Promise((done) => application.process.once('exit', done));
  application.process.kill('SIGKILL');
  await crashed;
  // With the server away, the name and the permission checked below can come only from the
  // profile.
  await servers.stop();
  await openAccounts();
  await application.untilShown('server not reached');
  const writes = `document.querySelector('.tavren-calendars [role=switch]').checked`;
  assert.deepEqual([await calendars(), await application.evaluate(writes)], [['alice@harbour.example'], true]);
  await servers.start();

  // Another of the same server's is one more. The first one again is no second.
  await beginToAdd(calendarUrl, 'pw1');
  await application.untilShown('alice@harbour.example (2)');
  // This address is already held. The form closes as if it had been added, but the list stays at
  // two.
  await beginToAdd(url, 'pw1');
  await application.untilFocusOn('Add a calendar');
  assert.deepEqual(await calendars(), ['alice@harbour.example', 'alice@harbour.example (2)']);

  // The focus is on “Add a calendar”, which comes after the accounts, hence the way back.
  await application.goTo('Remove alice@harbour.example (2)', 'Shift+Tab');
  await application.press('Enter');
  // The harmless button has the focus first, so an Enter in haste removes nothing. Escape leaves
  // the account alone and returns to the button that asked.
  await application.untilFocusOn('Cancel');
  await application.press('Escape');
  await application.untilFocusOn('Remove alice@harbour.example (2)');
  await application.press('Enter');
  await application.untilFocusOn('Cancel');
  await application.goTo('Remove');
  await application.press('Enter');
  await application.untilFocusOn('Add a calendar');
  assert.deepEqual(await calendars(), ['alice@harbour.example']);
});
