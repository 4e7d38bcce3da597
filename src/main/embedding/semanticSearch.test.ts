/** The switch over a real mail store, a real vector file and the real model. */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { openKeyed } from '../../../engine/store/open.ts';
import { createEncryptedStoreWriter, keyringFor } from '../../../tools/storeWriter.ts';
import { until } from '../../../tools/until.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { EMBEDDINGS_FILE } from '../secrets/encryptedMail.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { SettingsStore } from '../settings/settingsStore.ts';
import { createSemanticSearch } from './semanticSearch.ts';

/**
 * Two keys of 64 characters. Mail and vectors are opened with the first; a vector file made with
 * the second can't be read.
 */
const [KEY, OTHER_KEY] = ['ab'.repeat(32), 'cd'.repeat(32)];
const [ADA, BEN] = ['acc:ada@home.example', 'acc:ben@home.example'];
const LETTERS = 40;
const resources = join(import.meta.dirname, '..', '..', '..', 'resources');

let folder: string;
let settings: SettingsStore;
let search: ReturnType<typeof open>;
/**
 * Set by the engine stub each time `open` runs, so events go to the search opened last.
 */
let tellAll: (event: EngineEvent) => void;
const vectorPath = () => join(folder, EMBEDDINGS_FILE);

/**
 * Needs `folder` and `settings` to be set. The search it returns is still held: until `reopen` has
 * run, `choose(true)` would only store the setting and begin no session.
 */
function open({ areSettingsKnown = true, accountIds = async () => [ADA, BEN] } = {}) {
  const opened = createSemanticSearch({
    userData: folder,
    resources,
    storePath: join(folder, 'mail.sqlite'),
    storeKey: keyringFor(KEY),
    engine: { onEvent: (listener) => ((tellAll = listener), () => {}) },
    settings,
    areSettingsKnown: () => areSettingsKnown,
    accountIds,
    isAway: () => false,
  });
  opened.followSynchronisations();
  return opened;
}

/**
 * Gives each account 40 conversations of one message. Tests build the ids themselves: letter 7 of
 * Ada is thread `${ADA}-7` and message `m-${ADA}-7`. Dates rise by a millisecond, so no two
 * letters of an account share one.
 */
function writeMail(): void {
  const writer = createEncryptedStoreWriter(join(folder, 'mail.sqlite'), KEY);
  for (const accountId of [ADA, BEN]) {
    for (let nth = 0; nth < LETTERS; nth++) {
      const threadId = `${accountId}-${nth}`;
      const from = { display_name: null, email: 'cy@far.example' };
      const text = `Letter ${nth} tells of the harbour. `.repeat(20);
      const messages = [{ messageId: `m-${threadId}`, dateMs: Date.UTC(2030, 0, 7) + nth, from, text }];
      writer.addThread({ threadId, accountId, folders: ['inbox'], subject: `Letter ${nth}`, messages });
    }
  }
  writer.finish();
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'semantic-search-'));
  settings = new SettingsStore(new MemoryStore());
  search = open();
  await search.reopen();
});
// Stopping comes first because it settles only when the vector file is closed; the folder must not
// be removed under an open database.
afterEach(async () => {
  await search.stop();
  rmSync(folder, { recursive: true });
});

/**
 * An inactive indexer is not enough: before its first run the status is inactive as well, with 0
 * indexed.
 */
const isRead = () => {
  const { modelStatus, indexing } = search.status();
  return modelStatus === 'ready' && !indexing.active && indexing.indexed > 0;
};
/**
 * Compares by prefix, since SQLite keeps a log and its index beside the file under longer names,
 * and these hold vectors too.
 */
const vectorFiles = () => readdirSync(folder).filter((name) => name.startsWith(EMBEDDINGS_FILE));

test('turned on, mail gets its vectors; turned off in the middle, nothing is left and nothing comes late', async () => {
  writeMail();
  assert.deepEqual([vectorFiles(), search.lane().embedder], [[], undefined]);
  assert.equal((await search.choose(true)).enabled, true);
  await until('all mail is read', isRead);
  assert.equal(search.status().indexing.indexed, 2 * LETTERS);
  assert.equal(search.lane().embeddingStore?.listForThreads(ADA, [`${ADA}-7`]).length, 1);
  // Goes through the open store and answers 40, which leaves Ben's letters without vectors and
  // gives the indexer work to be interrupted in.
  assert.equal(await search.pruneAccountEmbeddings(BEN), LETTERS);

  // Ben's mail is read again, and that is not over yet.
  tellAll({ event: 'sync_status', account_id: BEN, state: { state: 'idle' } });
  // This lane keeps the session it was taken from. Turning off ends that session, so `isTurnedOn`
  // changes to false here, though the lane itself is not asked for again.
  const before = search.lane();
  // Has to be read now, as the store is closed once the search is off. Writing it back below
  // stands for a result that arrives late: it must throw and must not create the file anew.
  const late = before.embeddingStore!.get(`m-${ADA}-7`)!;
  assert.equal((await search.choose(false)).enabled, false);
  assert.deepEqual([before.isTurnedOn?.(), settings.getAll().semanticSearch, vectorFiles()], [false, false, []]);
  assert.throws(() => before.embeddingStore!.upsert(late));
  assert.deepEqual(vectorFiles(), []);
});

test('new mail gets its vectors without a synchronisation', async () => {
  writeMail();
  await search.choose(true);
  await until('all mail is read', isRead);
  await search.pruneAccountEmbeddings(BEN);
  const threadId = `${BEN}-7`;
  // One arrived conversation is enough to pass the check for an empty `arrived` list. No
  // `sync_status` is sent, so the vector can only come by way of `onNewMail`.
  tellAll({ event: 'delta', account_id: BEN, added: [], updated: [], removed: [], arrived: [threadId] });
  await until('it has one', () => search.lane().embeddingStore?.listForThreads(BEN, [threadId]).length === 1);
});

test('it can be turned off while the model loads, and on again at once', async () => {
  writeMail();
  await search.choose(true);
  // `choose(true)` doesn't wait for the model, so the load is still pending here. Both calls are
  // made at once and take turns: the first ends the session and erases the file, the second begins
  // a new session. A cancelled load must not show up as an error.
  const [off, on] = await Promise.all([search.choose(false), search.choose(true)]);
  assert.deepEqual([off.enabled, on.enabled, on.lastError], [false, true, undefined]);
  await until('all mail is read', isRead);
});

test('what is wrong with the vector file is said, and it can be turned off all the same', async () => {
  writeMail();
  createEncryptedStoreWriter(vectorPath(), OTHER_KEY).finish();
  // The session tries to open the file before its first wait, so the failure is already in the
  // status that this call returns. The setting was stored earlier and stays on.
  const { enabled, lastError } = await search.choose(true);
  assert.deepEqual([enabled, lastError], [true, 'file is not a database']);
  await search.choose(false);
  assert.deepEqual(vectorFiles(), []);

  const other = openKeyed(vectorPath(), KEY);
  // Holds the file as another program would. The session gives up after 10 ms instead of waiting.
  other.exec('BEGIN EXCLUSIVE');
  assert.equal((await search.choose(true)).lastError, 'database is locked');
  other.close();
  // The session has no indexer after the failed opening, so a settled synchronisation makes it try
  // again, now that the lock is gone.
  tellAll({ event: 'sync_status', account_id: ADA, state: { state: 'idle' } });
  await until('all mail is read', isRead);
  await search.choose(false);

  // A folder in the file's place can't be erased as a file. The setting is changed only after
  // erasing has succeeded, hence `enabled` stays true.
  mkdirSync(vectorPath());
  await search.choose(true);
  await assert.rejects(search.choose(false), /could not be erased/);
  assert.equal(search.status().enabled, true);
});

test('nobody says that all is ready while the mailboxes are not known', async () => {
  writeMail();
  // Only the first call rejects; later ones answer with both accounts.
  const accountIds = vi.fn(async () => [ADA, BEN]).mockRejectedValueOnce(new Error('the keychain is locked'));
  search = open({ accountIds });
  await search.reopen();
  await search.choose(true);
  await until('it is said', () => search.status().lastError === 'the keychain is locked');
  tellAll({ event: 'sync_status', account_id: ADA, state: { state: 'idle' } });
  await until('all mail is read', isRead);
  assert.equal(search.status().lastError, undefined);
});

test('mail that is there only after the switch is read once it has come', async () => {
  await search.choose(true);
  // The model loads even without a mail store. A missing store counts as no failure, but no
  // indexing begins either.
  await until('the model is loaded', () => search.status().modelStatus === 'ready');
  assert.equal(search.status().lastError, undefined);
  writeMail();
  tellAll({ event: 'sync_status', account_id: ADA, state: { state: 'idle' } });
  await until('all mail is read', isRead);

  // As an erase of all mail does.
  await search.close();
  // `close` keeps the files and the setting. With the vectors gone, the session that `reopen`
  // begins has to read all mail again.
  for (const name of vectorFiles()) rmSync(join(folder, name));
  assert.equal(search.lane().embeddingStore, undefined);
  await search.reopen();
  await until('all mail is read again', isRead);
});

for (const areSettingsKnown of [true, false]) {
  test(`vectors of a lost setting ${areSettingsKnown ? 'are erased' : 'stay while it may come back'}`, async () => {
    // Written after the first `reopen`, which would have erased it. The text need not be a
    // database, because a search that is off never opens it.
    writeFileSync(vectorPath(), 'vectors');
    search = open({ areSettingsKnown });
    await search.reopen();
    assert.equal(existsSync(vectorPath()), !areSettingsKnown);
  });
}
