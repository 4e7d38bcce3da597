import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { until } from '../../../tools/until.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { MessageBoxOptions } from '../../runtime/desktop.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { registerCrashReportingChannels } from './channels.ts';
import {
  clearCrashDumps,
  CRASH_MAX_AGE_MS,
  CRASH_MAX_BYTES,
  CRASH_MAX_COUNT,
  listCrashDumps,
  pruneCrashDumps,
} from './crashDumps.ts';
import { createCrashReporting, type CrashReporting, type CrashReportingPorts } from './crashReporting.ts';
import type { UploadOutcome } from './reportUpload.ts';
import { crashUploadChoicePath, readCrashUploadOptIn, resolveCrashSubmitUrl } from './uploadChoice.ts';
import { createCrashUploadControl } from './uploadControl.ts';

const NOW = Date.UTC(2030, 0, 7, 12);
const SUBMIT_URL = 'https://crashes.example/submit';
const newFolder = () => mkdtempSync(join(tmpdir(), 'crashes-'));

/**
 * Ages count back from the fixed `NOW`, so they mean something just where the same `NOW` is handed
 * to the prune.
 */
function writeDump(dir: string, name: string, { ageMs = 0, size = 4 } = {}): void {
  const path = join(dir, name);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, 'MDMP');
  // Stretches the four written bytes to the wanted length without building a large buffer in
  // memory.
  truncateSync(path, size);
  // `utimesSync` takes seconds, hence the division.
  utimesSync(path, (NOW - ageMs) / 1000, (NOW - ageMs) / 1000);
}

test('few dumps are kept, the newest ones, and clearing takes them all with what was cut off', async () => {
  const dir = newFolder();
  writeDump(dir, 'pending/old.dmp', { ageMs: CRASH_MAX_AGE_MS + 1000 });
  for (let number = 0; number < CRASH_MAX_COUNT + 2; number++) {
    // The remainder spreads the dumps over the folders: 0 and 4 land at the top, 1 and 5 in
    // `pending`. Age grows with the number, so the highest numbers are the oldest.
    writeDump(dir, join(['.', 'pending', 'completed', 'reports'][number % 4]!, `${number}.dmp`), {
      ageMs: number * 1000,
    });
  }
  writeFileSync(join(dir, 'pending', '1.meta'), '');
  // This one and the one below are as new as can be. Were either listed, it would push out a
  // numbered dump and show up as NaN in `kept`.
  writeDump(dir, 'new/half.dmp');
  writeDump(dir, 'pending/deeper/other.dmp');
  // Three go: `old.dmp` for its age, and the two highest numbers because they exceed the count.
  assert.equal(await pruneCrashDumps(dir, NOW), 3);
  const kept = (await listCrashDumps(dir)).map(({ path }) => Number(/(\d+)\.dmp$/.exec(path)?.[1]));
  assert.deepEqual(
    kept.sort((one, other) => one - other),
    Array.from({ length: CRASH_MAX_COUNT }, (_, number) => number),
  );
  // The second call finds nothing left. The first counts dumps alone: the `.meta` file and the
  // half-written dump are gone by the end but are not in the number.
  assert.deepEqual([await clearCrashDumps(dir), await clearCrashDumps(dir)], [CRASH_MAX_COUNT, 0]);
  assert.deepEqual(readdirSync(dir, { recursive: true, encoding: 'utf8' }).sort(), [
    'completed',
    'new',
    'pending',
    'pending/deeper',
    'pending/deeper/other.dmp',
    'reports',
  ]);
});

test('a dump that does not fit goes, a smaller one after it stays', async () => {
  const dir = newFolder();
  // Two of these come to `CRASH_MAX_BYTES` + 2, so the second no longer fits, while the four bytes
  // of the oldest still do beside the first.
  const half = CRASH_MAX_BYTES / 2 + 1;
  writeDump(dir, 'newer.dmp', { size: half });
  writeDump(dir, 'older.dmp', { ageMs: 1000, size: half });
  writeDump(dir, 'oldest.dmp', { ageMs: 2000 });
  assert.equal(await pruneCrashDumps(dir, NOW), 1);
  assert.deepEqual(readdirSync(dir), ['newer.dmp', 'oldest.dmp']);
});

test('nothing behind a link is listed, deleted or sent', async () => {
  const elsewhere = newFolder();
  writeDump(elsewhere, 'theirs.dmp');
  writeDump(elsewhere, 'pending/theirs.dmp');
  const userData = newFolder();
  const refusal = /^Error: crash dump path is not a directory$/;
  // Three places for a link: the dump folder itself, one of its subfolders, and a single dump.
  symlinkSync(elsewhere, join(userData, 'crashes'));
  const linked = newFolder();
  symlinkSync(elsewhere, join(linked, 'completed'));
  writeDump(linked, 'own.dmp');
  const own = newFolder();
  symlinkSync(join(elsewhere, 'theirs.dmp'), join(own, 'link.dmp'));
  // A linked dump is passed over without an error, whereas a linked folder below makes the whole
  // call fail.
  assert.equal(await clearCrashDumps(own), 0);
  for (const dir of [join(userData, 'crashes'), linked]) {
    for (const work of [listCrashDumps, pruneCrashDumps, clearCrashDumps]) await assert.rejects(work(dir), refusal);
  }
  const { reporting, sent } = open(userData);
  // Opting in lists the queue before it saves anything, so the refusal leaves the choice at no.
  await assert.rejects(reporting.setOptIn(true), refusal);
  assert.equal((await reporting.getState()).optIn, false);
  assert.deepEqual(sent, []);
  assert.deepEqual(readdirSync(elsewhere, { recursive: true, encoding: 'utf8' }).sort(), [
    'pending',
    'pending/theirs.dmp',
    'theirs.dmp',
  ]);
  assert.ok(existsSync(join(linked, 'own.dmp')));
});

/**
 * Without a third entry the case must log nothing: valid JSON of the wrong shape is a silent no.
 */
const CHOICES: [text: string, isOn: boolean, line?: RegExp][] = [
  ['{"optIn":true}', true],
  ['{"optIn":false}', false],
  ['{"optIn":"true"}', false],
  ['{"optIn":1}', false],
  ['[]', false],
  ['null', false],
  ['', false, /not valid JSON/],
  ['{"optIn":tr', false, /not valid JSON/],
];

test('only a plain yes counts as one, and only an address that nobody else can read is used', () => {
  const userData = newFolder();
  const lines: string[] = [];
  const read = () => readCrashUploadOptIn(userData, (line) => lines.push(line));
  // A choice never made is a plain no: nothing is logged, and reading does not create the file.
  assert.deepEqual([read(), lines, readdirSync(userData)], [false, [], []]);
  for (const [text, isOn, line] of CHOICES) {
    writeFileSync(crashUploadChoicePath(userData), text);
    assert.equal(read(), isOn, text);
    // `splice(0)` empties the log, so a line from one case can't satisfy the next.
    assert.match(lines.splice(0).join(), line ?? /^$/, text);
  }
  const urls = [null, '', ' ', 'crashes.example', 'http://crashes.example', 'https://ann:pw@crashes.example'];
  for (const url of urls) assert.equal(resolveCrashSubmitUrl(url), null, String(url));
  assert.equal(resolveCrashSubmitUrl(` ${SUBMIT_URL} `), SUBMIT_URL);
});

/** The upload switch of a reporter, which notes what the file said when it was told. */
function controlled({
  submitUrl = SUBMIT_URL,
  refuses = false,
}: { submitUrl?: string | null; refuses?: boolean } = {}) {
  const userDataDir = newFolder();
  const file = () =>
    existsSync(crashUploadChoicePath(userDataDir)) ? readFileSync(crashUploadChoicePath(userDataDir), 'utf8') : 'none';
  const told: string[] = [];
  const reporter = {
    setUploadToServer(isOn: boolean) {
      // Noted before the throw, so a refused call is on record too. The file's text at this moment
      // shows whether saving came before or after the switch.
      told.push(`${isOn} over ${file()}`);
      if (refuses) throw new Error('busy');
    },
  };
  // Another control over the same folder reads the choice from disk again, as the next start
  // would.
  const create = () => createCrashUploadControl({ userDataDir, submitUrl, reporter: () => reporter, log: () => {} });
  return { userDataDir, told, file, create, control: create() };
}

test('a yes is saved before anything may leave, and a no stops the sending first', () => {
  const { userDataDir, told, file, create, control } = controlled();
  control.applyPersisted();
  assert.deepEqual(control.setOptIn(true), { optIn: true, uploadAvailable: true, uploading: true });
  assert.equal(statSync(crashUploadChoicePath(userDataDir)).mode & 0o777, 0o600);
  assert.equal(create().applyPersisted().uploading, true);
  assert.deepEqual(control.setOptIn(false), { optIn: false, uploadAvailable: true, uploading: false });
  const [on, off] = ['{"optIn":true}', '{"optIn":false}'];
  // In order: the persisted no before any file exists, the yes already saved when the reporter
  // hears it, the same from the second control, then the no, told while the file still says yes.
  // The file changes last.
  assert.deepEqual(
    [...told, file()],
    ['false over none', `true over ${on}`, `true over ${on}`, `false over ${on}`, off],
  );
});

test('a no holds even where the reporter does not obey, and one that cannot be kept is told', () => {
  const disobedient = controlled({ refuses: true });
  // A failed switch-on is not thrown: the choice stands, but `uploading` stays false.
  assert.deepEqual(disobedient.control.setOptIn(true), { optIn: true, uploadAvailable: true, uploading: false });
  // A failed switch-off is thrown, and the no is written all the same.
  assert.throws(() => disobedient.control.setOptIn(false), /busy/);
  assert.equal(disobedient.file(), '{"optIn":false}');

  const { userDataDir, told, control } = controlled();
  // A folder in place of the file can neither be replaced by the write nor removed by a plain
  // `rmSync`, so both ways of recording a no fail.
  mkdirSync(crashUploadChoicePath(userDataDir));
  assert.throws(() => control.setOptIn(true));
  // The yes is saved first, so its failure leaves the reporter untold and the choice unchanged.
  assert.deepEqual([told, control.getState().optIn], [[], false]);
  assert.throws(
    () => control.setOptIn(false),
    /^Error: crash-report upload is off for this session but .* not be saved: /,
  );
});

test('without an address the choice is kept and nothing is sent', () => {
  const { told, file, control } = controlled({ submitUrl: null });
  assert.deepEqual(control.setOptIn(true), { optIn: true, uploadAvailable: false, uploading: false });
  assert.deepEqual([told, file()], [['false over {"optIn":true}'], '{"optIn":true}']);
});

const opened: CrashReporting[] = [];
afterEach(async () => {
  // Emptied with `splice`, so a reporter is not carried into the next test. One that its test has
  // already stopped is stopped again here, which `stop` must bear.
  await Promise.all(opened.splice(0).map((reporting) => reporting.stop()));
});

/** A start of the program over the dumps in `userData`. `answer` is what the server does with a report. */
function open(
  userData: string,
  { answer = 'accepted', ...ports }: Partial<CrashReportingPorts> & { answer?: UploadOutcome } = {},
) {
  const sent: string[] = [];
  const reporting = createCrashReporting({
    userData,
    version: '1.2.3',
    platform: 'linux',
    env: {},
    // Cancels unless a test brings its own box, so nothing is cleared by accident.
    showBox: async ({ cancelId }) => ({ response: cancelId, checkboxChecked: false }),
    submitUrl: SUBMIT_URL,
    async upload(url, { name, fields }) {
      // The address, the dump's name and the field values make one string, which `report` below
      // rebuilds for comparison.
      sent.push([url, name, ...Object.values(fields)].join(' '));
      return answer;
    },
    ...ports,
  });
  opened.push(reporting);
  // Not awaited. Calls such as `getState` and `setOptIn` queue behind the start, so awaiting one
  // of them also waits for it.
  reporting.start();
  return { reporting, sent };
}

/** As the browser does: written elsewhere, then moved into the queue. */
function crash(userData: string, name: string): void {
  const dir = join(userData, 'crashes');
  writeDump(dir, join('new', `${name}.dmp`));
  mkdirSync(join(dir, 'pending'), { recursive: true });
  // The rename makes the dump appear in `pending` complete, never half written.
  renameSync(join(dir, 'new', `${name}.dmp`), join(dir, 'pending', `${name}.dmp`));
}
const report = (name: string) => `${SUBMIT_URL} ${name}.dmp Tavren Mail 1.2.3 linux`;
const dumpsOf = async (userData: string) => (await listCrashDumps(join(userData, 'crashes'))).length;

test('only what crashes after the yes is sent, each once over all starts, and all are still there to be cleared', async () => {
  const userData = newFolder();
  const first = open(userData);
  // Waits until the start is done, so that this crash falls while the reporter runs with sending
  // off.
  await first.reporting.getState();
  crash(userData, 'before');
  assert.equal((await first.reporting.setOptIn(true)).uploading, true);
  crash(userData, 'after');
  await until('a report arrives', () => first.sent.length > 0);
  await first.reporting.stop();
  // Nobody is running here. The dump waits in `pending`, and the saved yes covers it at the second
  // start.
  crash(userData, 'between-starts');

  const second = open(userData);
  await until('a report arrives', () => second.sent.length > 0);
  await second.reporting.setOptIn(false);
  crash(userData, 'refused');
  await second.reporting.stop();
  const third = open(userData);
  // The new yes does not reach back to `refused`, which came under the no.
  await third.reporting.setOptIn(true);
  await third.reporting.stop();
  assert.deepEqual([first.sent, second.sent, third.sent], [[report('after')], [report('between-starts')], []]);
  // The four are `before`, `after`, `between-starts` and `refused`: sending a report does not
  // delete its dump.
  assert.equal(await dumpsOf(userData), 4);
});

// 'accepted' is not here because the test above covers it. Only 'absent' is certain not to have
// arrived, so only it may be repeated without risking a double.
for (const { answer, again } of [
  { answer: 'absent', again: [report('one')] },
  { answer: 'refused', again: [] },
  { answer: 'unknown', again: [] },
] as const) {
  test(`a report whose fate is "${answer}" is ${again.length > 0 ? 'sent at the next start' : 'not sent again'}`, async () => {
    const userData = newFolder();
    const first = open(userData, { answer });
    await first.reporting.setOptIn(true);
    crash(userData, 'one');
    await until('a report arrives', () => first.sent.length > 0);
    await first.reporting.stop();
    const next = open(userData);
    await next.reporting.getState();
    // That nothing is sent can't be awaited, so a wrong second sending gets 50 ms to show itself.
    await new Promise((done) => setTimeout(done, 50));
    await next.reporting.stop();
    assert.deepEqual([first.sent, next.sent], [[report('one')], again]);
  });
}

test('what crashes after a no is never sent, also where the no could not be saved', async () => {
  const userData = newFolder();
  const first = open(userData);
  await first.reporting.setOptIn(true);
  await first.reporting.setOptIn(false);
  crash(userData, 'refused');
  // Under a no, the reporter moves the dump out of `pending` to the top of the folder. That move,
  // not the saved choice, protects it later.
  await until('the report leaves the queue', () => existsSync(join(userData, 'crashes', 'refused.dmp')));
  await first.reporting.stop();
  // Puts the old yes back, as if the no had never reached the disk.
  writeFileSync(crashUploadChoicePath(userData), '{"optIn":true}');
  const next = open(userData);
  crash(userData, 'after');
  await until('a report arrives', () => next.sent.length > 0);
  await next.reporting.stop();
  assert.deepEqual([first.sent, next.sent], [[], [report('after')]]);
});

test('with collecting switched off, dumps go as they appear, and the choice is still kept', async () => {
  const userData = newFolder();
  const { reporting, sent } = open(userData, { env: { TAVREN_MAIL_DISABLE_CRASH_REPORTER: '1' } });
  // There is no reporter to switch in this mode, so `uploading` stays false after a yes.
  assert.deepEqual((await reporting.setOptIn(true)).uploading, false);
  crash(userData, 'one');
  await until('the dump is gone', async () => (await dumpsOf(userData)) === 0);
  assert.deepEqual(sent, []);
});

test('clearing asks once at a time, and takes nothing from the page', async () => {
  const userData = newFolder();
  const questions: MessageBoxOptions[] = [];
  const answers = [Promise.reject(new Error('no window')), Promise.resolve(0), Promise.resolve(1)];
  // The rejection exists long before the first question awaits it. Without a handler Node would
  // report it as unhandled.
  answers[0]!.catch(() => {});
  const { reporting } = open(userData, {
    async showBox(question) {
      questions.push(question);
      return { response: await answers[questions.length - 1]!, checkboxChecked: false };
    },
  });
  await reporting.getState();
  crash(userData, 'one');
  const { desktop, call } = createFakeDesktop({ userData });
  registerCrashReportingChannels(desktop.channels as never, reporting);
  await assert.rejects(call(IPC.clearCrashReports, userData), /takes no payload/);
  await assert.rejects(call(IPC.crashReportingSetOptIn, 'yes'), TypeError);
  // A box that fails must also free the guard, or the calls below would be canceled without a
  // question.
  await assert.rejects(call(IPC.clearCrashReports), /no window/);
  const canceled = { removed: 0, canceled: true };
  // The first call asks and gets 0, the second returns at once because a question is open.
  assert.deepEqual(await Promise.all([call(IPC.clearCrashReports), call(IPC.clearCrashReports)]), [canceled, canceled]);
  assert.deepEqual(await call(IPC.clearCrashReports), { removed: 1, canceled: false });
  // Three questions for six calls: the two with a bad payload and the overlapping one never
  // reached the box.
  assert.deepEqual([questions.length, questions[0]?.message], [3, 'Delete all local crash reports?']);
});
