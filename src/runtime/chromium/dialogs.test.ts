/*
 * Checks message boxes, questions and file dialogs as a user meets them, with real windows under
 * openbox and real keys and clicks sent by xdotool. One desktop and one window titled "Below" are
 * made before the tests and shared by them, so zoom, position, focus and the page's `seen` list
 * carry over from test to test and are put back or emptied where that matters. A test opens a
 * dialog without awaiting it, polls until its title is in front, sends input, and then compares
 * the answer with what the page below received. The fixed sleeps stand for the rhythm of a
 * person's hands or give focus time to settle.
 */
import assert from 'node:assert/strict';
import { spawn, type ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { startScreen, type Screen } from '../../../tools/screen.ts';
import { until } from '../../../tools/until.ts';
import type { AppWindow, MessageBoxOptions } from '../desktop.ts';
import { createChromiumDesktop, type ChromiumDesktop } from './chromium.ts';
import { runProgram } from './programs.ts';

/**
 * The page notes the name of each click and keydown that reaches it. An empty `seen` therefore
 * proves that input meant for a dialog did not get through to the window below.
 */
const PAGE = `<!doctype html><title>Below</title><body><script>
  globalThis.seen = [];
  for (const name of ['click', 'keydown']) addEventListener(name, () => seen.push(name));
</script>`;

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
let screen: Screen;
let windowManager: ChildProcess;
let desktop: ChromiumDesktop;
let window: AppWindow;

/**
 * One call can chain several xdotool commands, which then run in order in one process. The output
 * is trimmed so that a window name can be compared exactly, without its line end.
 */
const xdotool = async (...args: string[]) => (await runProgram('xdotool', args)).output.trim();
const inFront = (name: string) =>
  until(`"${name}" is in front`, async () => (await xdotool('getactivewindow', 'getwindowname')) === name);

/**
 * The user data folder depends on the name, so a second desktop can run beside the first, as the
 * last test needs. `exitProcess` does nothing, which keeps the test process alive when a desktop
 * quits.
 */
const startDesktop = (appName: string) =>
  createChromiumDesktop({
    appName,
    userDataDir: join(folder, appName),
    logsDir: join(folder, 'logs'),
    isPackaged: false,
    bridgeScript: '',
    argv: [],
    keyFile: join(folder, 'key'),
    exitProcess: () => {},
  });

beforeAll(async () => {
  screen = await startScreen();
  // This has to be set before openbox and the desktop start, because child processes take their
  // environment from here.
  process.env['DISPLAY'] = screen.display;
  windowManager = spawn('openbox', { stdio: 'ignore' });
  writeFileSync(join(folder, 'page.html'), PAGE);
  desktop = startDesktop('Dialogs Test');
  await desktop.whenReady();
  const bounds = { x: 0, y: 0, width: 1200, height: 800 };
  window = await desktop.createWindow({ title: 'Below', bounds, backgroundColor: '#fff', bridge: true });
  await window.loadFile(join(folder, 'page.html'));
});

afterAll(async () => {
  // The desktop quits while its screen and window manager still exist, and the folder goes last
  // because it holds the user data.
  await desktop.quit();
  windowManager.kill();
  screen.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** What a box goes on to say is drawn before it has the name of that, so a question in front is one that can be seen. */
function ask(title: string, parent?: AppWindow) {
  const question: MessageBoxOptions = {
    type: 'question',
    title,
    message: 'Send it?',
    buttons: ['Send', 'Back to editing'],
    cancelId: 1,
  };
  // The promise is already resolved, so the box opens as "Opening" and moves on by itself to the
  // real question with the real title.
  const next = Promise.resolve(question);
  return desktop.dialogs.showMessageBox({ ...question, title: 'Opening', next }, parent);
}

/** So soon after it appeared a question takes no key, and a busy desktop may lose one. */
const answerWith = (key: string, answer: Promise<unknown>) =>
  until(`${key} has answered`, async () => {
    await xdotool('key', key);
    // False after 300 ms makes `until` press the key again, and true ends it as soon as the answer
    // is there.
    return Promise.race([answer.then(() => true), sleep(300, false)]);
  });

test('whoever turns to the window below a question has the question in front again', async () => {
  await inFront('Below');
  const answer = ask('Question');
  await inFront('Question');
  const below = await xdotool('search', '--name', '^Below$');
  let isTurnedTo = false;
  window.on('focus', () => (isTurnedTo = true));
  for (const turn of [
    ['mousemove', '60', '700', 'click', '1'],
    ['windowactivate', below],
    ['key', 'alt+Tab'],
  ]) {
    // Without this reset, the focus event of an earlier turn would count for the next one, and a
    // turn that did nothing would pass.
    isTurnedTo = false;
    // The first may come while the question still opens, which then comes to the front by itself.
    await until(`the window was turned to by ${turn.join(' ')}`, async () => {
      await xdotool(...turn);
      await sleep(200);
      return isTurnedTo;
    });
    await inFront('Question');
  }
  await xdotool('key', 'Escape');
  assert.equal((await answer).response, 1);
  await inFront('Below');
  // None of the clicks and keys above may have reached the page. The same click at the same place
  // is then repeated without a question, which shows that it does hit the page.
  assert.deepEqual(await window.contents.runScript('seen'), []);
  await xdotool('mousemove', '60', '700', 'click', '1');
  await until('the page takes clicks again', async () => String(await window.contents.runScript('seen')) === 'click');
});

test('the second click of a double click on an answer reaches nothing below the question', async () => {
  await window.contents.runScript('seen.length = 0');
  // These are seconds, the unit of xdotool's own `sleep`, so the second click follows after 60,
  // 150 or 250 ms.
  for (const pauseS of ['0.06', '0.15', '0.25']) {
    const answer = ask('Double', window);
    await inFront('Double');
    // A busy desktop may lose a click. By its name, none reaches what is in front once the question is gone.
    const onSend = ['search', '--name', '^Double$', 'mousemove', '--window', '%1', '415', '107'];
    await until('it is answered', async () => {
      await sleep(400);
      await xdotool(...onSend, 'click', '1', 'sleep', pauseS, 'click', '1');
      return Promise.race([answer.then(() => true), sleep(1000, false)]);
    });
    assert.equal((await answer).response, 0);
    await inFront('Below');
  }
  // `seen` was emptied at the start and must now read exactly "keydown". A second click that had
  // slipped through in one of the rounds would make it "click,keydown".
  await xdotool('key', 'a');
  await until('the page has the key', async () => String(await window.contents.runScript('seen')) === 'keydown');
});

test('a question is as large as its user has made the window below, and never larger while it opens', async () => {
  // The width follows the page's zoom: at a ratio of 1 the question is 480 wide, and one step of
  // zoom gives 1.1 × 480 = 528. Rounding takes up the inexact fraction.
  for (const [zoomKey, width] of [
    ['ctrl+0', 480],
    ['ctrl+plus', 528],
  ] as const) {
    await inFront('Below');
    await xdotool('key', zoomKey);
    const zoom = async () => Number(await window.contents.runScript('devicePixelRatio'));
    await until('the page has its size', async () => Math.round(480 * (await zoom())) === width);
    const answer = ask('Small', window);
    const widths: number[] = [];
    await until('the question is there', async () => {
      const [name, ...shape] = (await xdotool('getactivewindow', 'getwindowname', 'getwindowgeometry')).split('\n');
      // Whatever is in front before the question has its name is measured too, so a window that
      // opens too large and shrinks afterwards is caught by the maximum below. Widths that are
      // smaller on the way are allowed.
      if (name !== 'Below') widths.push(Number(/Geometry: (\d+)x/.exec(shape.join())?.[1] ?? 0));
      return name === 'Small';
    });
    await answerWith('Escape', answer);
    assert.deepEqual([widths.at(-1), Math.max(...widths)], [width, width]);
  }
  await inFront('Below');
  await xdotool('key', 'ctrl+0');
});

test('a dialog lies on the screen with all of it, also when its window stands at the edge', async () => {
  await inFront('Below');
  // Moved to 300, the 1200 wide window reaches to 1500, well past the 1280 that the dialog has to
  // stay within.
  await xdotool('getactivewindow', 'windowmove', '300', '0');
  await sleep(500);
  const chosen = desktop.dialogs.showOpenDialog({ title: 'Choose', files: true, folders: false }, window);
  await inFront('Choose');
  await sleep(500);
  const place = await xdotool('getactivewindow', 'getwindowgeometry', '--shell');
  // The pattern takes digits only, so a negative X gives no match and then NaN. The comparison
  // below is false for NaN, so a dialog beyond the left edge fails as well.
  const [left, width] = ['X', 'WIDTH'].map((name) => Number(new RegExp(`^${name}=(\\d+)`, 'm').exec(place)?.[1]));
  await answerWith('Escape', chosen);
  assert.equal(await chosen, null);
  assert.ok(left! + width! <= 1280, place);
  await xdotool('getactivewindow', 'windowmove', '0', '0');
});

test('a question that lies behind another window comes to the front when the next one waits for it', async () => {
  const bounds = { x: 0, y: 0, width: 1200, height: 800 };
  const other = await desktop.createWindow({ title: 'Other', bounds, backgroundColor: '#fff', bridge: true });
  await other.loadFile(join(folder, 'page.html'));
  const first = ask('First', window);
  await inFront('First');
  await until('the other window is in front', async () => {
    // The question may still be opening, and then comes to the front by itself.
    other.focus();
    await sleep(200);
    return (await xdotool('getactivewindow', 'getwindowname')) !== 'First';
  });
  // The second question has another parent, yet it must wait for the first. The loop expects
  // "First" to return to the front by itself, and "Second" only after "First" is answered.
  const second = ask('Second', other);
  for (const [title, answer] of [
    ['First', first],
    ['Second', second],
  ] as const) {
    await inFront(title);
    await answerWith('Escape', answer);
  }
  other.close();
});

test('a box that goes on to say something else has the name of that, and closing it answers that', async () => {
  const next = Promise.withResolvers<MessageBoxOptions>();
  const box: MessageBoxOptions = {
    type: 'info',
    title: 'Update found',
    message: 'Downloading 2.0',
    buttons: ['OK'],
    cancelId: 0,
  };
  const answer = desktop.dialogs.showMessageBox({ ...box, next: next.promise }, window);
  await inFront('Update found');
  const failed = { message: '2.0 could not be downloaded', buttons: ['Try again', 'Close'], cancelId: 1 };
  // `failed` is spread last, so its buttons and `cancelId` 1 replace those of `box`. The first box
  // has one button and `cancelId` 0, so a response of 1 can only come from the second.
  next.resolve({ ...box, title: 'No update', ...failed });
  await inFront('No update');
  await xdotool('key', 'alt+F4');
  assert.equal((await answer).response, 1);
  await inFront('Below');
});

/**
 * An unexpected question, one the user did nothing to call up. `defaultId` picks the button that
 * Return presses: 0 is Yes, 1 is No. Escape gives 1 in both cases.
 */
const surprise = (title: string, defaultId = 0) =>
  desktop.dialogs.showMessageBox(
    {
      type: 'question',
      title,
      message: 'Archive it?',
      buttons: ['Yes', 'No'],
      defaultId,
      cancelId: 1,
      isUnexpected: true,
    },
    window,
  );

test('a question that nobody looks out for takes no answer in its first half second, and waits for no other', async () => {
  const began = performance.now();
  const answer = surprise('Surprise');
  await inFront('Surprise');
  const answered = answer.then(() => performance.now() - began);
  // While one question is open, another unexpected one is not queued but resolves with its
  // `cancelId` as the response, and `isUnasked` tells this from a real No.
  assert.deepEqual(await surprise('Another'), { response: 1, checkboxChecked: false, isUnasked: true });
  await until('it is answered', async () => {
    // Return is pressed over and over from the moment the question is in front, so the early
    // presses fall into the time in which it must ignore them.
    await xdotool('key', 'Return');
    return Promise.race([answered.then(() => true), sleep(20, false)]);
  });
  assert.equal((await answer).response, 0);
  assert.ok((await answered) > 500);
});

test('who is typing loses no word to a question that they have not asked for, and answers nothing', async () => {
  const words = 'thank you for the long letter';
  const field = `document.querySelector('textarea')`;
  await inFront('Below');
  await window.contents.runScript(`document.body.innerHTML = '<textarea></textarea>'; ${field}.focus()`);
  const typed = xdotool('type', '--delay', '110', words);
  await sleep(500);
  // Typing 29 letters at 110 ms each takes about three seconds, so this begins in the middle of
  // the words. `untilPause` holds the question back until the typing stops.
  const asked = desktop.dialogs.untilPause(new AbortController().signal).then(() => surprise('Patient', 1));
  await typed;
  await inFront('Patient');
  assert.equal(await window.contents.runScript(`${field}.value`), words);

  // Who goes on after a pause may not have seen it.
  await sleep(700);
  // The question is in front now, but these keys must still end up in the field. Return arrives as
  // a line break and Tab as a space, so the closing Tab and space become two spaces.
  const goesOn = xdotool('type', '--delay', '110', ' dear Bo\tthe crane\nI am in May\t ').then(() => sleep(600));
  // `goesOn` resolves to undefined and `asked` to an answer object, so undefined means that the
  // question is still open 600 ms after the last key.
  assert.equal(await Promise.race([asked, goesOn]), undefined);
  assert.equal(await window.contents.runScript(`${field}.value`), `${words} dear Bo the crane\nI am in May  `);
  await sleep(600);
  // After a real pause the same keys do count: Tab moves from the default No to Yes, and space
  // presses it.
  await xdotool('key', 'Tab', 'space');
  assert.equal((await asked).response, 0);
});

test('whoever types while such a question opens loses no key once the browser has made its window', async () => {
  const words = 'the quick brown fox jumps over a lazy dog and swims home to its den by dusk ';
  const field = `document.querySelector('textarea')`;
  const lost: number[] = [];
  // The different pauses let the question open at different moments of the typing.
  for (const pauseMs of [250, 310, 370, 430]) {
    await inFront('Below');
    await window.contents.runScript(`document.body.innerHTML = '<textarea></textarea>'; ${field}.focus()`);
    const typed = xdotool('type', '--delay', '40', words);
    await sleep(pauseMs);
    const answer = surprise('Through it', 1);
    await typed;
    await inFront('Through it');
    let value = '';
    await until('the last keys have arrived', async () => {
      value = String(await window.contents.runScript(`${field}.value`));
      return value.endsWith(words.slice(-9));
    });
    // A busy browser needs long to make a window, which has the keyboard by then. The keys around those keep their order.
    const gapAt = words.split('').findIndex((letter, at) => value[at] !== letter);
    // Only one unbroken gap is allowed. If "uick " were lost, the value would begin "the qbrown",
    // the first difference would be at 5, and everything from there on would have to be the end of
    // `words`.
    assert.ok(value === words || words.endsWith(value.slice(gapAt)), value);
    lost.push(words.length - value.length);
    await sleep(1000);
    await answerWith('Escape', answer);
  }
  // Loss is tolerated in single rounds, but at least one of the four must come through with every
  // key.
  assert.equal(Math.min(...lost), 0);
});

test('what is typed as soon as a file’s name was asked for begins that name, and acts on nothing below', async () => {
  await inFront('Below');
  await window.contents.runScript('document.body.innerHTML = ""; seen.length = 0');
  // The typed text replaces "report" but not the ending, which is why the result ends in ".txt"
  // although nobody types it.
  const chosen = desktop.dialogs.showSaveDialog({ title: 'Name it', defaultPath: join(folder, 'report.txt') }, window);
  await sleep(30);
  await xdotool('type', '--delay', '60', 'elm seeds');
  await inFront('Name it');
  // The desktop keeps the keys that come while it hands the keyboard over, which takes a busy one long.
  await sleep(500);
  await xdotool('type', '--delay', '60', ' for bo');
  await answerWith('Return', chosen);
  // Until then some of those keys may be lost. The others keep their order.
  assert.match(basename(String(await chosen)), /^el?m? ?s?e?e?d?s? for bo\.txt$/);

  const elsewhere = join(folder, 'elsewhere');
  mkdirSync(elsewhere);
  const led = desktop.dialogs.showSaveDialog({ title: 'Name it', defaultPath: join(folder, 'report.txt') }, window);
  await inFront('Name it');
  await sleep(500);
  await xdotool('key', 'ctrl+a');
  // With the whole name selected, a full path can be typed over it, and the answer lies in that
  // folder instead of the default one.
  await xdotool('type', '--delay', '30', join(elsewhere, 'oars.txt'));
  await xdotool('key', 'Return');
  assert.equal(await led, join(elsewhere, 'oars.txt'));

  // A dialog of the system that takes its time.
  const bin = join(folder, 'bin');
  mkdirSync(bin);
  writeFileSync(join(bin, 'zenity'), '#!/bin/sh\nsleep 1\necho /tmp/named.txt\n', { mode: 0o755 });
  const { PATH } = process.env;
  // Put first in PATH, the script is found before any installed zenity. It shows no window and
  // answers after a second, so "elm" is typed while nothing is there to take it, and the page must
  // not get it either.
  process.env['PATH'] = `${bin}:${PATH}`;
  await inFront('Below');
  const named = desktop.dialogs.showSaveDialog({}, window);
  await sleep(30);
  await xdotool('type', '--delay', '60', 'elm');
  assert.equal(await named, '/tmp/named.txt');
  process.env['PATH'] = PATH;
  assert.deepEqual(await window.contents.runScript('seen'), []);
  await xdotool('key', 'a');
  await until('the page has the keys again', async () => String(await window.contents.runScript('seen')) === 'keydown');
});

test('whoever was in another program is there again after a question that came by itself', async () => {
  const other = startDesktop('Other Program');
  await other.whenReady();
  const elsewhere = await other.createWindow({ title: 'Elsewhere', backgroundColor: '#fff', bridge: false });
  writeFileSync(join(folder, 'elsewhere.html'), '<!doctype html><title>Elsewhere</title>');
  await elsewhere.loadFile(join(folder, 'elsewhere.html'));
  await inFront('Elsewhere');
  // The question should open only once the first desktop knows that its window has lost the focus.
  await until('the window has noticed', () => !window.isFocused());
  const answer = surprise('Over it');
  await inFront('Over it');
  await until('it is answered', async () => {
    await xdotool('key', 'Escape');
    return Promise.race([answer.then(() => true), sleep(600, false)]);
  });
  assert.equal((await answer).response, 1);
  // The front window may still change just after the answer, so the check waits until that has
  // settled.
  await sleep(300);
  await inFront('Elsewhere');
  await other.quit();
});
