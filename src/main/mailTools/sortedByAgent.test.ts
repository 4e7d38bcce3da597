/** An agent sorts the mail of a real server, whose bins have names of their own. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import type { IntentPreviewToken } from '../../engine/tasks.ts';
import { MailTrial } from '../../../tools/mailTrial.ts';
import type { MailCalendarStore } from './platformBackedCalendarStore.ts';
import { EngineMailImapStore } from './engineStore.ts';
import { MailToolExecutor } from './executor.ts';

/**
 * The German folder names say nothing by themselves. The bin, the junk folder and the archive can
 * be told only by the special-use flag given beside each.
 */
const trial = new MailTrial({ specialFolders: { Papierkorb: '\\Trash', Reklame: '\\Junk', Ablage: '\\Archive' } });

test('a message that an agent names by its id alone is marked, set aside and archived, and never deleted', async () => {
  await trial.begin();
  const message_id = await trial.receive('Lunch');
  // The store gets the trial's own engine behind its command port, so each command ends in a real
  // change on the trial server.
  const port = { sendCommand: (command: Parameters<typeof trial.engine.ask>[0]) => trial.engine.ask(command) };
  const asked: string[] = [];
  // Says yes each time and notes the tool, so that the list shows which calls went as far as
  // asking.
  const confirm = async (tool: string) => {
    asked.push(tool);
    return 'yes' as IntentPreviewToken;
  };
  const foldersForAccount = async () => trial.readStore<FolderTreeNode>('SELECT * FROM account_folder', []);
  const store = new EngineMailImapStore(port, () => 0, undefined, { automated: true });
  const executor = new MailToolExecutor(store, {} as MailCalendarStore, { confirm }, null, { foldersForAccount });
  let requests = 0;
  // The caller's arguments are spread after message_id, so a case can replace it, as "m0" does
  // below. Each call has a new id and a minute until it expires.
  const run = async (tool: string, args: object = {}) => {
    const expires_at = new Date(Date.now() + 60_000).toISOString();
    const request = { id: `r${(requests += 1)}`, correlation_id: '', tool_use_id: '', surface: 'mail' } as const;
    const { error } = await executor.execute({ ...request, tool, args: { message_id, ...args }, expires_at });
    return error ?? 'done';
  };

  assert.equal(await run('mail_flag', { flagged: true }), 'done');
  // Moving or labelling into the bin or the junk folder is turned down, and the answer names
  // mail_quarantine as the way to go.
  assert.match(await run('mail_move', { to: { custom: 'Papierkorb' } }), /mail_quarantine/);
  assert.match(await run('mail_label', { label: { custom: 'Reklame' } }), /mail_quarantine/);
  assert.match(await run('mail_archive', { account_id: 'acc:eve@evil.example' }), /another account/);
  assert.match(await run('mail_archive', { message_id: 'm0' }), /not on this computer/);
  // The flag needs no yes, and the four refusals came before anybody was asked. The server agrees:
  // the message is still in INBOX, with the flag alone changed.
  assert.deepEqual(asked, []);
  assert.deepEqual(await trial.onServer('Lunch'), { INBOX: '\\Flagged' });

  // The same message_id still finds the message after each move, and the \Flagged mark travels
  // with it.
  assert.equal(await run('mail_quarantine'), 'done');
  assert.deepEqual(await trial.onServer('Lunch'), { 'Tavren Quarantine': '\\Flagged' });
  assert.equal(await run('mail_archive'), 'done');
  // Archiving ends in Ablage, the folder that the server flags as \Archive, and not in one named
  // after the tool.
  assert.deepEqual(await trial.onServer('Lunch'), { Ablage: '\\Flagged' });
  // The list is complete: one question for each of the two moves that were done, and none for the
  // rest.
  assert.deepEqual(asked, ['mail_quarantine', 'mail_archive']);
});
