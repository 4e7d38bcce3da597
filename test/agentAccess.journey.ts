/** Agent access, set by keyboard alone in a small window, and what it then means to a program on this computer. */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { Application } from '../tools/application.ts';

/**
 * This folder is made once, as the file loads, while `afterEach` removes it after each test. The
 * first test finds it ready, but a later one has to make it again before it writes anything there.
 */
const userData = mkdtempSync(join(tmpdir(), 'agent-access-journey-'));
let application: Application;

// The program quits before its folder goes, so that it doesn't write into a folder that is being
// removed. The `?.` covers a test that fails before any program was opened.
afterEach(async () => {
  await application?.quit();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * Reads the field through its visible label, as a user finds it. Without such a label on the page
 * the result is an empty string, not an error.
 */
const tokenShown = () =>
  application.evaluate<string>(`[...document.querySelectorAll('label')].find((label) =>
    label.innerText === 'Access token')?.control.value ?? ''`);

/**
 * Gives the status alone. If nothing listens at the port, `fetch` rejects, and the last step of
 * the first test relies on that.
 */
const statusFor = async (port: number, token: string) =>
  (await fetch(`http://127.0.0.1:${port}/health`, { headers: { authorization: `Bearer ${token}` } })).status;

const listeningPort = () =>
  application.evaluate<number | null>('tavren.settings.agentAccess.getStatus().then((status) => status.listeningPort)');

test('on, a busy port, a new token, the log and off', async () => {
  const settings = {
    'settings.onboardingCompleted': true,
    'window.bounds': { x: 0, y: 0, width: 960, height: 600 },
  };
  writeFileSync(join(userData, 'tavren-mail-appearance.json'), JSON.stringify(settings), { mode: 0o600 });
  // Port 0 lets the system pick a free port. This server then keeps it taken until
  // `other.close()`, so the program can't get it however often it tries.
  const other = createServer();
  await new Promise<void>((done) => other.listen(0, '127.0.0.1', done));
  const busyPort = (other.address() as AddressInfo).port;

  application = await Application.open({ userData });
  await application.ready();
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Agent access', 'ArrowDown');
  await application.untilShown('No agent activity has been recorded');
  await application.goTo('Allow local agent access');
  await application.press('Space');
  await application.untilShown('Copy token');
  // Kept to the end: it must work now, be refused after a new token is made, and reach nobody once
  // access is off.
  const first = await tokenShown();
  assert.equal(await statusFor((await listeningPort())!, first), 200);
  await application.goTo('Copy token');
  await application.press('Enter');
  await application.untilShown('Copied');

  await application.goTo('Port', 'Shift+Tab');
  await application.type(String(busyPort));
  await application.press('Enter');
  await application.untilShown(`${busyPort} was busy`);
  // Asked anew, because the program has moved to a port of its own choice instead of the busy one.
  const port = (await listeningPort())!;
  assert.notEqual(port, busyPort);
  await application.goTo('Regenerate token');
  await application.press('Enter');
  // The new token takes a moment to appear. `JSON.stringify` turns the old one into a quoted
  // literal for the code that runs in the page.
  await application.until(`document.querySelector('[readonly]').value !== ${JSON.stringify(first)}`);
  // The old token is tried first and gets 401. That refused request is also the line that the log
  // has to show below.
  assert.deepEqual([await statusFor(port, first), await statusFor(port, await tokenShown())], [401, 200]);

  await application.goTo('Refresh audit log');
  await application.press('Enter');
  await application.untilShown('GET /health · 401 unauthorized · not signed in');
  await application.goTo('Allow local agent access', 'Shift+Tab');
  await application.press('Space');
  await application.until(`!document.body.innerText.includes('Access token')`);
  // A status of any kind would mean that the port still answers, so the request itself has to
  // fail.
  await assert.rejects(statusFor(port, first));
  await application.untilShown('GET /health · 401');
  other.close();
});

test('a log that somebody has changed is told, and the keyboard leads to a new one', async () => {
  const file = join(userData, 'tavren-mail-agent-sends.jsonl.actions');
  // A line in the log that the program didn't write. It has to be in place before the program
  // opens.
  const forged = { id: 'x', at: 1, actor: 'y', tool: 'mail_move', accountId: null, targetId: null, outcome: 'ok' };
  mkdirSync(userData, { recursive: true });
  writeFileSync(file, `${JSON.stringify(forged)}\n`, { mode: 0o600 });
  const settings = { 'settings.onboardingCompleted': true };
  writeFileSync(join(userData, 'tavren-mail-appearance.json'), JSON.stringify(settings), { mode: 0o600 });
  application = await Application.open({ userData });
  await application.ready();
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Agent access', 'ArrowDown');
  await application.untilShown('mail_move');
  await application.goTo('Allow local agent access');
  await application.press('Space');
  await application.untilShown('Begin a new log');
  await application.goTo('Begin a new log');
  await application.press('Enter');
  await application.untilFocusOn('Refresh audit log');
  // Neither the complaint nor the forged entry may remain. The apostrophe is the curly one that
  // the page shows; a straight one would match nothing, and the wait would end too early.
  await application.until(`!/can’t be used|mail_move/.test(document.body.innerText)`);
  assert.equal(await statusFor((await listeningPort())!, await tokenShown()), 200);
});
