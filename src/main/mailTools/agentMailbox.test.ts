/** What an agent reads, sorts and composes, from its call to the mail server. */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'vitest';
import { MailTrial } from '../../../tools/mailTrial.ts';
import { keyringFor } from '../../../tools/storeWriter.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import { QUARANTINE_FOLDER } from '../../engine/tasks.ts';
import { LiveReaderHost } from '../reader/liveReaderHost.ts';
import { createMailSearch } from '../search/mailSearch.ts';
import { EngineMailImapStore } from './engineStore.ts';
import { ReaderBackedMailStore } from './readerStore.ts';

const trial = new MailTrial();

test('mail is found, read, marked and laid aside, and a composed draft lies in Drafts', async () => {
  await trial.begin();
  await trial.receive('Kites');
  const account_id = trial.accountId;
  const reader = new LiveReaderHost({
    env: {},
    daemonDbPath: join(trial.folder, 'mail.sqlite'),
    readerOptions: { keyring: keyringFor('ab'.repeat(32)) },
  });
  // Commands for the engine go straight to the trial's own, so writes pass through it while reads
  // come from the reader opened on mail.sqlite.
  const port = { sendCommand: (command: ClientCommand) => trial.engine.ask(command) };
  const store = new ReaderBackedMailStore({
    reader,
    writes: new EngineMailImapStore(port, () => 0, undefined, { automated: true }),
    // The account lister arrives with each call, so the search is built anew inside the function.
    search: (args, listAccountIds) => createMailSearch({ reader, listAccountIds, meaning: () => ({}) })(args),
  });

  const { threads } = await store.searchMessages({ query: 'kites' });
  const [{ thread_id }] = threads as [{ thread_id: string }];
  const { message } = await store.getMessage({ account_id, thread_id });
  const { message_id, body_text } = message as { message_id: string; body_text: string };
  assert.equal(body_text.trim(), 'Hello');
  // The first read named a thread and this one names a message; both must give the same message.
  assert.deepEqual((await store.getMessage({ account_id, message_id })).message, message, 'its id alone is enough');

  const wanted = { account_id, message_id };
  assert.equal((await store.markRead(wanted))['ok'], true);
  const aside = await store.quarantine(wanted, (id) => reader.foldersForAccount(id), QUARANTINE_FOLDER);
  // The second true shows that the quarantine folder did not exist before and was made by this
  // very call.
  assert.deepEqual([aside['ok'], aside['folder_created']], [true, true], JSON.stringify(aside));
  // An ok from the store is not taken as proof, so the test waits until the server shows the
  // message. The flags must equal \Seen exactly, which shows that the earlier markRead reached the
  // server too and survived the move.
  await trial.engine.afterRests('it lies there', async () => {
    return (await trial.onServer('Kites'))[QUARANTINE_FOLDER] === '\\Seen';
  });
  // One key alone means that the message was moved and not copied.
  assert.deepEqual(Object.keys(await trial.onServer('Kites')), [QUARANTINE_FOLDER]);

  const composed = await store.composeDraft({
    account_id,
    to: 'bob@two.test',
    subject: 'Grüße',
    body: 'Schöne Drachen!',
  });
  assert.equal(composed['ok'], true, JSON.stringify(composed));
  // Only the presence of the folder is tested here, whatever flags the draft carries.
  await trial.engine.afterRests('the draft is there', async () => 'Drafts' in (await trial.onServer('Grüße')));
  reader.close();
});
