import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, describe, test } from 'vitest';
import { X509Certificate } from 'node:crypto';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import { startMailServer, type MailServer } from '../../tools/mailServer.ts';
import { startProxy } from '../../tools/proxy.ts';
import { fillMaildir, generateMessages } from '../../tools/sampleMail.ts';
import { createAccountFamily } from '../commands/accounts.ts';
import { parseMessage } from '../mime/parseMessage.ts';
import { createMailStore } from '../store/mailStore.ts';
import { openKeyed } from '../store/open.ts';
import { SCHEMA } from '../store/schema.ts';
import type { Engine } from '../types.ts';
import { connectImap } from './imapClient.ts';

const ACCOUNT = 'acc:alice@harbourline.example';
const COUNT = 400;

/** An engine of server and store alone, over a database that may outlive it. */
function startEngine(db = openDatabase()) {
  const events: EngineEvent[] = [];
  const fetched: string[] = [];
  const store = createMailStore({
    db,
    now: Date.now,
    parse: (messages) => Promise.all(messages.map(parseMessage)),
    onContactsLearned: () => {},
  });
  const ports = {
    store: {
      ...store,
      ingest(mailbox, uidValidity, messages) {
        for (const { uid, part } of messages) if (part === 'whole') fetched.push(`${uid} ${mailbox.path}`);
        return store.ingest(mailbox, uidValidity, messages);
      },
    },
    emit: (event) => void events.push(event),
    publish: ({ accountId, ...delta }) => void events.push({ event: 'delta', account_id: accountId, ...delta }),
    now: Date.now,
    log: () => {},
  } as Partial<Engine> as Engine;
  const { accounts, family } = createAccountFamily(ports);
  ports.accounts = accounts;
  const states = () => events.filter((event) => event.event === 'sync_status').map(({ state }) => state);
  return {
    db,
    store,
    accounts,
    fetched,
    states,
    handlers: family.handlers as Required<typeof family.handlers>,
    stop: () => family.stop!(),
    add: (config: AccountConfig) => family.handlers.add_account!({ command: 'add_account', request_id: 1, config }),
    /** What each folder holds: "subject, read or not, starred or not", sorted. */
    folder(key: string) {
      const rows = db
        .prepare(`SELECT subject, is_read, is_starred, labels_json FROM message ORDER BY subject`)
        .all() as {
        subject: string;
        is_read: number;
        is_starred: number;
        labels_json: string;
      }[];
      return rows
        .filter(({ labels_json }) => JSON.stringify(JSON.parse(labels_json)).includes(`"${key}"`))
        .map((row) => `${row.subject}${row.is_read ? '' : ' unread'}${row.is_starred ? ' starred' : ''}`);
    },
    countMessages: () => (db.prepare('SELECT count(fingerprint) AS n FROM message').get() as { n: number }).n,
  };
}

function openDatabase() {
  const db = openKeyed(join(mkdtempSync(join(server.folder, 'store-')), 'mail.db'), 'ab'.repeat(32));
  db.exec(SCHEMA);
  return db;
}

async function until(what: string, isSo: () => boolean, limitMs = 10_000): Promise<void> {
  const deadline = Date.now() + limitMs;
  while (!isSo()) {
    if (Date.now() > deadline) throw new Error(`waited in vain until ${what}`);
    await sleep(10);
  }
}

let server: MailServer;
let config: AccountConfig;

beforeAll(async () => {
  server = await startMailServer({ folder: mkdtempSync(join(tmpdir(), 'session-')) });
  fillMaildir(server, 'alice', generateMessages(COUNT, 7));
  const pin = new X509Certificate(server.certificatePem).fingerprint256.replaceAll(':', '').toLowerCase();
  const login = { host: '127.0.0.1', username: 'alice', password: 'pw1' };
  config = {
    account_id: ACCOUNT,
    email: 'alice@harbourline.example',
    display_name: 'Alice',
    imap: { ...login, port: server.imapsPort, security: 'tls' },
    smtp: { ...login, port: server.smtpPort, security: 'starttls' },
    trust: { imap_loopback_cert_sha256: pin, smtp_loopback_cert_sha256: pin },
  };
});
afterAll(() => server.remove());

async function restartWith(setting: string): Promise<void> {
  const file = join(server.folder, 'dovecot.conf');
  const [standard] = readFileSync(file, 'utf8').split('# for one test\n');
  writeFileSync(file, `${standard}# for one test\n${setting}\n`);
  await server.stop();
  await server.start();
}

const mail = (subject: string) =>
  `Message-ID: <${subject.replaceAll(' ', '.')}@x.example>\nFrom: Bo <bo@x.example>\nTo: alice@x.example\nSubject: ${subject}\n\nHello\n`;

describe('an account', () => {
  test('comes whole, and then follows what others do to the mailbox', async () => {
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    assert.equal(engine.countMessages(), COUNT);
    const progress = engine.states().flatMap(({ progress }) => progress ?? []);
    assert.deepEqual(
      progress,
      progress.toSorted((a, b) => a - b),
    );
    assert.equal(progress.at(-1), 1);

    await server.deliver('alice', mail('first'));
    await server.deliver('alice', mail('second'));
    await until('new mail is here', () => engine.folder('inbox').includes('second unread'), 2000);
    const other = await connectImap(config);
    const lock = await other.getMailboxLock('INBOX');
    const last = other.mailbox ? other.mailbox.exists : 0;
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

  test('comes without the one message that its server cannot read', async () => {
    const folder = join(server.folder, 'mail/alice/.Receipts/cur');
    const broken = join(folder, readdirSync(folder).sort()[3]!);
    chmodSync(broken, 0);
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    chmodSync(broken, 0o600);
    assert.equal(engine.folder('Receipts').length, readdirSync(folder).length - 1);
    await engine.stop();
  });

  test('goes on where an interrupted synchronisation stopped', async () => {
    const first = startEngine();
    await first.add(config);
    await until('some mail is here', () => first.countMessages() >= 60);
    await first.stop();
    const second = startEngine(first.db);
    await second.add(config);
    await until('all is here', () => second.states().at(-1)?.state === 'idle');
    const copies = second.store
      .folders(ACCOUNT)
      .reduce((count, { path }) => count + second.store.knownUids({ accountId: ACCOUNT, path }).size, 0);
    assert.equal(first.fetched.length + second.fetched.length, copies);
    assert.equal(new Set([...first.fetched, ...second.fetched]).size, copies);
    await second.stop();
  });

  test('says that its server is gone, and catches up when it is back', async () => {
    const login = { username: 'ann', password: 'secret' };
    const network = await startProxy(login);
    const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...login } as const;
    const engine = startEngine();
    await engine.add({ ...config, trust: { ...config.trust, proxy } });
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    network.setOnline(false);
    await until('the loss is told', () => engine.states().at(-1)?.state === 'error');
    assert.match(engine.states().at(-1)?.message ?? '', /^offline: 127\.0\.0\.1/);
    await assert.rejects(
      engine.accounts.get(ACCOUNT)!.withImap(async () => {}),
      { kind: 'offline' },
    );
    await server.deliver('alice', mail('while away'));
    network.setOnline(true);
    void engine.handlers.network_changed({ command: 'network_changed' });
    await until('the mail is here', () => engine.folder('inbox').includes('while away unread'), 2000);
    await engine.stop();
    await network.close();
  });

  test('does not knock again and again with a password that was refused', async () => {
    const engine = startEngine();
    await engine.add({ ...config, imap: { ...config.imap, password: 'wrong' } });
    await until('the refusal is told', () => engine.states().at(-1)?.state === 'error');
    assert.match(engine.states().at(-1)?.message ?? '', /^auth_required: authentication failed: /);
    void engine.handlers.network_changed({ command: 'network_changed' });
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

  test('comes whole over the one connection that its server allows', async () => {
    await restartWith('mail_max_userip_connections = 1');
    const engine = startEngine();
    await engine.add(config);
    await until('all is here', () => engine.states().at(-1)?.state === 'idle');
    const session = engine.accounts.get(ACCOUNT)!;
    assert.equal(await session.withImap(async (client) => client.mailbox && client.mailbox.path, 'Family'), 'Family');
    await server.deliver('alice', mail('over one connection'));
    await until('new mail is here', () => engine.folder('inbox').includes('over one connection unread'), 2000);
    await engine.stop();
  });

  // The second is what the oldest servers offer: no news by itself, and no word on what changed.
  for (const capability of ['', 'IMAP4rev1 UIDPLUS NAMESPACE']) {
    test(`sees at each look what changed in any folder (${capability || 'all extensions'})`, async () => {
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
      await other.messageFlagsAdd('1', ['\\Seen']);
      await other.messageMove('2', 'Family');
      lock.release();
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['one', 'three unread']);
      assert.ok(engine.folder('Family').includes('two unread'));

      // Under the old name now lies another folder, whose messages have the same numbers.
      await other.mailboxDelete('Projects/New');
      await other.mailboxCreate('Projects/New');
      await other.append('Projects/New', mail('four'));
      await look();
      assert.deepEqual(engine.folder('Projects/New'), ['four unread']);
      await other.mailboxDelete('Projects/New');
      await look();
      assert.deepEqual(engine.folder('Projects/New'), []);
      other.close();
      await engine.stop();
    });
  }
});
