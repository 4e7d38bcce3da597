/*
 * Runs small hand-made folder rows through the pure functions of folderNavigation.ts and compares
 * what a sidebar would draw. The flat list is built from counts alone. The tree is built from
 * nodes plus counts, then flattened into rows, which the table of cases reads as dashed text. No
 * state is shared between tests, so they may run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { FolderTreeNode } from '../threadLists.ts';
import { buildFolderNav, buildFolderTree, findTreeItem, flattenVisibleTree } from './folderNavigation.ts';

const count = (folder: string, total: number, unread = 0) => ({ folder, total, unread });
/**
 * By default a root whose role equals its key, hence a custom folder; `more` is spread last and
 * overrides any field.
 */
const node = (scope_key: string, more: Partial<FolderTreeNode> = {}): FolderTreeNode => ({
  scope_key,
  role: scope_key,
  display_name: scope_key.split('/').at(-1)!,
  parent: null,
  selectable: 1,
  sort_order: 0,
  ...more,
});
/**
 * The parent is all before the last slash, so P/AU/2026 hangs under P/AU; a key without a slash
 * would merely lose its last letter.
 */
const within = (scope_key: string, more: Partial<FolderTreeNode> = {}) =>
  node(scope_key, { parent: scope_key.slice(0, scope_key.lastIndexOf('/')), ...more });
/**
 * Flattening calls only `has`, so this stub opens every folder.
 */
const everything = { has: () => true } as unknown as ReadonlySet<string>;
const drawn = (nodes: FolderTreeNode[], options = {}) =>
  flattenVisibleTree(buildFolderTree(nodes, [], options), everything).map(
    ({ label, depth }) => `${'-'.repeat(depth)}${label}`,
  );

test('the flat list begins with the usual folders and lists every folder once', () => {
  // The two inbox rows add up to 6 and 2, NaN and -3 count as 0, and the blank key is dropped.
  // Keys are case-sensitive, so "Trash" is a custom folder beside the usual "trash".
  const counts = [
    count('Zebra', 0),
    count('trash', 2),
    count('inbox', 5, 1),
    count('Trash', 1),
    count('Alpha', 4, Number.NaN),
    count('sent', -3),
    count('  ', 9),
    count('inbox', 1, 1),
  ];
  const shown = (options?: { includeEmptyCustom: boolean }) =>
    buildFolderNav(counts, options).map(({ label, total, unread }) => `${label} ${total} ${unread}`);
  assert.deepEqual(shown(), ['Inbox 6 2', 'Sent 0 0', 'Trash 2 0', 'Alpha 4 0', 'Trash 1 0']);
  assert.equal(shown({ includeEmptyCustom: true }).at(-1), 'Zebra 0 0');
});

/**
 * In the loop, the walk up from b/c goes b, a and meets b again, so b becomes the root; row order
 * decides which.
 */
const trees: [name: string, nodes: FolderTreeNode[], lines: string[]][] = [
  [
    'the usual folders first, by their usual names, the rest from A to Z',
    [node('Zebra'), node('[Gmail]/Sent', { role: 'sent' }), node('alpha'), node('INBOX', { role: 'inbox' }), node(' ')],
    ['Inbox', 'Sent', 'alpha', 'Zebra'],
  ],
  [
    'folders within folders',
    [node('P'), within('P/NZ'), within('P/AU'), within('P/AU/2026'), within('lost/child')],
    ['child', 'P', '-AU', '--2026', '-NZ'],
  ],
  [
    'folders that name each other as parent stay, and so does what lies in them',
    [within('b/c'), node('a', { parent: 'b' }), node('b', { parent: 'a' })],
    ['b', '-a', '-c'],
  ],
  [
    'containers without anything to open go',
    [
      node('empty', { selectable: 0 }),
      within('empty/too', { selectable: 0 }),
      node('full', { selectable: 0 }),
      within('full/x'),
    ],
    ['full', '-x'],
  ],
];
for (const [name, nodes, lines] of trees) test(name, () => assert.deepEqual(drawn(nodes), lines));

test('a folder carries the counts of its role, and says when nobody knows them', () => {
  const nodes = [node('INBOX', { role: 'inbox' }), node('Label_7', { display_name: 'Trips', sort_order: 100_000 })];
  const tree = buildFolderTree(nodes, [count('inbox', 42, 5), count('Label_7', 3, 1)]);
  const [inbox, trips] = tree;
  const open = { selectable: true, depth: 0, children: [] };
  const usual = { wellKnown: true, system: true };
  const own = { wellKnown: false, system: false };
  assert.deepEqual(inbox, { key: 'INBOX', role: 'inbox', label: 'Inbox', total: 42, unread: 5, ...usual, ...open });
  const label = { key: 'Label_7', role: 'Label_7', label: 'Trips', hidden: true };
  assert.deepEqual(trips, { ...label, total: 3, unread: 1, ...own, ...open });
  // Null means the counts are unknown, whereas an empty array would give plain zeros without the
  // mark.
  assert.ok(buildFolderTree(nodes, null).every(({ countUnknown }) => countUnknown));
});

test('a closed folder hides what is in it, and can still be found', () => {
  const tree = buildFolderTree([node('P'), within('P/AU')], []);
  assert.equal(flattenVisibleTree(tree, new Set()).length, 1);
  assert.equal(flattenVisibleTree(tree, new Set(['P'])).length, 2);
  assert.equal(findTreeItem(tree, 'P/AU')?.depth, 1);
});
