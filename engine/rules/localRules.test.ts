/** On a real mail server, with the engine as a program that is killed, beside other programs of the same user. */
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import type { LocalRule } from '../../src/engine/rules.ts';
import { move } from '../../src/engine/tasks.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

/**
 * Shared by all tests of this file, so they must run one after another, and each has to call
 * beginWith before anything else.
 */
const trial = new MailTrial();

/**
 * Fills in what a test leaves out. A refusal does not throw but comes back as text, null meaning
 * kept. An id in the rule changes that rule instead of adding one, and the position sent is
 * ignored: a new rule goes last.
 */
async function save(rule: Partial<LocalRule>, accountId = trial.accountId): Promise<string | null> {
  const whole = { name: 'A rule', enabled: true, position: 0, conditions: {}, actions: {}, ...rule };
  const answer = await trial.engine.ask({ command: 'upsert_local_rule', account_id: accountId, rule: whole });
  return (answer as EventOf<'task_result'>).error;
}

async function listed(accountId = trial.accountId): Promise<LocalRule[]> {
  const answer = await trial.engine.ask({ command: 'list_local_rules', account_id: accountId });
  return (answer as EventOf<'local_rules'>).rules;
}

const deliver = (subject: string) =>
  trial.server.deliver('alice', `From: Bob <bob@two.test>\nTo: alice@localhost\nSubject: ${subject}\n\n${subject}\n`);

/** Each test begins where the Inbox has been seen, so that what comes from here on is new. */
async function beginWith(...folders: string[]): Promise<void> {
  // The folders are made before the look, so that the engine knows them by the time a rule names
  // one.
  await trial.begin();
  for (const folder of folders) await trial.imap.mailboxCreate(folder);
  await trial.look();
}

/**
 * Waits until the letter lies in exactly these folders with exactly these flags. Texts are
 * compared, so a further copy or flag counts as a difference, and so does another order of the
 * folders.
 */
const lies = (subject: string, places: Record<string, string>) =>
  until(`${subject} lies in ${JSON.stringify(places)}`, async () => {
    return JSON.stringify(await trial.onServer(subject)) === JSON.stringify(places);
  });

const ruleErrors = () => trial.engine.events.filter((event) => event.event === 'local_rule_error');

test('new mail is filed before anybody hears of it; old mail and what is put back stays', async () => {
  await beginWith('Bills');
  const oldId = await trial.receive('Old invoice');
  // Both rules fit "Invoice 7", but a move ends the judging of a letter. Hence it is expected with
  // \Seen alone, without the star of the second rule.
  await save({ conditions: { subject_contains: ['invoice'] }, actions: { move_to_folder: 'Bills', mark_read: true } });
  await save({ conditions: { from: ['bob@two.test'] }, actions: { star: true } });
  await deliver('Invoice 7');
  await lies('Invoice 7', { Bills: '\\Seen' });
  const shown = trial.engine.events
    .flatMap((event) => (event.event === 'delta' ? [...event.added, ...event.updated] : []))
    .filter(({ subject }) => subject === 'Invoice 7');
  // With nothing shown, the loop below would pass without having checked anything.
  assert.ok(shown.length > 0);
  for (const { labels, unread_count } of shown) assert.deepEqual([labels, unread_count], [[{ custom: 'Bills' }], 0]);

  // Two ways back into the Inbox: the user returns "Invoice 7" through the engine, and another
  // program returns "Old invoice" from the Archive. Neither may be ruled again, though both fit.
  await trial.run(move(await trial.idOf('Invoice 7'), 'inbox'));
  await trial.run(move(oldId, 'archive'));
  await trial.look();
  await trial.moveElsewhere('Old invoice', 'Archive', 'INBOX');
  await trial.look();
  // A letter that is left alone gives no sign to wait for. "Later" gives one: once it has its
  // star, the rules have run after the others came back, and these can be checked.
  await deliver('Later');
  await lies('Later', { INBOX: '\\Flagged' });
  await lies('Invoice 7', { INBOX: '\\Seen' });
  await lies('Old invoice', { INBOX: '' });
});

test('letters that came while the program was closed are ruled, whenever it is killed', async () => {
  await beginWith('Parcels');
  await save({ conditions: { subject_contains: ['parcel'] }, actions: { move_to_folder: 'Parcels', star: true } });
  await save({ conditions: { sender_domain: 'two.test' }, actions: { archive: true, mark_read: true } });
  await trial.engine.stop();
  // Odd numbers make 25 parcels, even ones 25 notes. The second rule fits the parcels as well,
  // since all come from two.test, so a parcel in the Archive or marked as read would show that
  // judging went on after a move.
  for (let index = 0; index < 50; index++) await deliver(`${index % 2 ? 'Parcel' : 'Note'} ${index}`);
  // Different spans let the interruption fall at different stages, such as between storing a
  // letter, moving it and setting its flag.
  for (const liveMs of [200, 450, 700]) {
    await trial.start();
    await sleep(liveMs);
  }
  await trial.start();
  const flagsIn = (path: string) =>
    trial.inMailbox(path, async () => {
      // A server may refuse the range 1:* in an empty folder, which then counts as holding no
      // messages.
      const messages = await trial.imap.fetchAll('1:*', { flags: true }).catch(() => []);
      // The server sets \Recent by itself, depending on the session, so it says nothing about the
      // rules.
      return messages.map(({ flags = [] }) => [...flags].filter((flag) => flag !== '\\Recent').join());
    });
  // One flag for each of 25 letters. A letter that was lost, filed twice or left without its flag
  // makes the text differ.
  const all = (flag: string) => Array.from({ length: 25 }, () => flag).join(' ');
  const state = async () => [(await flagsIn('Parcels')).join(' '), (await flagsIn('Archive')).join(' ')];
  await until('all are filed', async () => {
    const [parcels, archived] = await state();
    return parcels === all('\\Flagged') && archived === all('\\Seen') && (await flagsIn('INBOX')).length === 0;
  });
});

test('a folder that is gone leaves its mail as it was, and the user hears of it once', async () => {
  // The second name has an ampersand, a slash, a letter beyond ASCII and quotes, each of which
  // needs care on its way to the server.
  await beginWith('Gone', 'A & B/Ü "c"');
  await save({ conditions: { subject_contains: ['gone'] }, actions: { move_to_folder: 'Gone', mark_read: true } });
  await save({ conditions: { subject_contains: ['odd'] }, actions: { move_to_folder: 'A & B/Ü "c"' } });
  // Nobody has told the engine when the first ones come.
  await trial.imap.mailboxDelete('Gone');
  for (const subject of ['Gone 1', 'Gone 2', 'Odd']) await deliver(subject);
  await until('the failure is told', () => ruleErrors().length > 0);
  // From this look on the engine no longer lists the folder. The first two letters were still
  // planned as moves; for "Gone 3" the plan itself is a fault. Both ways must end in the same
  // single message.
  await trial.look();
  await deliver('Gone 3');
  await lies('Odd', { 'A & B/Ü "c"': '' });
  for (const subject of ['Gone 1', 'Gone 2', 'Gone 3']) {
    await until(`${subject} shows in the Inbox`, () => trial.inStore(subject) === '["inbox"]');
    // No \Seen either: the move comes first among a rule's tasks, and when it fails the rest is
    // left.
    assert.deepEqual(await trial.onServer(subject), { INBOX: '' });
  }
  // Rules are listed by position, so the first is the one for "Gone". Three letters failed, yet
  // its id may appear only once.
  const [{ id }] = (await listed()) as [LocalRule];
  assert.deepEqual(
    ruleErrors().map((event) => event.rule_id),
    [id],
  );
  // The queue also carries the user's own changes; a rule's failure must not be told as one of
  // those.
  assert.ok(!trial.engine.events.some(({ event }) => event === 'offline_op_failed'));
});

test('what another program has filed or thrown away before a rule could act stays there', async () => {
  await beginWith('Bills', 'Important');
  await save({ conditions: { subject_contains: ['invoice'] }, actions: { move_to_folder: 'Bills', mark_read: true } });
  await save({ conditions: { subject_contains: ['note'] }, actions: { archive: true } });
  for (const subject of ['Invoice', 'Note']) await deliver(subject);
  const isStored = () => ['Invoice', 'Note'].every((subject) => trial.inStore(subject) !== '');
  // What a rule wants is decided while a letter is stored, so from here on its tasks are set and
  // the engine may die.
  await until('the rules have judged both', isStored);
  trial.engine.kill();
  await trial.engine.ended;
  await trial.moveElsewhere('Invoice', 'INBOX', 'Important');
  await trial.moveElsewhere('Note', 'INBOX', 'Trash');
  await trial.start();
  await until('both show where they are', () => {
    return trial.inStore('Invoice') === '[{"custom":"Important"}]' && trial.inStore('Note') === '["trash"]';
  });
  // The tasks named the Inbox as the place to move from. The letters have left it, so nothing is
  // done, not even the marking as read, and no failure is told.
  assert.deepEqual([await trial.onServer('Invoice'), await trial.onServer('Note')], [{ Important: '' }, { Trash: '' }]);
  assert.deepEqual(ruleErrors(), []);
});

test('a letter that was put back into the Inbox while the program was closed is an old one', async () => {
  await beginWith('Bills');
  await trial.receive('Old invoice');
  await save({ conditions: { subject_contains: ['invoice'] }, actions: { move_to_folder: 'Bills' } });
  await trial.moveElsewhere('Old invoice', 'INBOX', 'Archive');
  // Of the Inbox the engine hears at once, of other folders at its next look.
  await until('the letter has left', () => trial.inStore('Old invoice') !== '["inbox"]');
  await trial.engine.stop();
  // A move gives the letter a new UID in the Inbox, just as an arrival gets one, so the UID alone
  // cannot tell it from new mail.
  await trial.moveElsewhere('Old invoice', 'Archive', 'INBOX');
  await trial.start();
  await deliver('New invoice');
  await lies('New invoice', { Bills: '' });
  assert.deepEqual(await trial.onServer('Old invoice'), { INBOX: '' });
});

test('rules are kept, changed and put in order; what cannot be one changes nothing', async () => {
  await beginWith();
  const many = Array.from({ length: 1000 }, (_, index) => `person${index}@two.test`);
  const star = { star: true };
  // The last of 1001 addresses has blanks and capitals; "Hello" below is starred only if it is
  // still found among them.
  await save({ name: 'Many', conditions: { from: [...many, ' BOB@two.test '] }, actions: star });
  await save({ name: 'Files', conditions: { has_attachment: true, sender_domain: ' ' }, actions: star });
  const [first, second] = (await listed()) as [LocalRule, LocalRule];
  const conditions = { has_attachment: true };
  assert.deepEqual(second, { id: second.id, name: 'Files', enabled: true, position: 1, conditions, actions: star });
  const from = ['bob@two.test'];
  for (const [rule, reason] of [
    [{ conditions: { from: [' '], subject_contains: [] }, actions: star }, /no conditions/],
    [{ conditions: { has_attachment: false }, actions: star }, /no conditions/],
    [{ conditions: { from }, actions: { star: false } }, /no actions/],
    [{ conditions: { from }, actions: { archive: true, move_to_folder: 'x' } }, /both move to a folder and archive/],
    [{ conditions: { from: ['bob'] }, actions: star }, /whole email address/],
    [{ conditions: { from, to: ['me'] } as LocalRule['conditions'], actions: star }, /cannot be understood: to/],
    [{ id: 99, conditions: { from }, actions: star }, /no longer there/],
  ] as const) {
    // A kept rule answers null, which would become "saved" and fail the match with a readable
    // text.
    assert.match((await save(rule as Partial<LocalRule>)) ?? 'saved', reason);
  }
  const command = { account_id: trial.accountId, command: 'reorder_local_rules' } as const;
  const ids = [second.id!, first.id!];
  const isDone = async (rule_ids: number[]) =>
    ((await trial.engine.ask({ ...command, rule_ids })) as EventOf<'task_result'>).ok;
  // An order must name each rule exactly once: the first try lacks one, the second has the right
  // length but names one twice.
  assert.deepEqual(
    [await isDone([ids[0]!]), await isDone([ids[0]!, ids[0]!]), await isDone(ids)],
    [false, false, true],
  );
  // The rule still carries position 1 from before the reordering. A change leaves the place alone,
  // so it stays at 0.
  await save({ ...second, name: 'Off', enabled: false });
  assert.deepEqual(
    (await listed()).map(({ name, enabled, position }) => [name, enabled, position]),
    [
      ['Off', false, 0],
      ['Many', true, 1],
    ],
  );
  await deliver('Hello');
  await lies('Hello', { INBOX: '\\Flagged' });

  const other = 'acc:other';
  const [from_account_id, to_account_id] = [trial.accountId, other];
  await trial.engine.ask({ command: 'rekey_account', from_account_id, to_account_id });
  assert.deepEqual([(await listed()).length, (await listed(other)).length], [0, 2]);
  await trial.engine.ask({ command: 'delete_local_rule', account_id: other, rule_id: first.id! });
  assert.equal((await listed(other)).length, 1);
  await trial.engine.ask({ command: 'remove_account', account_id: other });
  assert.deepEqual(await listed(other), []);
});

test('a letter to oneself is ruled too', async () => {
  await beginWith();
  await save({ conditions: { subject_contains: ['note'] }, actions: { star: true } });
  const letter =
    'From: alice@localhost\r\nTo: alice@localhost\r\nMessage-ID: <n@x.test>\r\nSubject: Note\r\n\r\nMilk\r\n';
  await trial.imap.mailboxCreate('Sent').catch(() => {});
  // Both copies carry one Message-ID, so the delivered one belongs to a message that the engine
  // already knows from Sent. It must count as new in the Inbox all the same.
  await trial.imap.append('Sent', letter, ['\\Seen']);
  await trial.idOf('Note');
  await trial.server.deliver('alice', letter.replaceAll('\r\n', '\n'));
  // The star is set on the message, not on one copy, and therefore shows in both folders.
  await lies('Note', { INBOX: '\\Flagged', Sent: '\\Flagged \\Seen' });
});
