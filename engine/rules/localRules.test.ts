/** On a real mail server, with the engine as a program that is killed, beside other programs of the same user. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import type { LocalRule } from '../../src/engine/rules.ts';
import { move } from '../../src/engine/tasks.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

const trial = new MailTrial();

type NewRule = Pick<LocalRule, 'conditions' | 'actions'> & Partial<LocalRule>;

async function save(rule: NewRule): Promise<string | null> {
  const whole = { name: 'A rule', enabled: true, position: 0, ...rule };
  const command = { command: 'upsert_local_rule', account_id: trial.accountId, rule: whole } as const;
  return ((await trial.engine.ask(command)) as EventOf<'task_result'>).error;
}

async function listed(): Promise<LocalRule[]> {
  const answer = await trial.engine.ask({ command: 'list_local_rules', account_id: trial.accountId });
  return (answer as EventOf<'local_rules'>).rules;
}

const deliver = (subject: string, from = 'Bob <bob@two.test>') =>
  trial.server.deliver('alice', `From: ${from}\nTo: alice@localhost\nSubject: ${subject}\n\n${subject}\n`);

const ruleErrors = () =>
  trial.engine.events.filter((event): event is EventOf<'local_rule_error'> => event.event === 'local_rule_error');

const lies = (subject: string, places: Record<string, string>) =>
  until(
    `${subject} lies in ${JSON.stringify(places)}`,
    async () => {
      const found = await trial.onServer(subject);
      return JSON.stringify(found) === JSON.stringify(places);
    },
    20_000,
  );

/** The Inbox as it is now has been seen, so that what comes from here on is new. */
async function beginWithOldMail(): Promise<void> {
  await trial.begin();
  await trial.look();
}

test('new mail is filed, marked and starred before anybody hears of it; old mail and what comes back stays', async () => {
  await trial.begin();
  await trial.imap.mailboxCreate('Bills').catch(() => {});
  const oldId = await trial.receive('Old invoice');
  await trial.look();
  await save({ conditions: { subject_contains: ['invoice'] }, actions: { move_to_folder: 'Bills', mark_read: true } });
  await save({ conditions: { from: ['bob@two.test'] }, actions: { star: true } });
  await deliver('Invoice 7');
  await deliver('Hello');
  await lies('Invoice 7', { Bills: '\\Seen' });
  await lies('Hello', { INBOX: '\\Flagged' });
  assert.deepEqual(await trial.onServer('Old invoice'), { INBOX: '' });
  const first = trial.engine.events
    .filter((event) => event.event === 'delta')
    .flatMap(({ added }) => added)
    .find(({ subject }) => subject === 'Invoice 7');
  assert.deepEqual([first?.labels, first?.unread_count], [[{ custom: 'Bills' }], 0]);

  const id = trial.readStore<{ message_id: string }>(`SELECT message_id FROM message WHERE subject = 'Invoice 7'`);
  await trial.run(move(id[0]!.message_id, 'inbox'));
  await trial.run(move(oldId, 'archive'));
  await trial.look();
  await trial.moveElsewhere('Old invoice', 'Archive', 'INBOX');
  await trial.look();
  await deliver('Later');
  await lies('Later', { INBOX: '\\Flagged' });
  assert.deepEqual(
    [await trial.onServer('Invoice 7'), await trial.onServer('Old invoice')],
    [{ INBOX: '\\Seen' }, { INBOX: '' }],
  );
});
