/*
 * Runs whole accounts against a real mail server and compares what the engine's store shows with
 * what was done to the mailbox. One server with a sample mailbox serves all the tests, while each
 * test opens a new store or hands the database of a stopped engine to the next one. A test adds
 * the account, waits until the last state is idle, changes the mailbox by delivery or through a
 * second IMAP client, and waits for the rows of a folder to match. Mail and settings stay on the
 * server from test to test, so the order counts: the exact comparisons with COUNT stand before the
 * first delivery.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { afterAll, beforeAll, describe, test } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { openNewStore, startEngineParts, until } from '../../tools/engineParts.ts';
import type { MailServer } from '../../tools/mailServer.ts';
import { startProxy } from '../../tools/proxy.ts';
import { sampleAccount, startSampleMailbox } from '../../tools/sampleMailbox.ts';
import { disagreements } from '../store/disagreements.ts';
import { connectImap, inMailbox } from './imapClient.ts';

/**
 * Must be the id that sampleAccount gives its account, as the tests look up sessions and known
 * numbers by it.
 */
const ACCOUNT = 'acc:alice@harbourline.example';
const COUNT = 400;
/** Long before a look is due that nobody has asked for. */
const SOON_MS = 20_000;
const DAY_MS = 24 * 60 * 60_000;

let server: MailServer;
let config: AccountConfig;

beforeAll(async () => {
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'session-')), COUNT);
  config = sampleAccount(server);
});
afterAll(() => server.remove());

/**
 * Puts one setting in force until the next call. An empty one brings back the standard
 * configuration.
 */
async function restartWith(setting: string): Promise<void> {
  const file = join(server.folder, 'dovecot.conf');
  // Whatever an earlier call added behind the mark is cut off, so settings do not pile up. On the
  // first call there is no mark, and split returns the whole file as its first part.
  const [standard] = readFileSync(file, 'utf8').split('# for one test\n');
  writeFileSync(file, `${standard}# for one test\n${setting}\n`);
  await server.stop();
  await server.start();
}

/**
 * Given the database of an engine that was stopped, the new one goes on from what is stored there.
 */
const startEngine = (db = openNewStore(server.folder)) => startEngineParts(db);

const mail = (subject: string) =>
  `Message-ID: <${subject.replaceAll(' ', '.')}@x.example>\nFrom: Bo <bo@x.example>\nTo: alice@x.example\nSubject: ${subject}\n\nHello\n`;

describe('an account', () => {
  test('says that the disk is full, and comes whole once there is room', async () => {
    const engine = startEngine();
    // SQLite refuses to grow the file beyond this many pages and fails as it does on a full disk.
    engine.db.pragma('max_page_count = 300');
    await engine.add(config);
    await until('the failure is told', () => engine.states().at(-1)?.state === 'error');
    assert.match(engine.states().at(-1)?.message ?? '', /^mail could not be stored: database or disk is full$/);
    // What was stored before the failure has to agree with itself, though the mailbox is
    // incomplete.
    assert.deepEqual(disagreements(engine.db), []);
    engine.db.pragma('max_page_count = 1000000');
    // This failure counts as 'refused', whose first wait is about ten seconds. The call ends that
    // wait at once.
    engine.networkChanged();
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    assert.deepEqual([engine.countMessages(), disagreements(engine.db)], [COUNT, []]);
    await engine.stop();
  });

  test('comes whole, and then follows what others do to the mailbox', async () => {
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    assert.equal(engine.countMessages(), COUNT);
    // Reports without a number are dropped. A progress of 0 stays, since ?? replaces only null and
    // undefined.
    const progress = engine.states().flatMap(({ progress }) => progress ?? []);
    // Equal to its own sorted copy means that progress never went back.
    assert.deepEqual(
      progress,
      progress.toSorted((a, b) => a - b),
    );
    assert.equal(progress.at(-1), 1);
    // The names begin with the message's number, and parseInt stops at the space: '12 INBOX' gives
    // 12. Higher numbers are newer mail.
    const inbox = engine.fetched.filter((name) => name.endsWith(' INBOX')).map((name) => parseInt(name, 10));
    assert.ok(inbox[0]! > inbox.at(-1)!, 'the newest mail does not come first');

    await server.deliver('alice', mail('first'));
    await server.deliver('alice', mail('second'));
    await until('new mail is here', () => engine.folder('inbox').includes('second unread'), SOON_MS);
    const other = await connectImap(config);
    const lock = await other.getMailboxLock('INBOX');
    const last = other.mailbox ? other.mailbox.exists : 0;
    // The flags come before the deletion because these are positions, not lasting numbers. With
    // ten messages, 'second' is 10 and 'first' is 9; once 9 is gone, 'second' is 9 and 10 names
    // nothing.
    await other.messageFlagsAdd(`${last}`, ['\\Seen', '\\Flagged']);
    await other.messageDelete(`${last - 1}`);
    lock.release();
    other.close();
    await until('flags and deletions are here', () => {
      const inbox = engine.folder('inbox');
      return inbox.includes('second starred') && !inbox.includes('first unread');
    });
    await engine.stop();
  });

  test('mends marks that went wrong without a word from the server, at a start and once a day', async () => {
    const first = startEngine();
    await first.add(config);
    await until('all is here', () => first.states().at(-1)?.state === 'idle');
    const keys = ['inbox', 'Receipts'];
    // Reads second, which is declared further down, so it must not be called before that engine
    // exists.
    const shown = () => keys.map((key) => second.folder(key));
    const before = keys.map((key) => first.folder(key));
    // Spoils marks in the store alone. The server has nothing to report, so a look that asks only
    // for changes cannot find them.
    const confuse = ({ store }: typeof first) => {
      for (const path of ['INBOX', 'Receipts']) {
        const known = [...store.knownUids({ accountId: ACCOUNT, path })];
        const wrong = known.map(
          ([
            uid,
            {
              flags: { isRead, isStarred, isDraft },
            },
          ]) => {
            // Odd numbers get the wrong read mark and multiples of three the wrong star: 5 is
            // wrong in the first, 6 in the second, 9 in both, and 4 stays right.
            return [
              uid,
              { isRead: uid % 2 ? !isRead : isRead, isStarred: uid % 3 ? isStarred : !isStarred, isDraft },
            ] as const;
          },
        );
        store.setFlags({ accountId: ACCOUNT, path }, new Map(wrong));
      }
    };
    // The engine stops before its store is spoilt, so that it cannot mend anything itself.
    await first.stop();
    confuse(first);
    const second = startEngine(first.db);
    assert.notDeepEqual(shown(), before);
    await second.add(config);
    await until('they are right after a start', () => isDeepStrictEqual(shown(), before));
    confuse(second);
    await second.accounts.get(ACCOUNT)!.synchronise();
    // The marks were mended at the start, so an ordinary look on the same day leaves them wrong.
    assert.notDeepEqual(shown(), before);
    second.clock.pass(DAY_MS);
    await second.accounts.get(ACCOUNT)!.synchronise();
    // Mending goes on after the look has been answered, hence the wait.
    await until('they are right after a day', () => isDeepStrictEqual(shown(), before));
    assert.deepEqual(disagreements(second.db), []);
    await second.stop();
  });

  test('says of new mail alone that it has arrived', async () => {
    const engine = startEngine();
    // Turns the ids that deltas name as arrived into subjects. Deltas without such a list add
    // nothing.
    const arrived = () =>
      engine.events.flatMap((event) =>
        event.event === 'delta' ? (event.arrived ?? []).map((id) => engine.store.threadHeader(id)?.subject) : [],
      );
    const isHere = (folder: string, subject: string) => () =>
      engine.folder(folder).some((row) => row.startsWith(subject));
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    // What the first synchronisation brings is old mail, however new it is to the store.
    assert.deepEqual(arrived(), []);

    await server.deliver('alice', mail('news'));
    await until('new mail is here', isHere('inbox', 'news'), SOON_MS);
    const other = await connectImap(config);
    await other.append('Junk', mail('junk'));
    await other.append('Sent', mail('sent elsewhere'), ['\\Seen']);
    await other.append('Receipts', mail('sorted by a rule'));
    const lock = await other.getMailboxLock('INBOX');
    // Moved mail turns up in another folder under new numbers, and still must not count as
    // arrived.
    await other.messageMove('1:2', 'Archive');
    lock.release();
    other.close();
    // All folders have been looked at once this resolves, so the list below is not short merely
    // because it was read too early.
    await engine.accounts.get(ACCOUNT)!.synchronise();
    await until('the junk is here', isHere('spam', 'junk'));
    assert.deepEqual(arrived(), ['news', 'sorted by a rule']);
    await engine.stop();
  });

  test('comes without the one message that its server cannot read', async () => {
    const folder = join(server.folder, 'mail/alice/.Receipts/cur');
    // Sorting makes the choice the same at each run, whatever order the file system lists.
    const broken = join(folder, readdirSync(folder).sort()[3]!);
    chmodSync(broken, 0);
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    // The server is shared, so the message has to be readable again for the tests that follow.
    chmodSync(broken, 0o600);
    assert.equal(engine.folder('Receipts').length, readdirSync(folder).length - 1);
    await engine.stop();
  });

  test('goes on where an interrupted synchronisation stopped', async () => {
    const first = startEngine();
    await first.add(config);
    // Far below COUNT, so that the stop falls in the middle of the work.
    await until('some mail is here', () => first.countMessages() >= 60);
    await first.stop();
    const second = startEngine(first.db);
    await second.add(config);
    await until('all is here', () => second.states().at(-1)?.state === 'idle');
    // Counts numbers folder by folder, so a message that lies in two folders counts twice, just as
    // it is fetched twice.
    const copies = second.store
      .folders(ACCOUNT)
      .reduce((count, { path }) => count + second.store.knownUids({ accountId: ACCOUNT, path }).size, 0);
    assert.equal(first.fetched.length + second.fetched.length, copies);
    // The sum above shows that the two runs fetched as many as there are copies; the set shows
    // that no name is among them twice.
    assert.equal(new Set([...first.fetched, ...second.fetched]).size, copies);
    await second.stop();
  });

  test('says that its server is gone, and catches up when it is back', async () => {
    const login = { username: 'ann', password: 'secret' };
    // Only the engine goes through this proxy. With it offline the server still runs and can take
    // the delivery below.
    const network = await startProxy(login);
    const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...login } as const;
    const engine = startEngine();
    await engine.add({ ...config, trust: { ...config.trust, proxy } });
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    network.setOnline(false);
    await until('the loss is told', () => engine.states().at(-1)?.state === 'error');
    assert.match(engine.states().at(-1)?.message ?? '', /^offline: 127\.0\.0\.1/);
    // Work asked for while offline fails with the known reason instead of waiting for the next
    // try.
    await assert.rejects(
      engine.accounts.get(ACCOUNT)!.withImap(async () => {}),
      { kind: 'offline' },
    );
    await server.deliver('alice', mail('while away'));
    network.setOnline(true);
    engine.networkChanged();
    await until('the mail is here', () => engine.folder('inbox').includes('while away unread'), SOON_MS);
    await engine.stop();
    await network.close();
  });

  test('does not knock again and again with a password that was refused', async () => {
    const engine = startEngine();
    await engine.add({ ...config, imap: { ...config.imap, password: 'wrong' } });
    await until('the refusal is told', () => engine.states().at(-1)?.state === 'error');
    assert.match(engine.states().at(-1)?.message ?? '', /^auth_required: authentication failed: /);
    // Neither a changed network nor a returning user may start another sign-in after a refusal.
    // The short sleep gives an unwanted one time to report 'connecting', which would be a third
    // state.
    engine.networkChanged();
    await engine.handlers.set_app_activity({ command: 'set_app_activity', active: true });
    await sleep(100);
    assert.deepEqual(
      engine.states().map(({ state }) => state),
      ['connecting', 'error'],
    );
    const answer = await engine.handlers.wake_account({ command: 'wake_account', account_id: ACCOUNT });
    assert.match((answer as EventOf<'task_result'>).error ?? '', /^auth_required: /);
    await engine.stop();
  });

  test('is asked as often as the user wants where its server tells nothing by itself', async () => {
    // IDLE is not among these capabilities, so new mail is found only by asking.
    await restartWith('imap_capability = IMAP4rev1 NAMESPACE');
    const engine = startEngine();
    // The first synchronisation takes hours. The looks after it do not.
    engine.parts.now = () => Date.now() + Math.min(engine.fetched.length, COUNT) * 60_000;
    const startAndReceive = async (subject: string) => {
      await engine.add(config);
      await until('all is here', () => engine.states().at(-1)?.state === 'idle');
      // The first may come with a look that was due anyway.
      for (const part of ['one', 'two']) {
        await server.deliver('alice', mail(`${subject} ${part}`));
        await until('new mail is here', () => engine.folder('inbox').includes(`${subject} ${part} unread`), SOON_MS);
      }
    };
    // The clock below moves a minute for each fetched message, up to 400 minutes. If that counted
    // as the length of a look, the next pause would be 400 minutes too, as a pause is at least as
    // long as the look before it.
    await engine.handlers.set_sync_interval({ command: 'set_sync_interval', request_id: 1, seconds: 0.2 });
    await startAndReceive('first');
    // The same account, signed in anew.
    await startAndReceive('second');
    const answer = await engine.handlers.set_sync_interval({
      command: 'set_sync_interval',
      request_id: 2,
      seconds: Number.NaN,
    });
    assert.equal((answer as EventOf<'task_result'>).ok, false);
    await engine.stop();
  });

  test('comes whole over the one connection that its server allows', async () => {
    await restartWith('mail_max_userip_connections = 1');
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    const session = engine.accounts.get(ACCOUNT)!;
    // With one connection, opening Family takes the watching connection away from the Inbox. The
    // delivery that follows shows that it went back. A second client here would use up the only
    // place.
    assert.equal(await session.withImap(async (client) => client.mailbox && client.mailbox.path, 'Family'), 'Family');
    await server.deliver('alice', mail('over one connection'));
    await until('new mail is here', () => engine.folder('inbox').includes('over one connection unread'), SOON_MS);
    await engine.stop();
  });

  // The second is what the oldest servers offer: no news by itself, and no word on what changed.
  for (const capability of ['', 'IMAP4rev1 NAMESPACE']) {
    test(`sees at each look what changed in any folder (${capability || 'all extensions'})`, async () => {
      // Called for the empty case too, since the limit of one connection from the test before is
      // still in force.
      await restartWith(capability ? `imap_capability = ${capability}` : '');
      const engine = startEngine();
      const look = () => engine.handlers.wake_account({ command: 'wake_account', account_id: ACCOUNT });
      await engine.add(config);
      await until('all is here', () => engine.states().at(-1)?.state === 'idle');

      const other = await connectImap(config);
      await other.mailboxCreate(['Projects', 'New']);
      for (const subject of ['one', 'two', 'three']) await other.append('Projects/New', mail(subject));
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['one unread', 'three unread', 'two unread']);
      const lock = await other.getMailboxLock('Projects/New');
      // Positions again: 1 is 'one', which becomes read, and 2 is 'two', which moves. 'three'
      // stays as it was.
      await other.messageFlagsAdd('1', ['\\Seen']);
      await other.messageMove('2', 'Family');
      lock.release();
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['one', 'three unread']);
      assert.ok(engine.folder('Family').includes('two unread'));

      // What is moved from here is not fetched a second time, and others may change it at once.
      const fetched = engine.fetched.length;
      const [from, to] = ['Projects/New', 'Family'].map((path) => ({ accountId: ACCOUNT, path }));
      await engine.accounts.get(ACCOUNT)!.withImap(async (client) => {
        const moved = (await client.messageMove('1', to!.path)) || undefined;
        // The map pairs each old number with the new one in Family. With it the store knows the
        // copy already, and the next look has nothing to fetch.
        engine.store.moveCopies(from!, to!, String(moved?.uidValidity), moved!.uidMap!);
      }, from!.path);
      // The star names the last message, here the one just moved in. It is changed before the
      // engine has looked at Family again.
      await inMailbox(other, to!.path, () => other.messageFlagsAdd('*', ['\\Flagged']));
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['three unread']);
      assert.ok(engine.folder('Family').includes('one starred'));
      assert.equal(engine.fetched.length, fetched);
      await inMailbox(other, to!.path, () => other.messageDelete('*'));

      // What another program has marked as deleted is hidden here, stays on the server, and can be taken back.
      const mark = (isDeleted: boolean) =>
        inMailbox(other, from!.path, () =>
          isDeleted ? other.messageFlagsAdd('*', ['\\Deleted']) : other.messageFlagsRemove('*', ['\\Deleted']),
        );
      await mark(true);
      await look();
      // The second look shows that a hidden message is not taken for a new one and brought back.
      await look();
      assert.deepEqual(engine.folder('Projects/New'), []);
      await mark(false);
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['three unread']);

      // Under the old name now lies another folder, whose messages have the same numbers.
      await other.mailboxDelete('Projects/New');
      // The new folder counts from 1 again, so only its UIDVALIDITY tells 'four' from the 'one'
      // that was there before.
      await other.mailboxCreate('Projects/New');
      await other.append('Projects/New', mail('four'));
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['four unread']);
      await other.mailboxDelete('Projects/New');
      await look();
      assert.deepEqual(engine.folder('Projects/New'), []);

      // The answer to a move came after the folder had gone.
      const [moved] = engine.db.prepare<[], { message_id: string }>('SELECT message_id FROM message').all();
      // Any stored message will do. The number 7 belongs to nothing on the server, so the copy
      // exists in the store alone until the next look clears it away.
      engine.store.addCopies(from!, '1', [[moved!.message_id, 7]]);
      assert.equal(engine.folder('Projects/New').length, 1);
      await look();
      assert.deepEqual(engine.folder('Projects/New'), []);
      other.close();
      await engine.stop();
    });
  }
});
