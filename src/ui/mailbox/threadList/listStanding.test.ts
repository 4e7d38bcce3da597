/*
 * Checks what a list says of itself beside its rows, by calling standingOfList, conditionOfList
 * and extentOf on plain objects, without drawing anything. The first three tests lay a few changed
 * fields over one shared list of two mailboxes, one of them read in the cloud, and compare only
 * the facts they are about. The last one does the same with a small read result for extentOf.
 * Where cases stand in a table, their name is the message of a failed assertion.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { AccountHealth } from '../../accountStatus/accountHealth.ts';
import type { ListScopeSelection } from '../listScope.ts';
import { conditionOfList } from './listCondition.ts';
import { extentOf, standingOfList, type ListInView } from './listStanding.ts';

const [OWN, CLOUD] = ['acc:a', 'platform:7'];
/**
 * The display name is the id itself, so the expected notices can name 'platform:7'.
 */
const accountOf = (accountId: string) => ({ accountId, displayName: accountId }) as AccountSummary;
const healthOf = (more: Partial<AccountHealth>) => ({ kind: 'ok', lastSyncedAt: 1, ...more }) as AccountHealth;
/**
 * With null the folder is that of several mailboxes, with an id that of one. There is no view, so
 * only the role can make it an archive.
 */
const sentOf = (accountId: string | null) =>
  ({ accountId, item: { label: 'Sent', role: 'sent' } }) as unknown as ListScopeSelection;
const mail = { statusByAccount: { [OWN]: 'empty' }, failureKindByAccount: {}, notice: null, hasMore: false } as const;
/**
 * No selection means the Inbox, and search rows of null mean no search. rowCount is set by hand
 * and need not agree with the search rows, because standingOfList only asks whether those are
 * null.
 */
const inView: ListInView = {
  accounts: [OWN, CLOUD].map(accountOf),
  accountIds: [OWN, CLOUD],
  accountFilter: null,
  accountStatuses: new Map([[OWN, healthOf({})]]),
  knownAccountCount: 2,
  sessionUsable: undefined,
  trees: { byAccount: {} },
  selection: null,
  filter: 'all',
  term: '',
  mail,
  search: { rows: null, isOver: false },
  rowCount: 3,
  now: 0,
};

test('a list names the mail that the cloud keeps from it in one place: below its rows, or where they would be', () => {
  // With both mailboxes in scope one is left out of Sent, so the foot tells it. With the cloud's
  // alone, one of one is left out, and the notice stands in place of the rows instead.
  const cases: [name: string, more: Partial<ListInView>, atFoot: string | undefined, inPlaceOfRows: string | null][] = [
    ['an Inbox lacks none', {}, undefined, null],
    ['a folder of several mailboxes', { selection: sentOf(null) }, 'mailboxes', null],
    ['one of a single mailbox', { selection: sentOf(OWN) }, undefined, null],
    [
      'a search says itself where it looked',
      { selection: sentOf(null), search: { rows: [], isOver: true } },
      undefined,
      null,
    ],
    [
      'nothing but what the cloud keeps',
      { selection: sentOf(null), accountIds: [CLOUD], rowCount: 0 },
      undefined,
      'The Tavren cloud shows only the Inbox of platform:7.',
    ],
    ['starred mail', { filter: 'flagged' }, 'stars', null],
    ['no starred mail', { filter: 'flagged', rowCount: 0 }, undefined, null],
  ];
  for (const [name, more, atFoot, inPlaceOfRows] of cases) {
    const { missingAtFoot, facts } = standingOfList({ ...inView, ...more });
    // The two columns differ in how they say nothing: a missing foot becomes undefined by the
    // optional chaining, while the notice stays null. The strict comparison tells them apart.
    assert.deepEqual([missingAtFoot?.kind, facts.notice], [atFoot, inPlaceOfRows], name);
  }
  // The table does not look at filterNotice, which is where the missing stars are told once there
  // are no rows to stand below.
  const { facts } = standingOfList({ ...inView, filter: 'flagged', rowCount: 0 });
  assert.match(facts.filterNotice!, /tells no stars of platform:7/);
});

test('a search has found something, or nothing, once it is over and every mailbox could be read', () => {
  const failed = { ...mail, statusByAccount: { [OWN]: 'error' } } as const;
  // A count of 0 claims that nothing exists, so it needs every mailbox to have been read; with one
  // in error the result is null. Three rows are found whatever failed elsewhere.
  const cases: [name: string, more: Partial<ListInView>, foundCount: number | null][] = [
    ['no search', {}, null],
    ['one that goes on', { search: { rows: [], isOver: false } }, null],
    ['one that is over', { search: { rows: [], isOver: true } }, 3],
    ['nothing', { search: { rows: [], isOver: true }, rowCount: 0 }, 0],
    ['nothing where a mailbox failed', { search: { rows: [], isOver: true }, rowCount: 0, mail: failed }, null],
    ['something where a mailbox failed', { search: { rows: [], isOver: true }, mail: failed }, 3],
  ];
  for (const [name, more, foundCount] of cases) {
    assert.equal(standingOfList({ ...inView, ...more }).foundCount, foundCount, name);
  }
});

test('grey rows promise more mail only while a first synchronisation brings it', () => {
  const accountStatuses = new Map([[OWN, healthOf({ kind: 'syncing', isFirstSync: true })]]);
  // The given fields are spread last, so the second case can put the healthy status back.
  const promises = (more: Partial<ListInView>) => standingOfList({ ...inView, accountStatuses, ...more }).isMoreToCome;
  // The first case meets all the conditions, and each of the others breaks a single one.
  assert.deepEqual(
    [
      promises({}),
      promises({ accountStatuses: inView.accountStatuses }),
      promises({ mail: { ...mail, hasMore: true } }),
      promises({ search: { rows: [], isOver: false } }),
      promises({ filter: 'unread' }),
    ],
    [true, false, false, false, false],
  );
  // The mailbox reports 'empty' here, yet while its first synchronisation runs the list must count
  // as unfetched.
  const empty = standingOfList({ ...inView, accountStatuses, accountIds: [OWN], rowCount: 0 });
  assert.equal(conditionOfList(empty.facts).kind, 'unfetched');
});

test('what is missing from a part of a list may be in the rest', () => {
  const ends = { isFromEnd: true } as NonNullable<Parameters<typeof extentOf>[0]['ends']>;
  const read = { status: 'loaded', statusByAccount: {}, hasMore: true } as const;
  // More mail makes a part only of a list read from its end, so the first is 'all' and the second
  // 'part'. While loading, one mailbox that has answered, even with 'empty', lifts 'nothing' to
  // 'part'.
  assert.deepEqual(
    [
      extentOf(read),
      extentOf({ ...read, ends }),
      extentOf({ ...read, ends, hasMore: false }),
      extentOf({ ...read, status: 'loading' }),
      extentOf({ ...read, status: 'loading', statusByAccount: { [OWN]: 'empty', [CLOUD]: 'loading' } }),
      extentOf({ ...read, status: 'error' }),
    ],
    ['all', 'part', 'all', 'nothing', 'part', 'nothing'],
  );
});
