/*
 * Tries StoreKeyCustodian on real files in a temporary folder that is made anew for each test,
 * with a small keychain in memory in place of the system's. A second custodian over the same
 * folder plays a later start of the program: it shares nothing with the first but the key file and
 * the stores on disk. Loads are compared as one word, 'loaded' or the failure, and keys by way of
 * the bootstrap frame, since the custodian has no getter for them. The database tests use the real
 * driver and check the result with arithmetic of their own.
 */
import assert from 'node:assert/strict';
import { createHmac, pbkdf2Sync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { afterEach, beforeEach, test } from 'vitest';
import { FrameDecoder } from '../../engine/frames.ts';
import { SQLITE_PLAINTEXT_MAGIC, STORE_KEY_FILE, StoreKeyCustodian, type StoreKeyCipher } from './storeKey.ts';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'store-key-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

/** A keychain whose ciphertext another keychain cannot read. */
function keychain(secret: string, changes: Partial<StoreKeyCipher> = {}): StoreKeyCipher {
  return {
    isEncryptionAvailable: () => true,
    backend: () => 'secret_service',
    // The secret is a mere prefix: 'mine' seals to 'mine' plus base64, which a keychain with the
    // secret 'other' refuses because the start differs.
    encryptString: (text) => Buffer.from(secret + btoa(text)),
    decryptString(bytes) {
      if (!String(bytes).startsWith(secret)) throw new Error('wrong keychain');
      return atob(String(bytes).slice(secret.length));
    },
    ...changes,
  };
}

const store = () => join(dir, 'mail.sqlite');
const envelope = () => readFileSync(join(dir, STORE_KEY_FILE), 'utf8');
/**
 * The second protected path is never created, so it shows that an absent file does not stand in
 * the way of a new key.
 */
const custodian = (cipher = keychain('mine'), randomBytes?: (count: number) => Buffer) =>
  new StoreKeyCustodian({ dir, cipher, protectedFiles: [store(), join(dir, 'absent')], randomBytes });
const outcome = (keeper: StoreKeyCustodian) => {
  const loaded = keeper.load();
  return loaded.ok ? 'loaded' : loaded.failure;
};
const hexOf = (keeper: StoreKeyCustodian) => {
  const decoder = new FrameDecoder();
  decoder.push(keeper.bootstrapFrame());
  const text = String(decoder.nextFrame());
  // Insists on 64 lowercase hex digits and no other field in the frame. The failure shows the text
  // that was found.
  return /^\{"store_key":"([0-9a-f]{64})"\}$/.exec(text)?.[1] ?? assert.fail(text);
};

test('the first start makes a key that later starts find again, and keeps it sealed', () => {
  const first = custodian();
  assert.equal(outcome(first), 'loaded');
  // Minting asks for random bytes outside its try blocks, so this failure would escape from load()
  // and not turn into a failure code.
  const later = custodian(keychain('mine'), () => assert.fail('a second key was made'));
  assert.equal(outcome(later), 'loaded');
  assert.equal(hexOf(later), hexOf(first));
  // The JSON has 14 characters before the key, 64 for the key and 2 after it, which makes 80; the
  // framing adds 5.
  assert.equal(first.bootstrapFrame().length, 85);
  assert.equal(envelope().includes(hexOf(first)), false);
  assert.equal(statSync(join(dir, STORE_KEY_FILE)).mode & 0o777, 0o600);
});

test('no key is made where no keychain guards it, until one does', () => {
  let isUnlocked = false;
  const keeper = custodian(keychain('mine', { isEncryptionAvailable: () => isUnlocked }));
  assert.equal(outcome(keeper), 'keychain-unavailable');
  assert.throws(() => keeper.bootstrapFrame(), /can't unlock your local mailbox/);
  assert.equal(outcome(custodian(keychain('mine', { backend: () => 'basic_text' }))), 'insecure-keychain');
  // Neither refusal may leave a key file behind. The same keeper then succeeds below, because
  // load() asks the keychain again after a failure.
  assert.throws(envelope, /ENOENT/);
  isUnlocked = true;
  assert.equal(outcome(keeper), 'loaded');
});

/**
 * `keepsKey` is true where the file counts as encrypted: it has content that does not begin with
 * SQLite's plain signature. A single byte is enough for that, while a folder is reported with size
 * 0 and counts as empty.
 */
const stores = [
  { name: 'an encrypted store', make: () => writeFileSync(store(), Buffer.alloc(4096, 7)), keepsKey: true },
  { name: 'a store of one byte', make: () => writeFileSync(store(), 'x'), keepsKey: true },
  { name: 'no store', make: () => {}, keepsKey: false },
  { name: 'an empty store', make: () => writeFileSync(store(), ''), keepsKey: false },
  { name: 'a folder in its place', make: () => mkdirSync(store()), keepsKey: false },
  {
    name: 'a store from before encryption',
    make: () => writeFileSync(store(), Buffer.concat([SQLITE_PLAINTEXT_MAGIC, Buffer.alloc(80)])),
    keepsKey: false,
  },
];

for (const { name, make, keepsKey } of stores) {
  test(`a lost key is ${keepsKey ? 'not ' : ''}replaced over ${name}`, () => {
    assert.equal(outcome(custodian()), 'loaded');
    const before = envelope();
    // The store must come after the first load; an encrypted one without a key file would have
    // stopped that load with 'key-missing'.
    make();
    // The profile was copied to a computer with another keychain.
    assert.equal(outcome(custodian(keychain('other'))), keepsKey ? 'key-unreadable' : 'loaded');
    assert.equal(envelope() === before, keepsKey);
    rmSync(join(dir, STORE_KEY_FILE));
    assert.equal(outcome(custodian()), keepsKey ? 'key-missing' : 'loaded');
  });
}

test('a lost key is not replaced while letters are there that it has sealed', () => {
  const letters = join(dir, 'letters');
  // With no protected files, only the folder of letters can prevent a new key.
  const keeper = () =>
    new StoreKeyCustodian({ dir, cipher: keychain('mine'), protectedFiles: [], sealedFolders: [letters] });
  mkdirSync(letters);
  writeFileSync(join(letters, '.DS_Store'), 'the file manager’s own');
  writeFileSync(join(letters, 'a'.repeat(40)), 'sealed');
  assert.equal(outcome(keeper()), 'key-missing');
  rmSync(join(letters, 'a'.repeat(40)));
  assert.equal(outcome(keeper()), 'loaded');
});

test('a key that cannot be read back or written is never used, nor found by the next start', () => {
  const forgetful = keychain('mine', { decryptString: () => 'ab'.repeat(32) });
  assert.equal(outcome(custodian(forgetful)), 'key-write-failed');
  // The false key has a valid form but differs from the one just made. Had the first try left its
  // file behind, this load would accept it and say 'loaded'.
  assert.equal(outcome(custodian(forgetful)), 'key-write-failed');
  const missingFolder = new StoreKeyCustodian({ dir: join(dir, 'gone'), cipher: keychain('mine'), protectedFiles: [] });
  assert.equal(outcome(missingFolder), 'key-write-failed');
});

/** Whether a file's first page carries the signature that SQLCipher 4 gives it with its default settings. */
function isSqlCipher4(file: Buffer, keyHex: string): boolean {
  const signatureAt = 4096 - 64;
  // The salt is the file's first 16 bytes, and the signature covers the rest of the page up to
  // byte 4032, followed by the page number 1 in little-endian order.
  const salt = file.subarray(0, 16).map((byte) => byte ^ 0x3a);
  const signatureKey = pbkdf2Sync(Buffer.from(keyHex, 'hex'), salt, 2, 32, 'sha512');
  const signature = createHmac('sha512', signatureKey).update(file.subarray(16, signatureAt));
  return signature
    .update(Buffer.from([1, 0, 0, 0]))
    .digest()
    .equals(file.subarray(signatureAt, 4096));
}

test('a keyed database is in the format of SQLCipher 4 and opens with its key alone', () => {
  const keeper = custodian();
  assert.equal(outcome(keeper), 'loaded');
  const writer = new Database(store());
  keeper.applyTo(writer);
  writer.pragma('journal_mode=WAL');
  writer.exec(`CREATE TABLE mail (subject); INSERT INTO mail VALUES ('a secret subject')`);
  // The row lies in the write-ahead log only, as after a crash of the engine.
  const reader = new Database(store(), { readonly: true });
  keeper.applyTo(reader);
  assert.deepEqual(reader.prepare('SELECT subject FROM mail').pluck().all(), ['a secret subject']);
  reader.close();
  // The writer closes last: SQLite then moves the log into the main file, which the checks below
  // read.
  writer.close();

  assert.equal(keeper.fileState(store()), 'encrypted');
  assert.equal(readFileSync(store()).includes('secret subject'), false);
  assert.ok(isSqlCipher4(readFileSync(store()), hexOf(keeper)));

  rmSync(join(dir, STORE_KEY_FILE));
  // Without protected files this custodian may mint a different key; had the store been listed,
  // the load would fail with 'key-missing'.
  const stranger = new StoreKeyCustodian({ dir, cipher: keychain('mine'), protectedFiles: [] });
  assert.equal(outcome(stranger), 'loaded');
  // One connection gets the wrong key and fails within applyTo; the other gets none and fails at
  // the query.
  for (const open of [(connection: Database.Database) => stranger.applyTo(connection), () => {}]) {
    const connection = new Database(store());
    assert.throws(() => {
      open(connection);
      connection.prepare('SELECT subject FROM mail').get();
    }, /not a database/);
    connection.close();
  }
});

test('a database driver without encryption is refused before it writes', () => {
  const keeper = custodian();
  assert.equal(outcome(keeper), 'loaded');
  const plainDriver = { pragma: () => undefined, prepare: () => assert.fail('it was used') };
  assert.throws(() => keeper.applyTo(plainDriver), /no SQLCipher support/);
});
