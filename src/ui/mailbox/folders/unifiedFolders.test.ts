/*
 * Checks how the folder trees of several mailboxes become one list of system rows and one section
 * for each mailbox's own folders. Small trees are written as paths, built by the real
 * `buildFolderTree`, passed through `unifyFolderTrees`, and compared either field by field or as
 * indented text. Further tests cover telling labels from folders, the fuzzy search, and the text
 * for folders that are not on the device.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { buildFolderTree } from '../../../data/live/folderNavigation.ts';
import type { FolderCounts, FolderTreeNode } from '../../../data/threadLists.ts';
import type { AccountFolderSource, UnifiedFolderItem } from './folderModel.ts';
import { fuzzyMatch, isGmailFolderTree, platformFoldersNotOnDevice, unifyFolderTrees } from './unifiedFolders.ts';

/**
 * Folders given this sort order are the ones expected under "More labels".
 */
const HIDDEN = { sort_order: 100_000 };
/**
 * A key that is not listed here becomes its own role, which makes it an ordinary folder.
 */
const ROLES: Record<string, string> = {
  INBOX: 'inbox',
  'Sent Items': 'sent',
  'Deleted Items': 'trash',
  DRAFT: 'drafts',
};

/** Keys are paths; the last part is the name. */
function source(
  accountId: string,
  folders: (string | [key: string, more: Partial<FolderTreeNode>])[],
  counts: FolderCounts[] | null = [],
): AccountFolderSource {
  // "Clients/AU" becomes a node named "AU" with the parent "Clients". `more` is spread last, so a
  // case can override whatever was derived, such as the role.
  const nodes = folders.map((folder): FolderTreeNode => {
    const [key, more] = typeof folder === 'string' ? [folder, {}] : folder;
    const parts = key.split('/');
    return {
      scope_key: key,
      role: ROLES[key] ?? key,
      display_name: parts.at(-1)!,
      parent: parts.length > 1 ? parts.slice(0, -1).join('/') : null,
      selectable: 1,
      sort_order: 0,
      ...more,
    };
  });
  // Null for `counts` stands for counts that could not be read, while an empty list leaves the
  // folders at zero.
  return { accountId, label: accountId, color: '#000000', items: buildFolderTree(nodes, counts), failed: false };
}

const count = (folder: string, total: number, unread: number): FolderCounts => ({ folder, total, unread });

/** A row a line, those below it further in. */
const drawn = (items: readonly UnifiedFolderItem[]): string[] =>
  items.flatMap(({ depth, pathPrefix, label, children }) => [
    `${'  '.repeat(depth)}${pathPrefix ? `${pathPrefix} / ` : ''}${label}`,
    ...drawn(children),
  ]);

// Mailbox a lists its folders as Deleted, Sent, Inbox, but the rows come in the order of the
// well-known roles. A role with one holder is that mailbox's own folder and can be selected; a
// role with two becomes a merged row without an account.
test('one row stands for a role in all mailboxes, and opens each of them', () => {
  const { system } = unifyFolderTrees([
    source('a', ['Deleted Items', 'Sent Items', 'INBOX'], [count('inbox', 10, 4)]),
    source('b', ['INBOX'], [count('inbox', 5, 1)]),
  ]);
  assert.deepEqual(
    system.map(({ key, label, accountId, selectable }) => [key, label, accountId, selectable]),
    [
      ['system::inbox', 'Inbox', null, false],
      ['system::sent', 'Sent', 'a', true],
      ['system::trash', 'Trash', 'a', true],
    ],
  );
  const [inbox, sent] = system;
  // Totals are 10 + 5 and unread 4 + 1, with one dot for each holder.
  assert.deepEqual([inbox!.total, inbox!.unread, inbox!.dots.length], [15, 5, 2]);
  // The merged list is read by role, so `folder` is "inbox" and not the server's "INBOX".
  assert.deepEqual(inbox!.mergedReads, [
    { accountId: 'a', folder: 'inbox' },
    { accountId: 'b', folder: 'inbox' },
  ]);
  // The children carry the account in their key, as both servers call this folder "INBOX";
  // `sourceKey` keeps the server's own name.
  assert.deepEqual(
    inbox!.children.map(({ key, label, sourceKey, unread }) => [key, label, sourceKey, unread]),
    [
      ['a::INBOX', 'Inbox', 'INBOX', 4],
      ['b::INBOX', 'Inbox', 'INBOX', 1],
    ],
  );
  // The row's key is made from the role, so only `sourceKey` still tells what the server calls the
  // folder.
  assert.equal(sent!.sourceKey, 'Sent Items');
});

test('a sum with an unknown part is unknown', () => {
  const { system } = unifyFolderTrees([source('a', ['INBOX'], [count('inbox', 10, 4)]), source('b', ['INBOX'], null)]);
  // The unknown part spreads upwards only: the child of a keeps its known count.
  assert.deepEqual(
    [system[0]!.countUnknown, system[0]!.children.map(({ countUnknown }) => countUnknown)],
    [true, [undefined, true]],
  );
});

const container = { selectable: 0 };
/**
 * `rows` is what `drawn` prints, two spaces for each level. `folderCount` counts only what can be
 * opened, so neither "More labels" nor a container is in it. In the last case Bin is a system
 * folder and Old goes to the hidden group, which leaves Inner and then Mail empty, so both vanish
 * and only Old counts.
 */
const sections: { name: string; folders: Parameters<typeof source>[1]; rows: string[]; folderCount: number }[] = [
  {
    name: 'folders stay below their parents',
    folders: ['INBOX', 'Clients', 'Clients/AU'],
    rows: ['Clients', '  AU'],
    folderCount: 2,
  },
  {
    name: 'what lies below the Inbox tells its path',
    folders: ['INBOX', 'INBOX/Projects', 'INBOX/Projects/2026', 'Projects'],
    rows: ['Inbox / Projects', '  2026', 'Projects'],
    folderCount: 3,
  },
  {
    name: 'hidden labels have a group of their own',
    folders: ['Receipts', ['Receipts/Under receipts', HIDDEN], ['Archive 2019', HIDDEN]],
    rows: ['Receipts', 'More labels', '  Archive 2019', '  Receipts / Under receipts'],
    folderCount: 3,
  },
  {
    name: 'what shows below a hidden label is shown',
    folders: [['Old', HIDDEN], 'Old/Still used'],
    rows: ['Old / Still used', 'More labels', '  Old'],
    folderCount: 2,
  },
  {
    name: 'a container goes when all that it held is drawn elsewhere',
    folders: [
      ['Mail', container],
      ['Mail/Inner', container],
      ['Mail/Inner/Bin', { role: 'trash' }],
      ['Mail/Inner/Old', HIDDEN],
    ],
    rows: ['More labels', '  Mail / Inner / Old'],
    folderCount: 1,
  },
];

for (const { name, folders, rows, folderCount } of sections) {
  test(name, () => {
    const unified = unifyFolderTrees([source('a', folders)]);
    // Index 0 is the section of mailbox a, the only one here; `customCount` sums over the
    // mailboxes and so equals its folder count.
    assert.deepEqual([drawn(unified.sections[0]!.items), unified.customCount], [rows, folderCount]);
  });
}

test('each mailbox keeps its own folders, and one that failed is known by it', () => {
  // It has no folders, so it gets no section, but it must still appear among the accounts with its
  // failure.
  const failed = { ...source('c', []), failed: true };
  const mailboxes = [
    source('a', ['Clients'], [count('Clients', 3, 1)]),
    source('b', ['INBOX', 'DRAFT', 'Clients']),
    failed,
  ];
  const unified = unifyFolderTrees(mailboxes);
  // Both have a folder "Clients", and only the account in the key tells them apart. The Inbox and
  // drafts of b are drawn as system rows, so they are not in its section.
  assert.deepEqual(
    unified.sections.map(({ items: [item], hasUnread }) => [item!.key, item!.sourceKey, hasUnread]),
    [
      ['a::Clients', 'Clients', true],
      ['b::Clients', 'Clients', false],
    ],
  );
  // b has labels because its system keys are INBOX and DRAFT. Its "Clients" does not count against
  // that, as only system folders are looked at.
  assert.deepEqual(unified.accounts, [
    { accountId: 'a', failed: false, customCount: 1, gmail: false, noun: 'folder' },
    { accountId: 'b', failed: false, customCount: 1, gmail: true, noun: 'label' },
    { accountId: 'c', failed: true, customCount: 0, gmail: false, noun: 'folder' },
  ]);
  // Without mailboxes there are no rows at all, not even empty ones for the roles.
  assert.deepEqual(unifyFolderTrees([]), { system: [], sections: [], customCount: 0, accounts: [] });
});

test('labels are told from folders by their keys', () => {
  // Roles are given outright, overriding those from `ROLES`, so a key and its role can be combined
  // freely.
  const isGmail = (roles: Record<string, string>) =>
    isGmailFolderTree(
      source(
        'a',
        Object.entries(roles).map(([key, role]) => [key, { role }]),
      ).items,
    );
  assert.equal(isGmail({ INBOX: 'inbox', DRAFT: 'drafts', ARCHIVE: 'archive' }), true);
  // "Drafts" is not among the label keys, so one such folder is enough to make the tree ordinary.
  assert.equal(isGmail({ INBOX: 'inbox', Drafts: 'drafts', ARCHIVE: 'archive' }), false);
  // INBOX alone fits the label keys, but without DRAFT it proves nothing.
  assert.equal(isGmail({ INBOX: 'inbox' }), false);
  for (const provider of ['[Gmail]', '[Google Mail]']) {
    // The sent folder has a localised name and no key is "DRAFT", so the tree has to be recognised
    // by the provider's parent folder.
    const real = { INBOX: 'inbox', [provider]: provider, [`${provider}/Gesendet`]: 'sent', Clients: 'Clients' };
    assert.equal(isGmail(real), true);
    // Brought along to another server, it is one folder among others.
    assert.equal(isGmail({ ...real, Trash: 'trash' }), false);
  }
});

test('letters in their order find a folder', () => {
  // The needle is trimmed, so a blank one matches everything. "cau" is found as C, then A and U
  // after the slash; "ua" is not, as no A follows the U.
  const found = ['', ' ', 'cau', 'AU', 'ua', 'zz'].filter((needle) => fuzzyMatch(needle, 'Clients/AU'));
  assert.deepEqual(found, ['', ' ', 'cau', 'AU']);
  // Needle and folder name are folded alike, so accents may be missing on either side.
  assert.ok(fuzzyMatch('beitrage', 'Beiträge') && fuzzyMatch('ελλαδα', 'Ελλάδα') && fuzzyMatch('Ä', 'Beitrage'));
  // Ł and ß do not decompose into a letter and an accent, so they depend on the replacement table.
  // There ß becomes two letters, which "strasse" needs.
  assert.ok(fuzzyMatch('lodz', 'Łódź') && fuzzyMatch('strasse', 'Straße'));
});

test('folders that are elsewhere say where', () => {
  // Only the noun for the device varies with the platform; the pattern leaves the advice after the
  // dash open.
  assert.match(platformFoldersNotOnDevice(), /^Folders for this mailbox aren't on this (Mac|PC|computer) yet — /);
});
