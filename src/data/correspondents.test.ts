/*
 * Checks that a participant whose email is the account's own id is left out both of the people
 * shown and of those who can be written to.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { addresseesOf, correspondentsOf } from './correspondents.ts';

test('the owner of a mailbox in the cloud is no correspondent, and nobody takes its id for an address', () => {
  const owner = { display_name: 'gina@mail.example', email: 'platform:7' };
  const carl = { display_name: 'Carl', email: 'carl@two.example' };
  const conversation = { account_id: 'platform:7', participants: [owner, carl] };
  assert.deepEqual(correspondentsOf(conversation), { people: [carl], isToThem: true });
  assert.deepEqual(addresseesOf(conversation), [carl]);
});
