/*
 * Checks the rules of triage on plain values, with no server or store. Tables of cases cover which
 * messages of a conversation an action reaches and where a conversation may be dropped. Reading
 * whole folders and matching mail run against small ports in memory that stand for two mailboxes,
 * a and b, and the label choices against a small folder tree. The messages defined at the top are
 * shared by the rows of the first table, so a rule that changed its input would spoil later rows.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { ListThreadsRequest } from '../../../data/readerPort.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import { labelChoicesFor } from './labelChoices.ts';
import { pageScope, selectMatching } from './scopePaging.ts';
import { decideThreadDrop, type ThreadDrop } from './threadDrop.ts';
import { selectThreadTargets, type ThreadTargetKind, type ThreadTargetRef } from './threadTargets.ts';

/**
 * A message is read and unstarred unless flags say otherwise; they are spread last and so win.
 */
const ref = (messageId: string, labels: FolderRole[], flags: Partial<ThreadTargetRef> = {}): ThreadTargetRef => ({
  messageId,
  unread: false,
  starred: false,
  labels,
  ...flags,
});

const WORK = { custom: 'Work' };
/** A question in the Inbox, the answer among the sent ones, and a new letter. */
const TALK = [
  ref('old', ['inbox'], { starred: true }),
  ref('sent', ['sent']),
  ref('new', ['inbox', WORK], { unread: true }),
];
/**
 * Trash passes over a draft when the conversation holds other mail, but reaches it when it is all
 * there is.
 */
const DRAFT = ref('draft', ['drafts']);
/**
 * The same messages with no known folder: archiving then reaches all three, the sent one included.
 */
const UNPLACED = TALK.map((one) => ({ ...one, labels: [] }));
/**
 * Same labels, other provider: archiving from Work reaches old and new here, though new alone
 * carries Work.
 */
const AT_GOOGLE = TALK.map((one) => ({ ...one, isAtGoogle: true as const }));

/**
 * The last column holds the ids reached, in order, and is empty for none. From Work only new is
 * reached, as it alone lies there; Play holds none of them, so the result is the same as from a
 * view. Reading reaches the unread message, but with none unread it reaches all that are given, as
 * in old sent. Unstarring does likewise: old if it is starred, else sent new.
 */
const targets: [kind: ThreadTargetKind, listFolder: FolderRole | null, refs: ThreadTargetRef[], reached: string][] = [
  ['archive', 'inbox', TALK, 'old new'],
  ['archive', null, TALK, 'old new'],
  ['archive', 'all', TALK, 'old new'],
  ['archive', WORK, TALK, 'new'],
  ['archive', WORK, AT_GOOGLE, 'old new'],
  ['archive', { custom: 'Play' }, TALK, 'old new'],
  ['archive', null, [ref('filed', [WORK]), ref('sent', ['sent'])], ''],
  ['archive', 'inbox', UNPLACED, 'old sent new'],
  ['snooze', null, TALK, 'old new'],
  ['move', 'inbox', TALK, 'old new'],
  ['move', null, TALK, 'old new'],
  ['move', null, [ref('sent', ['sent']), DRAFT], 'sent'],
  ['trash', null, [...TALK, DRAFT], 'old sent new'],
  ['trash', null, [DRAFT], 'draft'],
  ['trash', WORK, TALK, 'new'],
  ['trash', WORK, AT_GOOGLE, 'old sent new'],
  ['spam', null, TALK, 'old new'],
  ['read', 'inbox', TALK, 'new'],
  ['read', 'inbox', TALK.slice(0, 2), 'old sent'],
  ['unread', 'inbox', TALK, 'new'],
  ['star', 'inbox', TALK, 'new'],
  ['unstar', 'inbox', TALK, 'old'],
  ['unstar', 'inbox', TALK.slice(1), 'sent new'],
  ['label', 'inbox', TALK, 'old sent new'],
  ['label', 'inbox', [], ''],
];

test('an action reaches every message that carries what it changes, and no other', () => {
  for (const [kind, listFolder, refs, reached] of targets) {
    const name = `${kind} from ${JSON.stringify(listFolder)}`;
    assert.equal(selectThreadTargets(refs, kind, listFolder).join(' '), reached, name);
  }
});

test('a conversation is dropped only where it may surely go', () => {
  const folder = { selectable: true, role: 'Projects/AU', wellKnown: false };
  // A drop that is allowed; each case below changes part of it. As the role isn't well known, it
  // comes back as a custom folder.
  const legal: ThreadDrop = { threadId: 't', target: folder, currentFolder: 'inbox', readOnly: false };
  // Cases with two obstacles fix which reason wins: read-only before foreign-payload,
  // missing-thread before not-selectable, and cross-account before same-folder. An undefined
  // readOnly counts as read-only, and an unknown source account with a known target counts as
  // cross-account.
  const cases: [Partial<ThreadDrop>, expected: unknown][] = [
    [{}, { custom: 'Projects/AU' }],
    [{ target: { selectable: true, role: 'trash', wellKnown: true }, currentFolder: null }, 'trash'],
    [{ readOnly: undefined, threadId: null }, 'read-only'],
    [{ threadId: null }, 'foreign-payload'],
    [{ threadId: '', target: { ...folder, selectable: false } }, 'missing-thread'],
    [{ target: { ...folder, selectable: false }, targetAccountId: 'b' }, 'not-selectable'],
    [{ sourceAccountId: 'a', targetAccountId: 'b', currentFolder: { custom: 'Projects/AU' } }, 'cross-account'],
    [{ sourceAccountId: undefined, targetAccountId: 'b' }, 'cross-account'],
    [{ sourceAccountId: 'b', targetAccountId: 'b' }, { custom: 'Projects/AU' }],
    [{ currentFolder: { custom: 'Projects/AU' } }, 'same-folder'],
  ];
  // An undefined in the difference overwrites the legal value as well, which is how the missing
  // readOnly is tried.
  for (const [difference, expected] of cases) {
    const decision = decideThreadDrop({ ...legal, ...difference });
    assert.deepEqual(decision.ok ? decision.to : decision.reason, expected, JSON.stringify(difference));
  }
});

test('a whole folder is read page by page, and a part that fails is never called the whole', async () => {
  // More than two pages: with 200 to a page, this mailbox is read as 200, 200 and 50.
  const inbox = Array.from({ length: 450 }, (_, index) => `t${index}`);
  const page = async ({ accountId, offset, limit }: ListThreadsRequest) =>
    (accountId === 'b' ? ['b1'] : inbox).slice(offset, offset + limit).map((id) => exampleHeader(id));
  const reads = [
    { accountId: 'a', folder: 'inbox' },
    { accountId: 'b', folder: 'inbox' },
  ];
  const owners = new Map<string, string>();
  const countThreads = async ({ accountId }: { accountId: string }) => (accountId === 'b' ? 1 : inbox.length);
  const onOwner = (id: string, owner: string) => void owners.set(id, owner);
  const ports = { listThreads: page, countThreads, onOwner };
  const loadedIds = ['t0', 't1'];

  // 450 from a and 1 from b make 451. The loaded t0 and t1 come again on the first page and are
  // counted once.
  const whole = await pageScope({ reads, loadedIds, total: 451 }, ports);
  assert.deepEqual([whole.ids.length, whole.complete, owners.size], [451, true, 451]);
  assert.equal(owners.get('b1'), 'b');
  // The list has counted one that has gone since.
  assert.deepEqual(await pageScope({ reads, loadedIds, total: 452 }, ports), whole);

  const asked: ListThreadsRequest[] = [];
  // Records the request and answers with an empty page, which ends the reading of that mailbox;
  // hence one request for each.
  const listThreads = async (request: ListThreadsRequest) => (asked.push(request), []);
  const query = { filter: 'vip', vipEmails: { a: ['ada@x'], b: ['bob@x'] } } as const;
  // Each mailbox must be asked with its own VIP addresses, not with those of both.
  await pageScope({ reads, query, loadedIds, total: 451 }, { ...ports, listThreads });
  assert.deepEqual(
    asked.map(({ filter, vipEmails }) => [filter, vipEmails]),
    [
      ['vip', ['ada@x']],
      ['vip', ['bob@x']],
    ],
  );

  // Mailbox a gives its first page and fails on the next, while b answers in full: 200 and 1 make
  // the 201 below.
  const fails = async (request: ListThreadsRequest) => {
    if (request.accountId === 'a' && request.offset > 0) throw new Error('busy');
    return page(request);
  };
  const part = await pageScope({ reads, loadedIds, total: 451 }, { ...ports, listThreads: fails });
  assert.deepEqual([part.ids.length, part.complete], [201, false]);
  // With nothing to read, the loaded ids and the given total come back as they are, but not as
  // complete.
  const nothingToRead = { ids: loadedIds, complete: false, total: 9 };
  assert.deepEqual(await pageScope({ reads: [], loadedIds, total: 9 }, ports), nothingToRead);

  const match = { kind: 'sender', key: 'x' } as const;
  const threadIdsMatching = async ({ accountId }: { accountId: string }) => ({
    total: 1,
    threadIds: [`${accountId}9`],
  });
  const found = await selectMatching(reads, match, { ...ports, threadIdsMatching });
  // Totals are added and ids joined in the order of the reads.
  assert.deepEqual(found, { total: 2, threadIds: ['a9', 'b9'] });
  const unknown = { total: null, threadIds: [] };
  const oneFails = (request: { accountId: string }) =>
    request.accountId === 'b' ? Promise.resolve(unknown) : threadIdsMatching(request);
  // One unknown total makes the whole unknown, and the a9 that was found is dropped with it, so a
  // part can't pass for all.
  assert.deepEqual(await selectMatching(reads, match, { ...ports, threadIdsMatching: oneFails }), unknown);
});

test('labels are offered as their provider knows them', () => {
  const folder = (label: string, more: Partial<FolderTreeItem> = {}): FolderTreeItem => ({
    key: `k-${label}`,
    role: label,
    label,
    total: 0,
    unread: 0,
    wellKnown: false,
    system: false,
    selectable: true,
    depth: 0,
    children: [],
    ...more,
  });
  const folders = [
    folder('Inbox', { system: true }),
    folder('Projects', { selectable: false, children: [folder('Ferry')] }),
  ];
  // The catalog holds Red for each kind, so the kind alone decides where the choices come from.
  const offered = (kind: 'gmail' | 'categories' | 'none') =>
    labelChoicesFor({ catalog: { kind, labels: [{ id: '7', name: 'Red' }] }, folders });
  // Gmail's choices come from the folder tree: Inbox and the unselectable Projects are left out,
  // yet Projects still shows in the name of its child. The role is the child's own, without the
  // path.
  assert.deepEqual(offered('gmail'), {
    title: 'Apply label',
    choices: [{ key: 'lbl:k-Ferry', name: 'Projects / Ferry', role: { custom: 'Ferry' } }],
  });
  // Categories come from the catalog instead: the id makes the key, while the role carries the
  // name.
  assert.deepEqual(offered('categories'), {
    title: 'Apply category',
    choices: [{ key: 'cat:7', name: 'Red', role: { custom: 'Red' }, isCategory: true }],
  });
  // Null, not an empty list, even though the catalog has a label.
  assert.equal(offered('none'), null);
});
