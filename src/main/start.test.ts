import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import * as channels from '../../bridge/channels.ts';
import { createFakeDesktop } from '../runtime/fakeDesktop.ts';
import { bootstrap } from './start.ts';

const { IPC, MAILTO_CHANNELS, MENU_ACTION_CHANNEL, AUTH_IPC } = channels;
const APP_PAGE = 'file:///opt/tavren/app/renderer/index.html';
const newFolder = () => mkdtempSync(join(tmpdir(), 'start-'));
const page = { env: {}, isPackaged: true, indexHtmlPath: '/opt/tavren/app/renderer/index.html' };
const launch = (...argv: string[]) => ({ programFolder: '/opt/tavren/app/main', page, argv });

test('starts in order: lock, keychain, guard, channels, menu, desktop, window; and quits with everything ended', async () => {
  const userData = newFolder();
  const fake = createFakeDesktop({ userData });
  await bootstrap(fake.desktop, launch());
  const order = fake.log.filter((entry, index) => entry !== fake.log[index - 1]);
  assert.deepEqual(order, ['lock', 'unlocked', 'permissions', 'channel', 'menu', 'ready', 'window']);

  await fake.windows[0]?.close();
  await fake.emit('window-all-closed');
  await fake.ended;
  console.warn('[tavren-mail][late] after the end');
  assert.doesNotMatch(readFileSync(join(userData, 'logs', 'main.log'), 'utf8'), /after the end/);
});

test('a second start ends without touching a file', async () => {
  const userData = newFolder();
  const fake = createFakeDesktop({ userData, isFirstInstance: false });
  await bootstrap(fake.desktop, launch());
  assert.deepEqual(fake.log, ['lock', 'quit']);
  assert.deepEqual(readdirSync(userData), []);
});

test('quitting during the start opens no window any more', async () => {
  const fake = createFakeDesktop({ userData: newFolder() });
  fake.desktop.whenReady = () => fake.desktop.quit();
  await bootstrap(fake.desktop, launch());
  assert.deepEqual([fake.log.at(-1), fake.windows], ['quit', []]);
});

test('only the application document reaches a handler or gets a permission', async () => {
  const fake = createFakeDesktop({ userData: newFolder() });
  await bootstrap(fake.desktop, launch());
  const dark = await fake.callFrom(`${APP_PAGE}?popout=d1`, IPC.setThemePreference, 'dark');
  assert.equal((dark as { theme: string }).theme, 'dark');
  await assert.rejects(fake.callFrom('file:///opt/tavren/app/renderer/mail.html', IPC.setThemePreference, 'light'), {
    message: 'ipc_sender_rejected',
  });
  const microphone = { permission: 'media', isMainFrame: true, mediaTypes: ['audio'] };
  assert.equal(fake.mayPage({ ...microphone, requestingUrl: APP_PAGE }), true);
  assert.equal(fake.mayPage({ ...microphone, requestingUrl: 'https://app.tavren.example/' }), false);
  await fake.desktop.quit();
});

test('mail links from the start, a second start and the system open composers in that order', async () => {
  const fake = createFakeDesktop({ userData: newFolder(), platform: 'darwin' });
  await bootstrap(fake.desktop, launch('node', 'main.js', 'mailto:first@example.org'));
  await fake.emit('second-instance', ['node', 'main.js', 'mailto:second@example.org', 'https://example.org']);
  await fake.windows[0]?.close();
  await fake.emit('open-url', 'mailto:third@example.org');
  await fake.emit('activate');

  const recipients = fake.windows.map(({ pushes }) =>
    pushes
      .filter(([channel]) => channel === MAILTO_CHANNELS.openCompose)
      .map(([, draft]) => (draft as { to: string[] }).to[0]),
  );
  assert.deepEqual(recipients, [['first@example.org', 'second@example.org'], ['third@example.org']]);
  await fake.desktop.quit();
});

for (const [name, ...args] of [
  ['second-instance', ['node', 'main.js']],
  ['open-url', 'mailto:ann@example.org'],
  ['activate'],
] as const) {
  test(`the main window comes back at ${name}, also while another one is open`, async () => {
    const fake = createFakeDesktop({ userData: newFolder() });
    await bootstrap(fake.desktop, launch());
    await fake.desktop.createWindow({ title: 'New message', backgroundColor: '#FBFAFC', bridge: true });
    await fake.windows[0]?.close();
    await fake.emit(name, ...(args as never));
    await fake.emit(name, ...(args as never));
    assert.deepEqual(
      fake.windows.map(({ options }) => options.title),
      ['Tavren Mail', 'New message', 'Tavren Mail'],
    );
    await fake.desktop.quit();
  });
}

test('starts without an engine program, and says so to the window', async () => {
  const userData = newFolder();
  const fake = createFakeDesktop({ userData });
  await bootstrap(fake.desktop, launch());
  const notices = fake.windows[0]?.pushes.filter(([channel]) => channel === IPC.engineEvent);
  assert.match(JSON.stringify(notices?.at(-1)), /\[sidecar-unavailable\].*not installed/);
  assert.ok(existsSync(join(userData, 'logs', 'engined.log')));
  await fake.desktop.quit();
});

/** These go to pages. */
const PUSHES: Record<keyof channels.PushContract, true> = {
  [IPC.appearanceChanged]: true,
  [IPC.exportProgress]: true,
  [IPC.filesBeingSaved]: true,
  [IPC.engineEvent]: true,
  [IPC.accountRoutesChanged]: true,
  [IPC.settingsChanged]: true,
  [IPC.mailNavigate]: true,
  [MAILTO_CHANNELS.openCompose]: true,
  [IPC.composeDraftNews]: true,
  [MENU_ACTION_CHANNEL]: true,
  [AUTH_IPC.tavrenSessionLapseEvent]: true,
};

test('every channel has its handler after the start', async () => {
  const fake = createFakeDesktop({ userData: newFolder() });
  await bootstrap(fake.desktop, launch());
  const all = Object.values(channels).flatMap((group): string[] =>
    typeof group === 'string' ? [group] : Object.values(group),
  );
  const served = new Set([...fake.servedChannels(), ...Object.keys(PUSHES)]);
  assert.deepEqual(
    all.filter((channel) => !served.has(channel)),
    [],
  );
  await fake.desktop.quit();
});
