/*
 * Runs the updater against a real temporary installation and a fake desktop, whose `log` collects
 * quits and relaunches in order. `createRig` lays out version 0.7.0, replaces the download with
 * stubs that offer 0.7.1, and hooks `install` to the quit. Checks and restarts go on in the
 * background, so the tests poll the log or the `current` file with `soon` instead of awaiting one
 * promise.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as soon } from 'node:timers/promises';
import { test, vi } from 'vitest';
import { createFailureLog } from '../../engine/failureLog.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { initAutoUpdater, isAutoUpdateEnabled } from './autoUpdater.ts';
import { fingerprintOfFolder } from './fingerprint.ts';

const RESTART = 'Restart & Update';

function createRig({ isRestartWanted = true, mayQuit = async () => true } = {}) {
  const root = mkdtempSync(join(tmpdir(), 'auto-updater-'));
  // The empty launcher file matters: a version whose folder lacks it does not count as installed,
  // even when `current` names it.
  const makeVersion = (name: string, version: string) => {
    mkdirSync(join(root, name, 'app', 'main'), { recursive: true });
    writeFileSync(join(root, name, 'tavren-mail'), '');
    writeFileSync(join(root, name, 'app', 'package.json'), `{"name":"tavren-mail-client","version":"${version}"}`);
  };
  makeVersion('0.7.0', '0.7.0');
  writeFileSync(join(root, 'current'), '0.7.0\n');
  const { desktop, log } = createFakeDesktop({
    userData: join(root, 'data'),
    answer: ({ buttons }) => (isRestartWanted ? buttons.indexOf(RESTART) : 0),
  });
  // Reads `current` at the moment of the relaunch, so a relaunch before the file is switched would
  // be logged as 0.7.0.
  desktop.relaunch = async () => void log.push(`relaunch ${readFileSync(join(root, 'current'), 'utf8').trim()}`);
  const signed = { channel: 'latest', platform: 'linux-x64', sizeBytes: 1, sha256: '', signature: '' };
  const updater = initAutoUpdater({
    failures: createFailureLog(() => {}),
    desktop,
    programFolder: join(root, '0.7.0', 'app', 'main'),
    version: '0.7.0',
    env: {},
    mayQuit,
    publicKey: 'key',
    client: {
      work: {
        readOffer: async () => ({ ...signed, version: '0.7.1', file: 'x' }),
        async prepare({ folder }) {
          makeVersion('next', '0.7.1');
          return (await fingerprintOfFolder(folder))!;
        },
      },
      tryOut: async () => {},
    },
  })!;
  desktop.on('before-quit', updater.install);
  return { root, desktop, log, updater };
}

test('"Restart & Update" is a quit like any other, which may be refused, and then the new version starts', async () => {
  let isAllowed = false;
  const asked = vi.fn(async () => isAllowed);
  const { log, updater } = createRig({ mayQuit: asked });
  await updater.checkNow();
  while (asked.mock.calls.length === 0) await soon();
  // One more turn, in which a quit despite the refusal would show in the log.
  await soon();
  assert.deepEqual(log, []);

  isAllowed = true;
  await updater.checkNow();
  while (log.length < 2) await soon();
  // The relaunch comes first because `install` runs inside the quit, before the quit itself is
  // logged.
  assert.deepEqual(log, ['relaunch 0.7.1', 'quit']);
  updater.stop();
});

test('after "Later" the next quit installs the update and starts nothing', async () => {
  const { root, desktop, log, updater } = createRig({ isRestartWanted: false });
  await updater.checkNow();
  // A quit that comes before the update is ready changes nothing, so quits repeat until `current`
  // names 0.7.1. Their number varies, hence the set below, which still rules out a relaunch.
  while (readFileSync(join(root, 'current'), 'utf8') !== '0.7.1\n') {
    await desktop.quit();
    await soon();
  }
  assert.deepEqual(new Set(log), new Set(['quit']));
  updater.stop();
});

test('there are no updates where they could not be trusted, installed or wanted, and one line says why', () => {
  const { root, desktop } = createRig();
  cpSync(join(root, '0.7.0'), join(root, 'unpacked'), { recursive: true });
  const base = { desktop, version: '0.7.0', env: {}, mayQuit: async () => true };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const linesOf = (programFolder: string, publicKey?: string) => {
    warn.mockClear();
    assert.equal(initAutoUpdater({ ...base, failures: createFailureLog(() => {}), programFolder, publicKey }), null);
    return warn.mock.calls.map(([line]) => String(line)).join('\n');
  };
  try {
    const main = join('app', 'main');
    // Without flags, `^.*$` can't span a line break, so each match also proves that exactly one
    // line was written. This case passes no key and relies on the build config having none.
    assert.match(linesOf(join(root, '0.7.0', main)), /^.*auto-update disabled: .*updateKey is missing.*$/);
    assert.match(linesOf(join(root, 'unpacked', main), 'key'), /^.*auto-update disabled: .*does not lie where.*$/);
    // The folder `none` does not exist, so the write check fails before a client is created.
    assert.match(linesOf(join(root, 'none', '0.7.0', main), 'key'), /^.*\[folder-not-writable\].*$/);
  } finally {
    warn.mockRestore();
  }
  const enabled = (value: string | undefined, isPackaged = true) =>
    isAutoUpdateEnabled({ TAVREN_MAIL_DISABLE_AUTO_UPDATE: value }, isPackaged);
  assert.deepEqual([enabled(undefined), enabled('1'), enabled(undefined, false)], [true, false, false]);
});
