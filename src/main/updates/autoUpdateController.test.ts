/*
 * Drives the update controller through whole checks against a scripted updater. A rig gives each
 * request to a feed the next answer from a list and takes down feeds, boxes, restart prompts and
 * timers; a timer fires only when a test runs it. The last result is shared between rigs, so a new
 * rig with a folder replaces it by what that folder holds. Tests often wait in turns of the event
 * loop, since dialogs, failovers and saves go on after the event that set them off.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as soon } from 'node:timers/promises';
import { test } from 'vitest';
import { createAutoUpdateController, type AutoUpdateDeps } from './autoUpdateController.ts';
import { getLastUpdateCheck, loadLastUpdateCheck } from './lastUpdateCheck.ts';
import type { UpdaterEvents, UpdaterPort } from './updaterPort.ts';

const PRIMARY = 'https://one.example/mail';
const SECONDARY = 'https://two.example/mail/';
const REFUSAL = 'HTTP 403 from feed';

type Emit = <Name extends keyof UpdaterEvents>(name: Name, ...args: UpdaterEvents[Name]) => void;
/** What one request to a feed leads to; a throw rejects the check. */
type Answer = (emit: Emit) => unknown;

const refuse: Answer = () => {
  throw new Error(REFUSAL);
};
const upToDate: Answer = (emit) => emit('update-not-available', { version: '0.7.0' });
const announce =
  (version = '0.7.1'): Answer =>
  (emit) =>
    emit('update-available', { version });
const deliver =
  (version = '0.7.1'): Answer =>
  (emit) => {
    announce(version)(emit);
    emit('update-downloaded', { version });
  };
/** The client tells a failed download twice. */
const breakOff: Answer = (emit) => {
  // Both reports belong to the same attempt, so the controller counts one failure and goes on to
  // the second origin once.
  announce()(emit);
  emit('error', new Error('cut short'));
  throw new Error('cut short');
};

/**
 * Passed deps come last and replace the defaults, even with undefined. The list of answers is used
 * up in place.
 */
function createRig({ answers, ...deps }: Partial<AutoUpdateDeps> & { answers: Answer[] }) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'updates-'));
  const listeners: Partial<Record<keyof UpdaterEvents, (...args: never[]) => void>> = {};
  const emit: Emit = (name, ...args) => listeners[name]?.(...(args as never[]));
  const asked: string[] = [];
  const boxes: string[] = [];
  const prompts: string[] = [];
  const timers: { run: () => void; ms: number }[] = [];
  let feed = '';
  let restarts = 0;
  let pause: Promise<void> | undefined;
  const updater: UpdaterPort = {
    channel: 'latest',
    configPath: undefined,
    setFeed: ({ url }) => void (feed = url),
    async check() {
      asked.push(feed);
      // Puts the answer off to a later turn, so that a test can join the check while it runs.
      await soon();
      // A request beyond the end of the list throws here and so counts as a failed check.
      await answers.shift()!(emit);
    },
    quitAndInstall: () => void (restarts += 1),
    on(name, listener) {
      listeners[name] = listener as never;
      return () => {};
    },
  };
  const controller = createAutoUpdateController({
    updater,
    async promptRestart({ version }) {
      prompts.push(version);
      return false;
    },
    log: () => {},
    scheduler: { setTimer: (run, ms) => timers.push({ run, ms }), clearTimer: () => void timers.splice(0) },
    dialog: {
      // Closes each box at once as cancelled, and keeps message and detail in one string, parted
      // by a bar.
      async showMessageBox({ message, detail, cancelId }) {
        boxes.push([message, detail].filter(Boolean).join(' | '));
        return { response: cancelId, checkboxChecked: false };
      },
      async untilPause() {
        await pause;
      },
    },
    userDataDir,
    feedUrl: PRIMARY,
    secondaryFeedUrl: SECONDARY,
    appVersion: '0.7.0',
    initialDelayMs: 5,
    checkIntervalMs: 70,
    now: () => 1000,
    ...deps,
  });
  return {
    controller,
    emit,
    asked,
    boxes,
    prompts,
    timers,
    userDataDir,
    restarts: () => restarts,
    /** Somebody types until the answer is called. */
    type(): () => void {
      const { promise, resolve } = Promise.withResolvers<void>();
      pause = promise;
      return resolve;
    },
    /** Lets the next scheduled check run to its end. */
    async tick(): Promise<void> {
      // The controller sets its next timer when a check has ended, so a filled list means the end.
      // After stop this would wait forever.
      timers.shift()!.run();
      while (timers.length === 0) await soon();
    },
  };
}

const UP_TO_DATE = 'Tavren Mail 0.7.0 is up to date.';
const BOTH_FAILED = `primary (one.example): ${REFUSAL}; secondary (two.example): ${REFUSAL}`;
const DOWNLOADING = /^Downloading 0\.7\.1 \|/;

test.each<{
  name: string;
  answers: Answer[];
  box?: string | RegExp;
  prompts?: string[];
  outcome: string;
  detail: string;
}>([
  { name: 'nothing new', answers: [upToDate], box: UP_TO_DATE, outcome: 'up-to-date', detail: '0.7.0' },
  {
    name: 'an update on its way',
    answers: [announce()],
    box: DOWNLOADING,
    outcome: 'update-available',
    detail: '0.7.1',
  },
  { name: 'an update that is there', answers: [deliver()], prompts: ['0.7.1'], outcome: 'downloaded', detail: '0.7.1' },
  {
    name: 'the second origin, after the first refused',
    answers: [refuse, announce()],
    box: DOWNLOADING,
    outcome: 'update-available',
    detail: `0.7.1 (via secondary origin; primary rejected: ${REFUSAL})`,
  },
  {
    name: 'two origins that refuse',
    answers: [refuse, refuse],
    box: `Update check failed: ${BOTH_FAILED} | Update feeds tried: one.example, two.example`,
    outcome: 'error',
    detail: BOTH_FAILED,
  },
  {
    name: 'downloads that break off, told twice each',
    answers: [breakOff, breakOff],
    box: 'Update check failed: primary (one.example): cut short; secondary (two.example): cut short | Update feeds tried: one.example, two.example',
    outcome: 'error',
    detail: 'primary (one.example): cut short; secondary (two.example): cut short',
  },
])('who asks gets one dialog: $name', async ({ answers, box, prompts = [], outcome, detail }) => {
  const rig = createRig({ answers });
  // For the delivered update two places offer the restart, the download event and the end of the
  // check. The second finds the version offered already, so prompts holds 0.7.1 once.
  await rig.controller.checkNow();
  assert.equal(rig.boxes.length, box ? 1 : 0);
  if (box instanceof RegExp) assert.match(rig.boxes[0]!, box);
  else if (box) assert.equal(rig.boxes[0], box);
  assert.deepEqual(rig.prompts, prompts);
  assert.deepEqual(getLastUpdateCheck(), { at: 1000, outcome, detail });
});

test('the next check begins at the first origin again, and downloads come from where the check was answered', async () => {
  const rig = createRig({ answers: [refuse, upToDate, upToDate] });
  // Downloads follow the address in this file, so it must name the origin that answered the check.
  const source = () => /url: (.*)/.exec(readFileSync(join(rig.userDataDir, 'app-update.yml'), 'utf8'))?.[1];
  await rig.controller.checkNow();
  assert.equal(source(), SECONDARY);
  await rig.controller.checkNow();
  assert.equal(source(), PRIMARY);
  assert.deepEqual(rig.asked, [PRIMARY, SECONDARY, PRIMARY]);
  assert.equal(getLastUpdateCheck()?.detail, '0.7.0');
});

// The numbers in boxesAfter are totals after each check. With a success between, the failures
// count 1, 2, 0, 1, 2, 3, so the box comes at the sixth check; an announcement alone does not set
// the count back.
test.each([
  { name: 'five in a row', answers: [refuse, refuse, refuse, refuse, refuse], boxesAfter: [0, 0, 1, 1, 1] },
  {
    name: 'a success between',
    answers: [refuse, refuse, upToDate, refuse, refuse, refuse],
    boxesAfter: [0, 0, 0, 0, 0, 1],
  },
  { name: 'announced, never delivered', answers: [breakOff, breakOff, breakOff], boxesAfter: [0, 0, 1] },
])('checks that nobody asked for tell the third failure, once: $name', async ({ answers, boxesAfter }) => {
  // Without a second origin each check uses one answer. The copy keeps the table's own list whole.
  const rig = createRig({ answers: [...answers], secondaryFeedUrl: null });
  rig.controller.start();
  rig.controller.start();
  assert.deepEqual(
    rig.timers.map(({ ms }) => ms),
    [5],
  );
  for (const count of boxesAfter) {
    await rig.tick();
    assert.equal(rig.boxes.length, count);
  }
  assert.deepEqual(
    rig.timers.map(({ ms }) => ms),
    [70],
  );
  rig.controller.stop();
  assert.deepEqual(rig.timers, []);
});

test('each version is offered once, and again to whoever asks', async () => {
  // The second 0.7.1 is passed over, as it was offered before. checkNow forgets what was offered,
  // and since 0.7.2 still lies ready, the up-to-date answer leads to its prompt and not to a box.
  const rig = createRig({ answers: [deliver(), deliver(), deliver('0.7.2'), upToDate] });
  rig.controller.start();
  for (let checks = 0; checks < 3; checks++) await rig.tick();
  assert.deepEqual(rig.prompts, ['0.7.1', '0.7.2']);
  await rig.controller.checkNow();
  assert.deepEqual([rig.prompts, rig.boxes], [['0.7.1', '0.7.2', '0.7.2'], []]);
});

test('a wish to restart is passed on, and a question that fails is no wish', async () => {
  for (const [promptRestart, restarts] of [
    [async () => true, 1],
    [async () => false, 0],
    [async () => Promise.reject(new Error('no window')), 0],
  ] as const) {
    const rig = createRig({ answers: [deliver()], promptRestart });
    await rig.controller.checkNow();
    // The check does not wait for the answer about the restart, so that gets a turn of its own to
    // take effect.
    await soon();
    assert.equal(rig.restarts(), restarts);
  }
});

test('who asks during a check that runs by itself joins it and gets its one dialog', async () => {
  const rig = createRig({ answers: [upToDate] });
  rig.controller.start();
  // Not awaited: the check has to be under way when both callers ask.
  const checked = rig.tick();
  await Promise.all([rig.controller.checkNow(), rig.controller.checkNow(), checked]);
  assert.deepEqual([rig.asked, rig.boxes], [[PRIMARY], [UP_TO_DATE]]);
});

test('a download that fails after its check goes on at the second origin, and who asks then gets that answer', async () => {
  const rig = createRig({ answers: [announce(), deliver()] });
  rig.controller.start();
  await rig.tick();
  // The check is over, but its attempt has not failed yet, so this error starts the failover, and
  // checkNow joins that instead of beginning at the first origin.
  rig.emit('error', new Error('cut short'));
  await rig.controller.checkNow();
  assert.deepEqual([rig.asked, rig.boxes, rig.prompts], [[PRIMARY, SECONDARY], [], ['0.7.1']]);
});

// With a second refusal both reasons are listed. If the second origin has nothing newer, the
// awaited update is lost all the same, and the first reason stands alone.
test.each([
  ['refuses', refuse, /^0\.7\.1 could not be downloaded \| primary \(one\.example\): the disk is full; secondary/],
  ['does not have it', upToDate, /^0\.7\.1 could not be downloaded \| the disk is full$/],
])('a download fails, and the second origin %s: its box says so, and tries again', async (_, second, words) => {
  const said: string[] = [];
  const rig = createRig({
    answers: [announce(), second, announce()],
    dialog: {
      async showMessageBox({ message, next }) {
        said.push(message);
        // The first box stays open until its content is replaced; later ones close at once. Its
        // answer is the place of the label among the new buttons.
        const changed = said.length === 1 && (await next);
        if (changed) said.push(`${changed.message} | ${changed.detail}`);
        return { response: changed ? changed.buttons.indexOf('Try again') : 0, checkboxChecked: false };
      },
      untilPause: async () => {},
    },
  });
  await rig.controller.checkNow();
  rig.emit('error', new Error('the disk is full'));
  while (said.length < 3) await soon();
  assert.match(said[1]!, words);
  assert.deepEqual([said[0], said[2]], ['Downloading 0.7.1', 'Downloading 0.7.1']);
});

test('the open box about a download goes on to say that it is ready, and restarts', async () => {
  const said: string[] = [];
  const rig = createRig({
    answers: [announce()],
    dialog: {
      async showMessageBox({ title, next }) {
        // Stays open until the download is there. The same box then asks about the restart, so
        // promptRestart is not called.
        const ready = (await next)!;
        said.push(title!, ready.title!);
        return { response: ready.buttons.indexOf('Restart & Update'), checkboxChecked: false };
      },
      untilPause: async () => {},
    },
  });
  await rig.controller.checkNow();
  rig.emit('update-downloaded', { version: '0.7.1' });
  while (rig.restarts() === 0) await soon();
  assert.deepEqual([said, rig.prompts], [['Update found', 'Update ready'], []]);
});

test('who has closed the box about a download is told when it fails, and not while they type', async () => {
  const rig = createRig({ answers: [announce(), refuse] });
  await rig.controller.checkNow();
  // Gives the controller a turn to forget the closed box; a failure would otherwise be handed to
  // it and not shown anew.
  await soon();
  const pause = rig.type();
  rig.emit('error', new Error('the disk is full'));
  // Leaves the second origin time to refuse, so that a count of 1 speaks for a box held back and
  // not merely late.
  for (let turns = 0; turns < 10; turns++) await soon();
  assert.equal(rig.boxes.length, 1);
  pause();
  while (rig.boxes.length < 2) await soon();
  assert.match(rig.boxes[0]!, DOWNLOADING);
  assert.match(rig.boxes[1]!, /^0\.7\.1 could not be downloaded/);
});

test('a second origin whose address can’t be written down is never asked', async () => {
  // Without a folder the switch to the second origin fails, and the check ends there, rather than
  // ask one origin and download from the other.
  const rig = createRig({ answers: [refuse], userDataDir: undefined });
  await rig.controller.checkNow();
  assert.equal(rig.asked.length, 1);
  assert.match(
    rig.boxes[0]!,
    /403 from feed; secondary \(two\.example\): secondary update config could not be applied/,
  );
});

test('what a check has found is there after the next start', async () => {
  const rig = createRig({ answers: [deliver()] });
  await rig.controller.checkNow();
  const found = { at: 1000, outcome: 'downloaded', detail: '0.7.1' };
  // Saving goes on after checkNow has settled, and the entry for the announcement is saved before
  // the one for the download.
  while (loadLastUpdateCheck(rig.userDataDir, () => {})?.outcome !== 'downloaded') await soon();
  assert.deepEqual(loadLastUpdateCheck(rig.userDataDir, assert.fail), found);
  // A fresh folder clears the shared entry, so the next rig can have it only from the file.
  createRig({ answers: [] });
  assert.equal(getLastUpdateCheck(), undefined);
  createRig({ answers: [], userDataDir: rig.userDataDir });
  assert.deepEqual(getLastUpdateCheck(), found);
});
