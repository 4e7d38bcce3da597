/*
 * Runs the engine as a process of its own against a local Gmail server and compares what the
 * engine lists with what the mailbox there holds. Tasks go in as commands, as from the user, while
 * direct changes to the server's mailbox play another device. Where a command has to be refused,
 * delayed or lost, the engine connects through a relay that decides its fate. Each test has a new
 * folder and server, but the store in that folder outlives a restart of the engine within the
 * test. Server, folder and engine are shared variables, so the tests must run one after another.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { folderKey } from '../../src/engine/mail.ts';
import { addLabel, archive, move, removeLabel, setStarred, snooze, type MessageTask } from '../../src/engine/tasks.ts';
import { parseAll } from '../mime/parsers.ts';
import { createMailStore } from '../store/mailStore.ts';
import { openKeyed } from '../store/open.ts';
import { startCommandRelay } from '../../tools/commandRelay.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import { startGmailServer, type GmailServer } from '../../tools/gmail/gmailServer.ts';
import { foldersOf, type Arrival } from '../../tools/gmail/googleMailbox.ts';
import { accountOn } from '../../tools/sampleMailbox.ts';
import { until } from '../../tools/until.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';

const ADA = { email: 'ada@gmail.com', name: null, password: 'lantern-4471' };

let server: GmailServer;
let folder: string;
let engine: EngineProcess;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'google-mail-'));
  server = await startGmailServer({ folder: join(folder, 'server'), users: { [ADA.email]: ADA.password } });
});
afterEach(async () => {
  // A test may fail before it has an engine, hence the optional calls. The process has to be gone
  // before its server and its database are removed.
  engine?.kill();
  await engine?.ended;
  await server.remove();
  rmSync(folder, { recursive: true, force: true });
});

const accountId = 'acc:ada@gmail.com';
const deliver = (subject: string, arrival?: Arrival) =>
  server.deliver(
    'ada',
    `Message-ID: <${subject}@x.example>\nFrom: Bo <bo@x.example>\nTo: ada@gmail.com\nSubject: ${subject}\n\nHello ${subject}\n`,
    arrival,
  );

/**
 * A port for an account whose server cannot be reached; `start` then does not wait for an idle
 * state that would not come.
 */
const NO_SERVER = 1;

/**
 * Replaces the engine but keeps its store. The old process must have ended before the new one
 * opens the same database, and the wait for idle is set up before the account is added, so that
 * the event cannot slip by.
 */
async function start(imapsPort = server.imapsPort): Promise<void> {
  engine?.kill();
  await engine?.ended;
  engine = new EngineProcess(join(folder, 'mail.sqlite'));
  const isIdle = (event: EngineEvent) => event.event === 'sync_status' && event.state.state === 'idle';
  const idle = imapsPort === NO_SERVER ? undefined : engine.until(isIdle);
  await engine.ask({ command: 'add_account', config: accountOn({ ...server, imapsPort }, ADA) });
  await idle;
}

const look = () => engine.ask({ command: 'wake_account', account_id: accountId });

async function headers() {
  const answer = await engine.ask({
    command: 'list_threads',
    account_id: accountId,
    folder: null,
    limit: 50,
    offset: 0,
  });
  return (answer as EventOf<'thread_headers'>).headers;
}

const unread = async () => (await headers()).reduce((sum, { unread_count }) => sum + unread_count, 0);

/**
 * Gives one line for each conversation, such as "sale: inbox,Work". The lines are sorted, but the
 * labels stay in the engine's order, so expected texts must follow that order.
 */
async function listed(): Promise<string[]> {
  return (await headers()).map(({ subject, labels }) => `${subject}: ${labels.map(folderKey).join()}`).sort();
}

/**
 * Sorting `wanted` in place also serves the comparison after a timeout, which then shows the
 * difference between the two lists instead of a bare timeout.
 */
const untilListed = (...wanted: string[]) =>
  until(
    wanted.join('; '),
    async () => {
      const found = await listed();
      // While the lists differ, this asks the engine for another look and then counts as not yet
      // done.
      return JSON.stringify(found) === JSON.stringify(wanted.sort()) || (await look(), false);
    },
    15_000,
  ).catch(async () => assert.deepEqual(await listed(), wanted));

/**
 * The conversation must already be listed, and the task goes to its first message. A good answer
 * means that the engine took the task, not that the server has carried it out; for that the tests
 * wait on `onServer`.
 */
async function run(subject: string, task: (messageId: string) => MessageTask): Promise<void> {
  const thread = (await headers()).find((one) => one.subject === subject)!;
  const { messages } = (await engine.ask({
    command: 'fetch_thread',
    thread_id: thread.thread_id,
    account_id: accountId,
  })) as EventOf<'messages'>;
  const answer = (await engine.ask({
    command: 'execute_task',
    account_id: accountId,
    task: task(messages[0]!.message_id),
  })) as EventOf<'task_result'>;
  assert.deepEqual([answer.ok, answer.error], [true, null]);
}

/**
 * The line end makes the subject match to its last letter. The result is undefined once the
 * message is gone from the server, which one test relies on in spite of the `!`.
 */
const found = (subject: string) => server.mailbox('ada').find(`Subject: ${subject}\r\n`)!;
/**
 * Important is left out, so that the comparisons are about the other folders alone.
 */
const onServer = (subject: string) => foldersOf(found(subject)).filter((path) => path !== '[Gmail]/Important');

test('labels, Important and tabs come with the mail, each message is fetched once, and all of it follows other clients', async () => {
  await deliver('plain');
  await deliver('sale', { labels: ['\\Inbox', 'Work'], isImportant: true, category: 'promotions' });
  await deliver('old', { labels: ['Work', 'Bills'] });
  await deliver('archived', { labels: [] });
  await start();
  await untilListed(
    'archived: archive',
    'old: Bills,Work,archive',
    'plain: inbox',
    'sale: inbox,Work,CATEGORY_PROMOTIONS,IMPORTANT',
  );
  // Four messages, four sources, although "sale" and "old" each lie in several folders.
  assert.equal(server.counts.sources, 4);

  const mailbox = server.mailbox('ada');
  // From here another client acts: one message gains labels, and another leaves the Inbox and is
  // shown as archived.
  mailbox.addLabels(found('plain'), ['Bills', '\\Important']);
  mailbox.removeLabels(found('sale'), ['\\Inbox', '\\Important']);
  await untilListed(
    'archived: archive',
    'old: Bills,Work,archive',
    'plain: inbox,Bills,IMPORTANT',
    'sale: Work,archive',
  );
  assert.equal(server.counts.sources, 4, 'a copy of what is here is not fetched');
  mailbox.addLabels(found('old'), ['\\Trash']);
  // A conversation that is dragged to another tab changes nothing else.
  mailbox.setCategory(found('plain'), 'social');
  await engine.pass(5 * 60_000);
  const plain = 'plain: inbox,Bills,CATEGORY_SOCIAL,IMPORTANT';
  await untilListed('archived: archive', 'old: trash', plain, 'sale: Work,archive');

  // The regular look may still be under way.
  await look();
  // Emptied after a finished look, so that only the commands of the next one are counted.
  server.counts.commands = {};
  await look();
  // A command that was never sent has no entry, hence the defaults. Searches have a limit of their
  // own, and all other commands together may come to 8, which a look that read every folder anew
  // would soon exceed.
  const { SEARCH = 0, 'UID SEARCH': searches = 0, ...others } = server.counts.commands;
  assert.ok(SEARCH + searches <= 4, 'a look without changes asks for the tabs at most');
  assert.ok(Object.values(others).reduce((sum, count) => sum + count, 0) <= 8, JSON.stringify(others));
});

test('what the user does to labelled mail is done at Google, and no mail goes with a label', async () => {
  await deliver('bill', { labels: ['\\Inbox', 'Work'] });
  await deliver('plan', { labels: ['Work'] });
  server.mailbox('ada').createFolder('Bills/March');
  await start();
  await run('bill', archive);
  await untilListed('bill: Work,archive', 'plan: Work,archive');
  await until('it is archived there', () => onServer('bill').join() === 'Work,[Gmail]/All Mail');
  // As with an answer that has brought its conversation back to the Inbox: this one is archived already.
  await run('plan', archive);
  // Right after the engine's start it doesn't know the account yet.
  engine.kill();
  await engine.ended;
  engine = new EngineProcess(join(folder, 'mail.sqlite'));
  // This engine has not been told of the account, yet it must accept the task. The following
  // `start` ends the process, so the label can reach the server only if the task was kept in the
  // store.
  await run('plan', (id) => addLabel(id, { custom: 'Bills/March' }));
  await start();
  await until('it is labelled there', () => onServer('plan').includes('Bills/March'));
  await run('plan', (id) => removeLabel(id, { custom: 'Bills/March' }));
  // The way back to the Inbox and the archiving are under way together. Several rounds give a
  // wrong order more chances to show, and each must end archived.
  for (let round = 0; round < 5; round++) {
    await Promise.all([run('bill', (id) => move(id, 'inbox', 'archive')), run('bill', archive)]);
    await until('it is archived again', () => onServer('bill').join() === 'Work,[Gmail]/All Mail');
  }
  await untilListed('bill: Work,archive', 'plan: Work,archive');
  await run('bill', (id) => addLabel(id, { custom: 'Bills/March' }));
  await until('it is labelled there', () => onServer('bill').includes('Bills/March'));
  await run('bill', (id) => removeLabel(id, { custom: 'Work' }));
  await untilListed('bill: Bills/March,archive', 'plan: Work,archive');
  await run('bill', (id) => move(id, 'trash', { custom: 'Bills/March' }));
  // Compared without waiting: the engine shows the move at once, and the Trash takes the place of
  // all other labels.
  assert.deepEqual(await listed(), ['bill: trash', 'plan: Work,archive']);
  await until('it is binned there', () => onServer('bill').join() === '[Gmail]/Trash');
  await run('bill', (id) => move(id, 'inbox', 'trash'));
  await until('it is back there', () => onServer('bill').includes('INBOX'));

  const task = { op: 'delete_folder' as const, key: 'Work' };
  const { ok } = (await engine.ask({ command: 'execute_task', account_id: accountId, task })) as EventOf<'task_result'>;
  // Deleting the folder takes only the label away; the message stays in All Mail. The server is
  // not waited for here, so the answer must come after the deletion there.
  assert.deepEqual([ok, onServer('plan')], [true, ['[Gmail]/All Mail']]);
  await look();
  assert.ok((await listed()).includes('plan: archive'), (await listed()).join('; '));
});

test('a label that is taken off is off at Google too, when the line breaks before or after that', async () => {
  const relay = await startCommandRelay(server);
  try {
    await deliver('bill', { labels: ['\\Inbox', 'Work', 'Bills'] });
    await start(relay.port);
    // Each round takes one more label off the same message, so `left` shrinks from round to round.
    // Its names are in code order, in which "[" comes after the capital letters.
    for (const [task, left, fate] of [
      [(id: string) => removeLabel(id, { custom: 'Work' }), 'Bills,INBOX,[Gmail]/All Mail', 'lose'],
      [(id: string) => move(id, { custom: 'Bills' }, 'inbox'), 'Bills,[Gmail]/All Mail', 'do, and lose the answer'],
      [(id: string) => removeLabel(id, { custom: 'Bills' }), '[Gmail]/All Mail', 'do, and hang up on everybody'],
    ] as const) {
      let isLost = false;
      // Only the first command that takes a label off meets the fate; what the engine sends to
      // make up for it goes through.
      relay.decide = (command) => (!isLost && /-X-GM-LABELS/.test(command) ? ((isLost = true), fate) : undefined);
      await run('bill', task);
      await engine.afterRests(`it lies in ${left}`, () => onServer('bill').toSorted().join() === left);
      // Without this the test would also pass if no command had been hit.
      assert.ok(isLost);
    }
  } finally {
    await relay.close();
  }
});

test('a letter that gets a label before its folder was ever read shows what another client has marked since', async () => {
  const relay = await startCommandRelay(server);
  try {
    await deliver('bill');
    server.mailbox('ada').createFolder('Work');
    const refusal = '[THROTTLED] Account exceeded command or bandwidth limits. (Failure)';
    // Only opening the folder is refused, so the label itself can still be set while the engine
    // has no view of what lies in Work.
    relay.decide = (command) => (/^(SELECT|EXAMINE) "?Work/.test(command) ? { refusal } : undefined);
    await start(relay.port);
    await run('bill', (id) => addLabel(id, { custom: 'Work' }));
    const mailbox = server.mailbox('ada');
    // The mark is set on the server alone, as another client would do it.
    mailbox.setFlags([...found('bill').copies.values()][0]!, ['\\Seen'], true);
    await look();
    relay.decide = () => undefined;
    await look();
    // There is a single message, so the sum reaches 0 only when the engine has taken over the mark
    // that was set elsewhere.
    await until('it is read', async () => (await unread()) === 0, 10_000);
  } finally {
    await relay.close();
  }
});

test('marks of a label that went wrong earlier are mended, and what the user changes meanwhile stays', async () => {
  const relay = await startCommandRelay(server);
  try {
    for (const subject of ['bill', 'note']) await deliver(subject, { labels: ['\\Inbox', 'Work'] });
    await start();
    // The engine has to let go of the database before the test writes to it.
    await engine.stop();
    const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
    const store = createMailStore({ db, parse: parseAll, now: Date.now });
    const work = { accountId, path: 'Work' };
    const wrong = { isRead: false, isStarred: true, isDraft: false };
    // Puts a star on everything the store knows in Work, although the server has none, and so
    // leaves marks that only a comparison with the server can mend.
    for (const uid of store.knownUids(work).keys()) store.setFlags(work, new Map([[uid, wrong]]));
    db.close();

    // As no flag can be stored on the server, the change that the user makes next has to wait.
    relay.decide = (command) => (command.startsWith('UID STORE') ? { refusal: '[INUSE] Try again' } : undefined);
    await start(relay.port);
    await run('note', (message_id) => ({ op: 'set_unread', message_id, unread: false }));
    const marks = async () =>
      (await headers()).map(
        (one) => `${one.subject}${one.unread_count ? ' unread' : ''}${one.starred ? ' starred' : ''}`,
      );
    // Both stars must go, as the server has none. "bill" stays unread as it is there, but "note"
    // stays read, because the user's change is still waiting.
    const isMended = async () => (await marks()).sort().join() === 'bill unread,note';
    await engine.afterRests('the stars are gone', isMended);
    // Proves that the read mark came from the waiting change and not from the server.
    assert.equal(found('note').flags.has('\\Seen'), false);
    relay.decide = () => undefined;
    await engine.afterRests('the change is done', () => found('note').flags.has('\\Seen'));
    // A day later neither the stars may be back nor the user's change undone.
    await engine.pass(24 * 60 * 60_000);
    await look();
    assert.equal(await isMended(), true);
  } finally {
    await relay.close();
  }
});

test('an emptied Trash says that a message could not come into it yet, which then comes with its labels', async () => {
  const relay = await startCommandRelay(server);
  try {
    await deliver('bill', { labels: ['\\Inbox', 'Work'] });
    await start(relay.port);
    const refusal = '[THROTTLED] Account exceeded command or bandwidth limits. (Failure)';
    // The engine accepts the move, but the server refuses it, so the message is in the Trash here
    // and still in its old folders there.
    relay.decide = (command) => (/MOVE/.test(command) ? { refusal } : undefined);
    await run('bill', (id) => move(id, 'trash', 'inbox'));
    const emptied = await engine.ask({ command: 'execute_task', account_id: accountId, task: { op: 'empty_trash' } });
    assert.match(String((emptied as EventOf<'task_result'>).error), /still on their way to the Trash/);
    // Emptying must not have touched the message on the server, where it still has its label.
    assert.ok(onServer('bill').includes('Work'));
    relay.decide = () => undefined;
    await engine.afterRests('it is binned there', () => onServer('bill').join() === '[Gmail]/Trash');
  } finally {
    await relay.close();
  }
});

test('what Google refuses to remove from an emptied Trash goes on showing there', async () => {
  const relay = await startCommandRelay(server);
  try {
    await deliver('bill');
    await start(relay.port);
    await run('bill', (id) => move(id, 'trash', 'inbox'));
    await until('it is binned there', () => onServer('bill').join() === '[Gmail]/Trash');
    const refusal = '[CANNOT] Not now (Failure)';
    relay.decide = (command) => (/EXPUNGE/.test(command) ? { refusal } : undefined);
    const emptied = await engine.ask({ command: 'execute_task', account_id: accountId, task: { op: 'empty_trash' } });
    assert.equal((emptied as EventOf<'task_result'>).ok, false);
    // Each look is a chance to lose the message by mistake, since the engine was asked to remove
    // it while the server still has it.
    for (let round = 0; round < 3; round++) await look();
    assert.deepEqual(await listed(), ['bill: trash']);
    // Connects without the relay, so the list must also be right after a restart and with nothing
    // refused.
    await start();
    await untilListed('bill: trash');
  } finally {
    await relay.close();
  }
});

test('at Google an emptied Trash loses what was seen in it, wherever its move stands, and nothing that came later', async () => {
  const relay = await startCommandRelay(server);
  try {
    // Four fates: "seen" is binned on both sides, "lost" is moved but the answer never arrives,
    // "starred" keeps the server busy, and "phone" is binned elsewhere after the Trash was told to
    // empty.
    for (const subject of ['seen', 'lost', 'phone', 'starred']) await deliver(subject, { labels: ['\\Inbox', 'Work'] });
    await start(relay.port);
    const bin = (id: string) => move(id, 'trash', 'inbox');
    await run('seen', bin);
    relay.decide = (command) => (command.startsWith('UID MOVE') ? 'do, and lose the answer' : undefined);
    await run('lost', bin);
    let goOn = () => {};
    // The promise runs its function at once, so `goOn` is the real release before anything can
    // call it.
    const held = new Promise<void>((resolve) => (goOn = resolve));
    let isHeld = false;
    // Holds back the star's command until `goOn` is called; `isHeld` tells that it has arrived.
    relay.decide = (command) => (command.startsWith('UID STORE') ? ((isHeld = true), { comesAfter: held }) : undefined);
    const starring = run('starred', (id) => setStarred(id, true));
    await until('the server is busy', () => isHeld);
    // Not awaited, because the command that is held is released only further down.
    const emptying = engine.ask({ command: 'execute_task', account_id: accountId, task: { op: 'empty_trash' } });
    // When this later question is answered, the engine has received the order to empty the Trash,
    // so what is binned next counts as having come afterwards.
    await headers();
    server.mailbox('ada').addLabels(found('phone'), ['\\Trash']);
    goOn();
    await starring;
    const { ok, error } = (await emptying) as EventOf<'task_result'>;
    assert.deepEqual([ok, error], [true, null]);
    // "lost" must be gone as well, though the engine never heard where its move had ended.
    assert.deepEqual([found('seen'), found('lost'), onServer('phone')], [undefined, undefined, ['[Gmail]/Trash']]);
    await untilListed('phone: trash', 'starred: inbox,Work');
  } finally {
    await relay.close();
  }
});

test('what waited, or was snoozed, gives way to what another device has done at Google since', async () => {
  const mailbox = server.mailbox('ada');
  const inTrash = (subject: string) => mailbox.addLabels(found(subject), ['\\Trash']);
  const archived = (subject: string) => mailbox.removeLabels(found(subject), ['\\Inbox']);
  const wakeAt = new Date(Date.now() + 3_600_000);
  const later = (id: string) => snooze(id, wakeAt);
  const bin = (id: string) => move(id, 'trash', 'inbox');
  // `there` is what another device does while the engine is offline, and `end` is what the engine
  // must show afterwards. Without `there` the waiting task is carried out or the snooze ends in
  // the Inbox; with it, the other device's change wins. So "kept", binned here but archived there,
  // ends as "Work,archive".
  const cases: { subject: string; labels: string[]; task(id: string): MessageTask; there?(): void; end: string }[] = [
    { subject: 'left', labels: ['\\Inbox', 'Work'], task: bin, end: 'trash' },
    { subject: 'kept', labels: ['\\Inbox', 'Work'], task: bin, there: () => archived('kept'), end: 'Work,archive' },
    { subject: 'binned', labels: ['\\Inbox'], task: archive, there: () => inTrash('binned'), end: 'trash' },
    { subject: 'asleep', labels: ['Work'], task: later, end: 'inbox,Work' },
    { subject: 'done', labels: ['\\Inbox'], task: later, there: () => archived('done'), end: 'archive' },
    { subject: 'old', labels: [], task: later, there: () => inTrash('old'), end: 'trash' },
  ];
  for (const { subject, labels } of cases) await deliver(subject, { labels });
  await start();
  // The first start fetched the mail; this one keeps the store but reaches no server, so the tasks
  // below can only wait.
  await start(NO_SERVER);
  for (const { subject, task } of cases) await run(subject, task);
  for (const { there } of cases) there?.();
  // As long as the snooze lasts, so all that sleeps is due.
  await engine.pass(3_600_000);
  // A snoozed conversation has no label to show, and its line ends right after the colon, as in
  // "done: ".
  await until('all are awake', async () => (await listed()).every((line) => !line.endsWith(': ')));
  await engine.stop();
  await start();
  await untilListed(...cases.map(({ subject, end }) => `${subject}: ${end}`));
  await until(
    'so it is there',
    () => onServer('asleep').includes('INBOX') && onServer('left').join() === '[Gmail]/Trash',
  );
  // Waking must not put a message back into the Inbox that was binned elsewhere in the meantime.
  assert.deepEqual(onServer('old'), ['[Gmail]/Trash']);
});
