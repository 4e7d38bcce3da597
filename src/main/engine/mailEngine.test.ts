/*
 * Runs the mail engine's start, key and erase paths on real files and real child processes, with
 * small shell scripts as the engine program. Each test gets a fresh temporary folder that serves
 * as user data and as development root alike. A script has to be installed before the step that
 * spawns it, because the program is looked up at that moment.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import type { Keychain } from '../../runtime/desktop.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { EMBEDDINGS_FILE } from '../secrets/encryptedMail.ts';
import { createMailEngine } from './mailEngine.ts';

/**
 * Encrypting changes nothing but the type, so a key can be stored and loaded without a real
 * keychain.
 */
const keychain: Keychain = {
  isEncryptionAvailable: () => true,
  backend: () => 'secret_service',
  encryptString: (text) => Buffer.from(text),
  decryptString: (bytes) => Buffer.from(bytes).toString(),
};

const engineIn = (userData: string, ownKeychain = keychain) =>
  createMailEngine({
    desktop: { ...createFakeDesktop({ userData }).desktop, keychain: ownKeychain },
    developmentRoot: userData,
    replayAccounts() {},
    onStoreReplaced() {},
  });

function installEngine(userData: string, program: string): void {
  const programs = join(userData, 'engine', 'target', 'release');
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'tavren-mail-engined'), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
}

test('the engine that a locked keychain kept from its key starts as soon as that opens, and no other is disturbed', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'mail-engine-'));
  // With exec, sleep takes over the shell's pid, so the signal from stop() reaches it and leaves
  // no orphan.
  installEngine(userData, 'exec sleep 60');
  let isOpen = false;
  const { supervisor, start, startUnlocked, stop } = engineIn(userData, {
    ...keychain,
    isEncryptionAvailable: () => isOpen,
  });
  start();
  assert.equal(supervisor.status().phase, 'failed');
  isOpen = true;
  startUnlocked();
  const { phase, pid } = supervisor.status();
  // The phase is no longer 'failed', so this call must do nothing; a restart would show as another
  // pid.
  startUnlocked();
  assert.deepEqual([phase, supervisor.status().pid], ['running', pid]);
  await stop();
});

test('a lost key is not made anew while vectors of mail are encrypted with it', () => {
  const userData = mkdtempSync(join(tmpdir(), 'mail-engine-'));
  writeFileSync(join(userData, EMBEDDINGS_FILE), 'encrypted');
  // The folder holds no key, so load() could succeed only by making one.
  assert.equal(engineIn(userData).storeKey.load().ok, false);
});

test('what an erase has saved outlives a second one whose engine does not run, until it is taken up', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'mail-engine-'));
  installEngine(userData, 'exit 1');
  const { storeKey, storePath, writeSurvivors } = engineIn(userData);
  // Without a key, writeSurvivors would delete the saved file before it spawned anything.
  assert.ok(storeKey.load().ok);
  const saved = `${storePath}.survivors`;
  writeFileSync(saved, 'what the user entered');
  // No database exists yet, so the failed run leaves the saved file alone.
  assert.deepEqual([await writeSurvivors([]), existsSync(saved)], [false, true]);
  // Here the erase has not deleted anything, and a half of what it would save is worth nothing.
  writeFileSync(storePath, 'all mail');
  assert.deepEqual([await writeSurvivors([]), existsSync(saved)], [false, false]);
});
