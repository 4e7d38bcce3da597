/*
 * Checks what may be added to a letter: files, pasted pictures and the content of a template. The
 * first two tests measure sizes as shares of the total base64 budget, so they hold when that limit
 * changes, though the wording of one notice does not. The picture test plays the editor's part and
 * changes one shared draft between calls. The template cases run from a table, which holds either
 * the applied fields or the reason for a refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MAX_ATTACHMENTS_TOTAL_B64_BYTES } from '../../shared/compose/stagedFiles.ts';
import { applyTemplateToDraft, type TemplateText } from './applyTemplate.ts';
import { attachmentOf, filesToAttachments, formatDropNotices } from './attachments.ts';
import type { ComposerDraft } from './draft.ts';
import { createLetterFiles, type LetterFilesPorts } from './letterFiles.ts';
import { chipOf } from './model/recipients.ts';
import { pickOf } from './testPost.ts';

/**
 * Base64 turns 3 bytes into 4 characters, so a quarter of the encoded budget is three quarters as
 * many bytes. Four such files fill it.
 */
const QUARTER_BYTES = (MAX_ATTACHMENTS_TOTAL_B64_BYTES / 4) * 0.75;
const file = (name: string, size: number) => ({ name, size, type: '' }) as File;

// "fits" can join and "over" cannot only if three quarters are already in use: the two whole
// attachments and the picture that the text shows. Neither `lost` nor the picture that was taken
// out of the text may count.
test('of several files those join that fit beside the pictures of the text, each loss is named, and what is too large is never read', async () => {
  const quarter = attachmentOf(pickOf('quarter.pdf', QUARTER_BYTES));
  const lost = { ...quarter, sha256: '' };
  const pictures = ['shown', 'taken-out'].map((cid) => ({ ...quarter, cid }));
  const letter = { attachments: [lost, quarter, quarter], bodyHtml: '<img src="cid:shown">', inlineParts: pictures };
  const read: string[] = [];
  const { added, dropped } = await filesToAttachments(
    [file('fits', QUARTER_BYTES), file('over', QUARTER_BYTES), file('film', 2 ** 25), file('gone', 0)],
    letter,
    async ({ name, size }) => {
      // Noted before the failure below, so `read` lists attempts. "over" and "film" must be turned
      // away by size alone, while "gone" with its 0 bytes passes and fails on reading.
      read.push(name);
      if (name === 'gone') throw new Error('it was deleted');
      return { picked: [pickOf(name, size)], dropped: [] };
    },
  );
  assert.deepEqual([added.map(({ name }) => name), read], [['fits'], ['fits', 'gone']]);
  assert.equal(
    formatDropNotices(dropped, [{ ...pickOf('pay.pdf'), detectedMime: null, typeMismatch: true }]),
    '"over" was not attached (over total attachment budget). "film" is too large (max 18.8 MB). ' +
      '"gone" could not be read. "pay.pdf" is named like application/pdf but its contents are a different type.',
  );
});

// Each picture takes two fifths of the budget. The first makes 2/5, the second 4/5, and the third
// would make 6/5 and is refused. Were the pictures still waiting in the text counted too, even the
// first would fail.
test('pictures that were pasted together are judged one after another, each beside those that were taken', async () => {
  const data = `<img src="data:image/png;base64,${'A'.repeat((MAX_ATTACHMENTS_TOTAL_B64_BYTES / 5) * 2)}">`;
  const draft = { draftId: 'd', attachments: [], bodyHtml: data.repeat(3) } as unknown as ComposerDraft;
  const { takePicture } = createLetterFiles({
    desk: {
      stageFile: async ({ name, size }: File) => ({
        picked: [{ ...pickOf(name, size), detectedMime: 'image/png' }],
        dropped: [],
      }),
    } as unknown as LetterFilesPorts['desk'],
    coming: undefined,
    snapshot: () => ({ draft, isHeld: false, reading: [] }),
    newestDraft: () => draft,
    attach: assert.fail,
    // Writes into the same object that `snapshot` and `newestDraft` return, so the next call sees
    // the pictures taken so far.
    embed: (inlineParts) => void Object.assign(draft, { inlineParts }),
    read: () => assert.fail(),
    say: () => assert.fail(),
    isOver: () => false,
  });
  const taken: boolean[] = [];
  for (const name of ['one', 'two', 'three']) {
    const answer = await takePicture(file(name, (MAX_ATTACHMENTS_TOTAL_B64_BYTES / 5) * 2 * 0.75));
    taken.push(answer.ok);
    // `replace` with a string changes only the first match, so each round settles one pasted
    // picture: it becomes a reference if taken and disappears if not.
    draft.bodyHtml = draft.bodyHtml.replace(data, answer.ok ? `<img src="cid:${answer.cid}">` : '');
  }
  assert.deepEqual(taken, [true, true, false]);
});

/**
 * The subject is a single space, which must count as no content.
 */
const EMPTY: TemplateText = { to: [], cc: [], bcc: [], subject: ' ', body: '' };
/**
 * The body is plain text that looks like markup, so the results must show it escaped.
 */
const TEMPLATE: TemplateText = { ...EMPTY, to: ['bo@x.example'], cc: ['cy@x.example'], subject: 'Offer', body: '<b>' };
const BLANK = { to: [], cc: [], bcc: [], subject: '', bodyHtml: '<p></p>' };
const WRITTEN = { ...BLANK, to: [chipOf('di@x.example', 'di@x.example')], subject: 'Mine', bodyHtml: '<p>Words</p>' };
const templates: [name: string, draft: typeof WRITTEN, TemplateText, applied: string[] | string, bodyHtml: string][] = [
  ['fills a blank letter', BLANK, TEMPLATE, ['to', 'cc', 'subject', 'body'], '<p>&lt;b&gt;</p>'],
  ['takes nothing away', WRITTEN, TEMPLATE, ['cc', 'body'], '<p>&lt;b&gt;</p><p>Words</p>'],
  ['without content is refused', WRITTEN, EMPTY, 'empty_template', '<p>Words</p>'],
  ['that adds nothing is refused', WRITTEN, { ...EMPTY, subject: 'Offer' }, 'nothing_to_apply', '<p>Words</p>'],
];

for (const [name, draft, template, expected, bodyHtml] of templates) {
  test(`a template ${name}`, () => {
    const result = applyTemplateToDraft(draft, template);
    assert.deepEqual(result.ok ? result.applied : result.reason, expected);
    // A refusal brings no body, so `bodyHtml` in those rows is not compared.
    if (!result.ok) return;
    assert.equal(result.bodyHtml, bodyHtml);
    // A subject already written stays: "Mine" is kept, and only the blank letter gets "Offer".
    assert.equal(result.subject, draft.subject || 'Offer');
  });
}
