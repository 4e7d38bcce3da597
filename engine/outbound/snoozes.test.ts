import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import { setStarred, snooze } from '../../src/engine/tasks.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

// An engine and a server are started, and a busy computer needs long for that.
vi.setConfig({ testTimeout: 90_000 });

const trial = new MailTrial();

test('a snoozed message wakes up in the Inbox and keeps its other folders', async () => {
  await trial.begin();
  await trial.run({ op: 'create_folder', name: 'Work' });
  const id = await trial.receive('Rope');
  await trial.run({ op: 'add_label', message_id: id, label: { custom: 'Work' } });
  await trial.run(snooze(id, new Date(Date.now() + 500)));
  await until('it is awake', () => trial.inStore('Rope') === '["inbox",{"custom":"Work"}]');
  await trial.run(setStarred(id, true));
  assert.deepEqual(await trial.onServer('Rope'), { INBOX: '\\Flagged', Work: '\\Flagged' });
});
