/*
 * Runs the removal warning against a stub bridge, one table row per situation. Each row gives the
 * scheduled sends, the Outbox and a pattern for the result. The small builders fill in just the
 * fields a row needs, and their casts cover the rest.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { DRAFT_CHANGED, type OutboxItem, type ScheduledSend } from '../../../bridge/outbox.ts';
import { unsentLettersWarning } from './unsentLetters.ts';

const jobs = (...states: string[]) => states.map((state) => ({ account_id: 'a', state }) as ScheduledSend);
const items = (...statuses: string[]) => statuses.map((status) => ({ accountId: 'a', status }) as OutboxItem);
const elsewhere = { accountId: 'b', status: 'queued' } as OutboxItem;
const written = { accountId: 'a', status: 'held', error: DRAFT_CHANGED } as OutboxItem;

/**
 * A null Outbox makes the stub throw. The first row mixes in a queued item of account b, which
 * would count as 1 message if accounts were not compared.
 */
const cases: [name: string, sends: ScheduledSend[], outbox: OutboxItem[] | null, said: RegExp][] = [
  ['nothing waits', jobs('not_sent', 'uncertain'), [elsewhere, ...items('uncertain', 'sending')], /^null$/],
  ['one was written on', jobs(), [written], /^1 message in the Outbox will not be sent\./],
  ['one of each', jobs('scheduled'), items('queued'), /^1 scheduled message and 1 message in the Outbox will not be/],
  ['several wait for their user', [], items('failed', 'held'), /^2 messages in the Outbox will not be sent\./],
  ['nobody can count them', jobs(), null, /^Scheduled messages and those in the Outbox will not be sent\./],
];

test.for(cases)('whoever removes a mailbox hears what will not be sent: %s', async ([, sends, outbox, said]) => {
  const bridge = {
    listScheduledSends: async () => ({ ok: true, sends }) as const,
    async outboxList() {
      if (!outbox) throw new Error('unreadable');
      return outbox;
    },
  };
  // String turns a null result into "null", so the first row can use a pattern too.
  assert.match(String(await unsentLettersWarning(bridge, 'a')), said);
});
