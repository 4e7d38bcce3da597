// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, configure, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ThreadRowVM } from '../viewModels.ts';
import { hoistPinnedRows, readMutedThreads, toggleMutedThread, writeMutedThreads } from '../viewPrefs/threadPrefs.ts';
import { boostVipRows, filterVipRows, toggleVipSender } from '../viewPrefs/vipSenders.ts';
import { filterThreadRows, readFolderListFilter, type FolderListFilter } from './listFilters.ts';
import { VirtualThreadList, type VirtualThreadListProps } from './VirtualThreadList.tsx';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The list asks how large it is, which no page without a window can tell.
beforeEach(() => {
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  localStorage.clear();
});

const row = (threadId: string, more: Partial<ThreadRowVM> = {}): ThreadRowVM => ({
  threadId,
  accountId: 'acc:a',
  from: `From ${threadId}`,
  fromEmail: `${threadId}@a.example`,
  monogram: 'F',
  subject: `About ${threadId}`,
  snippet: '',
  time: '12:00',
  iso: '2026-01-01T12:00:00Z',
  unread: false,
  starred: false,
  hasAttachment: false,
  importance: 'normal',
  messageCount: 1,
  inBrief: false,
  ...more,
});

function show(rows: ThreadRowVM[], more: Partial<VirtualThreadListProps> = {}) {
  const calls: string[] = [];
  const say = (name: string) => (what: string | string[]) => void calls.push(`${name} ${[what].flat().join(',')}`);
  render(
    <VirtualThreadList
      rows={rows}
      activeId={null}
      onOpen={say('open')}
      onArchive={say('archive')}
      onToggleStar={say('star')}
      onBulkArchive={say('archive all')}
      onBulkStar={say('star all')}
      onBulkMarkRead={say('read all')}
      {...more}
    />,
  );
  const list = screen.getByRole('listbox');
  return {
    calls,
    list,
    press: (...keys: string[]) => keys.forEach((key) => fireEvent.keyDown(list, { key })),
    cursor: () =>
      document.getElementById(list.getAttribute('aria-activedescendant')!)?.querySelector('.thread-subject > span')
        ?.textContent,
  };
}

test('keys walk the list, skip to what is unread, and act on the row that they stand on', () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id, { unread: 'bd'.includes(id) }));
  const { press, cursor, calls } = show(rows);
  const visited = ['n', 'n', 'n', 'p', 'p', 'j', 'ArrowUp', 'k', 'k'].map((key) => (press(key), cursor()));
  assert.deepEqual(
    visited,
    ['b', 'd', 'd', 'b', 'b', 'c', 'b', 'a', 'a'].map((id) => `About ${id}`),
  );
  press('s', 'e');
  assert.deepEqual([calls, cursor()], [['archive a', 'open b'], 'About b']);
  fireEvent.keyDown(screen.getByRole('listbox'), { key: 'e', metaKey: true });
  assert.equal(calls.length, 2);
});

test('what is selected is changed together, in the order of the list', () => {
  const { press, calls } = show([row('a', { messageCount: 3 }), row('b'), row('c')]);
  fireEvent.click(screen.getByRole('button', { name: 'Select About c' }));
  press('x');
  assert.ok(screen.getByRole('toolbar', { name: '2 selected' }));
  fireEvent.click(screen.getByRole('button', { name: 'Archive 2' }));
  assert.deepEqual([calls, screen.queryByRole('toolbar')], [['archive all a,c'], null]);
  assert.ok(screen.getByRole('button', { name: 'Archive conversation About a (3 messages)' }));
  fireEvent.click(screen.getByText('About a'));
  fireEvent.click(screen.getByText('About c'), { shiftKey: true });
  assert.ok(screen.getByRole('toolbar', { name: '3 selected' }));
});

test('of a thousand rows only those in view exist', () => {
  show(
    Array.from({ length: 1000 }, (_, index) => row(String(index))),
    { estimateRowHeight: 72 },
  );
  const shown = screen.getAllByRole('option').length;
  assert.ok(shown > 5 && shown < 100, String(shown));
});

test('an empty filter says what is missing', () => {
  show([], { listFilter: 'unread' });
  assert.ok(screen.getByText('No unread messages in this folder'));
  assert.equal(screen.getByRole('button', { name: 'Unread' }).getAttribute('aria-pressed'), 'true');
});

test('filters, pins and VIPs keep the order of the rest', () => {
  const rows = [
    row('a', { unread: true }),
    row('b', { starred: true }),
    row('c', { hasAttachment: true }),
    row('d', { fromEmail: null }),
  ];
  const ids = (list: readonly ThreadRowVM[]) => list.map(({ threadId }) => threadId).join('');
  const vips = toggleVipSender([], ' C@A.example ');
  const kept = (filter: FolderListFilter) => ids(filterThreadRows(rows, filter, vips));
  assert.deepEqual((['all', 'unread', 'flagged', 'has-attachment', 'vip'] as const).map(kept), [
    'abcd',
    'a',
    'b',
    'c',
    'c',
  ]);
  assert.equal(ids(hoistPinnedRows(rows, ['d', 'b', 'x'])), 'bdac');
  assert.equal(ids(boostVipRows(rows, vips, ({ fromEmail }) => fromEmail)), 'cabd');
  assert.deepEqual(
    filterVipRows(rows, [], ({ fromEmail }) => fromEmail),
    [],
  );
  assert.deepEqual(toggleVipSender(vips, 'c@a.EXAMPLE'), []);
});

test('a device remembers a bounded number of choices, and a broken storage costs nothing else', () => {
  const muted = Array.from({ length: 201 }, (_, index) => String(index)).reduce<string[]>(
    (list, id) => toggleMutedThread(list, id),
    [],
  );
  writeMutedThreads('acc:a', muted);
  assert.deepEqual([readMutedThreads('acc:a').length, readMutedThreads('acc:a')[0]], [200, '1']);
  localStorage.setItem('tavren.classic.folderListFilter.acc:a::inbox', 'nope');
  assert.equal(readFolderListFilter('acc:a', 'inbox'), 'all');
  const broken = { getItem: () => assert.fail(), setItem: () => assert.fail() };
  writeMutedThreads('acc:a', muted, broken);
  assert.deepEqual(readMutedThreads('acc:a', broken), []);
});

test('a choice in a row’s menu changes that row and opens nothing', async () => {
  const muted: string[] = [];
  const { calls } = show([row('a'), row('b')], { onToggleMute: (threadId) => muted.push(threadId) });
  fireEvent.keyDown(screen.getByRole('button', { name: 'More actions for About b' }), { key: 'Enter' });
  const item = await screen.findByRole('menuitem', { name: 'Mute About b' });
  fireEvent.keyDown(item, { key: 'e' });
  fireEvent.click(item);
  await vi.waitFor(() => assert.deepEqual(muted, ['b']));
  assert.deepEqual(calls, []);
});
