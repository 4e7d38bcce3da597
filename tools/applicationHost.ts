/**
 * Runs the whole application as a child of `application.ts` and works it the way a user does, on its word. The program
 * is the one that users start, with two things from outside: a folder of its own and a file in place of the keychain.
 */
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { resolveCrashDumpsDir } from '../src/main/crashReporting/crashDumps.ts';
import { createChromiumDesktop, type ShownDialog } from '../src/runtime/chromium/chromium.ts';
import { codec } from '../src/runtime/chromium/codec.ts';
import type { Program } from '../src/main/start.ts';
import type { ApplicationAction, ApplicationReply, ApplicationStart } from './application.ts';

/**
 * The start options come as JSON in the first argument; from them a desktop is built, the program
 * is started on it, and a reply with the id 0 tells the parent that it may begin. After that each
 * message carries an action and an id, `carryOut` does it, and the answer goes back under the same
 * id. Actions share the window last turned to, the list of shown dialogs and the delay meter.
 * Actions that need a window or dialog look it up when they run, so a missing one fails that
 * action and not the process.
 */
const { userData, programFolder, isVisible, argv, toldFile } = JSON.parse(process.argv[2]!) as ApplicationStart;
if (toldFile) {
  // The original is taken out before it is replaced, or the wrapper would call itself without end.
  // The wrapper has to be in place before the desktop is created and the program loaded, and it
  // writes synchronously, so the lines keep the order of the calls.
  const { encode } = codec;
  codec.encode = (value) => {
    const told = encode(value);
    appendFileSync(toldFile, `${told}\n`);
    return told;
  };
}
/**
 * Grows in the order of showing and is never cleared; the last entry is the one that actions mean.
 * With visible windows no `onDialog` is passed, so it stays empty.
 */
const dialogs: ShownDialog[] = [];
const desktop = createChromiumDesktop({
  appName: 'Tavren Mail',
  userDataDir: userData,
  logsDir: join(userData, 'logs'),
  iconPath: join(programFolder, '..', 'renderer', 'icon.svg'),
  crashDumpsDir: resolveCrashDumpsDir(userData),
  isPackaged: false,
  bridgeScript: readFileSync(join(programFolder, 'bridge.js'), 'utf8'),
  argv,
  ...(isVisible ? {} : { headless: true, onDialog: (dialog: ShownDialog) => void dialogs.push(dialog) }),
  keyFile: join(userData, 'key'),
});

/**
 * The real functions are kept aside, because locking overwrites them on the keychain and unlocking
 * has to put them back.
 */
const { isEncryptionAvailable, encryptString, decryptString } = desktop.keychain;
const refuseKey = () => {
  throw new Error('The keychain is locked');
};

const BLOCK_RESOLUTION_MS = 1;
const blocks = monitorEventLoopDelay({ resolution: BLOCK_RESOLUTION_MS });
blocks.enable();

let program: Program | void;
let turnedTo = 0;
/**
 * `turnTo` checks nothing, so a wrong number shows only here, with the next action that needs a
 * window.
 */
const window = () => {
  const found = desktop.windows()[turnedTo];
  if (!found) throw new Error(`there is no window ${turnedTo}`);
  return found;
};
const driver = () => desktop.drive(window());
const dialog = () => {
  const last = dialogs.at(-1);
  if (!last) throw new Error('no dialog was shown');
  return last;
};

/**
 * A dialog counts as open as long as it still gives its text, even an empty one. A rejected answer
 * means that it is gone, and no dialog at all counts as closed.
 */
const isOpen = (asked: ShownDialog | undefined) =>
  Promise.resolve(asked?.text()).then(
    (text) => text !== undefined,
    () => false,
  );

/** Like a user, who turns to the window below only once the dialog is gone. */
async function answerDialog(button: string): Promise<void> {
  // Held on to before the click, since the click may bring up another dialog, and the loop would
  // then wait for the wrong one to close.
  const asked = dialog();
  await asked.click(button);
  while (await isOpen(asked)) await sleep(20);
}

const BY_MOUSE = new Set<ApplicationAction['do']>(['click', 'clickTwice', 'hold', 'drag', 'dropFiles']);

/** For half a second after a dialog was clicked away the window takes no click, and no hand is back at the mouse before. */
async function untilUncovered(): Promise<void> {
  // An open dialog ends the wait too; otherwise a page that stays covered as long as the dialog is
  // there would hold up the action forever.
  const isCovered = () => window().contents.runScript(`document.querySelector('tavren-shield') !== null`);
  while ((await isCovered()) && !(await isOpen(dialogs.at(-1)))) await sleep(20);
}

async function carryOut(action: ApplicationAction): Promise<unknown> {
  if (BY_MOUSE.has(action.do)) await untilUncovered();
  switch (action.do) {
    case 'evaluate':
      return window().contents.runScript(action.expression);
    case 'capture':
      return window().contents.capturePage();
    case 'click':
      return driver().click(action.selector);
    case 'pointAt':
      return driver().pointAt(action.selector);
    case 'clickTwice':
      return driver().clickTwice(action.selector, action.pauseMs);
    case 'hold':
      // The callback ends with the first truthy answer of the page, asked every 25 ms. It has no
      // time limit of its own.
      return driver().hold(action.selector, async () => {
        while (!(await window().contents.runScript(action.until))) await sleep(25);
      });
    case 'type':
      return driver().type(action.text);
    case 'press':
      return driver().press(action.keys);
    case 'drag':
      return driver().drag(action.from, action.to);
    case 'dropFiles':
      return driver().dropFiles(action.selector, action.paths);
    case 'chooseFiles':
      return driver().chooseFiles(action.selector, action.paths);
    case 'turnTo':
      return void (turnedTo = action.window);
    case 'closeWindow':
      return window().close();
    case 'crashPage':
      return driver().crash();
    case 'dialogText':
      // Null instead of an error, because `untilAsked` asks again and again before any dialog
      // exists.
      return dialogs.length === 0 ? null : dialog().text();
    case 'spoken':
      return driver().spoken();
    case 'dialogSpoken':
      return dialog().spoken();
    case 'answerDialog':
      return answerDialog(action.button);
    case 'chooseInDialog':
      return dialog().choose(action.paths);
    case 'captureDialog':
      return dialog().capture();
    case 'memory':
      return process.memoryUsage.rss();
    case 'heap':
      return driver().heapBytes();
    case 'slowDown':
      return driver().slowDown(action.times);
    // The meter counts in nanoseconds: a maximum of 51,000,000 is 51 ms, less the resolution of 1
    // ms gives 50. The reset makes the next answer cover only the time since this one.
    case 'longestBlock': {
      // A quiet main process is late by the resolution itself.
      const longestMs = Math.max(0, blocks.max / 1e6 - BLOCK_RESOLUTION_MS);
      blocks.reset();
      return longestMs;
    }
    case 'answerAlike': {
      const text = 'x'.repeat(action.characters);
      // The program's own handler goes first, so that the fixed text takes its place. No action
      // here puts it back.
      desktop.channels.removeHandler(action.channel);
      return desktop.channels.handle(action.channel, () => text);
    }
    case 'searchMail':
      return program?.searchMail(action.toolArgs);
    case 'lockKeychain': {
      const { isLocked } = action;
      // The keychain object is changed in place, so whoever calls through it meets the lock at
      // once, without a restart.
      return void Object.assign(desktop.keychain, {
        isEncryptionAvailable: isLocked ? () => false : isEncryptionAvailable,
        encryptString: isLocked ? refuseKey : encryptString,
        decryptString: isLocked ? refuseKey : decryptString,
      });
    }
    case 'quit':
      return desktop.quit();
  }
}

// Nothing is queued: a second message starts while the first is still being carried out. Order
// comes from the caller awaiting each answer.
process.on('message', ({ id, action }: { id: number; action: ApplicationAction }) => {
  const reply = (answer: ApplicationReply) => process.send?.(answer);
  // `carryOut` is async, so what it throws directly, such as a missing window, also arrives as a
  // rejection and becomes a failed reply.
  carryOut(action).then(
    (value) => reply({ id, ok: true, value }),
    (error: unknown) => reply({ id, ok: false, message: error instanceof Error ? error.message : String(error) }),
  );
});

// Whoever works the application may have died; nothing may stay behind.
process.on('disconnect', () => void desktop.quit());

const page = { env: {}, isPackaged: false, indexHtmlPath: join(programFolder, '..', 'renderer', 'index.html') };
// The program's modules are loaded only once the early start is done; the import at the top brings
// in types alone.
await desktop.startEarly();
const { bootstrap } = await import('../src/main/start.ts');
program = await bootstrap(desktop, { programFolder, page, argv });
// Actions are numbered from 1, so 0 can't be mistaken for one. If the start fails this is never
// sent, and the parent's `open` fails when the process ends.
process.send?.({ id: 0, ok: true, value: undefined } satisfies ApplicationReply);
