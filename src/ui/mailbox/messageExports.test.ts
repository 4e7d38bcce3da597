// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { afterEach, test } from 'vitest';
import type { AttachmentContentResult } from '../../../bridge/attachments.ts';
import type {
  ExportConversation,
  ExportMessage,
  SaveAllMessageAttachmentsRequest,
  SaveAsEmlResult,
} from '../../../bridge/export.ts';
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { toasts } from '../toast/toasts.ts';
import { createPreparation } from './conversation/preparedMessage.ts';
import { mockBodiesFor } from './data/demonstrationMail.ts';
import { messageExports, type ExportedThread, type MessageExportPorts } from './messageExports.ts';
import { readerMessageFromModel } from '../message/viewModels.ts';

// The toasts are shared by all tests here, and told() reads every one that is still up.
afterEach(toasts.clear);

const preparation = createPreparation(new MessageRenderer(window));
const [model] = mockBodiesFor('t') as [MessageModel];
/**
 * The files of the model are taken away first, so a message has just those that its test names.
 */
const message = (messageId: string, more: Partial<MessageModel>) =>
  readerMessageFromModel({ ...model, message_id: messageId, attachments: [], inline_attachments: [], ...more });
const file = (id: string, content_id: string | null = null) => ({
  attachment_id: id,
  filename: `${id}.png`,
  mime_type: 'image/png',
  size_bytes: 3,
  content_id,
});

/**
 * One letter for several rules: a handler that must not reach the paper, a picture of its own that
 * the text refers to by content id, and one from outside. The file "plan" is not mentioned in the
 * text and so counts as an attachment to save.
 */
const LETTER = message('letter', {
  body_html: '<p onclick="x()">Boats <img src="cid:boat"></p><img src="https://a.example/p.png">',
  attachments: [file('plan')],
  inline_attachments: [file('boat', '<boat>')],
});

const told = () => toasts.snapshot().map((toast) => `${toast.variant}: ${toast.message}`);

/**
 * Sets up the exports of one conversation. By default pictures arrive, and texts that are missing
 * cannot be fetched; `live` replaces or adds ports, and `place` says where the user is. Only the
 * default printMessage fills `printed`, so an empty list means that no print was sent.
 */
function exporting(
  messages: (typeof LETTER)[],
  live: Partial<MessageExportPorts['live']> = {},
  place: Pick<ExportedThread, 'messageId' | 'messageInFocus' | 'openThreadId'> = {},
) {
  const printed: (ExportMessage | ExportConversation)[] = [];
  const ports = {
    printMessage: async (what: ExportMessage | ExportConversation) => (printed.push(what), { ok: true }),
    fetchAttachmentContent: async () => ({ ok: true, contentBase64: 'AAAA' }),
    ensureThreadBodies: async () => ({ ok: false, reason: 'offline' }),
    ...live,
  } as unknown as MessageExportPorts['live'];
  const thread = { threadId: 't', subject: 'Boats', messages, ...place };
  return { printed, ...messageExports({ live: ports, preparation }, thread) };
}

test('what is printed shows its own pictures, asks nobody for others, and leaves out what a draft holds', async () => {
  // Its markup holds nothing but a style, so the preparation finds only the text to show and the
  // export drops the HTML.
  const draft = message('draft', { labels: ['drafts'], body_html: '<style>p{}</style>', body_text: 'Not yet' });
  const { printed, onPrint, onPrintConversation } = exporting([LETTER, draft]);
  // The draft is the last message, yet the letter is printed: drafts are passed over while there
  // is anything else.
  assert.equal(await onPrint!(), undefined);
  const [paper] = printed as ExportMessage[];
  assert.equal(paper!.messageId, 'letter');
  assert.match(paper!.renderedHtml!, /src="data:image\/png;base64,AAAA"/);
  // The space before src matters: an address may still stand in an attribute whose name merely
  // ends in src, as nothing is loaded from there.
  assert.doesNotMatch(paper!.renderedHtml!, /onclick|cid:| src="http/);

  await onPrintConversation!();
  const [, whole] = printed as [ExportMessage, ExportConversation];
  assert.deepEqual(
    whole.messages.map(({ messageId, bodyHtml }) => [messageId, bodyHtml === null]),
    [
      ['letter', false],
      ['draft', true],
    ],
  );
  // A single message is already covered by onPrint.
  assert.equal(exporting([LETTER]).onPrintConversation, undefined);
});

test('a message whose text cannot be had is not exported as an empty one', async () => {
  const bare = { ...LETTER, bodyHtml: null, bodyText: null };
  const { printed, onPrint, onSaveAsEml } = exporting([bare]);
  assert.equal(onSaveAsEml, undefined);
  // The text is missing and ensureThreadBodies answers "offline", so print gives up before it
  // sends anything.
  await onPrint!();
  assert.equal(printed.length, 0);
  assert.match(told()[0]!, /^danger: Couldn’t print “Boats”\. Some of its text has not arrived yet/);
});

test('no dialog comes late over another conversation', async () => {
  const { promise, resolve } = Promise.withResolvers<AttachmentContentResult>();
  let openThreadId = 't';
  const place = { openThreadId: () => openThreadId };
  const { printed, onPrint } = exporting([LETTER], { fetchAttachmentContent: () => promise }, place);
  const printing = onPrint!();
  // The print noted the open conversation before it began to wait for the picture, so this change
  // counts as leaving. The picture that fails afterwards would not have stopped the print by
  // itself.
  openThreadId = 'u';
  resolve({ ok: false, reason: 'not_found' });
  await printing;
  assert.deepEqual(printed, []);
  assert.match(told()[0]!, /^danger: Couldn’t print “Boats”\. .*Open it and try again\.$/);
});

test('a name that is typed before its dialog is there acts on no mail', async () => {
  const saved = Promise.withResolvers<SaveAsEmlResult>();
  const { onSaveAsEml } = exporting([LETTER], { saveMessageAsEml: () => saved.promise });
  const acted: string[] = [];
  window.addEventListener('keydown', ({ key }) => acted.push(key));
  const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  const saving = onSaveAsEml!();
  // Pressed while the save is pending, when typed keys are held back. It is not delivered later
  // either: only "j", pressed after the save has ended, reaches the listener.
  press('e');
  saved.resolve({ ok: true, path: '/home/ann/elm.eml' });
  await saving;
  press('j');
  assert.deepEqual(acted, ['j']);
});

test('all files of the conversation are saved, and it is said which are not', async () => {
  const asked: unknown[] = [];
  // Notes which files were asked for and answers with the given failures. plan.png is reported as
  // saved each time, so a call with failures is a partial success.
  const save = (failed: { filename: string; reason: string }[]) => ({
    async saveAllMessageAttachments({ attachments }: SaveAllMessageAttachmentsRequest) {
      asked.push(attachments.map(({ messageId, attachmentId }) => `${messageId} ${attachmentId}`));
      return { ok: failed.length === 0, saved: [{ path: '/d/plan.png', filename: 'plan.png' }], failed };
    },
  });
  const answer = message('answer', { attachments: [file('plan'), file('map')] });
  const messages = [LETTER, answer, message('thanks', {})];
  await exporting(messages, save([])).onSaveAllAttachments!();
  // The boat is missing because the letter shows it in its text. Both files named plan are asked
  // for, each under its own message.
  assert.deepEqual(asked, [['letter plan', 'answer plan', 'answer map']]);
  const gone = ['map.png', 'plan (2).png'].map((filename) => ({ filename, reason: 'offline: no route' }));
  await exporting(messages, save(gone)).onSaveAllAttachments!();
  const notSaved = 'map.png, plan (2).png not saved. The mail server can’t be reached, and only it has this.';
  // Files that failed for the same reason share one sentence, and the general "Couldn’t save" is
  // left out because some were saved.
  assert.equal(told().at(-1), `danger: ${notSaved}`);
  // The next try takes its place.
  const late = message('late', { body_html: null, body_text: null });
  // The port reports no failure here. The one that is told comes from the message without a text,
  // whose files nobody can know yet.
  await exporting([LETTER, late], save([])).onSaveAllAttachments!();
  const isSaved = 'success: Saved plan.png in d.';
  // Three tries leave three successes but one failure: each try first dismisses the failure of the
  // same export, and successes are not dismissed.
  assert.deepEqual(told(), [
    isSaved,
    isSaved,
    isSaved,
    `danger: Files of ${late.fromName}’s message (${late.time}) not saved. Not all of it has arrived yet. Try again in a moment.`,
  ]);
});

test('what is exported is the message that the user is in or was led to, else the newest; a PDF has them all then', async () => {
  const messages = [LETTER, message('second', {}), message('third', {}), message('draft', { labels: ['drafts'] })];
  // The message in focus wins over the one that was led to. An id that is not in this conversation
  // counts as none, so the newest letter is saved as .eml and the PDF takes all letters, without
  // the draft.
  const cases: [inFocus: string | undefined, ledTo: string | undefined, eml: string, pdf: string][] = [
    [undefined, undefined, 'third', 'letter second third'],
    [undefined, 'letter', 'letter', 'letter'],
    ['second', 'letter', 'second', 'second'],
    ['of another conversation', undefined, 'third', 'letter second third'],
  ];
  for (const [inFocus, messageId, eml, pdf] of cases) {
    const taken: string[] = [];
    // A single paper is sent as a bare message and several as a conversation, so both forms are
    // brought to one list of ids.
    const take = async (what: ExportMessage | ExportConversation) => {
      taken.push(('messages' in what ? what.messages : [what]).map((one) => one.messageId).join(' '));
      return { ok: true, path: '/home/ada/Documents/Boats.pdf' } as const;
    };
    const place = { messageInFocus: () => inFocus, ...(messageId && { messageId }) };
    const exports = exporting(messages, { saveMessageAsEml: take, printMessageToPdf: take }, place);
    await exports.onSaveAsEml!();
    await exports.onPrintToPdf!();
    assert.deepEqual(taken, [eml, pdf]);
  }
  assert.equal(told().at(-1), 'success: Saved Boats.pdf in Documents.');
});

test('a failure names what failed until the next try; of a message that was saved in part it is said what is missing', async () => {
  // In order: a refusal by the file system, a file that was saved without one of its attachments,
  // and a dialog that the user closed.
  const answers = [
    { ok: false, reason: "EACCES: permission denied, open '/home/ann/a.eml'" },
    { ok: true, path: '/d/a.eml', partial: ['plan.pdf'] },
    { ok: false, reason: 'canceled', canceled: true },
  ] as const;
  const last: (string | undefined)[] = [];
  for (const answer of answers) {
    await exporting([LETTER], { saveMessageAsEml: async () => answer as never }).onSaveAsEml!();
    last.push(told().at(-1));
  }
  assert.equal(last[0], 'danger: Couldn’t save “Boats” as .eml. You may not write there. Choose another folder.');
  // The error names a path. It must not show up in the toast, which gives the general reason
  // instead.
  await exporting([LETTER], { saveMessageAsEml: () => Promise.reject(new Error('/home/ann/a.eml')) }).onSaveAsEml!();
  // The first failure went with the second try, and the cancelled one told nothing. The partial
  // save stays, because it is not shown as a failure that the next try dismisses.
  assert.deepEqual(told(), [
    'danger: Saved a.eml in d. Missing in it: plan.pdf.',
    'danger: Couldn’t save “Boats” as .eml. The export did not work. Please try again.',
  ]);
});
