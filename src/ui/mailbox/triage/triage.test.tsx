// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { renderHook } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { buildFolderTree } from '../../../data/live/folderNavigation.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import type { MailTaskWire } from '../../../engine/tasks.ts';
import { until } from '../../../../tools/until.ts';
import { toasts } from '../../toast/toasts.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';
import { threadRowFromHeader, type ThreadRowVM } from '../../message/viewModels.ts';
import { AUTO_MARK_READ_DWELL_MS, useAutoMarkRead, type AutoMarkReadTarget } from './autoMarkRead.ts';
import type { InboxNews } from '../data/inboxNews.ts';
import { unifyFolderTrees } from '../folders/unifiedFolders.ts';
import { applyPendingChanges } from './pendingChanges.ts';
import { createTriage, type Triage, type TriagePorts } from './triage.ts';
import { createUndoOffers } from './undoOffers.ts';

// The toasts are shared by the whole module, and the tests compare all that is said. A notice left
// by one test would show up in the next.
afterEach(() => toasts.clear());

const WORK = { custom: 'Work' };
/**
 * A message that is read and not starred unless `more` says otherwise. Empty `labels` mean that
 * its place is not known, which is not the same as lying outside the Inbox.
 */
const message = (messageId: string, labels: FolderRole[], more: Partial<ThreadMessageRef> = {}): ThreadMessageRef => ({
  messageId,
  unread: false,
  starred: false,
  labels,
  date: '',
  ...more,
});
/**
 * Account `a` is the one that `activeAccountId` gives below. Tests about a mailbox in the cloud
 * put `platform:7` in its place.
 */
const rowOf = (threadId: string, more: Partial<ThreadRowVM> = {}): ThreadRowVM => ({
  ...threadRowFromHeader(exampleHeader(threadId)),
  accountId: 'a',
  ...more,
});

interface Mail {
  rows: ThreadRowVM[];
  /**
   * By conversation. Null, or no entry, means that the conversation can't be read; an empty array
   * means that it was read and holds no message.
   */
  messages: Record<string, ThreadMessageRef[] | null>;
  /**
   * Left out it is the Inbox. Null is a view, where mail may lie anywhere.
   */
  listFolder?: FolderRole | null;
  openId?: string;
  platformTriage?: TriagePorts['live']['platformTriage'];
  /** Whether the cloud's list can be read once it fell silent. */
  readAgain?: InboxNews['readAgain'];
}

/** A list over mail that an engine changes only when the test says so. */
function listOf({ rows, messages, listFolder = 'inbox', openId, platformTriage, readAgain }: Mail) {
  // Every task handed to the engine, in order, with the function that settles it. A task without
  // an answer stays under way.
  const sent: { accountId: string; task: MailTaskWire; answer(error?: string): void }[] = [];
  // The ports below read this object on each call, so a test changes the list, its key or the open
  // conversation by assigning here.
  const state = { rows, listKey: 'inbox', openId: openId ?? null };
  const triage = createTriage({
    tasks: {
      run: (accountId, task) =>
        new Promise((done) => {
          // Called with nothing it reports success; with a text it reports a failure with that
          // text as the error.
          const answer = (error?: string) => done(error === undefined ? { ok: true } : { ok: false, error });
          sent.push({ accountId, task, answer });
        }),
    },
    resolveMessages: (threadId) => messages[threadId] ?? null,
    live: {
      platformTriage: platformTriage ?? (async () => ({ ok: true })),
      listThreads: async () => [],
      countThreads: async () => 0,
      threadIdsMatching: async () => ({ total: null, threadIds: [] }),
    },
    inboxNews: { readAgain: readAgain ?? (async () => true), done() {} },
    rowOf: (threadId) => state.rows.find((row) => row.threadId === threadId),
    listFolder: () => listFolder,
    listKey: () => state.listKey,
    openThread: {
      id: () => state.openId,
      open: (threadId) => void (state.openId = threadId),
    },
    // Closes the reader only if the open conversation is among those that left the list.
    onLeave: (goneIds) => void (state.openId = goneIds.includes(state.openId ?? '') ? null : state.openId),
    onReturn() {},
    deviceMarks: { isMarked: () => false, mark: () => () => {} },
    activeAccountId: () => 'a',
    // Without a `platformTriage` no mailbox has the capability to triage, and one in the cloud can
    // then only be read.
    capabilitiesOf: () => (platformTriage ? { triage: true } : undefined),
  });
  return {
    triage,
    sent,
    state,
    // Takes the tasks out of `sent`, so a second call gives only what came after the first. Their
    // `answer` goes with them: a test that has to answer must use `sent` instead.
    tasks: () => sent.splice(0).map(({ task }) => task),
    // Gives back `state.rows` itself when no pending change touches it. Several tests compare by
    // identity to prove that nothing is pending for these rows.
    shown: () => applyPendingChanges(state.rows, triage.snapshot(), state.listKey),
    ids: () => applyPendingChanges(state.rows, triage.snapshot(), state.listKey).map(({ threadId }) => threadId),
  };
}

const said = () => toasts.snapshot().map((toast) => toast.message);
/**
 * A timer fires only after the promise callbacks already queued, so what follows from an answer
 * has happened by then. It needs real timers: under fake ones it would never resolve.
 */
const settled = () => new Promise((done) => setTimeout(done));

test('an archived conversation is gone at once, and back with one sentence when a part of it is refused', async () => {
  const rows = [rowOf('t'), rowOf('u')];
  const list = listOf({ rows, messages: { t: [message('m1', ['inbox']), message('m2', ['inbox'])] }, openId: 't' });
  list.triage.run('archive', ['t']);
  // Asserted without awaiting anything: the row, the reader and the notice change in the same
  // call, before the engine has answered.
  assert.deepEqual([list.ids(), list.state.openId, said()], [['u'], null, ['Archived']]);
  const [first, second] = list.sent;
  assert.deepEqual(first!.task, { op: 'archive', message_id: 'm1' });
  // One of the two messages is done, but the row stays away as long as the other is under way.
  first!.answer();
  await settled();
  assert.deepEqual(list.ids(), ['u']);
  // The part after "refused: " is kept back from the sentence and shown only once the notice is
  // acted on.
  second!.answer('refused: over quota');
  // The very same array means that no pending change is left, not just that the row can be seen.
  // The conversation is open again too.
  await until('the row is back', () => list.shown() === rows);
  assert.equal(list.state.openId, 't');
  assert.deepEqual(said(), ['Only 1 of 2 messages were archived — the mail server refused 1.']);
  toasts.act(toasts.snapshot()[0]!.id);
  assert.deepEqual(said(), ['over quota']);
});

/**
 * An `error` of null stands for the cases in which nothing may be sent at all. An undefined
 * `sentence` means that nothing is said: a conversation without messages gives no reason for a
 * notice.
 */
const FAILURES: [messages: ThreadMessageRef[] | null, error: string | null, sentence: string | undefined][] = [
  [[message('m', ['inbox'])], 'busy', "The message wasn't archived — the mail server refused it."],
  [[message('m', ['inbox'])], 'gmail: no such label', "Gmail didn't accept the label, so nothing was archived."],
  [[message('m', ['inbox'])], 'no live engine running', 'The mail engine isn’t running, so nothing was archived.'],
  [
    [message('m', ['inbox'])],
    'not_found: the server has no such folder',
    'This folder isn’t on the mail server, so nothing was archived.',
  ],
  [[message('m', [WORK])], null, 'There is nothing to archive: this mail isn’t in the Inbox.'],
  [[], null, undefined],
  [null, null, 'This conversation couldn’t be read, so nothing was changed.'],
];

test('whatever was not done is said in one sentence, and shows as it was', async () => {
  for (const [messages, error, sentence] of FAILURES) {
    const list = listOf({ rows: [rowOf('t')], messages: { t: messages } });
    list.triage.run('archive', ['t']);
    if (error !== null) list.sent[0]!.answer(error);
    // Where nothing was sent the row never left, so this holds at once. Otherwise it waits until
    // the refusal has brought the row back.
    await until(`${sentence}`, () => list.ids().length === 1);
    assert.deepEqual([said(), list.sent.length], [sentence ? [sentence] : [], error === null ? 0 : 1]);
    toasts.clear();
  }
});

test('whoever archives what was found elsewhere stays with it, and an undone archive can be done again at once', async () => {
  const filed = rowOf('t', { labels: [WORK] });
  const inbox = rowOf('u');
  const messages = { t: [message('m', [WORK])], u: [message('n', ['inbox'])] };
  const list = listOf({ rows: [filed, inbox], messages, listFolder: null, openId: 't' });
  // In a view there is no listed folder to leave. The message is known to lie in Work, neither in
  // the Inbox nor without a place, so no target is found: the conversation stays open and the
  // sentence says why.
  list.triage.run('archive', ['t']);
  assert.deepEqual([list.state.openId, list.ids(), said()], ['t', ['t', 'u'], [FAILURES[4]![2]]]);
  toasts.clear();

  // Of the two only `u` can be archived. `t` stays listed and open although it was asked for
  // together with `u`.
  list.triage.run('archive', ['t', 'u']);
  assert.deepEqual([list.state.openId, list.ids()], ['t', ['t']]);
  await until('it has been sent', () => list.sent.length === 1);
  list.triage.undoLast();
  // The row now bears the label `archive`, as a list read before the undo would show it. The
  // second archive must hide the row all the same and not take it for archived already.
  list.state.rows = [filed, { ...inbox, labels: ['archive'] }];
  list.triage.run('archive', ['u']);
  assert.deepEqual(list.ids(), ['t']);
});

/**
 * `asked` is how often the cloud is called. A timeout leaves open whether the change was made, so
 * it is asked a second time; the other reasons here are final after one call.
 */
const CLOUD_REFUSALS: [refusal: { reason: string; detail?: string }, asked: number, sentence: string][] = [
  [{ reason: 'forbidden' }, 1, 'Tavren may not change the mail of this mailbox, so nothing was archived.'],
  [{ reason: 'not_in_cloud' }, 1, "The message wasn't archived — the mail server refused it."],
  [
    { reason: 'account_unresolved', detail: 'network:ECONNREFUSED' },
    1,
    'The Tavren cloud can’t be reached, so nothing was archived.',
  ],
  [{ reason: 'network:timeout' }, 2, 'The Tavren cloud didn’t answer. The list shows how your mail stands.'],
];

test('a mailbox in the cloud is changed there, and a refusal brings the row back with its reason', async () => {
  const row = rowOf('platform:7::msg:42', { accountId: 'platform:7' });
  for (const [refusal, times, sentence] of CLOUD_REFUSALS) {
    let asked = 0;
    const platformTriage = async () => {
      asked++;
      return { ok: false as const, ...refusal };
    };
    const list = listOf({ rows: [row], messages: {}, platformTriage });
    list.triage.run('archive', [row.threadId]);
    assert.deepEqual(list.ids(), []);
    await until(sentence, () => list.ids().length === 1);
    // The last notice is the one about the refusal. The count shows whether the request was
    // repeated.
    assert.deepEqual([said().at(-1), asked], [sentence, times]);
    toasts.clear();
  }
});

test('what the cloud has left unanswered stays away until the list was read again', async () => {
  const row = rowOf('c', { accountId: 'platform:7' });
  const platformTriage = async () => ({ ok: false as const, reason: 'network:reset' });
  for (const isRead of [true, false]) {
    // Replaced as soon as `readAgain` is called, so the test decides when the reading of the list
    // ends and whether it succeeded.
    let finish = (_isRead: boolean) => {};
    const readAgain = () => new Promise<boolean>((done) => (finish = done));
    const list = listOf({ rows: [row, rowOf('t')], messages: {}, openId: 'c', platformTriage, readAgain });
    list.triage.run('archive', ['c']);
    await settled();
    // The outcome is unknown here. The row neither comes back nor is anything said before the list
    // has been read.
    assert.deepEqual([list.ids(), said()], [['t'], []]);
    if (isRead) list.state.rows = [rowOf('t')];
    finish(isRead);
    await until('it is told', () => said().length === 1);
    // After a successful reading the list itself decides, and it no longer has `c`. After a failed
    // one the row is shown again, but the reader stays closed in both cases.
    assert.deepEqual([list.ids(), list.state.openId], isRead ? [['t'], null] : [['c', 't'], null]);
    assert.match(said()[0]!, isRead ? /The list shows how/ : /Once it is back, the list shows/);
    toasts.clear();
  }
});

test('what the cloud has archived stays away although the list still has it, and what it can’t do is told', async () => {
  vi.useFakeTimers();
  const row = rowOf('t', { accountId: 'platform:7' });
  const list = listOf({ rows: [row], messages: {}, platformTriage: async () => ({ ok: true }) });
  list.triage.run('archive', ['t']);
  // Two rounds make 118 seconds. Each time the list still holds the row, and `retire` must not
  // take that for a sign that the archive failed.
  for (let minute = 0; minute < 2; minute++) {
    await vi.advanceTimersByTimeAsync(59_000);
    list.triage.retire([row]);
    assert.deepEqual(list.ids(), []);
  }
  // At 178 seconds the change has run out. Without a list that confirms it, the row shows again.
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual(list.ids(), ['t'], 'nobody has confirmed it');
  toasts.clear();
  list.triage.run('delete', ['t']);
  assert.deepEqual([list.ids(), said().length], [['t'], 1]);
  assert.match(said()[0]!, /can only be archived, starred and marked\. Nothing was changed\./);
  list.state.rows = [row, rowOf('own')];
  // With a conversation of another mailbox among them, the sentence speaks only of the mail in the
  // cloud. It is there before the promise settles, so it need not be awaited. The earlier notice
  // still stands first.
  void list.triage.fireBulk(['t', 'own'], 'delete');
  assert.match(said()[1]!, /starred and marked\. The mail of such mailboxes was left as it is\./);
  // Later tests wait with real timers and would hang on fake ones.
  vi.useRealTimers();
});

test('an archive in the cloud offers no way back, also as one of many', async () => {
  const rows = [rowOf('c', { accountId: 'platform:7' }), rowOf('d', { accountId: 'platform:7' }), rowOf('t')];
  const messages = { t: [message('m', ['inbox'])] };
  const list = listOf({ rows, messages, platformTriage: async () => ({ ok: true }) });
  // Both lie in the cloud, so the notice that counts them carries no `undo`.
  void list.triage.fireBulk(['c', 'd'], 'archive');
  await until('both are archived', () => said().length === 1);
  assert.deepEqual([said(), toasts.snapshot()[0]!.undo], [['Archived 2'], undefined]);
  toasts.clear();
  // A mixed batch can be taken back in part: `t` returns to the list, `c` stays archived, and a
  // notice says that this part can't be undone.
  void list.triage.fireBulk(['c', 't'], 'archive');
  await until('the mail server is asked', () => list.sent.length === 1);
  list.sent[0]!.answer();
  await until('both are archived', () => said().length === 1);
  list.triage.undoLast();
  assert.deepEqual(list.ids(), ['t']);
  await until('it is said what stays archived', () => /can’t be undone/.test(said().join()));
});

test('what was refused is told by its subjects for as long as its mailbox is listed, and to nobody after that', async () => {
  const rows = ['c', 'd'].map((threadId) => rowOf(threadId, { accountId: 'platform:7', subject: `Ferry ${threadId}` }));
  // One resolver for each call, in order, so that the two refusals can arrive at different times.
  const answers: ((answer: { ok: false; reason: string }) => void)[] = [];
  const list = listOf({ rows, messages: {}, platformTriage: () => new Promise((answer) => answers.push(answer)) });
  const told = () => list.triage.snapshot().bulk?.summary;
  void list.triage.fireBulk(['c', 'd'], 'archive');
  await until('the cloud is asked', () => answers.length === 2);
  answers[0]!({ ok: false, reason: 'forbidden' });
  await until('the first is told', () => /Ferry c/.test(told() ?? ''));
  // `know` is given the mailboxes that are listed. While `platform:7` is among them, the summary
  // with the subject stays.
  list.triage.know(new Set(['platform:7', 'a']));
  assert.match(told()!, /Ferry c/);
  // Once its mailbox is no longer listed the summary goes, and the refusal that arrives afterwards
  // must not bring a new one. The rows themselves do return.
  list.triage.know(new Set(['platform:8']));
  answers[1]!({ ok: false, reason: 'forbidden' });
  await until('the second has failed', () => list.ids().length === 2);
  assert.equal(told(), undefined);
  toasts.clear();
});

test('the key that takes back reaches for nothing before an archive in the cloud, unless that failed', async () => {
  const rows = [rowOf('c', { accountId: 'platform:7' }), rowOf('t')];
  const messages = { t: [message('m', ['inbox'])] };
  // The same has to hold for a single action and for a bulk one, so the test runs once with each.
  const ways = [
    (triage: Triage) => triage.run('archive', ['c']),
    (triage: Triage) => void triage.fireBulk(['c'], 'archive'),
  ];
  for (const archive of ways) {
    const answers: ((answer: { ok: true }) => void)[] = [];
    const list = listOf({ rows, messages, platformTriage: () => new Promise((answer) => answers.push(answer)) });
    // This archive could be taken back. It is done first, so that a key press that skips the
    // archive in the cloud would bring `t` back and fail the test.
    list.triage.run('archive', ['t']);
    archive(list.triage);
    await until('the cloud is asked', () => answers.length === 1);
    // Pressed once while the cloud has yet to answer and once after it has. Neither press may
    // reach the older archive of `t`, so the list stays empty.
    list.triage.undoLast();
    answers[0]!({ ok: true });
    await until('it is done', () => toasts.snapshot().every(({ undo }) => !undo));
    list.triage.undoLast();
    assert.deepEqual(list.ids(), []);
    assert.match(said().join(), /In .* can’t be undone/);
    toasts.clear();
  }
  // The counterpart: a refused archive changed nothing, so it doesn't stand in the way, and the
  // key goes on to the archive of `t`.
  const list = listOf({ rows, messages, platformTriage: async () => ({ ok: false, reason: 'forbidden' }) });
  list.triage.run('archive', ['t']);
  list.triage.run('archive', ['c']);
  await until('the cloud has refused', () => list.ids().length === 1);
  list.triage.undoLast();
  assert.deepEqual(list.ids(), ['c', 't']);
});

test('a label brings nothing back from a bin of Google', async () => {
  // `m1` lies in the bin and `m2` in Work. The action on `t` reaches for both, but a label is
  // asked for only on `m2`.
  const [binned, kept] = [message('m1', ['trash'], { isAtGoogle: true }), message('m2', [WORK], { isAtGoogle: true })];
  const details = { label: { role: { custom: 'Play' }, name: 'Play' } };
  const list = listOf({ rows: [rowOf('t')], messages: { t: [binned, kept], u: [binned] } });
  list.triage.run('label', ['t'], details);
  assert.deepEqual(list.tasks(), [{ op: 'add_label', message_id: 'm2', label: { custom: 'Play' } }]);
  toasts.clear();
  list.triage.run('label', ['u'], details);
  // Here the bin holds all there is, so no task is left to send and a sentence tells why.
  await settled();
  assert.deepEqual([list.tasks(), said()], [[], ['Mail in Trash or Spam has no labels. Move it out of there first.']]);
});

// Each case puts mail where the list already shows it. The message also lies in Work, which shows
// that a needless move would be noticed: no task at all may be sent.
test('what is moved to the folder that is listed stays there and open, and loses no other place', async () => {
  const cases: [listFolder: FolderRole, act: (triage: Triage) => void][] = [
    ['inbox', (triage) => triage.run('move', ['t'], { to: 'inbox' })],
    ['archive', (triage) => triage.run('archive', ['t'])],
    ['spam', (triage) => triage.run('spam', ['t'])],
    ['trash', (triage) => triage.run('delete', ['t'])],
  ];
  for (const [listFolder, act] of cases) {
    const messages = { t: [message('m', [listFolder, WORK])] };
    const list = listOf({ rows: [rowOf('t')], messages, listFolder, openId: 't' });
    // Repeating it must not pile up notices: after three runs one is left.
    for (let times = 0; times < 3; times++) {
      act(list.triage);
      assert.deepEqual([list.ids(), list.state.openId], [['t'], 't']);
      await settled();
    }
    assert.deepEqual([list.ids(), list.tasks(), said().length], [['t'], [], 1]);
    toasts.clear();
  }
});

/**
 * `from` is left out when there is none, since the strict `deepEqual` tells a missing key from one
 * that is undefined.
 */
const move = (to: FolderRole, from?: FolderRole) => ({ op: 'move', message_id: 'm', to, ...(from && { from }) });
const label = (op: 'add_label' | 'remove_label', name: FolderRole) => ({ op, message_id: 'm', label: name });

/**
 * `sent` is what the action asks of the engine, `undone` what taking it back asks. Without a
 * `listFolder` the list shows the Inbox.
 */
const ACTIONS: {
  name: string;
  mail: ThreadMessageRef;
  listFolder?: FolderRole | null;
  act(triage: Triage): void;
  sent: object[];
  undone: object[];
}[] = [
  {
    name: 'archive from a folder',
    mail: message('m', [WORK]),
    listFolder: WORK,
    // The way back leads to Work, where the message lay, and not to the Inbox.
    act: (triage) => triage.run('archive', ['t']),
    sent: [{ op: 'archive', message_id: 'm' }],
    undone: [move(WORK, 'archive')],
  },
  {
    name: 'archive what nobody knows the place of',
    mail: message('m', []),
    // It lies neither in the listed folder nor in the Inbox as far as is known, yet it is archived
    // because it has no known place at all.
    act: (triage) => triage.run('archive', ['t']),
    sent: [{ op: 'archive', message_id: 'm' }],
    undone: [move('inbox', 'archive')],
  },
  {
    name: 'spam',
    mail: message('m', ['inbox']),
    act: (triage) => triage.run('move', ['t'], { to: 'spam' }),
    sent: [move('spam', 'inbox')],
    undone: [move('inbox', 'spam')],
  },
  {
    name: 'move from a view to a folder where it lies as well',
    mail: message('m', ['inbox', WORK]),
    listFolder: null,
    // A view gives the move no `from`. The message lay in Work before, so the undo doesn't take it
    // out of there and only gives the Inbox back.
    act: (triage) => triage.run('move', ['t'], { to: WORK }),
    sent: [move(WORK)],
    undone: [{ ...label('add_label', 'inbox'), as: 'folder' }],
  },
  {
    name: 'delete at Google, where the bin takes all labels away',
    mail: message('m', ['inbox', WORK], { isAtGoogle: true }),
    // One move brings back one place. The label Work, which the bin took away as well, has to be
    // added by a second task.
    act: (triage) => triage.run('delete', ['t']),
    sent: [move('trash', 'inbox')],
    undone: [move('inbox', 'trash'), { ...label('add_label', WORK), as: 'folder' }],
  },
  {
    name: 'not junk',
    mail: message('m', ['spam']),
    listFolder: 'spam',
    // Two tasks for one message, in this order: the mark is removed, then the message moves. A
    // single move takes both back.
    act: (triage) => triage.run('spam', ['t'], { isJunk: false }),
    sent: [label('remove_label', 'spam'), move('inbox')],
    undone: [move('spam', 'inbox')],
  },
  {
    name: 'label',
    mail: message('m', ['inbox']),
    act: (triage) => triage.run('label', ['t'], { label: { role: WORK, name: 'Work' } }),
    sent: [label('add_label', WORK)],
    undone: [label('remove_label', WORK)],
  },
  {
    name: 'a label that it has already',
    mail: message('m', ['inbox', WORK]),
    // The label is asked for all the same, but the undo must not remove it, as the message had it
    // before the action.
    act: (triage) => triage.run('label', ['t'], { label: { role: WORK, name: 'Work' } }),
    sent: [label('add_label', WORK)],
    undone: [],
  },
  {
    name: 'a category that is called like its folder',
    mail: message('m', [WORK]),
    // The message lies in the folder Work, which doesn't show that it has the category of that
    // name. So there is something to undo, unlike in the case above, and `as` says that the
    // category is meant and not the folder.
    act: (triage) => triage.run('label', ['t'], { label: { role: WORK, name: 'Work', isCategory: true } }),
    sent: [label('add_label', WORK)],
    undone: [{ ...label('remove_label', WORK), as: 'category', is_undo: true }],
  },
];

test.for(ACTIONS)('$name, and back to how each message was', async ({ mail, listFolder, act, sent, undone }) => {
  const rows = [rowOf('t', { labels: mail.labels })];
  const list = listOf({ rows, messages: { t: [mail] }, ...(listFolder !== undefined && { listFolder }) });
  act(list.triage);
  // This takes the tasks out without answering them, so the undo that follows is asked for while
  // the action itself is still under way.
  assert.deepEqual(list.tasks(), sent);
  list.triage.undoLast();
  assert.deepEqual(list.ids(), ['t']);
  await settled();
  assert.deepEqual(list.tasks(), undone);
  // Nothing is left to take back. A second press sends nothing, and no notice remains.
  list.triage.undoLast();
  await settled();
  assert.deepEqual([list.tasks(), said()], [[], []]);
});

test('a notice takes the place of those about earlier actions, and of no later one', () => {
  const offers = createUndoOffers();
  const taken: string[] = [];
  // The order of opening is what counts as earlier or later below, not the order in which the
  // offers are announced.
  const [first, long, last] = ['first', 'long', 'last'].map((name) => offers.open(() => void taken.push(name)));
  offers.announce(first!, 'first');
  offers.announce(last!, 'last');
  // `long` was opened before `last` but is announced after it. It therefore leaves the notice of
  // `last` alone, whereas `last` had removed that of `first`.
  offers.announce(long!, 'long');
  assert.deepEqual(said(), ['last', 'long']);
  // Until it is said, their "Undo" would be taken for that of this one.
  const slow = offers.open(() => {});
  // Opening `slow` already cleared both notices, before it has announced anything itself.
  assert.deepEqual(said(), []);
  offers.withdraw(slow);
  // The withdrawn offer is skipped, and the key takes the one opened last, although `long` was
  // announced after it.
  offers.takeLast();
  assert.deepEqual(taken, ['last']);
});

test('the key takes back what was done beside the mail only where no mail was changed since', () => {
  // The offers read this clock, so a minute passes by assignment and without fake timers.
  let nowMs = 0;
  const offers = createUndoOffers(() => nowMs);
  const taken: string[] = [];
  const take = (name: string) => () => void taken.push(name);
  // The letter is older than two changes to mail. The first press takes `pin`, the latest. A
  // minute later the press finds nothing: it must not pass over `star` and take the letter
  // instead.
  offers.openBesideMail(take('letter'));
  offers.openSilently(take('star'));
  offers.openSilently(take('pin'));
  offers.takeLast();
  nowMs = 60_000;
  // What is meant can't be taken back any more.
  offers.takeLast();
  assert.deepEqual(taken, ['pin']);
  // No mail was changed after this one, so the key may take it.
  offers.openBesideMail(take('next letter'));
  offers.takeLast();
  assert.deepEqual(taken, ['pin', 'next letter']);
});

test('what was just taken back can be put away again before the server has it back', async () => {
  const messages = { t: [message('m', ['inbox'])] };
  const list = listOf({ rows: [rowOf('t')], messages });
  const archive = () => list.triage.run('archive', ['t']);
  archive();
  list.sent[0]!.answer();
  // The server now has the message in the archive, and the test leaves it there after the undo.
  // Going by that place alone, the second archive would find nothing in the Inbox to act on.
  messages.t = [message('m', ['archive'])];
  await settled();
  list.triage.undoLast();
  await settled();
  archive();
  await settled();
  // The third task shows that the archive is really sent again and not merely hidden in the list.
  assert.deepEqual([list.tasks().map(({ op }) => op), list.ids()], [['archive', 'move', 'archive'], []]);
});

test('the key takes back one action after the other, and a refused undo hides the conversation again', async () => {
  const rows = ['t', 'u'].map((threadId) => rowOf(threadId));
  const list = listOf({ rows, messages: { t: [message('m1', ['inbox'])], u: [message('m2', ['inbox'])] } });
  list.triage.run('archive', ['t']);
  list.triage.run('star', ['u']);
  list.triage.undoLast();
  assert.deepEqual([list.ids(), list.shown()[0]!.starred, said()], [['u'], false, ['Archived']]);
  await until('the star is on its way back', () => list.sent.length === 3);
  // Drops the star and its undo, so that only the archive of `t` is left. The count of 4 awaited
  // below is then two archives and two moves back.
  list.sent.splice(1);
  list.triage.run('archive', ['u']);
  assert.deepEqual([list.ids(), said()], [[], ['Archived']]);
  list.triage.undoLast();
  assert.deepEqual(list.ids(), ['u']);
  list.triage.undoLast();
  assert.deepEqual(list.ids(), ['t', 'u']);
  await until('both are asked for', () => list.sent.length === 4);
  // Two tasks concern `m1`, the archive and the move back. `findLast` picks the move, so it is the
  // undo that is refused.
  list.sent.findLast(({ task }) => 'message_id' in task && task.message_id === 'm1')!.answer('busy');
  await until('one is hidden again', () => list.ids().join() === 'u');
  assert.deepEqual(said(), ["The message wasn't restored — the mail server refused it."]);
});

test('a conversation that was never put away does not vanish when the way back is refused as well', async () => {
  const rows = ['t', 'u'].map((threadId) => rowOf(threadId));
  const list = listOf({ rows, messages: { t: [message('m1', ['inbox'])], u: [message('m2', ['inbox'])] } });
  // Once as a single action and once in bulk, over the same list. `splice` empties `sent` in
  // between.
  for (const act of [() => list.triage.run('archive', ['t']), () => void list.triage.fireBulk(['t', 'u'], 'archive')]) {
    act();
    await settled();
    list.triage.undoLast();
    await settled();
    // Both the archive and its undo fail. A refused undo hides a conversation again only if it had
    // been put away, and here it never was.
    for (const { answer } of list.sent.splice(0)) answer('no live engine running');
    await settled();
    assert.deepEqual(list.ids(), ['t', 'u']);
  }
});

test('what has come since shows, and a change leaves the list when the list says it itself', async () => {
  const [row, other] = [rowOf('t', { unread: true }), rowOf('u')];
  const list = listOf({ rows: [row, other], messages: { t: [message('m', ['inbox'], { unread: true })] } });
  const { triage, state } = list;
  assert.equal(list.shown(), state.rows);
  triage.run('mark-read', ['t']);
  const shown = list.shown();
  // Only the changed row is a new object; the other is passed on as it is.
  assert.deepEqual([shown[0]!.unread, shown[1] === other], [false, true]);
  // A change to a conversation that isn't listed must give back the same array as before, not an
  // equal copy.
  triage.run('mark-read', ['elsewhere']);
  assert.equal(list.shown(), shown);
  // A date later than that of the row at the time of the change means new mail, so the earlier
  // "read" no longer covers it and the row shows unread.
  const reply = { ...row, iso: '2999-01-01T00:00:00.000Z' };
  state.rows = [reply, other];
  assert.equal(list.shown(), state.rows);
  // The list now says itself that the row is read, so `retire` may drop the change.
  state.rows = [{ ...row, unread: false }, other];
  triage.retire(state.rows);
  assert.equal(triage.snapshot().unread.has('t'), false);

  state.rows = [row, other];
  triage.run('archive', ['t']);
  // The list still has the row, which doesn't confirm the archive, so the change stays and keeps
  // hiding it.
  triage.retire(state.rows);
  assert.deepEqual(list.ids(), ['u']);
  // One more message than at the time of the archive brings the conversation back into view.
  state.rows = [{ ...row, messageCount: row.messageCount + 1 }, other];
  assert.deepEqual(list.ids(), ['t', 'u']);
  state.rows = [row, other];
  // The archive hides the row only in the list it was made in. Retiring with the rows of another
  // list doesn't end it either: back in the Inbox the row is still hidden.
  state.listKey = 'archive';
  assert.deepEqual(list.ids(), ['t', 'u']);
  triage.retire(state.rows);
  state.listKey = 'inbox';
  assert.deepEqual(list.ids(), ['u']);
  // Now a list without `t` confirms the archive and the change is dropped. `state.rows` still has
  // the row, so it shows again unaltered.
  triage.retire([other]);
  assert.equal(list.shown(), state.rows);
});

test('of many conversations each goes under its own account, and only what was done is taken back', async () => {
  const rows = ['t', 'u', 'v'].map((threadId) => rowOf(threadId, { accountId: threadId === 'u' ? 'b' : 'a' }));
  // Already starred, so it counts as done when the action succeeds, but must not lose its star
  // when the action is taken back.
  const starred = message('mu', ['inbox'], { starred: true });
  const list = listOf({
    rows,
    messages: { t: [message('mt', ['inbox'])], u: [starred], v: [message('mv', ['inbox'])] },
  });
  const run = list.triage.fireBulk(['t', 'u', 'v'], 'star');
  await until('all are sent', () => list.sent.length === 3);
  assert.deepEqual(
    list.shown().map((row) => row.starred),
    [true, true, true],
  );
  // Finds a task by its message, so the test doesn't depend on the order in which the accounts are
  // served.
  const byMessage = (id: string) => list.sent.find(({ task }) => 'message_id' in task && task.message_id === id)!;
  assert.deepEqual([byMessage('mt').accountId, byMessage('mu').accountId], ['a', 'b']);
  byMessage('mt').answer();
  byMessage('mu').answer();
  byMessage('mv').answer('busy');
  await run;
  assert.equal(list.triage.snapshot().bulk?.summary, '2 of 3 succeeded, 1 failed: v');
  assert.deepEqual(
    list.shown().map((row) => row.starred),
    [true, true, false],
  );
  assert.deepEqual(said(), ['Starred 2', "1 of 3 conversations weren't starred."]);
  // Empties the list of the three stars, so that what is compared below is the undo alone.
  list.tasks();
  list.triage.undoLast();
  await settled();
  // Of three only `mt` is reverted: `mu` had its star before, and `mv` was refused.
  assert.deepEqual(list.tasks(), [{ op: 'set_starred', message_id: 'mt', starred: false }]);
});

test('thousands are sent part by part, and what has not left yet never does once it is taken back', async () => {
  const ids = Array.from({ length: 12_000 }, (_, index) => `t${index}`);
  const list = listOf({
    rows: ids.map((id) => rowOf(id)),
    messages: Object.fromEntries(ids.map((id) => [id, [message(id, ['inbox'])]])),
  });
  const run = list.triage.fireBulk(ids, 'archive');
  // All 12,000 rows go at once, although only a part of the tasks leaves at first.
  assert.deepEqual(list.ids(), []);
  await until('some have left', () => list.sent.length > 0);
  const left = list.sent.length;
  assert.ok(left < ids.length);
  list.triage.undoLast();
  assert.deepEqual([list.ids().length, list.triage.snapshot().bulk], [ids.length, null]);
  const sentAs = (op: string) => list.sent.filter(({ task }) => task.op === op).length;
  // Each archive that did leave is matched by a move back. What was still waiting is never sent,
  // so the count stays below 12,000.
  await until('all of them are asked back', () => sentAs('archive') === sentAs('move'));
  assert.ok(sentAs('archive') < ids.length);
  // `run` is awaited next, so the open tasks are answered first.
  list.sent.forEach(({ answer }) => answer());
  await run;
  assert.deepEqual(said(), []);
});

test('what the engine did not live to answer is asked for again, unless its user wants it otherwise by now', async () => {
  const rows = [rowOf('t'), rowOf('u')];
  const list = listOf({ rows, messages: { t: [message('m1', ['inbox'])], u: [message('m2', ['inbox'])] } });
  list.triage.run('archive', ['t']);
  list.triage.run('archive', ['u']);
  list.triage.undoLast();
  await until('the undo is asked for', () => list.sent.length === 3);
  // Removes the two archives and lets them time out; the move back for `m2` stays in `sent`. Only
  // `m1` is asked for again, since the archive of `u` was taken back meanwhile.
  for (const { answer } of list.sent.splice(0, 2)) answer('dispatch_failed: request 1 timed out');
  await until('one is asked for again', () => list.sent.length === 2);
  await settled();
  const [, again] = list.sent;
  assert.deepEqual([again!.task, list.sent.length], [{ op: 'archive', message_id: 'm1' }, 2]);
  // There is no third attempt. The row is shown again and one sentence says that the outcome is
  // not known.
  again!.answer('dispatch_failed: request 2 timed out');
  await until('it shows as it stands', () => list.ids().length === 2);
  assert.deepEqual(said(), ['The mail engine didn’t answer. The list shows how your mail stands.']);
});

test('nothing leaves for a mailbox that can only be read, nor for a folder of another one', () => {
  const rows = [rowOf('cloud', { accountId: 'platform:7' }), rowOf('t')];
  const list = listOf({ rows, messages: { t: [message('m', ['inbox'])] } });
  // `listOf` got no `platformTriage`, so this mailbox can only be read.
  list.triage.run('archive', ['cloud']);
  // `t` belongs to account `a`, but the folder it is dropped on exists only in `b`.
  list.triage.dropThreads(['t'], trashOf('b'));
  assert.equal(list.shown(), rows);
  assert.equal(list.sent.length, 0);
  assert.match(said()[0]!, /^Read-only/);
  assert.match(said()[1]!, /^Drag between mailboxes isn’t supported yet/);
});

test('a conversation counts as read after a moment before its reader, and not against their will', () => {
  vi.useFakeTimers();
  const marked: string[] = [];
  const start: AutoMarkReadTarget = {
    threadId: 't',
    unread: true,
    messageCount: 1,
    readerBodyRendered: true,
    userOpened: true,
  };
  const { rerender, unmount } = renderHook(
    (target: AutoMarkReadTarget) => useAutoMarkRead(target, (id) => marked.push(id)),
    {
      initialProps: start,
    },
  );
  // Gives what was marked during this step and empties the list, so each call stands for itself.
  // Fields that are not named go back to those of `start`.
  const wait = (target: Partial<AutoMarkReadTarget>, ms = AUTO_MARK_READ_DWELL_MS) => {
    rerender({ ...start, ...target });
    vi.advanceTimersByTime(ms);
    return marked.splice(0).join();
  };
  assert.equal(wait({}, AUTO_MARK_READ_DWELL_MS - 1), '');
  assert.equal(wait({ readerBodyRendered: false }), '');
  assert.equal(wait({ userOpened: false }), '');
  // Half of the time passes here and half in the next step. `t` is marked there, so the second
  // message didn't start the wait anew.
  assert.equal(wait({}, AUTO_MARK_READ_DWELL_MS / 2), '');
  assert.equal(
    wait({ messageCount: 2 }, AUTO_MARK_READ_DWELL_MS / 2),
    't',
    'the draft of an answer interrupts nothing',
  );
  assert.equal(wait({ unread: false }), '');
  // It was marked during this visit already. Turning unread again without a new message doesn't
  // mark it a second time.
  assert.equal(wait({ unread: true }), '');
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  assert.equal(wait({ messageCount: 2 }), 't', 'an answer has come');
  hasFocus.mockReturnValue(false);
  wait({ messageCount: 2, unread: false });
  assert.equal(wait({ messageCount: 3 }), '', 'nobody is there to read it');
  hasFocus.mockReturnValue(true);
  // The time has already passed without focus, so the return of the focus marks it at once, with
  // no further wait.
  window.dispatchEvent(new Event('focus'));
  assert.equal(marked.splice(0).join(), 't');
  // The wish to stay unread holds if it comes while the conversation is open, as with `u`. `t` is
  // opened with the wish already there and is marked all the same, as is `u` when it is opened
  // again.
  const wish = { value: true, iso: '', messageCount: 1 };
  wait({ threadId: 'u' }, 1);
  assert.equal(wait({ threadId: 'u', wish }), '', 'it was to stay unread');
  assert.equal(wait({ wish }), 't');
  assert.equal(wait({ threadId: 'u' }), 'u');
  assert.equal(wait({}), 't');
  unmount();
  vi.useRealTimers();
});

test('a folder of all mailboxes takes each conversation into its own', async () => {
  const rows = [rowOf('t', { accountId: 'b' }), rowOf('u', { accountId: 'c' })];
  const list = listOf({ rows, messages: { t: [message('m', ['inbox'])] } });
  // The joined folder stands for the Trash of `a` and `b`. `t` goes to that of its own account
  // `b`; `u` belongs to `c`, which has none here, so nothing is sent for it and it stays.
  list.triage.dropThreads(['t', 'u'], trashOf('a', 'b'));
  assert.deepEqual(
    list.sent.map(({ accountId, task }) => [accountId, task]),
    [['b', move('trash', 'inbox')]],
  );
  assert.equal(list.ids().join(), 'u');
});

/**
 * Builds a tree with nothing but a Trash for each account and joins them, so the first system
 * folder is the Trash of all the accounts given.
 */
function trashOf(...accountIds: string[]) {
  const sources = accountIds.map((accountId) => ({
    accountId,
    label: accountId,
    color: '#000000',
    failed: false,
    items: buildFolderTree([exampleFolder('Trash', 'trash')], []),
  }));
  return unifyFolderTrees(sources).system[0]!;
}

const exampleFolder = (key: string, role: string) => ({
  scope_key: key,
  role,
  display_name: key,
  parent: null,
  selectable: 1,
  sort_order: 0,
});
