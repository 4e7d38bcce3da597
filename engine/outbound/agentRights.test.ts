/** The same orders as from the user, from an agent: on a server that has names of its own for its bins. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { AGENT_REFUSALS } from '../../src/engine/failures.ts';
import {
  addLabel,
  archive,
  move,
  QUARANTINE_FOLDER,
  removeLabel,
  setUnread,
  snooze,
  type MailTaskWire,
} from '../../src/engine/tasks.ts';
import { MailTrial } from '../../tools/mailTrial.ts';

/**
 * The three tests share this trial, and each calls `begin` first. The server marks its bins by
 * special use and gives them other names, so a check that only looked for words such as "trash"
 * would miss them.
 */
const trial = new MailTrial({ specialFolders: { Papierkorb: '\\Trash', Reklame: '\\Junk', Ablage: '\\Archive' } });
const done = { ok: true, error: null };
/**
 * Sends an order as an agent would. Plain `trial.run` sends it as the user.
 */
const byAgent = (task: MailTaskWire) => trial.run(task, 'execute_automated_task');

test('an agent sorts mail, sets it aside in one place, and never deletes or hides it', async () => {
  await trial.begin();
  const id = await trial.receive('Lunch');
  for (const name of ['Work', 'Empty', QUARANTINE_FOLDER]) {
    assert.deepEqual(await byAgent({ op: 'create_folder', name }), done);
  }
  // The key of this folder is no bin's. It is refused below because `isWithinBin` climbs from it
  // through `parentPath` to Papierkorb.
  await trial.run({ op: 'create_folder', name: 'Old', parent: 'Papierkorb' });

  const { no_bin, no_snooze, no_folder, not_empty, not_for_agents, system_folder } = AGENT_REFUSALS;
  // Puts a copy of the letter in Work, so that deleting Work below meets a folder that is not
  // empty.
  await byAgent(addLabel(id, { custom: 'Work' }));
  // Five destinations under two orders make the first ten refusals, since a label can bring a
  // letter into a bin just as a move can.
  const refused: [MailTaskWire, string][] = [
    ...(
      ['trash', 'spam', { custom: 'Papierkorb' }, { custom: 'Reklame' }, { custom: 'Papierkorb/Old' }] as const
    ).flatMap((to): [MailTaskWire, string][] => [
      [move(id, to), no_bin],
      [addLabel(id, to), no_bin],
    ]),
    // Each may be the same folder to a server.
    ...['papierkorb', 'Papierkorb/', 'local:trash'].map((to): [MailTaskWire, string] => [
      move(id, { custom: to }),
      no_folder,
    ]),
    [snooze(id, new Date(Date.now() + 86_400_000)), no_snooze],
    [{ op: 'delete_folder', key: 'Work' }, not_empty],
    [{ op: 'delete_folder', key: 'Reklame' }, system_folder],
    [{ op: 'empty_trash' }, not_for_agents],
    [{ op: 'discard_draft', draft_id: 'a-draft' }, not_for_agents],
    [{ op: 'send_draft', draft_id: 'a-draft', intent: 'x' }, not_for_agents],
  ];
  for (const [task, error] of refused)
    assert.deepEqual(await byAgent(task), { ok: false, error }, JSON.stringify(task));
  // Still the same two copies without a flag: no refused order was carried out in part.
  assert.deepEqual(await trial.onServer('Lunch'), { INBOX: '', Work: '' });

  // The order counts. Work can lose its copy because the one in INBOX stays, and after that a
  // single copy goes to the archive and on to quarantine. Empty may be deleted because nothing was
  // ever put there.
  for (const task of [
    setUnread(id, false),
    removeLabel(id, { custom: 'Work' }),
    archive(id),
    move(id, { custom: QUARANTINE_FOLDER }),
    { op: 'delete_folder', key: 'Empty' },
  ] satisfies MailTaskWire[]) {
    assert.deepEqual(await byAgent(task), done, JSON.stringify(task));
  }
  assert.deepEqual(await trial.onServer('Lunch'), { [QUARANTINE_FOLDER]: '\\Seen' });
});

test('a second copy in the bin does not count as one that stays', async () => {
  await trial.begin();
  const id = await trial.receive('Twice');
  // Copied on the server directly, past the engine, which therefore has to look before it is
  // asked.
  await trial.inMailbox('INBOX', () => trial.imap.messageCopy({ subject: 'Twice' }, 'Papierkorb'));
  await trial.look();
  // Without INBOX the only other copy is the one in Papierkorb, so `others` has one entry and it
  // lies in a bin: taking the label off would amount to deleting.
  assert.deepEqual(await byAgent(removeLabel(id, 'inbox')), { ok: false, error: AGENT_REFUSALS.no_bin });
  assert.deepEqual(await trial.onServer('Twice'), { INBOX: '', Papierkorb: '' });
});

const saved = (draft_id: string, text: string): MailTaskWire => ({
  op: 'save_draft',
  draft_id,
  rfc822: `Message-ID: <${draft_id}@tavren-draft>\r\nSubject: ${draft_id}\r\n\r\n${text}\r\n`,
});
/**
 * A name without a text is only deleted. Kept-name keeps its Message-ID and changes its words, so
 * comparing that header alone would not show the touch.
 */
const touches: [name: string, now?: string][] = [
  ['Deleted'],
  ['Corrected', 'Message-ID: <phone@x.test>\r\nSubject: Corrected\r\n\r\nNew'],
  ['Kept-name', 'Message-ID: <Kept-name@tavren-draft>\r\nSubject: Kept-name\r\n\r\nNew'],
];
test('an agent saves a draft again until somebody has touched it with another program', async () => {
  await trial.begin();
  const refused = { ok: false, error: AGENT_REFUSALS.draft_touched };
  assert.deepEqual(await byAgent(saved('Nobody-s', 'Old')), refused, 'and none that is not there');
  const names = ['Untouched', ...touches.map(([name]) => name)];
  for (const name of names) assert.deepEqual(await trial.run(saved(name, 'Old')), done);
  assert.deepEqual(await byAgent(saved('Untouched', 'Older')), done, 'also before the server has it');
  const onServer = async (name: string) => 'Drafts' in (await trial.onServer(name));
  // The touches need something on the server to change, so the test waits until all four drafts
  // have arrived.
  await trial.engine.afterRests('the server has them', async () => {
    return (await Promise.all(names.map(onServer))).every(Boolean);
  });
  for (const name of names) assert.deepEqual(await byAgent(saved(name, 'Old')), done);

  await trial.inMailbox('Drafts', async () => {
    for (const [subject, now] of touches) {
      // Searched before the append, because the new copy has the same subject and would otherwise
      // be deleted with the old one.
      const before = (await trial.imap.search({ subject }, { uid: true })) || [];
      if (now) await trial.imap.append('Drafts', now, ['\\Draft']);
      await trial.imap.messageDelete(before.join(), { uid: true });
    }
  });
  for (const [name] of touches) assert.deepEqual(await byAgent(saved(name, 'Old')), refused, name);
  // A touch counts for its own draft only, so the one that was left alone can still be saved.
  assert.deepEqual(await byAgent(saved('Untouched', 'Newer')), done);

  // Thrown away here, before the server had it.
  assert.deepEqual(await trial.run(saved('Binned', 'Old')), done);
  assert.deepEqual(await trial.run(move(await trial.idOf('Binned'), 'trash')), done);
  assert.deepEqual(await byAgent(saved('Binned', 'Old')), refused);
});
