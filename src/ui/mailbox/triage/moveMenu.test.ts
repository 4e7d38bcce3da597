/*
 * Checks the move menu from raw folder rows through `buildFolderTree` to `buildMoveMenu`. Each
 * menu is flattened to lines of text, so one comparison covers order, nesting, names and roles.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { buildFolderTree } from '../../../data/live/folderNavigation.ts';
import type { FolderTreeNode } from '../../../data/threadLists.ts';
import { buildMoveMenu } from './moveMenu.ts';

/**
 * Role and name follow the key unless overridden; `parent` takes the key of another folder.
 */
const folder = (key: string, more: Partial<FolderTreeNode> = {}): FolderTreeNode => ({
  scope_key: key,
  role: key,
  display_name: key,
  parent: null,
  selectable: 1,
  sort_order: 0,
  ...more,
});

/** Each entry on a line, indented as it is drawn; in brackets what cannot be chosen. */
const menuOf = (...nodes: FolderTreeNode[]) =>
  buildMoveMenu(buildFolderTree(nodes, null))?.map((entry) => {
    // A separator has no depth, so it has to be dealt with before the indent is worked out.
    if (entry.kind === 'separator') return '—';
    const indent = '  '.repeat(entry.depth);
    if (entry.kind === 'container') return `${indent}[${entry.label}]`;
    return `${indent}${entry.name} → ${typeof entry.role === 'string' ? entry.role : entry.role.custom}`;
  });

test('mail can be moved to the mailbox’s own folders, nested as they are there', () => {
  const menu = menuOf(
    folder('trash'),
    folder('drafts'),
    folder('inbox'),
    folder('sent'),
    folder('spam'),
    folder('all'),
    folder('Receipts', { parent: 'inbox' }),
    folder('Clients', { selectable: 0 }),
    folder('Acme', { parent: 'Clients', role: 'Clients/Acme' }),
    folder('Hidden', { sort_order: 100_000 }),
    folder('Old', { parent: 'Hidden' }),
  );
  // With no archive folder, All Mail takes its place; Drafts and Sent are no targets. Inbox comes
  // twice: as a target, and as the container that Receipts needs at depth 1.
  assert.deepEqual(menu, [
    'Inbox → inbox',
    'All Mail → all',
    'Spam → spam',
    'Trash → trash',
    '—',
    '[Inbox]',
    '  Inbox / Receipts → Receipts',
    '[Clients]',
    '  Clients / Acme → Clients/Acme',
    'Hidden → Hidden',
    '  Hidden / Old → Old',
  ]);
});

// Sent alone yields no entries, so `buildMoveMenu` gives null, which `?.` in `menuOf` turns into
// undefined.
test('a mailbox of one kind of folders has no line between them, and one without any no menu', () => {
  assert.deepEqual(menuOf(folder('inbox'), folder('archive'), folder('all')), ['Inbox → inbox', 'Archive → archive']);
  assert.deepEqual(menuOf(folder('Receipts')), ['Receipts → Receipts']);
  assert.deepEqual([menuOf(folder('sent')), menuOf(), buildMoveMenu(undefined)], [undefined, undefined, null]);
});
