/*
 * These tests cover how letters are opened for writing: answers and forwards to a received
 * message, and drafts taken up again. One message with files of chosen sizes and content ids runs
 * through the hand-off, and a recorder keeps what was asked of the mail engine and what the
 * composer was given. The draft cases run one table through the opener with replaced ports, then
 * compare the reads and the toasts. The ports are plain async functions, so no real mail engine is
 * called. Toasts are shared between tests and have to be cleared after each one.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'vitest';
import type { SavedDraftResult, StagedMessageFile, StageMessageFilesRequest } from '../../../bridge/compose.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import type { AttachmentRef, MessageModel } from '../../engine/mail.ts';
import { MAX_ATTACHMENT_BYTES } from '../../shared/compose/stagedFiles.ts';
import type { ComingFiles, ComposeMode } from '../composer/draft.ts';
import { draftReopenProblemMessage, type DraftReopenProblem } from '../composer/model/draftReopen.ts';
import { NO_CLAIM } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import { fireForward, fireReply } from './composeHandOff.ts';
import { sourceFromReaderVM } from './composeSeeds.ts';
import { withBody } from './conversation/bodyDownload.ts';
import { mockBodiesFor } from './data/demonstrationMail.ts';
import { createDraftOpener, readDraftMode } from './openDraft.ts';
import { readerMessageFromModel } from '../message/viewModels.ts';

const NOTHING_SCHEDULED = async () => ({ ok: true as const, sends: [] });

// A toast left by one case would stand first in the snapshot of the next, and the opening cases
// compare just that first one.
afterEach(toasts.clear);

const [model] = mockBodiesFor('t') as [MessageModel];
const file = (id: string, more: Partial<AttachmentRef> = {}): AttachmentRef => ({
  attachment_id: id,
  filename: `${id}.png`,
  mime_type: 'image/png',
  size_bytes: 3,
  content_id: null,
  ...more,
});
const staged = (attachmentId: string): StagedMessageFile => ({
  attachmentId,
  fileName: `${attachmentId}.png`,
  mimeType: 'image/png',
  sizeBytes: 3,
  sha256: 'a'.repeat(64),
});

/**
 * Each file stands for one rule: 'shown' is quoted and small, 'large' is quoted but 6 MiB against
 * a limit of 5, 'beside' has an id that the body doesn't use, and 'film' is one byte above the
 * attachment limit.
 */
const MESSAGE = readerMessageFromModel({
  ...model,
  body_html: '<img src="cid:shown"><img src="cid:large">',
  inline_attachments: [
    file('shown', { content_id: '<shown>' }),
    file('large', { content_id: '<large>', size_bytes: 6 * 1024 * 1024 }),
    file('beside', { content_id: '<beside>' }),
  ],
  attachments: [file('report'), file('film', { size_bytes: MAX_ATTACHMENT_BYTES + 1 })],
});

/**
 * The `answer` given here decides what staging returns, so a test can let files arrive, leave some
 * out or fail altogether.
 */
function answering(answer: (ids: string[]) => Promise<StagedMessageFile[]>) {
  const asked: string[][] = [];
  const opened: { mode: ComposeMode; coming: ComingFiles | undefined }[] = [];
  return {
    asked,
    opened,
    request: {
      source: sourceFromReaderVM(MESSAGE, 'S'),
      message: MESSAGE,
      // The ids are noted before the answer is made, so a request that is refused is recorded too.
      stageFiles({ files }: StageMessageFilesRequest) {
        asked.push(files.map(({ attachmentId }) => attachmentId));
        return answer(asked.at(-1)!);
      },
    },
    onCompose: (mode: ComposeMode, coming?: ComingFiles) => void opened.push({ mode, coming }),
  };
}

test('a letter is answered with its text, also when that has yet to arrive', async () => {
  const bare = readerMessageFromModel({ ...model, body_html: null, body_text: null });
  // This port returns the full message, while `bare` has no body. The text that is read can
  // therefore only have come from here.
  const getThreadMessages = async () => [model];
  const ensureThreadBodies = async () => ({ ok: true, fetched: 1, pending: 0 }) as const;
  const read = await withBody('t', bare, { ensureThreadBodies, getThreadMessages });
  assert.deepEqual([read?.bodyHtml, read?.bodyText], [model.body_html, model.body_text]);
  // The messages port would still deliver the body in this case; the failed download alone has to
  // lead to undefined.
  const offline = async () => ({ ok: false, reason: 'offline', message: '' }) as const;
  assert.equal(await withBody('t', bare, { ensureThreadBodies: offline, getThreadMessages }), undefined);
});

test('an answer opens at once, and what it quotes or forwards follows', async () => {
  const { asked, opened, request, onCompose } = answering(async (ids) => ids.map(staged));
  fireReply(request, onCompose);
  fireForward(request, onCompose);
  // The reply wants only the quoted picture. The forward adds 'report' and 'beside'. 'large' is in
  // neither list, since it is over the picture limit and the body refers to it, and 'film' is too
  // large to attach.
  assert.deepEqual(asked, [['shown'], ['shown', 'report', 'beside']]);
  const [reply, forward] = opened;
  // For the reply, false comes from the check of `kind`, not from the flag. The forward is true
  // because 'film' was left out.
  assert.deepEqual(
    [reply, forward].map((one) => one?.mode.kind === 'forward' && one.mode.source.originalAttachmentsOmitted),
    [false, true],
  );
  const arrived = await forward!.coming!.arrived;
  assert.deepEqual(
    [arrived.pictures.map(({ cid }) => cid), arrived.attachments.map(({ id }) => id), arrived.areSomeMissing],
    [['shown'], ['report', 'beside'], false],
  );
});

test('what cannot be had is missing, and told', async () => {
  // The first answer brings one file of three, so 1 < 3; the second rejects, and the arrival must
  // still resolve rather than throw.
  for (const answer of [async () => [staged('report')], () => Promise.reject(new Error('gone'))]) {
    const { opened, request, onCompose } = answering(answer);
    fireForward(request, onCompose);
    assert.equal((await opened[0]!.coming!.arrived).areSomeMissing, true);
  }
});

const NO_SENDS: ListUnfiledSendsResult = { ok: true, rows: [], retainedAfterFiling: [], resendFailures: [] };
const SAVED: SavedDraftResult = {
  ok: true,
  draft: {
    draftId: 'd',
    accountId: 'a',
    to: [],
    cc: [],
    bcc: [],
    subject: 'S',
    bodyHtml: '',
    fromAddress: '',
    attachments: [],
    inlineParts: [],
    savedAt: 1,
    serverSavedAt: 1,
    revision: 0,
    writerId: '',
  },
};
const unreadable: SavedDraftResult = { ok: false, reason: 'unreadable', error: '' };
/**
 * The entry carries the account and draft id of `SAVED` and the header of the 'newer' draft below,
 * so it says that this very letter has been sent.
 */
const sent = [{ accountId: 'a', draftId: 'd', messageIdHeader: '<newer@x>' }];

interface OpeningCase {
  name: string;
  /** Instead of a draft that was not sent, lies in Drafts and can be read. */
  journal?: ListUnfiledSendsResult | Error;
  saved?: SavedDraftResult;
  labels?: MessageModel['labels'];
  problem?: DraftReopenProblem;
}

/**
 * A case names only what differs from a draft that opens well; the loop below fills in the rest.
 * Without a `problem` the draft is expected to open.
 */
const cases: OpeningCase[] = [
  { name: 'the newest draft of a conversation, once' },
  {
    name: 'none that was sent',
    journal: { ...NO_SENDS, retainedAfterFiling: sent },
    problem: 'already_sent_awaiting_filing',
  },
  { name: 'none while nobody knows what was sent', journal: new Error('x'), problem: 'send_record_unreadable' },
  { name: 'none whose text cannot be read', saved: unreadable, problem: 'body_unavailable' },
  { name: 'no letter of another folder', labels: ['inbox'], problem: 'body_unavailable' },
];

for (const { name, journal = NO_SENDS, saved = SAVED, labels = ['drafts' as const], problem } of cases) {
  test(`opens ${name}`, async () => {
    const read: string[] = [];
    const modes: ComposeMode[] = [];
    const draft = (id: string): MessageModel => ({
      ...model,
      account_id: 'a',
      message_id: id,
      message_id_header: `<${id}@x>`,
      labels,
    });
    const drafts = createDraftOpener({
      listUnfiledSends: async () => {
        // An Error in the table stands for a journal that can't be read, so it is thrown here
        // instead of returned.
        if (journal instanceof Error) throw journal;
        return journal;
      },
      // The comma expression notes the id and then returns the saved draft.
      readSavedDraft: async ({ messageId }) => (read.push(messageId), saved),
      listScheduledSends: NOTHING_SCHEDULED,
      // The last message is an inbox one, so the opener can't just take the end of the list: it
      // has to find 'newer', the later of the two drafts. In the case with inbox labels no draft
      // is left to find.
      getThreadMessages: async () => [draft('older'), draft('newer'), { ...model, account_id: 'a', labels: ['inbox'] }],
    });
    const openOnce = () => drafts.openOf({ threadId: 't', accountId: 'a' }, (mode) => void modes.push(mode), NO_CLAIM);
    // Both calls start before either has finished, as with a double click. One entry in `read`
    // shows that the second call didn't load the draft again.
    await Promise.all([openOnce(), openOnce()]);
    // Reads count only when something was opened. The case with unreadable text may have tried a
    // read, yet it is expected to give an empty list.
    assert.deepEqual(modes.length > 0 ? read : [], problem ? [] : ['newer']);
    const said = toasts.snapshot().map(({ message, variant }) => [message, variant]);
    // Only the first toast is compared, so the test doesn't settle whether the second call speaks
    // as well.
    assert.deepEqual(said.slice(0, 1), problem ? [[draftReopenProblemMessage(problem), 'danger']] : []);
  });
}

test('only what another program wrote gives way to the draft that is made of it', async () => {
  const ports = {
    listUnfiledSends: async () => NO_SENDS,
    readSavedDraft: async () => SAVED,
    listScheduledSends: NOTHING_SCHEDULED,
  };
  const draftId = SAVED.ok && SAVED.draft.draftId;
  // The first header carries the id of the saved draft, 'd', so there is nothing to replace. A
  // foreign header and none at all both make the draft replace message 'm'.
  const replaced = [`<tavren-draft-id.${draftId}@x>`, '<phone@x>', null].map(async (messageIdHeader) => {
    const read = await readDraftMode({ accountId: 'a', messageId: 'm', messageIdHeader }, ports);
    return read.ok && read.mode.kind === 'draft' && read.mode.replaces;
  });
  assert.deepEqual(await Promise.all(replaced), [undefined, 'm', 'm']);
  // The copy of a letter that has left may be the only one.
  const sent = { ...ports, readSavedDraft: async () => ({ ...SAVED, wasSent: true }) as typeof SAVED };
  const read = await readDraftMode({ accountId: 'a', messageId: 'm', messageIdHeader: '<sent@x>' }, sent);
  // The header is foreign here too and would give 'm' as above; `wasSent` alone has to leave
  // `replaces` undefined.
  assert.ok(read.ok && read.mode.kind === 'draft' && read.mode.replaces === undefined);
});
