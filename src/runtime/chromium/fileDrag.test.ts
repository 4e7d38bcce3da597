/*
 * Drags files out of a real window with a real mouse pointer and checks the result from two sides:
 * what the page notes in `seen`, and what another program reads from the X selection for drags.
 * The screen, the files and the window are made once and shared, while the page's notes are
 * emptied before each test. Each test starts with the left button pressed on the row and has to
 * release it itself, or the next press would not count as a new one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { until } from '../../../tools/until.ts';
import type { AppWindow } from '../desktop.ts';
import { createChromiumDesktop, type ChromiumDesktop } from './chromium.ts';
import { runProgram } from './programs.ts';
import { startScreen, type Screen } from '../../../tools/screen.ts';

/**
 * The row refuses its own drag and only notes that one was wanted, so 'over' can come only from
 * the drag that carries the files.
 */
const PAGE = `<!doctype html><body style="margin: 0">
  <button draggable="true" style="position: fixed; inset: 50px 0 50%; width: 100%">report.pdf</button>
  <script>
    globalThis.seen = [];
    const row = document.querySelector('button');
    row.addEventListener('dragstart', (event) => { event.preventDefault(); seen.push('wanted'); });
    row.addEventListener('click', () => seen.push('click'));
    addEventListener('dragend', () => seen.push('over'), true);
  </script>`;
// A PNG of one pixel.
const IMAGE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** The answer comes as numbers, a byte each. */
const ASK_AS_FILE_MANAGER = `import tkinter
print(tkinter.Tk().selection_get(selection='XdndSelection', type='text/uri-list'))`;

const folder = mkdtempSync(join(tmpdir(), 'file-drag-'));
let screen: Screen;
/**
 * The space and the umlaut in the second name show whether the addresses are encoded properly.
 */
const files = ['one.txt', 'zwei ü.txt'].map((name) => join(folder, name));
let desktop: ChromiumDesktop;
let window: AppWindow;

const seen = () => window.contents.runScript('seen') as Promise<string[]>;
const mouse = (...does: (string | number)[]) => runProgram('xdotool', does.map(String));
/**
 * Pauses 0.03 seconds after each place, so that the browser sees a movement and not one jump.
 */
const moveTo = async (...places: number[]) => {
  for (const y of places) await mouse('mousemove', 300, y, 'sleep', 0.03);
};

beforeAll(async () => {
  screen = await startScreen({ isShort: true });
  // Has to be set before the desktop starts, since the browser and xdotool find their screen
  // through it.
  process.env['DISPLAY'] = screen.display;
  for (const path of files) writeFileSync(path, `content of ${path.slice(folder.length + 1)}`);
  writeFileSync(join(folder, 'page.html'), PAGE);
  desktop = createChromiumDesktop({
    appName: 'File Drag Test',
    userDataDir: join(folder, 'data'),
    logsDir: join(folder, 'logs'),
    isPackaged: false,
    bridgeScript: '',
    argv: [],
    keyFile: join(folder, 'key'),
    // Keeps the desktop from ending the test's own process through this.
    exitProcess: () => {},
  });
  await desktop.whenReady();
  // The window starts in the corner of the screen, so the places given to xdotool fall on it.
  const bounds = { x: 0, y: 0, width: 800, height: 700 };
  window = await desktop.createWindow({ title: 'Drag', bounds, backgroundColor: '#fff', bridge: true });
  await window.loadFile(join(folder, 'page.html'));
});

afterAll(async () => {
  // The browser goes first, because its profile lies in the folder that is removed last.
  await desktop.quit();
  screen.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** The user takes hold of the row and moves it. */
beforeEach(async () => {
  await window.contents.runScript('void (seen.length = 0)');
  await moveTo(190, 200);
  await mouse('mousedown', 1);
  await moveTo(210, 220, 230);
  await until('the page is asked for a drag', async () => (await seen()).includes('wanted'));
});

const drag = () => desktop.startFileDrag!(window.contents, { files, image: IMAGE });

test('whoever still holds the row carries the files out of the window', async () => {
  // Places from 240 to 318 in steps of 2, which take at least 1.2 seconds. The movement has to run
  // beside the request: one move shows that the button is still held, and later ones begin the
  // drag.
  const slowly = Array.from({ length: 40 }, (_, step) => 240 + 2 * step);
  const [hasBegun] = await Promise.all([drag(), moveTo(...slowly)]);
  assert.equal(hasBegun, true);
  await moveTo(450);
  let addresses = '';
  await until('the files are offered', async () => {
    const { output } = await runProgram('python3', ['-c', ASK_AS_FILE_MANAGER]);
    addresses = Buffer.from(output.trim().split(' ').map(Number)).toString().trim();
    // Until a drag offers something, the output may be empty; it then turns into a single zero
    // byte, which fails this check, and the question is asked again.
    return addresses.startsWith('file:');
  });
  assert.deepEqual(
    addresses.split(/\r?\n/),
    files.map((path) => pathToFileURL(path).href),
  );
  await mouse('mouseup', 1);
  await until('the drag is over', async () => (await seen()).includes('over'));
});

test('whoever has let go before drags nothing, and the page takes the next click', async () => {
  await mouse('mouseup', 1);
  // Not awaited yet, because the answer comes only when the mouse moves again or patience runs
  // out.
  const begun = drag();
  // Gives the cover time to lie over the page before the pointer moves.
  await sleep(200);
  await moveTo(240, 250);
  assert.equal(await begun, false);
  await moveTo(500, 200);
  await mouse('click', 1);
  await until('the click has arrived', async () => (await seen()).at(-1) === 'click');
  assert.equal((await seen()).includes('over'), false);
});
