import assert from 'node:assert/strict';
import { test } from 'vitest';
import { compareNewestFirst } from '../../../data/live/listRules.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import { createRowKeeper } from './rowKeeper.ts';

const [A, CLOUD] = ['acc:a', 'platform:7'];
const mail = (thread_id: string, account_id: string, day: number) =>
  exampleHeader(thread_id, { account_id, last_message_at: `2027-01-0${day}T10:00:00.000Z` });

test('while a mailbox is read from another place its rows stay, and no longer', () => {
  const keeper = createRowKeeper();
  const take = (headers: ReturnType<typeof mail>[], waitsFor: string[] = [], listKey = 'inbox') =>
    keeper
      .take(headers, listKey, waitsFor, compareNewestFirst)
      .map(({ thread_id }) => thread_id)
      .join(' ');
  const own = mail('a', A, 2);
  assert.equal(take([mail('in cloud', CLOUD, 3), own]), 'in cloud a');
  assert.equal(take([own], [CLOUD]), 'in cloud a');
  assert.equal(take([mail('new', A, 4), own], [CLOUD]), 'new in cloud a');
  assert.equal(take([mail('here', CLOUD, 3), own]), 'here a');
  // Moved onto this computer, it has another name there.
  assert.equal(take([mail('here', 'acc:moved', 3), own], [CLOUD]), 'here a');
  assert.equal(take([], [CLOUD], 'another list'), '');
});
