/*
 * Checks what a list without rows says of itself. Each case lays a few changed facts over a common
 * base and compares only the `kind` that comes out. The last two tests cover the choice of
 * mailboxes that a folder waits for, and the failures that are named.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { conditionOfList, listedMailboxes, unreadMailboxes, type ListFacts } from './listCondition.ts';

const [A, B] = ['acc:a', 'acc:b'];
/**
 * Both mailboxes were read and nothing else is set, so these facts pass every earlier check and
 * end at 'folder_empty'. Whatever a case adds is therefore what changes the answer.
 */
const facts: ListFacts = {
  accounts: [
    { accountId: A, displayName: 'Harbour' },
    { accountId: B, displayName: 'Private' },
  ],
  inventory: 'connected',
  statusByAccount: { [A]: 'empty', [B]: 'empty' },
  folder: { label: 'Inbox', role: 'inbox' },
};
/**
 * Both reads failed, but neither mailbox was ever synchronised, so they count as waiting and not
 * as failed. The key alone decides that: null only says that nothing is known to be in the way.
 */
const noReader = { statusByAccount: { [A]: 'error', [B]: 'error' }, unsynced: { [A]: null, [B]: null } } as const;

/**
 * A changed fact replaces the whole value and is not merged into it. With `statusByAccount: { [A]:
 * 'empty' }`, B has no status left, which counts as loading.
 */
const cases: [name: string, more: Partial<ListFacts>, kind: string][] = [
  ['mailboxes that were read and hold nothing are empty', {}, 'folder_empty'],
  ['one that failed is never called empty', { statusByAccount: { [A]: 'empty', [B]: 'error' } }, 'read_failed'],
  ['nor is one that is still being read', { statusByAccount: { [A]: 'empty' } }, 'loading'],
  ['nor one that has never been synchronised', { unsynced: { [B]: null } }, 'syncing'],
  ['nor a folder that the first synchronisation may not have reached', { fetching: { [B]: null } }, 'unfetched'],
  ['without any reader, mail is on its way', noReader, 'syncing'],
  [
    'with a lapsed session too, the cloud is out of reach',
    { ...noReader, isSessionUsable: false },
    'cloud_unreachable',
  ],
  [
    'so it is where every failure is a sign-in',
    { statusByAccount: { [A]: 'error', [B]: 'empty' }, failureKindByAccount: { [A]: 'signed_out' } },
    'cloud_unreachable',
  ],
  ['nobody has no mailbox before a list has said so', { accounts: [], inventory: 'unknown' }, 'syncing'],
  ['then there is none', { accounts: [], inventory: 'zero' }, 'no_accounts'],
  ['a search that goes on has found nothing yet', { search: { term: 'x', isOver: false } }, 'searching'],
  ['one that is over has found nothing', { search: { term: 'x', isOver: true } }, 'search_empty'],
  ['a filter hides all', { filter: 'unread' }, 'filter_empty'],
  ['one mailbox among several', { isAccountChosen: true }, 'account_filtered_empty'],
  ['what the store knows about a folder', { notice: 'elsewhere' }, 'notice'],
];

test('a list says why it has no rows, and calls nothing empty that was not read', () => {
  for (const [name, more, kind] of cases) assert.equal(conditionOfList({ ...facts, ...more }).kind, kind, name);
});

test('a folder of several mailboxes waits neither for one that lacks it nor for one in the cloud, which it names', () => {
  const [own, without, inCloud] = [A, B, 'platform:7'].map((accountId) => ({ accountId, displayName: accountId }));
  const statusByAccount = { [A]: 'empty' } as const;
  // B has no status here, so it is in neither list. If it stayed among the accounts, its missing
  // status would read as loading and the folder would never be called empty.
  const { listed, leftOut } = listedMailboxes([own!, without!, inCloud!], statusByAccount);
  assert.deepEqual([listed, leftOut], [[own], [inCloud]]);
  assert.equal(conditionOfList({ ...facts, accounts: listed, statusByAccount }).kind, 'folder_empty');
});

test('above the rows of others stand the mailboxes that failed, and none that has just been added', () => {
  // The later `unsynced` replaces the one in `noReader`, so only B still counts as never
  // synchronised. A is left as the one failure, of kind 'unknown' since no failure kind is given.
  const failed = unreadMailboxes({ ...facts, ...noReader, unsynced: { [B]: null } });
  assert.deepEqual(failed, [{ accountId: A, name: 'Harbour', kind: 'unknown' }]);
});
