/*
 * Checks the sidebar's extra views, the text of its counts and the marks beside its folders.
 * Accounts are given as bare metas, lettered by position, and each resulting row is flattened to
 * one string of label, account letters and count. The marks are flattened likewise to look, text
 * and spoken name, so each expectation can be compared as plain text.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { markOfFolder } from './countMark.ts';
import type { SidebarAccountMeta } from './sidebarMeta.ts';
import { buildSidebarViews, countText, formatSidebarCount } from './sidebarViews.ts';

/**
 * Accounts are named a, b and c by their index, so a case can hold three metas at most.
 */
const rowsOf = (metas: SidebarAccountMeta[]) =>
  buildSidebarViews(metas.map((meta, index) => ({ accountId: 'abc'[index]!, meta }))).map(
    ({ label, accountIds, count }) => `${label} ${accountIds.join('')} ${count}`,
  );

test('a view is there where it leads somewhere, and counts what is known', () => {
  const gmail = { labelCatalogKind: 'gmail' } as const;
  const viewCounts = [
    { view: 'important', total: 9, unread: 2 },
    { view: 'category:CATEGORY_SOCIAL', total: 4, unread: 3 },
    { view: 'category:CATEGORY_FORUMS', total: 0, unread: 0 },
  ] as const;
  assert.deepEqual(rowsOf([]), []);
  // With no Gmail account, Important and the categories have no members and drop out. Snoozed
  // lists only b and c, whose counts are above zero.
  assert.deepEqual(rowsOf([{ snoozedCount: 0 }, { snoozedCount: 1 }, { snoozedCount: 1 }]), [
    'Starred abc null',
    'Snoozed bc null',
    'All Mail abc null',
  ]);
  const counted = { ...gmail, viewCounts: [...viewCounts] };
  // Unread mail is summed, not totals: 2 + 2 for Important, 3 + 3 for Social. Forums holds nothing
  // in either account, so it has no row.
  assert.deepEqual(rowsOf([counted, counted]), [
    'Starred ab null',
    'Important ab 4',
    'All Mail ab null',
    'Social ab 6',
  ]);
  // The second account's counts are missing, which makes Important unknown. Social lists only
  // accounts known to hold mail there, so it stays at 3 for a alone.
  assert.deepEqual(rowsOf([counted, gmail]), [
    'Starred ab null',
    'Important ab unknown',
    'All Mail ab null',
    'Social a 3',
  ]);
});

test('numbers are written in full while they can be read at a glance', () => {
  assert.deepEqual([1, 999, 1000, 54_107, 99_999, 100_000, 2_500_000, -3, 41.9, Number.NaN].map(formatSidebarCount), [
    '1',
    '999',
    '1,000',
    '54,107',
    '99,999',
    '99k+',
    '99k+',
    '0',
    '41',
    '0',
  ]);
  assert.deepEqual([null, 0, -1, 12_840, 'unknown' as const].map(countText), ['', '', '', '12,840', '—']);
});

test('only the Inbox is loud', () => {
  const mark = (role: string, more = {}, isMain = true) => {
    const wellKnown = ['inbox', 'sent', 'drafts', 'trash'].includes(role);
    const folder = { role, total: 7, unread: 1200, wellKnown, selectable: true, ...more };
    const found = markOfFolder(folder, isMain);
    return found && `${found.look} ${found.text} (${found.name})`;
  };
  // Spread over the folder last, so the numbers stay set and the mark has to ignore them.
  const unknown = { countUnknown: true };
  assert.deepEqual(
    [
      mark('inbox'),
      mark('inbox', {}, false),
      mark('drafts'),
      mark('sent'),
      mark('trash', unknown),
      mark('Clients'),
      mark('Clients', { unread: 0 }),
      ...['inbox', 'drafts', 'Clients'].map((role) => mark(role, unknown)),
    ],
    [
      'loud 1,200 (1,200 unread)',
      'quiet 1,200 (1,200 unread)',
      'quiet 7 (7 drafts)',
      null,
      null,
      'dot  (1,200 unread)',
      null,
      ...Array<string>(3).fill('quiet — (count unavailable)'),
    ],
  );
});
