/*
 * Runs the mailbox reader against pretend IMAP connections and a store that lives in memory, to
 * pin down what happens when mail, marks and failures cross each other. A test describes a mailbox
 * as a plain object, turns it into a client and lets the reader look at it or fill its backlog.
 * Hooks in that object and in the store's `ingest` stop the work at a chosen moment and change the
 * server's state there. The outcome is read from the maps of known messages and of progress, which
 * outlive a single connection.
 */
import assert from 'node:assert/strict';
import type { ImapFlow } from 'imapflow';
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import type { IncomingMessage, MailboxProgress, MailboxRef, MailStore } from '../store/types.ts';
import { type Connected, createMailboxReader } from './mailboxReader.ts';

const NOTHING = { accountId: 'acc:a', added: [], updated: [], removed: [] };
const FLAGS = { isRead: false, isStarred: false, isDraft: false };

/**
 * The state behind a pretend server. `flags` holds for all its messages alike, while `modseqs`
 * goes by position, in step with `uids`.
 */
interface Connection {
  uids: number[];
  flags?: string[];
  /** When each message last changed. Only then does the server tell changes apart. */
  modseqs?: bigint[];
  /** What happens before the server answers. */
  beforeList?: () => unknown;
  beforeFetch?: (uids: string) => unknown;
  /** Which messages the server does not give for the moment. */
  refusal?: (uid: number) => boolean;
}

/**
 * Keeps the object it is given instead of copying it, and builds the rows anew for each answer. A
 * test can therefore change `mailbox` halfway, and the next answer shows it.
 */
function connect(mailbox: Connection): ImapFlow {
  const rows = () =>
    mailbox.uids.map((uid, at) => ({
      uid,
      flags: new Set(mailbox.flags),
      modseq: mailbox.modseqs?.[at],
      source: Buffer.from('a: b'),
    }));
  const client = {
    get mailbox() {
      // The difference of two bigints is a bigint, which a sort does not accept, hence `Number`.
      // Without `modseqs` this is undefined, and the mailbox reports `noModseq`.
      const highestModseq = mailbox.modseqs?.toSorted((a, b) => Number(a - b)).at(-1);
      return { uidValidity: 1n, exists: mailbox.uids.length, highestModseq, noModseq: !highestModseq };
    },
    enabled: new Set(['CONDSTORE', 'QRESYNC']),
    usable: true,
    // Granted at once to everybody, so where two looks have to wait for each other, the lock does
    // not see to it.
    getMailboxLock: async () => ({ release() {} }),
    noop: async () => {},
    search: async () => [...mailbox.uids],
    async fetchAll(_range: string, _query: object, { changedSince = 0n }: { changedSince?: bigint } = {}) {
      await mailbox.beforeList?.();
      // The rows are built after the hook, so they include what it changed. A message without a
      // modseq counts as 1 and passes the default of 0; with `changedSince` at 5, those at 6 and 7
      // pass and one at 5 does not.
      return rows().filter(({ modseq = 1n }) => modseq > changedSince);
    },
    async *fetch(wanted: string) {
      await mailbox.beforeFetch?.(wanted);
      // "1:10" gives 1 and 10; a single "7" has no second part, so `last` falls back to 7.
      const [first = 0, last = first] = wanted.split(':').map(Number);
      for (const row of rows().filter(({ uid }) => uid >= first && uid <= last)) {
        // Thrown in the middle of the answer: rows with lower places in the list have already been
        // handed over by then.
        if (mailbox.refusal?.(row.uid)) {
          throw Object.assign(new Error('Command failed'), { responseStatus: 'NO', serverResponseCode: 'SERVERBUG' });
        }
        yield row;
      }
    },
    async fetchOne(uid: string) {
      // Goes through `fetch`, so the hook and the refusals apply to single messages too.
      for await (const row of client.fetch(uid)) return row;
      return false;
    },
    on() {},
    off() {},
    capabilities: new Map(),
  };
  return client as unknown as ImapFlow;
}

/** Remembers of each mailbox how far it was read, and which messages are here and read. */
function startReader({ isComplete, ingest = async () => {} }: { isComplete: boolean; ingest?: MailStoreIngest }) {
  const progress = new Map<string, MailboxProgress>();
  const known = new Map<number, boolean>();
  const clock = { nowMs: 0 };
  const store: Partial<MailStore> = {
    // A mailbox without an entry counts as never read, with `isComplete` as the test chose it.
    progress: ({ path }) => progress.get(path) ?? { uidValidity: '1', uidNext: 1, highestModseq: null, isComplete },
    saveProgress: ({ path }, next) => (progress.set(path, next), NOTHING),
    forgetMailbox: ({ path }) => (progress.delete(path), NOTHING),
    knownUids: () => new Map([...known].map(([uid, isRead]) => [uid, { flags: { ...FLAGS, isRead }, hasBody: true }])),
    countCopies: () => known.size,
    latestCopies: () => [],
    threadsOf: () => [],
    placesBeside: () => [],
    setFlags(_mailbox, flags) {
      // Marks for a message that is not stored yet are dropped, not kept for later.
      for (const [uid, { isRead }] of flags) if (known.has(uid)) known.set(uid, isRead);
      return NOTHING;
    },
    removeCopies(_mailbox, uids) {
      for (const uid of uids) known.delete(uid);
      return NOTHING;
    },
    async ingest(_mailbox: MailboxRef, _uidValidity: string, messages: IncomingMessage[], newsFrom = Infinity) {
      // Comes before the messages are noted as known: while it waits they are still on their way,
      // and if it fails none of them is stored.
      await ingest(messages, newsFrom);
      for (const { uid, flags } of messages) known.set(uid, flags.isRead);
      return NOTHING;
    },
  };
  const reader = createMailboxReader(
    { store: store as MailStore, publish() {}, now: () => 0, steadyNow: () => clock.nowMs },
    'acc:a',
    () => undefined,
  );
  return { reader, known, progress, clock };
}
type MailStoreIngest = (messages: IncomingMessage[], newsFrom: number) => Promise<void>;

const over =
  (client: ImapFlow): Connected =>
  (work) =>
    work(client);

test('a mailbox counts as complete only when its own messages are stored, whatever other connections fetch', async () => {
  const diskIsFull = Promise.withResolvers<never>();
  const { reader, progress } = startReader({
    isComplete: false,
    // The batch with message 60 hangs until the test rejects the promise, and then fails.
    ingest: async (messages) => (messages.some(({ uid }) => uid === 60) ? diskIsFull.promise : undefined),
  });
  const inbox = connect({
    uids: Array.from({ length: 60 }, (_, index) => index + 1),
    async beforeFetch(uids) {
      if (uids !== '1:10') return;
      // The newest fifty are on their way into the store, and somebody else's mail arrives.
      await reader.look(connect({ uids: [1] }), 'Papers');
      diskIsFull.reject(new Error('disk is full'));
    },
  });
  await assert.rejects(
    reader.fillBacklog(over(inbox), 'INBOX', () => {}),
    /disk is full/,
  );
  // No entry at all is as good as an unfinished one; only `true` would be wrong.
  assert.notEqual(progress.get('INBOX')?.isComplete, true);
});

test('of what the first synchronisation fetches, only that is new which came after its first look', async () => {
  const seen = { uidValidity: '1', uidNext: 3, highestModseq: null, isComplete: false };
  for (const [progressBefore, expected] of [
    [seen, [3, 4]],
    // Renumbered since, or never looked at: all of it is old.
    [{ ...seen, uidValidity: '0' }, []],
    [{ ...seen, uidNext: 0 }, []],
  ] as const) {
    const news: number[] = [];
    const { reader, progress } = startReader({
      isComplete: false,
      ingest: async (messages, newsFrom) =>
        void news.push(...messages.map(({ uid }) => uid).filter((uid) => uid >= newsFrom)),
    });
    progress.set('INBOX', progressBefore);
    await reader.fillBacklog(over(connect({ uids: [1, 2, 3, 4] })), 'INBOX', () => {});
    assert.deepEqual(news, expected);
  }
});

test('all mail comes from a server that was busy, and all but one message where one is broken', async () => {
  for (const brokenUid of [undefined, 2]) {
    const { reader, known, progress } = startReader({ isComplete: false });
    progress.set('INBOX', { uidValidity: '1', uidNext: 4, highestModseq: null, isComplete: false });
    const mailbox: Connection = { uids: [1, 2, 3], refusal: () => true };
    const fill = () => reader.fillBacklog(over(connect(mailbox)), 'INBOX', () => {});
    // Six rounds in which everything is refused must not make the reader give any message up.
    for (let minutes = 0; minutes < 6; minutes++) await assert.rejects(fill());
    // With `undefined` no number matches, so nothing is refused any more.
    mailbox.refusal = (uid) => uid === brokenUid;
    await fill();
    assert.deepEqual(
      [...known.keys()].sort((a, b) => a - b),
      mailbox.uids.filter((uid) => uid !== brokenUid),
    );
  }
});

test('a message that is deleted while its mailbox is compared is gone after the next look', async () => {
  const { reader, known, progress } = startReader({ isComplete: true });
  progress.set('INBOX', { uidValidity: '1', uidNext: 4, highestModseq: null, isComplete: true });
  for (const uid of [1, 2]) known.set(uid, false);
  const mailbox: Connection = { uids: [1, 2, 3], beforeFetch: () => (mailbox.uids = [1, 3]) };
  const client = connect(mailbox);
  await reader.look(client, 'INBOX');
  await reader.look(client, 'INBOX');
  assert.deepEqual([...known.keys()], [1, 3]);
});

test('of two connections that look at once, the later one has the last word', async () => {
  const { reader, known } = startReader({ isComplete: true });
  await reader.look(connect({ uids: [1] }), 'INBOX');
  const isLate = Promise.withResolvers<void>();
  const looks = [
    reader.look(connect({ uids: [1], beforeList: () => isLate.promise }), 'INBOX'),
    reader.look(connect({ uids: [1], flags: ['\\Seen'] }), 'INBOX'),
  ];
  // Lets the second look get as far as it can before the first one receives its list.
  setImmediate(isLate.resolve);
  await Promise.all(looks);
  assert.deepEqual([...known], [[1, true]]);
});

test('a mark that the user has just changed is not taken back by a connection that has not heard of it', async () => {
  const { reader, known, clock } = startReader({ isComplete: true });
  known.set(1, false);
  await reader.takeFlags(connect({ uids: [1], flags: ['\\Seen'] }), 'INBOX', [1]);
  const late = connect({ uids: [1] });
  // The elements are evaluated in order, so the mark is read after the reader has finished
  // mending.
  assert.deepEqual([await reader.mendMarks(late, 'INBOX'), known.get(1)], [false, true]);
  clock.nowMs = 60_000;
  assert.deepEqual([await reader.mendMarks(late, 'INBOX'), known.get(1)], [true, false]);
});

test('new mail is not passed over when another message changes at the same moment', async () => {
  const { reader, known } = startReader({ isComplete: true });
  const mailbox: Connection = { uids: [1], modseqs: [5n] };
  const client = connect(mailbox);
  await reader.look(client, 'INBOX');
  const list = client.fetchAll;
  client.fetchAll = async () => {
    // Only one call gets the partial answer below. Had the reader remembered 7 from it, message 2
    // with its 6 would be filtered out of the next list.
    client.fetchAll = list;
    // The server adds to its answer that the first message has changed, and only then speaks of the second.
    Object.assign(mailbox, { uids: [1, 2], modseqs: [7n, 6n] });
    return [{ seq: 1, uid: 1, flags: new Set(), modseq: 7n }];
  };
  await reader.look(client, 'INBOX');
  await reader.look(client, 'INBOX');
  assert.deepEqual([...known.keys()], [1, 2]);
});

test('a message that is read elsewhere while it is on its way here is read here too', async () => {
  const mailbox: Connection = { uids: [1], modseqs: [4n] };
  let other = Promise.resolve();
  const { reader, known, progress } = startReader({
    isComplete: false,
    async ingest([message]) {
      if (message?.uid !== 1) return;
      Object.assign(mailbox, { uids: [1, 2], modseqs: [6n, 5n], flags: ['\\Seen'] });
      // It still fetches new mail when the first message has arrived.
      other = reader.look(connect({ ...mailbox, beforeFetch: () => sleep(20) }), 'INBOX');
      // Shorter than the 20 ms of the other fetch, so message 1 is stored, with the unread mark it
      // was fetched with, while that look is still busy.
      await sleep(5);
    },
  });
  progress.set('INBOX', { uidValidity: '1', uidNext: 2, highestModseq: '4', isComplete: false });
  await reader.fillBacklog(over(connect(mailbox)), 'INBOX', () => {});
  await other;
  assert.deepEqual(
    [...known],
    [
      [1, true],
      [2, true],
    ],
  );
});
