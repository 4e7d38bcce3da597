/** Labels on a real server that lays its folders out as Google does, with a copy of a message in each. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { LocalRuleActions } from '../../src/engine/rules.ts';
import { startCommandRelay } from '../../tools/commandRelay.ts';
import { GOOGLE_FOLDERS } from '../../tools/mailServer.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

/**
 * All tests share this one trial, and each calls `begin` before it does anything else.
 */
const trial = new MailTrial({ specialFolders: GOOGLE_FOLDERS });
const ALL_MAIL = '[Gmail]/All Mail';
const done = { ok: true, error: null };

test('a label goes without the mail that bears it', async ({ onTestFinished }) => {
  // Commands to the server pass through the relay, so that the test can have a single one refused
  // later on.
  const relay = await startCommandRelay(trial.server);
  onTestFinished(relay.close);
  await trial.begin({ imap: { port: relay.port } });
  // It has the name of what is an archive elsewhere.
  for (const name of ['Clients', 'Archive']) assert.deepEqual(await trial.run({ op: 'create_folder', name }), done);
  // The last stands for mail that is not known to lie anywhere else.
  const places = { both: [ALL_MAIL, 'Clients', 'Archive'], labelled: [ALL_MAIL, 'Clients'], single: ['Clients'] };
  // Copies go straight into the mailboxes, past the program under test. Only "both" keeps its copy
  // in the Inbox, so "labelled" ends in All Mail and Clients, and "single" in Clients alone.
  for (const [subject, paths] of Object.entries(places)) {
    await trial.receive(subject);
    await trial.inMailbox('INBOX', async () => {
      for (const path of paths) await trial.imap.messageCopy({ subject }, path);
      if (subject !== 'both') await trial.imap.messageDelete({ subject });
    });
  }
  await trial.look();
  const shown = () => Object.keys(places).map((subject) => trial.inStore(subject));
  await until('the labels show', () => trial.inStore('single') === '[{"custom":"Clients"}]');
  const labelled = [
    '["inbox",{"custom":"Archive"},{"custom":"Clients"},"archive"]',
    '[{"custom":"Clients"},"archive"]',
    '[{"custom":"Clients"}]',
  ];
  assert.deepEqual(shown(), labelled);

  // By the time DELETE is sent, "single" has already been moved to All Mail, as the store knows no
  // other place for it. The refusal is an answer, so the held return is released and the message
  // has to be back in Clients.
  relay.decide = (command) => (command.startsWith('DELETE') ? { refusal: 'not today' } : undefined);
  assert.equal((await trial.run({ op: 'delete_folder', key: 'Clients' })).ok, false);
  assert.deepEqual(Object.keys(await trial.onServer('single')), ['Clients']);
  assert.deepEqual(shown(), labelled);
  // Without this the deletions below would be refused as well.
  relay.decide = () => undefined;

  for (const key of ['Clients', 'Archive']) assert.deepEqual(await trial.run({ op: 'delete_folder', key }), done);
  const left = async () => {
    const found = await Promise.all(Object.keys(places).map((subject) => trial.onServer(subject)));
    return found.map((one) => Object.keys(one).sort());
  };
  // Only "single" had to be moved; the other two lay in All Mail from the start. Sorting puts
  // INBOX first, because "I" comes before "[".
  assert.deepEqual(await left(), [['INBOX', ALL_MAIL], [ALL_MAIL], [ALL_MAIL]]);
  assert.deepEqual(shown(), ['["inbox","archive"]', '["archive"]', '["archive"]']);
  assert.deepEqual(
    (await trial.imap.list()).map(({ path }) => path).filter((path) => !path.startsWith('[Gmail]')),
    ['INBOX'],
  );
});

test('the catalog names the labels of the user, also without a connection', async () => {
  await trial.begin();
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Ships' }), done);
  // The parent has to come first: `create` answers not_found for one that the store does not list.
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Hulls', parent: 'Ships' }), done);
  await trial.start(OFFLINE);
  const answer = await trial.engine.ask({ command: 'list_label_catalog', account_id: trial.accountId });
  // The id of a nested label is its whole path, here "Ships/Hulls".
  const labels = ['Ships', 'Ships/Hulls'].map((name) => ({ id: name, name }));
  assert.partialDeepStrictEqual(answer, { event: 'label_catalog', catalog: { kind: 'gmail', labels } });
});

test('a rule gives new mail a label, and leaves it where it is', async () => {
  await trial.begin();
  assert.deepEqual(await trial.run({ op: 'create_folder', name: 'Boats' }), done);
  const rule = { name: 'Boats', enabled: true, position: 0, conditions: { from: ['bob@two.test'] } };
  const save = (actions: LocalRuleActions) =>
    trial.engine.ask({ command: 'upsert_local_rule', account_id: trial.accountId, rule: { ...rule, actions } });
  // The rule has to be there before the mail arrives, as it is tried on new mail.
  await save({ add_label: { custom: 'Boats' } });
  await trial.receive('Hull');
  // Two places mean that the label was added; a move would have left one. The next line checks
  // which two they are.
  await until('it has the label', async () => Object.keys(await trial.onServer('Hull')).length === 2);
  assert.deepEqual(Object.keys(await trial.onServer('Hull')).sort(), ['Boats', 'INBOX']);
  assert.deepEqual(trial.inStore('Hull'), '["inbox",{"custom":"Boats"}]');
});
