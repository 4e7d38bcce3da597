/** What the user does to mail and takes back, on a real server: it has to be as it was. */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { afterEach, test } from 'vitest';
import type { FolderRole } from '../../../engine/mail.ts';
import { MailTrial } from '../../../../tools/mailTrial.ts';
import { until } from '../../../../tools/until.ts';
import type { TaskOutcome } from '../../mailTasks.ts';
import { toasts } from '../../toast/toasts.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';
import { inboxNews } from '../data/inboxNews.ts';
import { createTriage, type Triage } from './triage.ts';

/**
 * The test awaits begin() on this one trial before refsOf or a triage reads from it or writes to
 * it.
 */
const trial = new MailTrial();
afterEach(() => toasts.clear());

interface MessageRow {
  message_id: string;
  is_read: number;
  is_starred: number;
  labels_json: string;
}

/**
 * Reads the store anew at each call, so labels are those of that moment, oldest message first.
 * Flags are stored as 0 and 1: is_read 0 gives unread true. As isAtGoogle stays unset,
 * reverseArchive adds no copies for lost labels.
 */
function refsOf(threadId: string): ThreadMessageRef[] {
  const sql = 'SELECT * FROM message WHERE thread_id = ? ORDER BY date_ms';
  return trial.readStore<MessageRow>(sql, [threadId]).map((row) => ({
    messageId: row.message_id,
    unread: row.is_read === 0,
    starred: row.is_starred === 1,
    labels: JSON.parse(row.labels_json) as FolderRole[],
    date: '',
  }));
}

/**
 * The fixed listFolder stands for the list that the user acts from, null for a view. With no rows
 * and no device marks, isAlready answers false for whatever is asked.
 */
function triageOf(listFolder: FolderRole | null): Triage {
  return createTriage({
    tasks: { run: async (_accountId, task) => trial.run(task) as Promise<TaskOutcome> },
    resolveMessages: refsOf,
    live: {
      // assert.fail throws inside an async function, so a call here rejects; the steps are to be
      // carried out through tasks.run.
      platformTriage: async () => assert.fail('no mailbox of the cloud'),
      listThreads: async () => [],
      countThreads: async () => 0,
      threadIdsMatching: async () => ({ total: null, threadIds: [] }),
    },
    inboxNews,
    rowOf: () => undefined,
    listFolder: () => listFolder,
    listKey: () => 'list',
    openThread: { id: () => null, open() {} },
    onLeave() {},
    onReturn() {},
    deviceMarks: { isMarked: () => false, mark: () => () => {} },
    activeAccountId: () => trial.accountId,
    capabilitiesOf: () => undefined,
  });
}

test('every action reaches what it should, and is taken back without a trace', async () => {
  await trial.begin();
  await trial.run({ op: 'create_folder', name: 'Work' });
  await trial.run({ op: 'create_folder', name: 'Play' });
  // The id is chosen here because the answer has to name it in In-Reply-To and References to join
  // the same conversation.
  const id = `<${randomUUID()}@two.test>`;
  const question = await trial.receive('Ferry', `Message-ID: ${id}\n`);
  await trial.run({ op: 'add_label', message_id: question, label: { custom: 'Work' } });
  const fields = `Message-ID: <${randomUUID()}@localhost>\r\nIn-Reply-To: ${id}\r\nReferences: ${id}`;
  const answer = `From: alice@localhost\r\nTo: bob@two.test\r\nSubject: Re: Ferry\r\n${fields}\r\n\r\nYes\r\n`;
  await trial.imap.append('Sent', answer, ['\\Seen']);
  await trial.idOf('Re: Ferry');
  const sql = 'SELECT thread_id FROM message WHERE message_id = ?';
  const { thread_id: threadId } = trial.readStore<{ thread_id: string }>(sql, [question])[0]!;
  // Both letters must share the conversation, or the steps could not show that the one in Sent is
  // left where it is.
  assert.equal(refsOf(threadId).length, 2);

  /** The folders of both letters on the server, and of the first as its user sees it. */
  const places = async () => {
    // Folder names are sorted, so the order in which the server gives them does not matter.
    const folders = async (subject: string) =>
      Object.keys(await trial.onServer(subject))
        .sort()
        .join();
    return `${await folders('Ferry')} / ${await folders('Re: Ferry')} / ${trial.inStore('Ferry')}`;
  };
  const soon = (name: string, wanted: string) => until(`${name}: ${wanted}`, async () => (await places()) === wanted);

  const work = '{"custom":"Work"}';
  // The question starts in INBOX and Work. Moving it to Work leaves Work alone, and since it lay
  // there before, the way back is a copy into the Inbox, not a move. Labelling adds Work to the
  // answer too, and undoing must take it from the answer but not from the question, which had it
  // already.
  const steps: [name: string, listFolder: FolderRole | null, act: (triage: Triage) => void, then: string][] = [
    ['archived', 'inbox', (t) => t.run('archive', [threadId]), `Archive,Work / Sent / [${work},"archive"]`],
    ['archived from a view', null, (t) => t.run('archive', [threadId]), `Archive,Work / Sent / [${work},"archive"]`],
    ['deleted', 'inbox', (t) => t.run('delete', [threadId]), `Trash,Work / Sent / [${work},"trash"]`],
    [
      'moved',
      'inbox',
      (t) => t.run('move', [threadId], { to: { custom: 'Play' } }),
      `Play,Work / Sent / [{"custom":"Play"},${work}]`,
    ],
    [
      'moved to where it lay',
      'inbox',
      (t) => t.run('move', [threadId], { to: { custom: 'Work' } }),
      `Work / Sent / [${work}]`,
    ],
    [
      'labelled',
      'inbox',
      (t) => t.run('label', [threadId], { label: { role: { custom: 'Work' }, name: 'Work' } }),
      `INBOX,Work / Sent,Work / ["inbox",${work}]`,
    ],
    [
      'snoozed',
      'inbox',
      (t) => t.run('snooze', [threadId], { wakeAt: new Date(Date.now() + 3_600_000) }),
      'INBOX,Work / Sent / []',
    ],
    ['junk', 'inbox', (t) => t.run('spam', [threadId]), `Junk,Work / Sent / [${work},"spam"]`],
  ];
  const inInbox = `INBOX,Work / Sent / ["inbox",${work}]`;
  // Taken from the last step, so the junk step has to stay at the end of the table.
  const inJunk = steps.at(-1)![3];
  await soon('at first', inInbox);
  // Each step starts from what the one before has restored, so the wait for inInbox both proves
  // the undo and prepares the next step.
  for (const [name, listFolder, act, then] of steps) {
    const triage = triageOf(listFolder);
    act(triage);
    // The action has to have arrived before it is taken back, or the wait for inInbox could pass
    // on the untouched state.
    await soon(name, then);
    triage.undoLast();
    await soon(`${name} and taken back`, inInbox);
  }
  triageOf('inbox').run('spam', [threadId]);
  await soon('junk', inJunk);
  // The letter now carries Work and spam. The undo names spam as the folder to return to, so Work
  // isn't taken for its origin.
  const triage = triageOf('spam');
  triage.run('spam', [threadId], { isJunk: false });
  await soon('not junk', inInbox);
  triage.undoLast();
  await soon('junk after all', inJunk);
});
