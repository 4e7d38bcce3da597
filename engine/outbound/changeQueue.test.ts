import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { ImapFlow } from 'imapflow';
import { test } from 'vitest';
import type { EngineEvent } from '../../src/engine/events.ts';
import { archive } from '../../src/engine/tasks.ts';
import { until } from '../../tools/until.ts';
import { parseAll } from '../mime/parsers.ts';
import { createMailStore } from '../store/mailStore.ts';
import { applyKey } from '../store/open.ts';
import { openStore } from '../store/storeFile.ts';
import type { AccountSession, Engine } from '../types.ts';
import { createChangeQueue } from './changeQueue.ts';
import { openQueueDatabase } from './queueDatabase.ts';
import { createWaitingChanges } from './waitingChanges.ts';

const KEY = 'ab'.repeat(32);
const ACCOUNT = 'acc:a';

test('a message that was moved here while others deleted it is gone, and the user is told', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'change-queue-'));
  const store = createMailStore({ db: openStore(join(folder, 'mail'), KEY).db, parse: parseAll, now: Date.now });
  const { db: queue } = openQueueDatabase(join(folder, 'queue'), KEY);
  const events: string[] = [];
  let wakeUp = () => {};
  const changes = createChangeQueue({
    engine: {
      store,
      queue,
      accounts: { get: () => undefined },
      publish() {},
      emit: ({ event }: EngineEvent) => void events.push(event),
    } as unknown as Engine,
    attempts: { run: (_session, _name, work) => work(), rest() {} },
    wake: () => wakeUp(),
  });

  store.saveFolders(
    ACCOUNT,
    ['inbox', 'archive'].map((key) => {
      return { path: key, key, displayName: key, parentPath: null, selectable: true, sortOrder: 0 };
    }),
  );
  const source = Buffer.from('Message-ID: <1@x.example>\r\n\r\nHello');
  const flags = { isRead: false, isStarred: false, isDraft: false };
  const letter = { uid: 1, flags, receivedMs: 0, sizeBytes: source.length, part: 'whole', source } as const;
  const { added } = await store.ingest({ accountId: ACCOUNT, path: 'inbox' }, '1', [letter]);
  const { message_id: id } = store.thread(added[0]!.thread_id)[0]!;
  await changes.add(ACCOUNT, archive(id));
  assert.deepEqual(store.message(id)?.labels, ['archive']);

  const client = { usable: true, mailbox: { uidValidity: 1n }, search: async () => [] } as unknown as ImapFlow;
  const session: Partial<AccountSession> = {
    config: { account_id: ACCOUNT } as AccountSession['config'],
    withImap: async (work) => work(client),
    synchronise: async () => Boolean(store.removeCopies({ accountId: ACCOUNT, path: 'inbox' }, [1])),
  };
  wakeUp = () => void changes.carryOut(session as AccountSession);
  wakeUp();
  await until('nothing waits', () => !changes.hasWork(ACCOUNT));
  assert.deepEqual([store.message(id), events], [undefined, ['offline_op_failed']]);
  queue.close();
  store.close();
  rmSync(folder, { recursive: true });
});

test('what could not be written down at the last moment is as it was, here as on the disk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'change-queue-'));
  const { db } = openQueueDatabase(join(folder, 'queue'), KEY);
  const waiting = createWaitingChanges(db);
  const change = (messageId: string) => ({ accountId: ACCOUNT, messageId, task: archive(messageId), places: [] });
  const here = () => waiting.of(ACCOUNT).map(({ messageId }) => messageId);
  const onDisk = () =>
    createWaitingChanges(db)
      .of(ACCOUNT)
      .map(({ messageId }) => messageId);
  waiting.add([change('first')]);

  // Somebody reads: all can be prepared, and only the end of a transaction fails, as on a full disk.
  db.pragma('journal_mode = DELETE');
  db.pragma('busy_timeout = 0');
  const reader = new Database(join(folder, 'queue'));
  applyKey(reader, KEY, 'key');
  reader.exec('BEGIN; SELECT * FROM change');
  const [first] = waiting.of(ACCOUNT);
  assert.throws(() => waiting.add([change('second')]), /locked/);
  assert.throws(() => waiting.remove([first!]), /locked/);
  assert.throws(() => waiting.fail([{ change: first!, error: 'refused' }]), /locked/);
  reader.close();
  assert.deepEqual([here(), onDisk()], [['first'], ['first']]);
  db.close();
  rmSync(folder, { recursive: true });
});
