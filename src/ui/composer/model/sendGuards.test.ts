/*
 * Tests what keeps a letter from being sent twice or lost after a restart. Ids of sent letters go
 * into a registry, and the send journal decides whether a kept draft may be opened again.
 * Snapshots carry a draft through storage, and a content key tells whether two of them hold the
 * same letter. The last test picks which snapshot to offer for restoring.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'vitest';
import type { ListUnfiledSendsResult, UnfiledSendPhase } from '../../../data/sendJournal.ts';
import type { ComposerDraftSnapshot } from '../../../shared/compose/draftSnapshot.ts';
import { retainedSendGuard } from './draftReopen.ts';
import { seedDraft } from './seedDraft.ts';
import { markSendCompleted, MAX_TRACKED_IDS, resetSendCompletionRegistry, wasSendCompleted } from './sendCompletion.ts';
import { composeModeFromSnapshot, pickRestorableJournal, snapshotContentKey, snapshotFromDraft } from './snapshots.ts';

// The registry is one set for the whole module, so ids from one test would otherwise count in the
// next and shift its limit.
beforeEach(resetSendCompletionRegistry);

test('the last letters that were sent are known, and nothing else is taken for sent', () => {
  // Blank and missing ids are skipped and the repeated one takes a single place, so the set holds
  // one entry after this call.
  markSendCompleted('first', ' ', undefined, 'first');
  assert.deepEqual([' first ', '', undefined, 'other'].map(wasSendCompleted), [true, false, false, false]);
  // The loop adds 199 ids to `first`, which fills the 200 places exactly. The next id pushes out
  // `first`, the oldest, and `1` stays.
  for (let index = 1; index < MAX_TRACKED_IDS; index++) markSendCompleted(`${index}`);
  assert.ok(wasSendCompleted('first'));
  markSendCompleted('one more');
  assert.deepEqual(['first', '1', 'one more'].map(wasSendCompleted), [false, true, true]);
});

/**
 * Every row has the same `draftId`, so the outcomes below depend on the mailbox, the message id
 * and the phase.
 */
const row = (messageIdHeader: string, phase: UnfiledSendPhase = 'accepted', accountId = 'a') => ({
  accountId,
  draftId: 'd',
  messageIdHeader,
  submittedAt: '',
  phase,
});
const journal = (rows: ReturnType<typeof row>[], retained: string[] = []): ListUnfiledSendsResult => ({
  ok: true,
  rows,
  retainedAfterFiling: retained.map((messageIdHeader) => ({ accountId: 'a', draftId: 'd', messageIdHeader })),
  resendFailures: [],
});
const unread = (reason: 'read_failed' | 'no_local_store'): ListUnfiledSendsResult => ({ ok: false, reason, error: '' });

/**
 * An undefined reason means that the draft may open. Ids are compared without spaces and angle
 * brackets, so ` x@y ` matches `<x@y>`. If this mailbox has a send and either side lacks an id, a
 * match can't be ruled out and the draft stays shut. A journal that can't be read also blocks it,
 * whereas having no store at all doesn't.
 */
const guarded: [name: string, journal: ListUnfiledSendsResult, id: string | null, reason: string | undefined][] = [
  ['no send at all', journal([]), null, undefined],
  ['the same one, unconfirmed', journal([row('<x@y>', 'unconfirmed')]), ' x@y ', 'send_outcome_unknown'],
  ['the same one, accepted', journal([row('x@y')]), '<x@y>', 'already_sent_awaiting_filing'],
  ['the same one, filed', journal([], ['<x@y>']), '<x@y>', 'already_sent_awaiting_filing'],
  ['one of another mailbox', journal([row('<x@y>', 'accepted', 'b')]), '<x@y>', undefined],
  ['another one', journal([row('<z@y>')]), '<x@y>', undefined],
  ['a draft without an id beside another', journal([row('<z@y>')]), null, 'send_identity_unknown'],
  ['a send without an id', journal([row('< >')]), '<x@y>', 'send_identity_unknown'],
  ['an unreadable record', unread('read_failed'), '<x@y>', 'send_record_unreadable'],
  ['a damaged record', { ok: true } as ListUnfiledSendsResult, '<x@y>', 'send_record_unreadable'],
  ['no store', unread('no_local_store'), '<x@y>', undefined],
];

for (const [name, sends, id, reason] of guarded) {
  test(`a draft is opened or not: ${name}`, () => {
    // The guard is asked for mailbox `a`, which is why the row of `b` holds nothing back.
    assert.deepEqual(retainedSendGuard(sends, 'a', id), reason ? { ok: false, reason } : { ok: true });
  });
}

/**
 * `serverSavedAt` lies before `savedAt`, so by default a snapshot has content that no server copy
 * covers.
 */
const marks = { revision: 1, writerId: 'w', savedAt: 10, serverSavedAt: 0 };

test('a letter is the same after it was written down, whoever wrote it down', () => {
  const file = { id: 'f', name: 'f.pdf', mime: 'application/pdf', sizeBytes: 3, sha256: 'a'.repeat(64) };
  // The comma inside the quoted name would split the recipient in two if it were stored
  // carelessly. `half` has no `@`, so it never becomes a copy.
  const draft = {
    ...seedDraft('d', {
      kind: 'reply',
      toAll: true,
      accountId: 'a',
      source: {
        messageId: 'm',
        subject: 'S',
        from: '"Doe, Jane" <j@x.test>',
        cc: ['half'],
        date: '',
        bodyHtml: 'b',
        rfcMessageId: '<p@x>',
      },
    }),
    attachments: [file],
  };
  const snapshot = snapshotFromDraft(draft, 'a', marks);
  const again = seedDraft('other', composeModeFromSnapshot(snapshot), 'me@x.test');
  // Revision, writer and times all differ from the first snapshot, so equal keys prove that none
  // of them counts as content.
  const later = snapshotFromDraft(again, 'a', { revision: 7, writerId: 'v', savedAt: 20, serverSavedAt: 20 });
  // The sender is blanked because reopening supplied an address that the first draft didn't have.
  assert.equal(snapshotContentKey({ ...later, fromAddress: '' }), snapshotContentKey(snapshot));
  assert.notEqual(snapshotContentKey({ ...snapshot, subject: 'T' }), snapshotContentKey(snapshot));
});

test('only what no mailbox has is offered again, this letter first', () => {
  const kept = (draftId: string, more: Partial<ComposerDraftSnapshot>): ComposerDraftSnapshot => ({
    ...snapshotFromDraft({ ...seedDraft(draftId, { kind: 'new' }), subject: 'S' }, 'a', marks),
    ...more,
  });
  const drafts = [
    kept('old', { savedAt: 5 }),
    kept('new', { savedAt: 9 }),
    kept('empty', { savedAt: 50, subject: ' ' }),
    kept('saved', { savedAt: 50, serverSavedAt: 50 }),
  ];
  // `old` is taken when asked for by id, though `new` is later. `saved` is already on the server
  // and `x` doesn't exist, so both fall back to the latest one left. That is `new` at 9, since
  // `empty` at 50 has nothing worth restoring.
  const picked = ['old', 'saved', 'x'].map((id) => pickRestorableJournal(id, drafts)?.draftId);
  assert.deepEqual(picked, ['old', 'new', 'new']);
});
