/*
 * Checks what leaves the program as diagnostics, and the small parts that gather it. The bundle
 * tests build a real folder of user data, let a fake desktop press a button, and then look at the
 * clipboard, the saved file or the boxes shown. The others drive the console ring, the capture
 * after a paint and the store of interface state directly, without a desktop. Each bundle test
 * makes its own temporary folder, so none depends on what another left behind.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { ConsoleRingBuffer } from '../logs/consoleBuffer.ts';
import { captureAfterPaintedFrame } from './capturePaintedFrame.ts';
import { createDiagnosticsActions } from './diagnosticsActions.ts';
import { createUiStateStore } from './uiStateSnapshot.ts';

/**
 * Positions of the buttons in the box that offers the bundle.
 */
const COPY = 1;
const SAVE = 2;

function userFolder() {
  const userData = mkdtempSync(join(tmpdir(), 'diagnostics-'));
  mkdirSync(join(userData, 'logs'));
  // Holds both things that must not get out: a token, and a path that shows the user's home
  // folder.
  writeFileSync(join(userData, 'logs', 'main.log'), `token=secret db=${homedir()}/mail.sqlite\n`);
  return userData;
}

/** What the user got after choosing `button`. */
async function offer(userData: string, button: number) {
  // Only a box with a title gets the chosen button. One without, such as the error box, is
  // answered with 0, its only button.
  const fake = createFakeDesktop({ userData, answer: ({ title }) => (title ? button : 0) });
  const actions = createDiagnosticsActions({ desktop: fake.desktop, version: '0.1.0', lastUpdateCheck: () => null });
  await actions.offerDiagnosticsBundle();
  return fake;
}

test('a copy carries scrubbed logs without the user’s name in a path, and never looks at the dumps', async () => {
  const userData = userFolder();
  // A plain file where the folder of dumps would be: listing it would throw.
  writeFileSync(join(userData, 'crashes'), 'no folder');
  const { clipboard } = await offer(userData, COPY);
  const { consentText, ...bundle } = JSON.parse(clipboard[0] ?? '') as Record<string, unknown>;
  assert.match(String(consentText), /does not include crash dumps/);
  assert.deepEqual(bundle, {
    format: 'tavren-mail-diagnostics-v1',
    versions: { app: '0.1.0', fakehost: '1.2.3', platform: 'linux' },
    updateState: { unavailable: 'no update check recorded' },
    logs: {
      'engined.log': { unavailable: 'log file does not exist' },
      'main.log': 'token=[scrubbed] db=~/mail.sqlite\n',
    },
    crashDumps: [],
  });
});

test('a saved file adds the newest dumps and is the owner’s alone', async () => {
  const userData = userFolder();
  mkdirSync(join(userData, 'crashes', 'pending'), { recursive: true });
  // Times are in seconds: old.dmp gets 998 and pending/new.dmp 999, so the newer one must come
  // first although it lies in a subfolder. Each file contains its own name, which shows whose
  // bytes were read.
  for (const [name, age] of [['old.dmp', 2] as const, ['pending/new.dmp', 1] as const]) {
    writeFileSync(join(userData, 'crashes', name), name);
    utimesSync(join(userData, 'crashes', name), 1000 - age, 1000 - age);
  }
  const saved = join(userData, 'saved.json');
  // Already there and readable by others. A mode given when writing applies only to new files, so
  // saving has to narrow this one.
  writeFileSync(saved, '', { mode: 0o644 });
  await offer(userData, SAVE);
  const { crashDumps } = JSON.parse(readFileSync(saved, 'utf8')) as { crashDumps: unknown };
  const encoded = (text: string) => Buffer.from(text).toString('base64');
  assert.deepEqual(crashDumps, [
    { name: 'pending/new.dmp', bytesBase64: encoded('pending/new.dmp') },
    { name: 'old.dmp', bytesBase64: encoded('old.dmp') },
  ]);
  assert.equal(statSync(saved).mode & 0o777, 0o600);
});

test('a log that is a link fails the bundle, and the user is told', async () => {
  const userData = userFolder();
  // The target exists and can be read, so only a check for links can make this fail.
  symlinkSync('/etc/passwd', join(userData, 'logs', 'engined.log'));
  const { boxes, clipboard } = await offer(userData, COPY);
  assert.deepEqual(clipboard, []);
  // The box at 0 is the offer itself, the one at 1 reports the failure.
  assert.deepEqual(boxes[1], {
    type: 'error',
    message: 'Could not create diagnostics',
    detail: 'log path is not a regular file',
    buttons: ['OK'],
    cancelId: 0,
  });
});

test('the console ring keeps the newest lines in order', () => {
  // Room for three: the fourth line pushes out "a".
  const ring = new ConsoleRingBuffer(3);
  for (const message of ['a', 'b', 'c', 'd']) ring.push({ ts: 0, level: 0, message });
  const tail = (count: number) =>
    ring
      .tail(count)
      .map(({ message }) => message)
      .join('');
  // Asking for more than is held gives all of it. Zero and negative counts give nothing, where a
  // bare slice(-0) would give everything.
  assert.deepEqual([tail(10), tail(2), tail(0), tail(-1)], ['bcd', 'cd', '', '']);
});

for (const paints of [true, false]) {
  test(`a picture is taken once, ${paints ? 'after the paint' : 'also when no paint comes'}`, async () => {
    const order: string[] = [];
    // Does nothing until once() puts the listener here. Were invalidate() called before that, the
    // paint would be lost and the test would wait out the 60 seconds.
    let painted = () => {};
    const contents = {
      once: (_event: 'paint', listener: () => void) => (painted = listener),
      invalidate() {
        order.push('invalidate');
        if (paints) painted();
      },
      capturePage: async () => order.push('capture'),
    };
    // The long limit shows that the paint ended the wait, the short one that the capture comes
    // without any paint.
    await captureAfterPaintedFrame(contents, { timeoutMs: paints ? 60_000 : 5 });
    assert.deepEqual(order, ['invalidate', 'capture']);
  });
}

test('interface state: posts merge, a route resets the selection, an overlay stays until it is closed', () => {
  const store = createUiStateStore();
  const after = (post: unknown) => {
    store.post(post);
    return store.latest();
  };
  // A bare string is no post, so the store stays empty.
  assert.equal(after('classic'), null);
  after({ route: 'classic', selectedAccountId: 'a'.repeat(300), accountCount: 2.7, theme: 'dark' });
  after({ overlay: 'settings' });
  // Route, theme and overlay remain from the earlier posts. The id of 300 characters is cut to
  // 256, and the count of -1 becomes 0.
  assert.deepEqual(after({ selectedThreadId: 't1', accountCount: -1 }), {
    route: 'classic',
    selectedAccountId: 'a'.repeat(256),
    selectedFolder: null,
    selectedThreadId: 't1',
    accountCount: 0,
    theme: 'dark',
    overlay: 'settings',
  });
  // An explicit null closes the overlay, while a post that leaves the key out keeps it, as the one
  // before did.
  const closed = after({ overlay: null });
  assert.deepEqual([closed?.overlay, closed?.route], [null, 'classic']);
  assert.equal(after({ route: 'calendar' })?.selectedThreadId, null);
});
