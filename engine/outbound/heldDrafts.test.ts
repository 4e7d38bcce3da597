/*
 * Checks that the raw export of a shown draft gives back exactly the bytes last saved, whether or
 * not the server has them. `letter` builds those bytes, `save` stores them under one fixed draft
 * id, and `source` finds the shown row by its subject and asks the engine for its content. The
 * steps build on each other: two versions are read before the upload is awaited, and the second is
 * read again after an offline start.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

const trial = new MailTrial();

const letter = (text: string) =>
  `From: alice@localhost\r\nSubject: Kites\r\nMessage-ID: <tavren-draft-id.d-1@localhost>\r\n\r\n${text}\r\n`;
const save = (text: string) => trial.run({ op: 'save_draft', draft_id: 'd-1', rfc822: letter(text) });

/**
 * Waits for exactly one row, so two versions shown side by side do not count. An error is returned
 * in place of the text, so the comparison fails and shows it.
 */
async function source(): Promise<string> {
  const find = () => trial.readStore<{ message_id: string }>(`SELECT message_id FROM message WHERE subject = 'Kites'`);
  await until('the draft is shown', () => find().length === 1);
  const { message_id } = find()[0]!;
  const ask = { command: 'export_raw_message', account_id: trial.accountId, message_id } as const;
  const { data_base64, error } = (await trial.engine.ask(ask)) as EventOf<'raw_message_result'>;
  return error ?? Buffer.from(data_base64, 'base64').toString();
}

test('a draft that was written here can be opened before the server has it, and without a connection', async () => {
  await trial.begin();
  await trial.look();
  await save('one');
  assert.equal(await source(), letter('one'));
  await save('two');
  assert.equal(await source(), letter('two'));
  await trial.engine.afterRests(
    'the server has it',
    async () => (await trial.onServer('Kites'))['Drafts'] !== undefined,
  );
  await trial.look();
  await trial.start(OFFLINE);
  assert.equal(await source(), letter('two'));
});
