/** Folders on a real server. What it does not let the user do is said in words of ours, and nothing is half done. */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import type { MailTaskWire } from '../../src/engine/tasks.ts';
import { startCommandRelay, type CommandFate } from '../../tools/commandRelay.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';
import { deleteMailbox, renameMailbox } from '../server/mailboxCommands.ts';

/**
 * One trial serves the tests of this file, so the helpers below reach it without being handed it.
 * Each test calls `begin` before it runs a task.
 */
const trial = new MailTrial();
const NO_NAME = 'refused: this cannot be the name of a folder';
const EXISTS = 'refused: a folder with this name exists already';
const NO_PERMISSION = 'refused: the mail server gives no permission for this';

/** Each task that ends otherwise, with what it said. */
async function others(cases: [task: object, error: string][]): Promise<unknown[]> {
  const found: unknown[] = [];
  for (const [task, error] of cases) {
    // The cast lets through tasks that the type would forbid, such as one whose name is undefined.
    const answer = await trial.run(task as MailTaskWire);
    // A task that succeeds counts as a miss too. The error need only begin with the expected
    // words, so a server may add its own after them. An empty list at the end means that every
    // case went as expected.
    if (answer.ok || !answer.error?.startsWith(error)) found.push([task, answer]);
  }
  return found;
}
const folders = async () => (await trial.imap.list()).map(({ path }) => path);

/** From now on the owner of the mailbox has only these rights in the folder. */
async function permit(folder: string, rights: string): Promise<void> {
  const file = join(trial.server.folder, 'dovecot.conf');
  const configuration = readFileSync(file, 'utf8');
  // A second call for the same server finds the plugin set up already. Without this check "quota"
  // would be replaced again and the line would name acl twice.
  if (!configuration.includes('acl = vfile')) {
    const plugins = configuration.replace(/mail_plugins = quota/g, 'mail_plugins = quota acl');
    writeFileSync(file, plugins.replace('plugin {', 'plugin {\n  acl = vfile'));
  }
  // The file is written anew, so these rights replace those of an earlier call and are not added
  // to them.
  writeFileSync(join(trial.server.folder, 'mail', 'alice', `.${folder}`, 'dovecot-acl'), `owner ${rights}\n`);
  // The engine stops before its server does and starts only once the server is back with the new
  // rights. The wait for an idle state keeps a test from running tasks in the middle of the first
  // sync.
  await trial.engine.stop();
  await trial.server.stop();
  await trial.server.start();
  await trial.start();
  await trial.engine.until((event) => event.event === 'sync_status' && event.state.state === 'idle');
}

test('a folder is not made or renamed under a name that cannot be', async () => {
  await trial.begin();
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Trips' }), { ok: true, error: null });
  // This one is made past the engine, with no task. A clash with its name has to be noticed all
  // the same.
  await trial.imap.mailboxCreate('Elsewhere');
  // Taken when both folders exist, so that the comparison at the end shows a folder made by
  // mistake as well as a Trips that has lost its name.
  const before = await folders();
  const names: [name: unknown, error: string][] = [
    ['a/b', NO_NAME],
    ['a\nb', NO_NAME],
    ['a\u2028b', NO_NAME],
    ['a.b', NO_NAME],
    [' ', NO_NAME],
    [undefined, NO_NAME],
    ['x'.repeat(300), 'provider rejected the request: Mailbox name too long'],
    ['Archive', EXISTS],
    ['Elsewhere', EXISTS],
  ];
  // Each of the nine names is tried for a new folder and for a renamed one, which makes 18 cases.
  // The renames all start from Trips, so one that went through by mistake would spoil those after
  // it.
  const cases = names.flatMap(([name, error]): [object, string][] => [
    [{ op: 'create_folder', name }, error],
    [{ op: 'rename_folder', key: 'Trips', new_name: name }, error],
  ]);
  const gone = 'not_found: there is no such folder';
  cases.push(
    [{ op: 'create_folder', name: 'Sub', parent: 'Gone' }, gone],
    [{ op: 'delete_folder', key: 'Gone' }, gone],
  );
  assert.deepEqual(await others(cases), []);
  assert.deepEqual(await folders(), before);
  // One that another device has made shows from now on.
  assert.equal(trial.readStore(`SELECT 1 FROM account_folder WHERE scope_key = 'Elsewhere'`).length, 1);
});

test('a letter that comes into a folder just before it is deleted stays, with all that was in it', async ({
  onTestFinished,
}) => {
  const relay = await startCommandRelay(trial.server);
  onTestFinished(relay.close);
  await trial.begin({ imap: { port: relay.port } });
  await trial.run({ op: 'create_folder', name: 'Leaving' });
  const put = (subject: string) =>
    trial.imap.append('Leaving', `From: Bob <bob@two.test>\r\nSubject: ${subject}\r\n\r\nHello\r\n`);
  await put('Early');
  await trial.idOf('Early');
  // Stays true from the first UID MOVE on. An EXAMINE of the folder before that passes freely; the
  // first one after it is the look at whether the emptied folder is still empty, and that is held
  // up.
  let isCleared = false;
  const asked = Promise.withResolvers<void>();
  const arrived = Promise.withResolvers<void>();
  relay.decide = (command) => {
    isCleared ||= command.startsWith('UID MOVE');
    if (!isCleared || !/^EXAMINE .*Leaving/.test(command)) return undefined;
    asked.resolve();
    return { comesAfter: arrived.promise };
  };
  // Not awaited here: the relay holds the deletion until `arrived` resolves, which happens further
  // down, so waiting now would never end. The order is that the engine asks, the late letter comes
  // in, and then the question goes on to the server.
  const deleted = trial.run({ op: 'delete_folder', key: 'Leaving' });
  await asked.promise;
  await put('Late');
  arrived.resolve();
  assert.deepEqual(await deleted, { ok: false, error: 'refused: new mail has arrived in this folder' });
  // Early had been moved out by then and must come back; Late must never have left.
  for (const subject of ['Early', 'Late']) {
    await until(`${subject} is there`, async () => 'Leaving' in (await trial.onServer(subject)));
  }
});

test('while a folder is renamed or deleted, whatever works over the same connection stays in its own', async () => {
  await trial.begin();
  await trial.imap.mailboxCreate('Old');
  const { imap } = trial;
  // Functions, not promises, so that each change starts only inside the callback below. Their
  // order matters: New exists only once Old has been renamed.
  const changes = [() => renameMailbox(imap, 'Old', 'New'), () => deleteMailbox(imap, 'New')];
  for (const change of changes) {
    // The pending promise is wrapped in an object because an async function waits for a promise
    // that it returns bare. So the callback can end while the change is still under way.
    const { changed } = await trial.inMailbox('INBOX', async () => {
      const changed = change();
      // Three round trips give the change a chance to push in on the shared connection. If it
      // opened another mailbox meanwhile, the check after the loop would find that one in place of
      // INBOX.
      for (let commands = 0; commands < 3; commands++) await imap.noop();
      assert.partialDeepStrictEqual(imap.mailbox, { path: 'INBOX', readOnly: false });
      return { changed };
    });
    // The rename has to be over before the next round deletes New.
    await changed;
  }
  assert.deepEqual(
    (await folders()).filter((path) => ['Old', 'New'].includes(path)),
    [],
  );
});

test('a folder that may only be read keeps its mail as it is', async () => {
  await trial.begin();
  await trial.run({ op: 'create_folder', name: 'Shared' });
  const message_id = await trial.receive('Minutes');
  await trial.run({ op: 'move', message_id, to: { custom: 'Shared' } });

  // Lookup and read only: no flags, no expunging, no deleting of the folder.
  await permit('Shared', 'lr');
  assert.deepEqual(
    await others([
      [{ op: 'set_starred', message_id, starred: true }, 'refused: this folder is read-only'],
      [{ op: 'archive', message_id }, NO_PERMISSION],
      [{ op: 'rename_folder', key: 'Shared', new_name: 'Ours' }, NO_PERMISSION],
      [{ op: 'delete_folder', key: 'Shared' }, NO_PERMISSION],
    ]),
    [],
  );
  // The refused move to the archive and the refused deletion have left the message with its single
  // label.
  assert.equal(trial.inStore('Minutes'), '[{"custom":"Shared"}]');

  // Here its mail may leave the folder, which itself has to stay.
  await permit('Shared', 'lrswtei');
  // The rights now cover flags, inserting and expunging, but not "x", which deleting the folder
  // itself needs. So the mail can be moved out before the server says no, and then has to be put
  // back.
  assert.deepEqual(await others([[{ op: 'delete_folder', key: 'Shared' }, NO_PERMISSION]]), []);
  // Dovecot writes the size into the file name of a stored message, as ",S=". Exactly one such
  // file means that the letter was neither lost nor doubled on its way back.
  const files = readdirSync(join(trial.server.folder, 'mail', 'alice', '.Shared'), { recursive: true });
  assert.equal(files.filter((file) => String(file).includes(',S=')).length, 1);
  await until('the store says so', () => trial.inStore('Minutes') === '[{"custom":"Shared"}]');
});

test('a renamed folder stays subscribed with those below it, and a deleted one leaves no trace', async () => {
  await trial.begin();
  // The pattern takes in the old name and the new one, so a subscription left behind under
  // Journeys would show up too.
  const subscribed = async () =>
    (await trial.imap.list()).filter((one) => one.subscribed && /^(Jour|Voy)/.test(one.path)).map(({ path }) => path);
  const done = { ok: true, error: null };
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Journeys' }), done);
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'North', parent: 'Journeys' }), done);
  assert.deepEqual(await trial.run({ op: 'rename_folder', key: 'Journeys', new_name: 'Voyages' }), done);
  assert.deepEqual(await subscribed(), ['Voyages', 'Voyages/North']);
  const hidden = `SELECT scope_key FROM account_folder WHERE sort_order >= 100000 AND scope_key LIKE 'Voyages%'`;
  assert.deepEqual(trial.readStore(hidden), []);
  assert.deepEqual(await trial.run({ op: 'delete_folder', key: 'Voyages/North' }), done);
  // Dovecot keeps subscriptions in a file apart from the folders, where a name can outlive its
  // folder. Hence the look into the file itself.
  const subscriptions = readFileSync(join(trial.server.folder, 'mail', 'alice', 'subscriptions'), 'utf8');
  assert.doesNotMatch(subscriptions, /Journeys|North/);
});

test('what the server did before the line broke counts as done', async ({ onTestFinished }) => {
  const relay = await startCommandRelay(trial.server);
  onTestFinished(relay.close);
  await trial.begin({ imap: { port: relay.port } });
  // The commands whose next answer gets lost, each of them once.
  let unanswered = ['CREATE'];
  relay.decide = (command) => {
    // With ['CREATE'], the command that makes Bills leaves an empty list. The lengths 0 and 1
    // differ, so the server carries it out and its answer is lost. A second CREATE finds no entry
    // and passes.
    const others = unanswered.filter((name) => !command.startsWith(`${name} `));
    if (others.length === unanswered.length) return undefined;
    unanswered = others;
    return 'do, and lose the answer';
  };
  const done = { ok: true, error: null };
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Bills' }), done);
  unanswered.push('RENAME', 'SUBSCRIBE', 'DELETE');
  assert.deepEqual(await trial.run({ op: 'rename_folder', key: 'Bills', new_name: 'Receipts' }), done);
  // Exactly one folder may remain of the two names, and it is subscribed although the answers to
  // RENAME and SUBSCRIBE were lost.
  const own = (await trial.imap.list()).filter(({ path }) => /Bills|Receipts/.test(path));
  assert.deepEqual(
    own.map(({ path, subscribed }) => [path, subscribed]),
    [['Receipts', true]],
  );
  assert.deepEqual(await trial.run({ op: 'delete_folder', key: 'Receipts' }), done);
  // Proves that each of these commands was really sent and cut off; otherwise the test could pass
  // without a single broken line.
  assert.deepEqual(unanswered, []);

  // Servers do so to all who have the folder open.
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Walks' }), done);
  relay.decide = (command) => (command.startsWith('DELETE ') ? 'do, and hang up on everybody' : undefined);
  assert.deepEqual(await trial.run({ op: 'delete_folder', key: 'Walks' }), done);
  assert.deepEqual(trial.readStore(`SELECT scope_key FROM account_folder WHERE scope_key = 'Walks'`), []);
});

test('whoever deletes a full folder on a slow server hears of its end, and not before', async ({ onTestFinished }) => {
  const relay = await startCommandRelay(trial.server);
  onTestFinished(relay.close);
  await trial.begin({ imap: { port: relay.port } });
  await trial.run({ op: 'create_folder', name: 'Full' });
  const message_id = await trial.receive('Hull');
  await trial.run({ op: 'move', message_id, to: { custom: 'Full' } });
  const slow = Promise.withResolvers<void>();
  const held: string[] = [];
  relay.decide = (command) =>
    command.startsWith('UID MOVE') ? (held.push(command), { comesAfter: slow.promise }) : undefined;
  const ended: string[] = [];
  // `finally` notes the end whether the task answers or fails, so an empty `ended` rules out both.
  const deletion = trial.run({ op: 'delete_folder', key: 'Full' }).finally(() => ended.push('deletion'));
  await until('its mail is on its way', () => held.length === 1);
  await trial.engine.pass(60_000);
  assert.deepEqual(ended, []);
  slow.resolve();
  assert.deepEqual(await deletion, { ok: true, error: null });
  assert.deepEqual(Object.keys(await trial.onServer('Hull')), ['Trash']);
});

test('a folder that stays keeps its mail, whatever has stopped its deletion', async ({ onTestFinished }) => {
  const relay = await startCommandRelay(trial.server);
  onTestFinished(relay.close);
  const ways = { imap: { port: relay.port } };
  await trial.begin(ways);
  await trial.run({ op: 'create_folder', name: 'Kept' });
  // Two of the stops below wait for a second UID MOVE, so the folder must hold more than one such
  // command takes. The number grows with each later letter, and `isWhole` compares with its
  // current value.
  let count = 503;
  const text = (n: number) =>
    `From: Bob <bob@two.test>\r\nMessage-ID: <${n}@kept.test>\r\nSubject: Kept ${n}\r\n\r\nHello\r\n`;
  for (let n = 0; n < count; n++) await trial.imap.append('Kept', text(n));
  const shown = () =>
    trial.readStore(`SELECT 1 FROM message WHERE subject LIKE 'Kept %' AND labels_json = '[{"custom":"Kept"}]'`).length;
  const there = async () => (await trial.imap.status('Kept', { messages: true })) || undefined;
  // Both sides have to agree: the store shows each letter with Kept as its only label, and the
  // server counts as many in the folder.
  const isWhole = async () => shown() === count && (await there())?.messages === count;
  await trial.look();
  await until('all of it is here', isWhole);

  // Only matching commands are counted, and the fate strikes once. With 'UID MOVE' and 2, the
  // first passes, the second meets it and the third passes again, so that the mail can be brought
  // back.
  const meet = (name: string, at: number, fate: CommandFate) => {
    let met = 0;
    relay.decide = (command) => (command.startsWith(name) && ++met === at ? fate : undefined);
  };
  const remove = () => trial.run({ op: 'delete_folder', key: 'Kept' });
  // The fate of the first or the second such command.
  const stops: [name: string, at: number, fate: CommandFate, error: RegExp][] = [
    ['UID MOVE', 2, { refusal: 'not today' }, /^provider rejected the request: not today/],
    ['UID MOVE', 2, { refusal: '[OVERQUOTA] Quota exceeded' }, /^refused: the mailbox is full/],
    ['UID MOVE', 1, 'do, and lose the answer', /^offline: /],
    ['DELETE', 1, 'lose', /^offline: /],
    ['DELETE', 1, { refusal: '[INUSE] try again' }, /^temporarily unavailable: /],
  ];
  // Each round needs the full folder, hence the wait at its end. A deletion that succeeds by
  // mistake gives 'done', which matches none of the patterns.
  for (const [name, at, fate, error] of stops) {
    meet(name, at, fate);
    assert.match((await remove()).error ?? 'done', error);
    await trial.engine.afterRests(`all is back after ${name}`, isWhole);
  }

  const receive = () => trial.imap.append('Kept', text(count++));
  let arrival: Promise<unknown> | undefined;
  // However many searches come, `??=` sends one letter only, and each search waits until it has
  // arrived. That makes 504 letters.
  relay.decide = (command) =>
    command.startsWith('UID SEARCH') ? { comesAfter: (arrival ??= receive()).then(() => {}) } : undefined;
  assert.equal((await remove()).error, 'refused: new mail has arrived in this folder');
  await trial.engine.afterRests('all is back beside new mail', isWhole);

  // The store does not get to know this one before it is moved.
  await receive();
  // Refusing UID FETCH keeps the store from reading the new letter, and refusing DELETE keeps the
  // folder.
  relay.decide = (command) => (/^(UID FETCH|DELETE)/.test(command) ? { refusal: '[INUSE] try again' } : undefined);
  assert.match((await remove()).error ?? 'done', /^temporarily unavailable: /);
  // Asked without waiting: on the server the mail must be back by the time the task has answered.
  assert.equal((await there())?.messages, count);
  relay.decide = () => undefined;
  await trial.engine.afterRests('the unknown one is back too', isWhole);

  // Nobody knows whether the folder is still there before the next connection.
  meet('DELETE', 1, 'lose');
  const decide = relay.decide;
  let isAway = false;
  // The lost DELETE sets `isAway`, and from then on every command is lost until the test clears
  // it. So the engine cannot find out within the task what became of the folder.
  relay.decide = (command) => {
    const fate = isAway ? 'lose' : decide(command);
    if (fate === 'lose') isAway = true;
    return fate;
  };
  assert.match((await remove()).error ?? 'done', /^offline: /);
  isAway = false;
  await trial.engine.afterRests('all is back with the connection', isWhole);

  // The engine dies before the server has answered, and learns at its next start what has become of the folder.
  for (const isDone of [false, true]) {
    const asked = Promise.withResolvers<void>();
    relay.decide = (command) =>
      command.startsWith('DELETE') ? (asked.resolve(), { comesAfter: new Promise(() => {}) }) : undefined;
    // The engine is killed under this task, so its failure is expected and must not surface as an
    // unhandled rejection.
    void remove().catch(() => {});
    await asked.promise;
    trial.engine.kill();
    relay.decide = () => undefined;
    // The engine's own DELETE is held for ever, so this one plays the case in which the server had
    // carried it out.
    if (isDone) await trial.imap.mailboxDelete('Kept');
    await trial.start(ways);
    if (!isDone) await trial.engine.afterRests('all is back after a crash', isWhole);
  }
  await trial.look();
  await until('its mail is in the Trash', () => {
    const sql = `SELECT 1 FROM message WHERE subject LIKE 'Kept %' AND labels_json = '["trash"]'`;
    // By now there are 505 letters, and each must be in the Trash and nowhere else.
    return trial.readStore(sql).length === count;
  });

  // Another program has made one, which the store has not read yet.
  await trial.imap.mailboxCreate('Fresh');
  await trial.imap.append('Fresh', text(count));
  await trial.run({ op: 'create_folder', name: 'Other' });
  meet('UID MOVE', 1, 'do, and lose the answer');
  assert.match((await trial.run({ op: 'delete_folder', key: 'Fresh' })).error ?? 'done', /^offline: /);
  const places = async () => Object.keys(await trial.onServer(`Kept ${count}`));
  // The joined names equal 'Fresh' only if that is the one place; a copy left in the Trash would
  // give 'Fresh,Trash'.
  await trial.engine.afterRests('it is back', async () => String(await places()) === 'Fresh');
  // No task may stay behind in the queue, where it could run again later.
  const listed = await trial.engine.ask({ command: 'list_offline_ops' });
  assert.deepEqual(listed.event === 'offline_ops' && listed.ops, []);
}, 60_000);
