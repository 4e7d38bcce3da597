/*
 * Checks what becomes of waiting changes when something interferes: the message vanishes, the disk
 * refuses a write, or the program stops between two files. Mail and queue are kept in separate
 * databases, so no single transaction covers both, and the last test goes through the gap between
 * them. Most of the work is done on real encrypted files in a temporary folder, while accounts,
 * attempts and the mail server are small objects made here. The queue runs only when a test lets
 * it, which keeps a change waiting long enough to interfere with it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { ImapFlow } from 'imapflow';
import { test } from 'vitest';
import type { EngineEvent } from '../../src/engine/events.ts';
import { archive, move } from '../../src/engine/tasks.ts';
import { until } from '../../tools/until.ts';
import { parseAll } from '../mime/parsers.ts';
import { createMailStore } from '../store/mailStore.ts';
import { applyKey } from '../store/open.ts';
import { createLocalRules } from '../rules/localRules.ts';
import { openStore } from '../store/storeFile.ts';
import type { AccountSession, Engine } from '../types.ts';
import { createChangeQueue } from './changeQueue.ts';
import { openQueueDatabase } from './queueDatabase.ts';
import { createWaitingChanges } from './waitingChanges.ts';

const KEY = 'ab'.repeat(32);
const ACCOUNT = 'acc:a';

/** One letter in the Inbox, and a queue that nobody carries out by itself. */
async function oneLetter({ isOnline, wake = () => {} }: { isOnline: boolean; wake?(): void }) {
  const folder = mkdtempSync(join(tmpdir(), 'change-queue-'));
  const store = createMailStore({ db: openStore(join(folder, 'mail'), KEY).db, parse: parseAll, now: Date.now });
  const { db: queue } = openQueueDatabase(join(folder, 'queue'), KEY);
  const events: string[] = [];
  const emit = ({ event }: EngineEvent) => void events.push(event);
  const localRules = createLocalRules({ queue, store, emit });
  // `run` does the work at once and `rest` does nothing, so no pause or timer delays a test. By
  // default `wake` does nothing either, and changes stay in the queue until the test acts.
  const changes = createChangeQueue({
    engine: {
      store,
      queue,
      localRules,
      accounts: { get: () => ({ isOnline: () => isOnline, synchronise: async () => true }) },
      publish() {},
      emit,
    } as unknown as Engine,
    attempts: { run: (_session, _name, work) => work(), rest() {} },
    wake,
  });

  // Key and path are the same word in these folders, so the labels that a test reads are also the
  // paths that it removes copies from.
  store.saveFolders(
    ACCOUNT,
    ['inbox', 'archive', 'trash'].map((key) => {
      return { path: key, key, displayName: key, parentPath: null, selectable: true, sortOrder: 0 };
    }),
  );
  const source = Buffer.from('Message-ID: <1@x.example>\r\n\r\nHello');
  const flags = { isRead: false, isStarred: false, isDraft: false };
  const letter = { uid: 1, flags, receivedMs: 0, sizeBytes: source.length, part: 'whole', source } as const;
  const { added } = await store.ingest({ accountId: ACCOUNT, path: 'inbox' }, '1', [letter]);
  const { message_id: id } = store.thread(added[0]!.thread_id)[0]!;
  // Both databases are closed before their folder is deleted, since some systems refuse to remove
  // open files.
  const end = () => {
    queue.close();
    store.close();
    rmSync(folder, { recursive: true });
  };
  return { store, changes, events, id, end };
}

test('a message that was moved here while others deleted it is gone, and the user is told', async () => {
  // The queue gets a function that looks this variable up at each call. It does nothing while the
  // change is added, and later carries out the queue, so that every further wake leads to another
  // try.
  let wakeUp = () => {};
  const { store, changes, events, id, end } = await oneLetter({ isOnline: false, wake: () => wakeUp() });
  await changes.add(ACCOUNT, archive(id));
  // The archive shows in the store at once, although the account is offline and no server has
  // heard of it.
  assert.deepEqual(store.message(id)?.labels, ['archive']);

  // The search finds nothing, as on a server where the letter is no longer in the folder.
  const client = { usable: true, mailbox: { uidValidity: 1n }, search: async () => [] } as unknown as ImapFlow;
  const session: Partial<AccountSession> = {
    config: { account_id: ACCOUNT } as AccountSession['config'],
    withImap: async (work) => work(client),
    // Looking at the server again removes uid 1 from the Inbox, the only copy that was ever taken
    // in. From then on the change has nothing left to act on.
    synchronise: async () => Boolean(store.removeCopies({ accountId: ACCOUNT, path: 'inbox' }, [1])),
  };
  wakeUp = () => void changes.carryOut(session as AccountSession);
  wakeUp();
  await until('nothing waits', () => !changes.hasWork(ACCOUNT));
  // The message must be gone from the store as well, not left in the archive where the change had
  // shown it, and exactly one event tells of the failure.
  assert.deepEqual([store.message(id), events], [undefined, ['offline_op_failed']]);
  end();
});

// The two rows differ in the later order alone. Back to the Inbox fails, because the message no
// longer exists; into the Trash counts as done, because being gone is no worse than what was
// asked.
test('whoever takes a message out of the Trash while it is emptied hears that it is gone', async () => {
  for (const [task, isDone] of [
    [move('', 'inbox'), false],
    [move('', 'trash'), true],
  ] as const) {
    const { changes, id, end } = await oneLetter({ isOnline: true });
    // Neither promise is awaited yet: nobody carries out this queue, and it is `abandon` that has
    // to answer them.
    const first = changes.add(ACCOUNT, archive(id));
    const last = changes.add(ACCOUNT, { ...task, message_id: id });
    await until('both wait', () => changes.hasWork(ACCOUNT));
    changes.abandon(ACCOUNT, [id]);
    assert.deepEqual([(await first).ok, (await last).ok], [true, isDone]);
    end();
  }
});

test('what could not be written down at the last moment is as it was, here as on the disk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'change-queue-'));
  const { db } = openQueueDatabase(join(folder, 'queue'), KEY);
  const waiting = createWaitingChanges(db);
  const change = (messageId: string) => ({ accountId: ACCOUNT, messageId, task: archive(messageId), places: [] });
  // `here` asks the object that lived through the failures, while `onDisk` builds a new one from
  // the database. A list in memory that was changed before a failed commit would make them differ.
  const here = () => waiting.of(ACCOUNT).map(({ messageId }) => messageId);
  const onDisk = () =>
    createWaitingChanges(db)
      .of(ACCOUNT)
      .map(({ messageId }) => messageId);
  waiting.add([change('first')]);

  // Somebody reads: all can be prepared, and only the end of a transaction fails, as on a full disk.
  db.pragma('journal_mode = DELETE');
  // Without a rollback journal in place of write-ahead logging, a reader would not block the
  // commit. No waiting time makes the lock fail at once.
  db.pragma('busy_timeout = 0');
  const reader = new Database(join(folder, 'queue'));
  applyKey(reader, KEY, 'key');
  // `BEGIN` alone takes no lock. The `SELECT` takes a shared one, which the open transaction holds
  // until the reader is closed.
  reader.exec('BEGIN; SELECT * FROM change');
  const [first] = waiting.of(ACCOUNT);
  assert.throws(() => waiting.add([change('second')]), /locked/);
  assert.throws(() => waiting.remove([first!]), /locked/);
  assert.throws(() => waiting.fail([{ change: first!, error: 'refused' }]), /locked/);
  reader.close();
  // The failed add has left no "second", and the failed removal and failure have not cost "first"
  // its place.
  assert.deepEqual([here(), onDisk()], [['first'], ['first']]);
  db.close();
  rmSync(folder, { recursive: true });
});

// Three runs share one folder, and each closes its databases at the end as a new start would find
// them. The first has no queue, the second takes over what the rules left, and the third meets a
// task that was already taken over.
test('a crash between new mail and the queue neither loses what rules want nor has it done twice', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'change-queue-'));
  /** Starts anew with the same files, and answers what waits. */
  async function run(work: (engine: Engine) => Promise<void> | void, isQueueThere = true): Promise<string[]> {
    const db = openStore(join(folder, 'mail'), KEY).db;
    const store = createMailStore({ db, parse: parseAll, now: Date.now });
    const { db: queue } = openQueueDatabase(join(folder, 'queue'), KEY);
    const localRules = createLocalRules({ queue, store, emit() {} });
    const accounts = { get: () => undefined } as unknown as Engine['accounts'];
    const engine = { store, queue, database: db, localRules, accounts, publish() {}, after: () => () => {} };
    const ports = { attempts: { run: async () => {}, rest() {} }, wake() {} };
    const changes = isQueueThere && createChangeQueue({ engine: engine as unknown as Engine, ...ports });
    // The rules still judge new mail, but nobody collects the tasks, so they stay in the mail
    // database.
    if (!changes) store.followRules({ judge: localRules.judge, onJudged() {} });
    await work(engine as unknown as Engine);
    // Read through a new object, so that the answer comes from the queue's file.
    const tasks = createWaitingChanges(queue)
      .of(ACCOUNT)
      .map(({ task }) => task.op);
    if (changes) changes.stop();
    queue.close();
    store.close();
    return tasks;
  }
  const arrive = async ({ store, localRules }: Engine) => {
    const rule = { name: '', conditions: { from: ['bo@x.example'] }, actions: { star: true, mark_read: true } };
    assert.equal(localRules.save(ACCOUNT, rule), null);
    const source = Buffer.from('From: bo@x.example\r\n\r\nHello');
    const flags = { isRead: false, isStarred: false, isDraft: false };
    const letter = { uid: 1, flags, receivedMs: 0, sizeBytes: source.length, part: 'whole', source } as const;
    const { added } = await store.ingest({ accountId: ACCOUNT, path: 'INBOX' }, '1', [letter], 1);
    // The letter came in unread and without a star. The store shows the effect of the rule
    // already, before any queue knows of it.
    assert.deepEqual([added[0]?.unread_count, added[0]?.starred], [0, true]);
  };
  const both = ['set_unread', 'set_starred'];
  assert.deepEqual(await run(arrive, false), []);
  // Puts a task back after the queue has taken it, as if the program had stopped before the store
  // could forget it.
  const row = `INSERT INTO ruled_task SELECT 1, account_id, message_id, 1, '{"op":"set_starred"}' FROM message`;
  assert.deepEqual(await run(({ database }) => void database.exec(row)), both);
  // The store's list is empty again once the queue has been made, and there are still two tasks,
  // not three: the repeated one was dropped.
  assert.deepEqual(await run(({ store }) => assert.deepEqual(store.ruledTasks(), [])), both);
  rmSync(folder, { recursive: true });
});
