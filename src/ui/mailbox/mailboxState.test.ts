/*
 * Checks which folder stays selected when the mail window turns to another mailbox and when its
 * folders are read anew. Folder trees are built from a few keys, merged as the sidebar merges
 * them, and items of the result are selected in a fresh state. What counts is the snapshot that
 * follows, since a wrong selection would list one mailbox's mail below the name of another.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { buildFolderTree } from '../../data/live/folderNavigation.ts';
import type { AccountFolderSource } from './folders/folderModel.ts';
import { unifyFolderTrees } from './folders/unifiedFolders.ts';
import { createMailboxState } from './mailboxState.ts';

const ROLES: Record<string, string> = { INBOX: 'inbox', Sent: 'sent' };
/**
 * A key that ROLES lacks becomes its own role, which puts 'Clients' in the section of its mailbox
 * and not among the merged folders.
 */
const source = (accountId: string, keys: string[]): AccountFolderSource => ({
  accountId,
  label: accountId,
  color: '#000000',
  failed: false,
  items: buildFolderTree(
    keys.map((key) => ({
      scope_key: key,
      role: ROLES[key] ?? key,
      display_name: key,
      parent: null,
      selectable: 1,
      sort_order: 0,
    })),
    [],
  ),
});

test('turning to one mailbox never leaves the folder of another open', () => {
  const sources = [source('a', ['INBOX', 'Sent', 'Clients']), source('b', ['INBOX', 'Sent'])];
  const { system, sections } = unifyFolderTrees(sources);
  const clients = sections[0]!.items[0]!;
  const after = (item: typeof clients, accountId: string | null) => {
    const state = createMailboxState();
    state.select({ item, accountId: item.accountId });
    state.filterAccount(accountId, sources);
    const { selection } = state.snapshot();
    return selection && `${selection.accountId} ${selection.item.sourceKey}`;
  };
  const sent = system[1]!;
  // Null means that nothing is selected. Clients exists only in a, so turning to b drops it, while
  // the merged Sent narrows to b's own.
  assert.deepEqual(
    [after(clients, 'a'), after(clients, 'b'), after(clients, null), after(sent, 'b'), after(sent, null)],
    ['a Clients', null, null, 'b Sent', 'null '],
  );
});

test('a folder that was renamed stays open under its new name, and one that has gone leads to the Inbox', () => {
  const before = source('a', ['INBOX', 'Clients']);
  const other = source('b', ['INBOX']);
  const clients = unifyFolderTrees([before, other]).sections[0]!.items[0]!;
  const state = createMailboxState();
  state.select({ item: clients, accountId: 'a' });
  const read = (keys: string[]) => {
    state.reconcile([source('a', keys), other], { a: 'loaded', b: 'loaded' });
    const { accountFilter, selection } = state.snapshot();
    return [accountFilter, selection?.item.sourceKey];
  };
  state.noteRename({ accountId: 'a', key: 'Clients', name: 'Customers' });
  assert.deepEqual(read(['INBOX', 'Clients']), [null, 'Clients']);
  assert.deepEqual(read(['INBOX', 'Customers']), [null, 'Customers']);
  // With neither name left the selection is cleared, and as there are two mailboxes the filter
  // turns to a, whose folder has gone.
  assert.deepEqual(read(['INBOX']), ['a', undefined]);
});
