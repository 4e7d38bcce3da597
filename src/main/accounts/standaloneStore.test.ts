/*
 * Puts good, untidy and unusable records into a store whose settings already hold an entry with an
 * unknown provider. It then checks the cleaned list, the summaries made from it and the keys left
 * after a removal.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MemoryStore } from '../settings/persistentStore.ts';
import {
  type StandaloneAccountRecord,
  standaloneAccountsAsSummaries,
  StandaloneAccountStore,
} from './standaloneStore.ts';

const bo: StandaloneAccountRecord = {
  accountId: 'acc:bo',
  email: 'bo@work.example',
  displayName: 'Bo',
  provider: 'm365',
};

test('accounts keep their order, in a clean form, beside entries that this build cannot read', () => {
  const settings = new MemoryStore();
  // This provider fails the schema, so list() leaves the entry out, while put() and remove() carry
  // it along.
  settings.set('accounts.standalone', { 'acc:new': { email: 'n@work.example', provider: 'another' } });
  const store = new StandaloneAccountStore(settings);
  const ada: StandaloneAccountRecord = { ...bo, accountId: 'acc:ada', mailboxAddress: ' Team@Work.example ' };
  assert.equal(store.put(bo), true);
  assert.equal(store.put({ ...ada, displayName: 'x'.repeat(400) }), true);
  // Writing an existing id again keeps its place, so bo stays before ada. The empty name becomes
  // null and the malformed mailbox address is dropped, not the record.
  assert.equal(store.put({ ...bo, displayName: '', mailboxAddress: 'no address' }), true);
  // The blank address trims to nothing, and without an address there is no record.
  assert.equal(store.put({ ...bo, email: ' ' }), false);
  assert.equal(store.put({ ...bo, provider: 'proton' as 'google' }), false);
  assert.deepEqual(store.list(), [
    { ...bo, displayName: null },
    { ...ada, displayName: 'x'.repeat(320), mailboxAddress: 'team@work.example' },
  ]);
  assert.deepEqual(standaloneAccountsAsSummaries(store.list())[0], {
    account_id: 'acc:bo',
    email: 'bo@work.example',
    display_name: null,
    source: 'local',
    oauth_provider: 'm365',
    oauth_login_email: 'bo@work.example',
  });
  assert.equal(store.remove('acc:bo'), true);
  // The entry is gone by now, so nothing is written.
  assert.equal(store.remove('acc:bo'), false);
  assert.deepEqual(Object.keys(settings.get('accounts.standalone', {}) as object), ['acc:new', 'acc:ada']);
});
