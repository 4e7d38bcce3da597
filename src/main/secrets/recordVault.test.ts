/*
 * Runs the vault on real temporary folders with the fake keychain, and checks what lies on the
 * disk as well as what the methods return. A table of damaged files goes through one test body:
 * read, refused changes, setting aside, then a new record. The other tests cover a key that goes
 * and comes back, removal down to the last record, a keychain that throws while encrypting, and
 * the reading of plain lists. The damaged envelopes are sealed with the fake keychain's default
 * key, so a vault opened with that key gets as far as their bodies.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'vitest';
import { createFakeCipher } from './fakeCipher.ts';
import { EncryptedRecordVault } from './recordVault.ts';
import { classifyPersistedArray } from './storeRead.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'vault-'));
/**
 * One row puts a folder where the file belongs; its listing then takes the place of the bytes, so
 * the same comparison serves both.
 */
const contentOf = (path: string) => (statSync(path).isFile() ? readFileSync(path) : readdirSync(path));
const modeOf = (path: string) => statSync(path).mode & 0o777;

/**
 * Passing `dir` opens a second vault on an existing file, as after a restart; the default cipher
 * has the same key each time.
 */
function openVault(dir = newFolder(), cipher = createFakeCipher()) {
  const vault = new EncryptedRecordVault<string>({
    dir,
    fileName: 'pets.enc',
    cipher,
    bodyKey: 'pets',
    nouns: { envelope: 'pet', bodyPhrase: 'a pet', records: 'pets', advice: 'Your pets are well.' },
    // Only strings are records, so the 7 in a damaged body is the one that gets dropped.
    parseRecord: (_key, raw) => (typeof raw === 'string' ? raw : null),
  });
  return { vault, cipher, dir };
}

/**
 * The body is sealed as it is given, so it may be something that the vault itself would never
 * write, such as a lone question mark.
 */
const envelope = (body: string, v: unknown = 1) =>
  JSON.stringify({ v, payload: createFakeCipher().encryptString(body).toString('base64') });
const THREE = envelope('{"pets":{"a":"Ada","b":"Bo","c":"Cy"}}');
const NOT_DECRYPTED = 'it could not be decrypted — the operating-system encryption key for this store is not available';

const damaged = [
  { name: 'no JSON', file: 'not json at all', code: 'not-json', reason: 'it is not valid JSON' },
  { name: 'cut off', file: THREE.slice(0, -9), code: 'not-json', reason: 'it is not valid JSON' },
  ...['{"v":1}', '{"v":1,"payload":42}', '[1,2,3]', 'null'].map((file) => ({
    name: `the envelope ${file}`,
    file,
    code: 'bad-envelope',
    reason: 'it is not a recognised pet envelope',
  })),
  {
    name: 'written by a newer build',
    file: envelope('{"pets":{}}', 999),
    code: 'wrong-version',
    reason: 'it is envelope version 999 and this build reads version 1',
  },
  { name: 'encrypted elsewhere', file: THREE, key: 'new key', code: 'undecryptable', reason: NOT_DECRYPTED },
  {
    name: 'without a body',
    file: envelope('?'),
    code: 'bad-body',
    reason: 'its decrypted contents are not valid JSON',
  },
  ...['{}', '{"pets":["Ada"]}', '[]'].map((body) => ({
    name: `with the body ${body}`,
    file: envelope(body),
    code: 'bad-body',
    reason: 'its decrypted contents are not a pet map',
  })),
  {
    name: 'with one bad record of three',
    file: envelope('{"pets":{"a":"Ada","b":7,"c":"Cy"}}'),
    code: 'records-dropped',
    reason: '1 of 3 stored pets could not be read back',
    survivors: ['Ada', 'Cy'],
  },
  { name: 'replaced by a folder', file: null, code: 'io', reason: 'it could not be opened (EISDIR)' },
];

for (const { name, file, key, code, reason, survivors = [] } of damaged as ((typeof damaged)[0] & {
  key?: string;
  survivors?: string[];
})[]) {
  test(`a file ${name} is reported, serves what is left and takes no change`, () => {
    // A row without `key` passes undefined, which selects the default key that `envelope` used.
    // Only the row with a key of its own fails to decrypt.
    const { vault } = openVault(newFolder(), createFakeCipher(key));
    if (file === null) mkdirSync(vault.filePath);
    else writeFileSync(vault.filePath, file);
    const before = contentOf(vault.filePath);

    const { value, ...read } = vault.readState();
    const status = code === 'records-dropped' ? 'degraded' : 'unreadable';
    assert.deepEqual({ ...read, survivors: [...value.values()] }, { status, code, reason, survivors });
    const error = `refusing to write: the existing pet file at ${vault.filePath} exists but ${reason}. Your pets are well.`;
    assert.deepEqual(vault.upsert('d', 'Di'), { ok: false, error });
    assert.equal(vault.removeEntry('a'), false);
    // Even the row with two survivors throws here, because a missing record could not be told from
    // a dropped one.
    assert.throws(() => vault.verifiedEntries(), { message: `stored vault read failed: ${code}` });
    assert.deepEqual(contentOf(vault.filePath), before);
    // The refusal comes before anything is sealed or written, so neither a backup nor a temporary
    // file appears.
    assert.deepEqual([existsSync(vault.backupPath), existsSync(vault.tempPath)], [false, false]);

    // The fake keychain still reports encryption as available, even with another key; otherwise
    // this would be "locked".
    assert.equal(vault.unreadable(), 'lost');
    vault.setAside();
    // Without survivors the file was renamed away and the vault starts empty. With them it was
    // rewritten, holding Ada and Cy only.
    assert.deepEqual([vault.unreadable(), [...vault.verifiedEntries().values()]], [null, survivors]);
    assert.deepEqual(vault.upsert('d', 'Di'), { ok: true });
    // The name ends in the time of the call, so it is found by its fixed part.
    const aside = readdirSync(dirname(vault.filePath)).find((name) => name.includes('.unreadable-'))!;
    // A record that goes on is in no second file, from where nobody would remove it.
    const kept = survivors.length > 0 ? Buffer.from(envelope('{"pets":{"b":7}}')) : before;
    assert.deepEqual(contentOf(join(dirname(vault.filePath), aside)), kept);
  });
}

test('records come back after the key does, and one generation is kept beside them', () => {
  const { vault, cipher, dir } = openVault(join(newFolder(), 'new', 'folder'));
  assert.equal(vault.readState().status, 'absent');
  assert.deepEqual(vault.upsert('a', 'Adalbertine'), { ok: true });
  // There was no file before the first record, hence nothing to keep as a backup.
  assert.deepEqual(readdirSync(dir), ['pets.enc']);
  const first = readFileSync(vault.filePath);
  writeFileSync(vault.tempPath, 'left by a crash');
  // The leftover is readable by others. The next write goes through the same path and must still
  // end with mode 0o600.
  chmodSync(vault.tempPath, 0o644);
  vault.upsert('b', 'Bo');
  assert.ok(readFileSync(vault.backupPath).equals(first), vault.backupPath);
  assert.deepEqual([modeOf(vault.filePath), modeOf(vault.backupPath)], [0o600, 0o600]);
  for (const path of [vault.filePath, vault.backupPath]) assert.ok(!readFileSync(path).includes('Adalbertine'), path);

  cipher.key = 'another';
  assert.equal(vault.readState().status, 'unreadable');
  cipher.key = createFakeCipher().key;
  assert.deepEqual(
    [...openVault(dir).vault.verifiedEntries()],
    [
      ['a', 'Adalbertine'],
      ['b', 'Bo'],
    ],
  );
});

test('a removed record is gone from every file; without encryption none is rewritten', () => {
  const { vault, cipher, dir } = openVault();
  // The third addition leaves a backup with a and b, so removing a has to delete that file too.
  for (const name of ['a', 'b', 'c']) vault.upsert(name, name.toUpperCase());
  cipher.isAvailable = false;
  // Two records would remain and must be sealed anew, which needs encryption, so nothing changes.
  assert.equal(vault.removeEntry('a'), false);
  assert.equal(vault.entries().size, 3);
  cipher.isAvailable = true;
  assert.equal(vault.removeEntry('a'), true);
  assert.equal(vault.removeEntry('a'), false);
  assert.equal(vault.removeEntry('b'), true);
  assert.deepEqual(readdirSync(dir), ['pets.enc']);
  writeFileSync(vault.tempPath, 'left by a crash');
  // Deleting the last one needs no encryption.
  cipher.isAvailable = false;
  // With one record left the vault purges its paths instead of sealing an empty map, which also
  // takes the leftover temporary file.
  assert.equal(vault.removeEntry('c'), true);
  assert.deepEqual(readdirSync(dir), []);
});

test('a keychain that fails in the middle leaves everything as it was', () => {
  const { vault, cipher, dir } = openVault();
  vault.upsert('a', 'Ada');
  const before = readFileSync(vault.filePath);
  // The vault holds this same object, so the replaced method takes effect at its next write, while
  // encryption still counts as available.
  cipher.encryptString = () => {
    throw new Error('locked');
  };
  assert.throws(() => vault.upsert('b', 'Bo'), /locked/);
  assert.ok(readFileSync(vault.filePath).equals(before), vault.filePath);
  // Sealing comes before the backup is written, so a throw there leaves no second file.
  assert.deepEqual(readdirSync(dir), ['pets.enc']);
});

test('a stored list that is none, or cannot be read, is never an empty list', () => {
  const fail = () => {
    throw new Error('EIO: broken disk');
  };
  const refused = (code: string, reason: string) => ({ status: 'unreadable', code, reason, value: [] });
  assert.deepEqual(
    classifyPersistedArray(() => []),
    { status: 'ok', value: [] },
  );
  // `typeof null` is "object", which is why the reason names an object.
  assert.deepEqual(
    classifyPersistedArray(() => null),
    refused('bad-body', 'persisted value is object, not an array'),
  );
  assert.deepEqual(classifyPersistedArray(fail), refused('io', 'EIO: broken disk'));
});
