/*
 * Drives the import of mail files through commands to an engine process and checks what then lies
 * in the folder for imported mail. One mail server serves all the tests, while each test gets a
 * fresh folder and an engine that already has alice's account. The helpers build messages as text,
 * write them below source, run an import to its end and read back what arrived. Later tests
 * restart the engine over the same folder, delete its store, or change mail on the server through
 * a second client, to see what of the imported mail stays.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import { archive, move, setUnread } from '../../src/engine/tasks.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import { connectImap } from '../server/imapClient.ts';
import { until } from '../../tools/until.ts';
import { startMailServer, type MailServer } from '../../tools/mailServer.ts';

const ID = 'acc:alice@localhost';
const IMPORTED = 'local:imported';
const PLANS = { custom: 'Plans' };

let server: MailServer;
let config: AccountConfig;
let folder: string;
let engine: EngineProcess;

beforeAll(async () => {
  server = await startMailServer({ folder: mkdtempSync(join(tmpdir(), 'import-server-')) });
  // Node gives the fingerprint as "AB:CD:…", and the account takes it as "abcd…".
  const pin = new X509Certificate(server.certificatePem).fingerprint256.replaceAll(':', '').toLowerCase();
  const login = { host: server.host, username: 'alice', password: 'pw1' };
  config = {
    account_id: ID,
    email: 'alice@localhost',
    display_name: null,
    imap: { ...login, port: server.imapsPort, security: 'tls' },
    smtp: { ...login, port: server.smtpPort, security: 'starttls' },
    trust: { imap_loopback_cert_sha256: pin, smtp_loopback_cert_sha256: pin },
  };
});
afterAll(() => server.remove());

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'import-'));
  await start();
});
// The engine stops first, so that it no longer works in the folder when that is removed.
afterEach(async () => {
  await engine.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Tests also call it after engine.stop, to go on over the same folder. The account is added again
 * each time.
 */
async function start() {
  engine = new EngineProcess(join(folder, 'mail.sqlite'));
  await engine.ask({ command: 'add_account', config });
}

/**
 * The subject goes into the Message-ID too, so equal subjects make the same message for these
 * tests. What is passed as extra must be whole header lines, each with its line ending.
 */
const mail = (subject: string, body = 'Hello\n', extra = '') =>
  `From: Bo <bo@x.example>\nDate: Mon, 7 Jan 2019 12:00:00 +0000\nMessage-ID: <${subject}@x.example>\n${extra}Subject: ${subject}\n\n${body}`;
/**
 * Quotes nothing: a body line that begins with "From " goes in as it is, which some tests want.
 */
const mbox = (...messages: string[]) =>
  messages.map((message) => `From bo@x.example Mon Jan  7 12:00:00 2019\n${message}\n`).join('');
const crlf = (text: string) => text.replaceAll('\n', '\r\n');

/**
 * In Latin-1 each character up to \xff becomes one byte, so a test can write bytes that are not
 * valid UTF-8.
 */
function write(name: string, content: string): string {
  const path = join(folder, 'source', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, 'latin1');
  return path;
}

/** How the import ended: its counts, and the engine's words when it did not end well. */
async function importFrom(source: string) {
  // Leaves out the events of earlier imports, whose counts would otherwise be taken for those of
  // this one.
  const since = engine.events.length;
  const { ok, error } = (await engine.ask({ command: 'start_import', account_id: ID, source })) as Verdict;
  // The answer to start_import comes when the import is over, so the last progress event by then
  // holds the final counts.
  const last = engine.events.slice(since).findLast((event) => event.event === 'import_progress')!;
  const { phase, messages_done: done, messages_total: total, imported, skipped, failed } = last;
  return ok ? { done, total, imported, skipped, failed } : { phase, error };
}
type Verdict = EventOf<'task_result'>;

/**
 * Gives at most 1000 threads, which the test with 5000 messages has to reckon with.
 */
async function list(key = IMPORTED) {
  const answer = await engine.ask({ command: 'list_threads', account_id: ID, folder: key, limit: 1000, offset: 0 });
  return (answer as EventOf<'thread_headers'>).headers;
}
/**
 * Sorted by subject, because mail made here bears the same date and its order in the list would
 * say nothing.
 */
const subjects = async (key?: string) => (await list(key)).map(({ subject }) => String(subject)).toSorted(inOrder);
const inOrder = (a: string, b: string) => (a < b ? -1 : 1);

/**
 * Finds mail in the folder for imported mail alone, so it must be called before a task moves the
 * message out of there.
 */
async function bodyOf(subject: string) {
  const thread = (await list()).find((header) => header.subject === subject)!;
  const answer = await engine.ask({ command: 'fetch_thread', thread_id: thread.thread_id });
  return (answer as EventOf<'messages'>).messages[0]!;
}

test('every kind of source brings its messages once, whatever is broken among them', async () => {
  // The import takes one mark off each quoted line: ">From here on" becomes "From here on" and
  // ">>From there" becomes ">From there". The last line begins with "From " after an empty line,
  // yet must not begin a new message.
  const quoted = 'Said:\n>From here on\n>>From there\n\nFrom Monday at 12:00 it rains\n';
  // The entry in the middle is empty and counts as failed: three done, two imported. "Status: O"
  // lacks the R, so that message is unread, while one without a status counts as read.
  const lf = write('old/lf.mbox', mbox(mail('quoted', quoted), '\n', mail('unread', 'é\n', 'Status: O\n')));
  assert.deepEqual(await importFrom(lf), { done: 3, total: 3, imported: 2, skipped: 0, failed: 1 });
  const { body_text: text, is_read: isRead } = await bodyOf('quoted');
  assert.deepEqual(
    [text?.replaceAll('\r', ''), isRead],
    ['Said:\nFrom here on\n>From there\n\nFrom Monday at 12:00 it rains\n', true],
  );
  assert.equal((await bodyOf('unread')).is_read, false);

  // The same mail from another program, beside some that is new.
  const deleted = mail('deleted', undefined, 'X-Mozilla-Status: 0009\n');
  write('old/crlf', crlf(mbox(mail('quoted', quoted, 'Status: RO\n'), mail('second'), deleted)));
  write('old/deep/one.eml', mail('one'));
  write('old/deep/index.msf', '// no mail');
  // Both copies of "quoted" and the one of "unread" are skipped, "second" and "one" are new, and
  // the empty entry fails again: 3 + 2 + 1 = 6. The deleted message and index.msf are not counted
  // at all.
  assert.deepEqual(await importFrom(join(folder, 'source', 'old')), {
    done: 6,
    total: 6,
    imported: 2,
    skipped: 3,
    failed: 1,
  });

  // In a Maildir the letters after "2," are flags: S for seen, F for flagged, T for trashed.
  write('maildir/cur/1.host:2,FS', mail('starred'));
  write('maildir/cur/2.host:2,ST', mail('thrown away'));
  write('maildir/new/3.host', mail('fresh'));
  write('maildir/tmp/4.host', mail('half'));
  write('maildir/.Sent/cur/5.host:2,S', mail('inner'));
  const maildir = await importFrom(join(folder, 'source', 'maildir'));
  // The trashed message and the one in tmp, where deliveries are still being written, are left
  // out. The starred one, the fresh one and the one in the subfolder make three.
  assert.deepEqual(maildir, { done: 3, total: 3, imported: 3, skipped: 0, failed: 0 });
  const states = (await list())
    .filter(({ starred, unread_count }) => starred || unread_count)
    .map(({ subject, starred }) => `${subject}${starred ? ' *' : ''}`);
  // Mail in new has not been seen yet, so "fresh" is unread. "unread" is still there from the
  // first file.
  assert.deepEqual(states.toSorted(inOrder), ['fresh', 'starred *', 'unread']);

  const noMail = write('holiday.jpg', '\xff\xd8\xff\xe0');
  const pipe = join(folder, 'pipe');
  // Nobody writes to this pipe, so an ordinary open for reading would wait without end. It has to
  // be refused by its kind.
  execFileSync('mkfifo', [pipe]);
  // The import ends while still counting, before a message is taken in.
  const refused = (error: string) => ({ phase: 'counting', error });
  assert.deepEqual(await importFrom(pipe), refused('There is no mail in what you chose.'));
  assert.deepEqual(await importFrom(noMail), refused('There is no mail in what you chose.'));
  assert.deepEqual(await importFrom('/nowhere'), refused('The file or folder is no longer there.'));
});

test('mail that was made to hold up its reader comes in like any other', async () => {
  // Half a million open brackets in a date, a header continued over five million lines, and half a
  // million lines that begin like a separator without being one. A reader that goes back over its
  // input for each of them would hardly come to an end.
  const source = write(
    'traps.mbox',
    mbox(
      mail('a date without end').replace('Date: ', `Date: ${'('.repeat(500_000)}`),
      mail('a state without end', undefined, `Status: R\n${' x\n'.repeat(5_000_000)}`),
      mail('no boundaries', 'From \n'.repeat(500_000)),
    ),
  );
  // A total of three also shows that no "From " line in the last body was taken for a new message.
  assert.deepEqual(await importFrom(source), { done: 3, total: 3, imported: 3, skipped: 0, failed: 0 });
});

test('an import that was cancelled half-way is finished later without doubles', async () => {
  const MANY = 5000;
  const all = Array.from({ length: MANY }, (_, n) => mail(`number ${n}`, `Letter ${n}\n`));
  const source = write('large.mbox', mbox(...all));
  const startedAt = performance.now();
  const running = importFrom(source);
  const progress = () => engine.events.findLast((event) => event.event === 'import_progress');
  // Waits until a good part is in, so that the cancelling falls into the middle of the work.
  while ((progress()?.imported ?? 0) < 1000) await sleep(5);
  // A second import for the same account is refused, and the first goes on undisturbed.
  const second = (await engine.ask({ command: 'start_import', account_id: ID, source })) as Verdict;
  assert.match(second.error ?? '', /still running/);

  // The import has to end within a second, or within the time it had taken so far if that was
  // longer.
  const cancelledAt = performance.now();
  assert.equal(((await engine.ask({ command: 'cancel_import', account_id: ID })) as Verdict).ok, true);
  assert.deepEqual(await running, { phase: 'cancelled', error: 'The import was cancelled.' });
  // On a busy computer everything takes longer.
  assert.ok(performance.now() - cancelledAt < Math.max(1000, cancelledAt - startedAt));
  // Read after the import has ended, so this is its final count and not one from under way.
  const kept = progress()!.imported;
  assert.ok(kept >= 1000 && kept < MANY);
  // With nothing running any more, there is nothing to cancel.
  assert.equal(((await engine.ask({ command: 'cancel_import', account_id: ID })) as Verdict).ok, false);

  await engine.stop();
  await start();
  // If 1200 had come in before, 3800 would be imported now and 1200 skipped, with all 5000 done.
  assert.deepEqual(await importFrom(source), {
    done: MANY,
    total: MANY,
    imported: MANY - kept,
    skipped: kept,
    failed: 0,
  });
  const answer = await engine.ask({ command: 'search_local', query: 'letter', account_id: ID, limit: 1000 });
  // Each body has the word, so the limit of 1000 is reached. It shows that mail from an import in
  // two halves can be searched.
  assert.equal((answer as EventOf<'local_search_results'>).hits.length, 1000);
  // The list is cut at 1000 as well. As many different subjects mean that no message stands in it
  // twice.
  assert.equal(new Set(await subjects()).size, 1000);
});

test('what only this computer has of a mailbox in the cloud is back with it, under whichever id, and for its user alone', async () => {
  // The address and servers stay the same from call to call. Just the account id and the person
  // differ, and on these it depends who gets the mail back.
  const mailbox = (account_id: string, person: string): AccountConfig => {
    const { email, display_name, imap, smtp } = config;
    return {
      account_id,
      email,
      display_name,
      imap,
      smtp,
      oauth: { mode: 'platform_brokered', provider: 'google', person },
    };
  };
  const add = (id: string, person = 'ann') => engine.ask({ command: 'add_account', config: mailbox(id, person) });
  const remove = (account_id: string) => engine.ask({ command: 'remove_account', account_id });
  const countIn = async (account_id: string) => {
    const answer = await engine.ask({ command: 'list_threads', account_id, folder: IMPORTED, limit: 9, offset: 0 });
    return (answer as EventOf<'thread_headers'>).headers.length;
  };
  // The mail may return some time after add_account was answered, so the test asks until both
  // messages are there. If they never came, the test would not get past this.
  const untilBackIn = async (id: string) => {
    while ((await countIn(id)) < 2) await sleep(10);
  };
  const contacts = async () => {
    const answer = await engine.ask({ command: 'query_contacts', prefix: 'cy', limit: 9 });
    return (answer as EventOf<'contacts'>).contacts.map(({ display_name: name }) => name);
  };

  await add('platform:1');
  const source = write('two.mbox', mbox(mail('first'), mail('second')));
  await engine.ask({ command: 'start_import', account_id: 'platform:1', source });
  const contact = {
    account_id: 'platform:1',
    contact_id: 'cy',
    source: 'user',
    display_name: 'Cy',
    emails: ['cy@x.example'],
  };
  await engine.ask({ command: 'upsert_contact', contact });
  await remove('platform:1');
  // With the account gone, neither its mail nor its contact may be seen.
  assert.deepEqual([await countIn('platform:1'), await contacts()], [0, []]);
  await engine.stop();
  await start();
  // Another person adds the same address first. The check waits until ann has her mail back, so
  // ben's account has had its chance to receive it by mistake.
  await add('platform:2', 'ben');
  await add('platform:1');
  await untilBackIn('platform:1');
  assert.deepEqual([await countIn('platform:2'), await contacts()], [0, ['Cy']]);

  // Unlinked and linked again, which the program may hear of in either order.
  await remove('platform:1');
  // Here the old account goes before the new one comes. With platform:4 below it is the other way
  // round, and the mail has to move over once platform:3 is removed.
  await add('platform:3');
  await untilBackIn('platform:3');
  await add('platform:4');
  await remove('platform:3');
  await untilBackIn('platform:4');
  assert.deepEqual(await contacts(), ['Cy']);

  await remove('platform:4');
  // The account is already removed when its id changes, and what was kept of it must still reach
  // the account with the new id.
  await engine.ask({ command: 'rekey_account', from_account_id: 'platform:4', to_account_id: ID });
  await untilBackIn(ID);
});

test('imported mail that lay on the server too outlives what another device deletes there', async () => {
  const isIdle = (event: EngineEvent) => event.event === 'sync_status' && event.state.state === 'idle';
  // The keys are the subjects of the messages, and each value makes the task that is carried out
  // on the message of that name.
  const cases = {
    archived: archive,
    binned: (id: string) => move(id, 'trash'),
    filed: (id: string) => move(id, PLANS),
  };
  // Plays the other device: a second client on the same mailbox, of which the engine learns
  // through the server alone.
  const phone = await connectImap(config);
  try {
    await phone.mailboxCreate('Plans');
    // The same messages are delivered and imported, so each lies on the server and on this
    // computer too.
    for (const subject of Object.keys(cases)) await server.deliver('alice', mail(subject));
    await importFrom(write('all.mbox', mbox(...Object.keys(cases).map((subject) => mail(subject)))));
    await engine.ask({ command: 'wake_account', account_id: ID });
    // The tasks must not start before the first synchronisation is through, since they are meant
    // for mail that the engine has found on the server.
    while (!engine.events.some(isIdle)) await sleep(10);
    for (const [subject, make] of Object.entries(cases)) {
      const task = make((await bodyOf(subject)).message_id);
      assert.equal(((await engine.ask({ command: 'execute_task', account_id: ID, task })) as Verdict).ok, true);
    }
    for (const path of ['INBOX', 'Archive', 'Trash', 'Plans']) {
      // An empty mailbox is passed over, as "1:*" would have no message to name there.
      const { exists } = await phone.mailboxOpen(path);
      if (exists > 0) await phone.messageDelete('1:*');
    }
    await engine.ask({ command: 'wake_account', account_id: ID });
    // The message in Plans leaves that folder when the deletion has been noticed, which makes this
    // the sign that the engine has caught up.
    await until('the server has none of them', async () => (await subjects('Plans')).length === 0);
    const left = [await subjects('archive'), await subjects('trash'), await subjects()];
    // Archived and binned mail stays where the user put it, while what was filed in Plans is found
    // among the imported mail again.
    assert.deepEqual(left, [['archived'], ['binned'], ['filed']]);
  } finally {
    // The server is shared with the other tests, so the connection is closed even when a check
    // fails.
    phone.close();
  }
});

test('imported mail stays through synchronisation and a lost store, obeys the user, and goes with its account', async () => {
  const isIdle = (event: EngineEvent) => event.event === 'sync_status' && event.state.state === 'idle';
  await server.deliver('alice', mail('on the server'));
  const source = write(
    'some.mbox',
    mbox(...['on the server', 'kept', 'read', 'binned'].map((subject) => mail(subject))),
  );
  await importFrom(source);
  assert.equal(((await engine.ask({ command: 'wake_account', account_id: ID })) as Verdict).ok, true);
  while (!engine.events.some(isIdle)) await sleep(10);
  // Four subjects and not five: the message that also came from the server is listed once.
  assert.deepEqual(await subjects(), ['binned', 'kept', 'on the server', 'read']);

  // Looks the message up by its subject at the time of the call, so a message already moved to
  // another folder can no longer be changed this way.
  const change = async (subject: string, make: (id: string) => Parameters<typeof run>[0]) =>
    run(make((await bodyOf(subject)).message_id));
  const run = (task: ReturnType<typeof archive> | ReturnType<typeof setUnread> | ReturnType<typeof move>) =>
    engine.ask({ command: 'execute_task', account_id: ID, task }) as Promise<Verdict>;
  assert.equal((await change('read', (id) => setUnread(id, true))).ok, true);
  assert.equal((await change('binned', (id) => move(id, 'trash'))).ok, true);
  // Plans would be a folder on the server, where this message does not lie. The task is refused,
  // and the next check finds the message where it was.
  assert.match((await change('kept', (id) => move(id, { custom: 'Plans' }))).error ?? '', /on this computer only/);
  assert.deepEqual([await subjects('trash'), await subjects()], [['binned'], ['kept', 'on the server', 'read']]);
  // One that lies on the server too is changed in both places.
  assert.equal((await change('on the server', (id) => setUnread(id, false))).ok, true);
  assert.equal((await bodyOf('on the server')).is_read, true);
  assert.equal((await change('on the server', archive)).ok, true);
  assert.deepEqual([await subjects('archive'), await subjects()], [['on the server'], ['kept', 'read']]);

  // Mail comes again from the server; what was imported must not need its file any more.
  await engine.stop();
  rmSync(source);
  // Just the store and its two companion files go. What else the engine keeps in this folder
  // stays, and with the source gone too, the imported mail has to come back without either.
  for (const part of ['', '-wal', '-shm']) rmSync(join(folder, `mail.sqlite${part}`), { force: true });
  await start();
  // "kept" and "read" among the imported mail and "binned" in the trash make three. The archived
  // message is in neither list.
  while ((await list()).length + (await list('trash')).length < 3) await sleep(10);
  // What the user did after the import must return as well: the one message is still in the trash,
  // the other still unread.
  assert.deepEqual([await subjects('trash'), (await bodyOf('read')).is_read], [['binned'], false]);

  assert.equal(((await engine.ask({ command: 'remove_account', account_id: ID })) as Verdict).ok, true);
  await engine.stop();
  await start();
  // That something stays away cannot be waited for, so mail that wrongly returned is given a
  // moment to show itself.
  await sleep(200);
  assert.deepEqual(await subjects(), []);
});
