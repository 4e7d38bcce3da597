import assert from 'node:assert/strict';
import { createHash, randomUUID, X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ImapFlow } from 'imapflow';
import { SMTPServer } from 'smtp-server';
import { afterAll, afterEach, beforeAll, test } from 'vitest';
import type { AccountConfig, ServerConfig } from '../../src/engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import { archive, move, setStarred, setUnread, snooze, type MailTaskWire } from '../../src/engine/tasks.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import { startMailServer, type MailServer } from '../../tools/mailServer.ts';
import { openKeyed } from '../store/open.ts';

const KEY = 'ab'.repeat(32);
const ACCOUNT = 'acc:alice@localhost';

let server: MailServer;
let folder: string;
let imap: ImapFlow;
let engine: Engine;

beforeAll(async () => {
  server = await startMailServer({ folder: mkdtempSync(join(tmpdir(), 'outbound-server-')) });
});

afterAll(async () => {
  await server.remove();
});

afterEach(async () => {
  engine?.kill();
  imap?.close();
  // Whatever happened, its log names no address and no secret.
  assert.doesNotMatch((await engine?.ended)?.errorOutput ?? '', /@|pw1/);
  rmSync(folder, { recursive: true, force: true });
});

class Engine extends EngineProcess {
  constructor() {
    super(join(folder, 'mail.sqlite'));
  }

  async start(config: AccountConfig) {
    assert.equal(((await this.ask({ command: 'add_account', config })) as EventOf<'task_result'>).ok, true);
  }

  async run(task: MailTaskWire): Promise<{ ok: boolean; error: string | null }> {
    const answer = await this.ask({ command: 'execute_task', account_id: ACCOUNT, task });
    assert.equal(answer.event, 'task_result');
    const { ok, error } = answer;
    return { ok, error };
  }
}

function account(smtp?: Partial<ServerConfig>, incoming?: Partial<ServerConfig>): AccountConfig {
  const pin = new X509Certificate(server.certificatePem).fingerprint256.replaceAll(':', '').toLowerCase();
  const login = { host: '127.0.0.1', username: 'alice', password: 'pw1' };
  return {
    account_id: ACCOUNT,
    email: 'alice@localhost',
    display_name: null,
    imap: { ...login, port: server.imapsPort, security: 'tls', ...incoming },
    smtp: { ...login, port: server.smtpPort, security: 'starttls', ...smtp },
    trust: { imap_loopback_cert_sha256: pin, smtp_loopback_cert_sha256: pin },
  };
}

async function begin(smtp?: Partial<ServerConfig>) {
  folder = mkdtempSync(join(tmpdir(), 'outbound-'));
  server.sent.length = 0;
  imap = await signIn();
  for (const { path, flags } of await imap.list()) {
    if (flags.has('\\Noselect')) continue;
    await inMailbox(path, () => imap.messageDelete('1:*'));
  }
  engine = new Engine();
  await engine.start(account(smtp));
}

async function signIn(): Promise<ImapFlow> {
  const client = new ImapFlow({
    host: '127.0.0.1',
    port: server.imapPort,
    secure: false,
    tls: { rejectUnauthorized: false },
    auth: { user: 'alice', pass: 'pw1' },
    logger: false,
  });
  client.on('error', () => {});
  await client.connect();
  return client;
}

async function inMailbox<T>(path: string, work: () => Promise<T>): Promise<T> {
  const lock = await imap.getMailboxLock(path);
  try {
    await imap.noop();
    return await work();
  } finally {
    lock.release();
  }
}

/** Where a message lies on the server, with its flags: { Archive: '\\Seen' }. */
async function onServer(subject: string): Promise<Record<string, string>> {
  const found: Record<string, string> = {};
  for (const { path, flags } of await imap.list()) {
    if (flags.has('\\Noselect')) continue;
    await inMailbox(path, async () => {
      const messages = await imap.fetchAll('1:*', { flags: true, envelope: true }).catch(() => []);
      for (const message of messages.filter(({ envelope }) => envelope?.subject === subject)) {
        const shown = [...message.flags!].filter((flag) => flag !== '\\Recent').sort();
        found[path] = [found[path], shown.join(' ')].filter((text) => text !== undefined).join(' + ');
      }
    });
  }
  return found;
}

function readStore<Row>(sql: string, values: string[] = []): Row[] {
  const db = openKeyed(join(folder, 'mail.sqlite'), KEY);
  try {
    return db.prepare<string[], Row>(sql).all(...values);
  } finally {
    db.close();
  }
}

/** The folders in which the user sees a message. */
const inStore = (subject: string) =>
  readStore<{ labels_json: string }>('SELECT labels_json FROM message WHERE subject = ?', [subject])
    .map(({ labels_json }) => labels_json)
    .join();

const journal = () =>
  readStore<object>(`SELECT draft_id, filing_state, retained_blob_ref IS NULL AS is_settled FROM send_submission`);

async function eventually(condition: () => unknown, message: string, withinMs = 10_000) {
  for (const deadline = Date.now() + withinMs; Date.now() < deadline; await sleep(25)) if (await condition()) return;
  assert.fail(message);
}

async function receive(subject: string): Promise<string> {
  await server.deliver(
    'alice',
    `From: Bob <bob@two.test>\nTo: alice@localhost\nSubject: ${subject}\nMessage-ID: <${randomUUID()}@two.test>\n\nHello\n`,
  );
  let id: string | undefined;
  await eventually(() => {
    const rows = readStore<{ message_id: string }>(
      'SELECT message_id FROM message WHERE subject = ? AND body_text IS NOT NULL',
      [subject],
    );
    return (id = rows[0]?.message_id);
  }, `${subject} did not arrive`);
  return id!;
}

const draftText = (draftId: string, body = 'Text') =>
  `From: Alice <alice@localhost>\r\nTo: bob@two.test\r\nBcc: secret@three.test\r\nSubject: ${draftId}\r\n` +
  `Message-ID: <tavren-draft-id.${draftId}@localhost>\r\n\r\n${body}\r\n`;

const saveTask = (draftId: string, body?: string): MailTaskWire => ({
  op: 'save_draft',
  draft_id: draftId,
  rfc822: draftText(draftId, body),
});

const sendTask = (draftId: string, body?: string): MailTaskWire => ({
  op: 'send_draft',
  draft_id: draftId,
  intent: `${randomUUID()};sha256=${createHash('sha256').update(draftText(draftId, body)).digest('hex')}`,
});

const done = { ok: true, error: null };
const isIdle = (event: EngineEvent) => event.event === 'sync_status' && event.state.state === 'idle';

test('carries out every change on the server', async () => {
  await begin();
  const id = await receive('Lunch');
  const steps: [MailTaskWire, server: Record<string, string>, store: string][] = [
    [setUnread(id, false), { INBOX: '\\Seen' }, '["inbox"]'],
    [setStarred(id, true), { INBOX: '\\Flagged \\Seen' }, '["inbox"]'],
    [{ op: 'create_folder', name: 'Work' }, { INBOX: '\\Flagged \\Seen' }, '["inbox"]'],
    [
      { op: 'add_label', message_id: id, label: { custom: 'Work' } },
      { INBOX: '\\Flagged \\Seen', Work: '\\Flagged \\Seen' },
      '["inbox",{"custom":"Work"}]',
    ],
    [archive(id), { Archive: '\\Flagged \\Seen', Work: '\\Flagged \\Seen' }, '[{"custom":"Work"},"archive"]'],
    [{ op: 'remove_label', message_id: id, label: { custom: 'Work' } }, { Archive: '\\Flagged \\Seen' }, '["archive"]'],
    [setStarred(id, false), { Archive: '\\Seen' }, '["archive"]'],
    [move(id, 'spam'), { Junk: '$Junk \\Seen' }, '["spam"]'],
    [{ op: 'remove_label', message_id: id, label: 'spam' }, { Junk: '$NotJunk \\Seen' }, '["spam"]'],
    [move(id, 'inbox'), { INBOX: '$NotJunk \\Seen' }, '["inbox"]'],
    [{ op: 'create_folder', name: 'Inner', parent: 'Work' }, { INBOX: '$NotJunk \\Seen' }, '["inbox"]'],
    [move(id, { custom: 'Work/Inner' }), { 'Work/Inner': '$NotJunk \\Seen' }, '[{"custom":"Work/Inner"}]'],
    [
      { op: 'rename_folder', key: 'Work', new_name: 'Play' },
      { 'Play/Inner': '$NotJunk \\Seen' },
      '[{"custom":"Play/Inner"}]',
    ],
    [{ op: 'delete_folder', key: 'Play/Inner' }, { Trash: '$NotJunk \\Seen' }, '["trash"]'],
    [{ op: 'delete_folder', key: 'Play' }, { Trash: '$NotJunk \\Seen' }, '["trash"]'],
    [{ op: 'empty_trash' }, {}, ''],
  ];
  const other = await receive('Untouched');
  for (const [task, server, store] of steps) {
    assert.deepEqual(await engine.run(task), done, JSON.stringify(task));
    assert.deepEqual(await onServer('Lunch'), server, JSON.stringify(task));
    await eventually(() => inStore('Lunch') === store, `${JSON.stringify(task)} left ${inStore('Lunch')}`);
  }
  assert.equal(
    (await imap.list()).some(({ path }) => /^(Work|Play)/.test(path)),
    false,
  );
  assert.deepEqual(await onServer('Untouched'), { INBOX: '' });

  for (const refused of [
    { op: 'delete_folder', key: 'Trash' },
    { op: 'rename_folder', key: 'INBOX', new_name: 'Box' },
    { op: 'set_focused_override', sender_address: 'a@b.test', focused: true },
    archive('nothing'),
  ] satisfies MailTaskWire[]) {
    assert.equal((await engine.run(refused)).ok, false, refused.op);
  }

  await engine.run(snooze(other, new Date(Date.now() + 1500)));
  assert.equal(inStore('Untouched'), '[]');
  engine.kill();
  engine = new Engine();
  await eventually(() => inStore('Untouched') === '["inbox"]', 'the snoozed message did not come back');
});

const crashes = [
  { name: 'a crash', lose: () => {} },
  {
    name: 'the loss of the store',
    lose: () => ['', '-wal', '-shm'].forEach((part) => rmSync(join(folder, `mail.sqlite${part}`), { force: true })),
  },
];

test.for(crashes)('changes made offline show at once, survive $name and are made in order', async ({ lose }) => {
  await begin();
  const [kept, gone] = [await receive('Kept'), await receive('Gone')];
  engine.kill();
  engine = new Engine();
  await engine.start(account({ port: 1 }, { port: 1 }));
  for (const task of [move(kept, 'trash'), move(kept, 'archive'), setUnread(kept, false), setStarred(gone, true)]) {
    assert.deepEqual(await engine.run(task), done);
  }
  await engine.run(saveTask('offline-draft'));
  assert.deepEqual([inStore('Kept'), inStore('offline-draft')], ['["archive"]', '["drafts"]']);
  assert.deepEqual(await onServer('Kept'), { INBOX: '' });
  engine.kill();

  lose();
  await inMailbox('INBOX', async () => {
    const uids = (await imap.search({ subject: 'Gone' }, { uid: true })) || [];
    await imap.messageDelete(uids.join(), { uid: true });
  });
  engine = new Engine();
  await engine.start(account());
  await eventually(async () => (await onServer('Kept')).Archive === '\\Seen', 'the changes did not reach the server');
  await eventually(async () => (await onServer('offline-draft')).Drafts, 'the draft did not reach the server');
  await eventually(() => engine.events.some(({ event }) => event === 'offline_op_failed'), 'no failure was announced');

  const list = async () => ((await engine.ask({ command: 'list_offline_ops' })) as EventOf<'offline_ops'>).ops;
  const [failure] = await list();
  assert.deepEqual([failure?.kind, failure?.message_id, failure?.status], ['set_starred', gone, 'failed']);
  const dismiss = { command: 'dismiss_offline_op' as const, op_id: failure!.op_id };
  assert.equal(((await engine.ask({ ...dismiss, account_id: 'acc:other' })) as EventOf<'task_result'>).ok, false);
  assert.equal(((await engine.ask({ ...dismiss, account_id: ACCOUNT })) as EventOf<'task_result'>).ok, true);
  assert.deepEqual(await list(), []);
  assert.deepEqual(await onServer('Kept'), { Archive: '\\Seen' });
  await eventually(() => inStore('Kept') === '["archive"]', 'the store does not agree');
});

test('sends the confirmed bytes once, keeps hidden recipients hidden and puts everything in order', async () => {
  await begin();
  await engine.run(saveTask('letter', 'First'));
  await eventually(async () => (await onServer('letter')).Drafts === '\\Draft \\Seen', 'no copy in Drafts');
  await engine.run(saveTask('letter', 'Second'));
  assert.match((await engine.run(sendTask('letter', 'First'))).error!, /^pre_transport: /);
  assert.match(
    (await engine.run({ ...sendTask('letter'), intent: 'token' } as MailTaskWire)).error!,
    /^pre_transport: /,
  );

  const send = sendTask('letter', 'Second');
  const [first, second] = await Promise.all([engine.run(send), engine.run(sendTask('letter', 'Second'))]);
  assert.deepEqual([first, second.ok], [done, false]);
  assert.match((await engine.run(send)).error!, /^post_send_bookkeeping: /);
  assert.deepEqual(
    server.sent.map(({ from, to }) => ({ from, to })),
    [{ from: 'alice@localhost', to: ['bob@two.test', 'secret@three.test'] }],
  );
  const wire = server.sent[0]!.data;
  assert.ok(wire.endsWith(draftText('letter', 'Second').replace('Bcc: secret@three.test\r\n', '')), wire);
  assert.deepEqual(await onServer('letter'), { Sent: '\\Seen' });
  const copy = await inMailbox('Sent', () => imap.fetchOne('*', { source: true }));
  assert.equal(copy && copy.source?.toString(), draftText('letter', 'Second'));
  assert.deepEqual(journal(), [{ draft_id: 'letter', filing_state: 'filed', is_settled: 1 }]);
  assert.equal(inStore('letter'), '["sent"]');
});

test('a draft that is thrown away on its way to the server leaves nothing there', async () => {
  await begin();
  await eventually(() => engine.events.some(isIdle), 'the mailbox is not here');
  await engine.run(saveTask('hasty'));
  assert.deepEqual(await engine.run({ op: 'discard_draft', draft_id: 'hasty' }), done);
  // Drafts go one after another, so with this one there the first is done with.
  await engine.run(saveTask('next'));
  await eventually(async () => (await onServer('next')).Drafts, 'no copy in Drafts');
  assert.deepEqual([await onServer('hasty'), inStore('hasty')], [{}, '']);
});

test('a send whose answer never came is not repeated, and its draft cannot be thrown away', async () => {
  let taken = 0;
  const sockets = new Set<Socket>();
  const smtp = new SMTPServer({
    secure: true,
    key: readFileSync(join(server.folder, 'key.pem')),
    cert: server.certificatePem,
    onAuth: (_login, _session, accept) => accept(null, { user: 'alice' }),
    onData(stream) {
      stream.resume();
      stream.on('end', () => {
        taken++;
        for (const socket of sockets) socket.destroy();
      });
    },
  });
  smtp.on('error', () => {});
  smtp.server.on('connection', (socket: Socket) => sockets.add(socket));
  await new Promise<void>((ready) => smtp.listen(0, '127.0.0.1', ready));
  try {
    await begin({ port: (smtp.server.address() as AddressInfo).port, security: 'tls' });
    await engine.run(saveTask('lost'));
    assert.match((await engine.run(sendTask('lost'))).error!, /^post_transport_uncertain: /);
    engine.kill();
    engine = new Engine();
    await engine.start(account());
    assert.match((await engine.run(sendTask('lost'))).error!, /^post_transport_uncertain: /);
    assert.equal((await engine.run({ op: 'discard_draft', draft_id: 'lost' })).ok, false);
    assert.deepEqual([taken, server.sent.length], [1, 0]);
    assert.deepEqual(journal(), [{ draft_id: 'lost', filing_state: 'unfiled', is_settled: 1 }]);
    await eventually(async () => (await onServer('lost')).Drafts, 'the draft is not in Drafts');
  } finally {
    smtp.close();
  }
});
