/*
 * Checks what keeps a letter from being sent and what its writer is asked to confirm. Drafts start
 * from `letter`, which passes each check, and replace only the fields a test is about. Table cases
 * go through validateForSend twice, without and with the user's overrides; the other tests cover
 * the excerpt, the budget plan and the speed of bodyIsEmpty.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ComposerDraft } from '../draft.ts';
import { typedTextToHtml } from './plainText.ts';
import { bodyIsEmpty, buildIntentPreview, planDraftAttachmentBudget, validateForSend } from './readiness.ts';
import { parseRecipients } from './recipients.ts';

const ANN = parseRecipients('ann@x.test');
const file = { id: 'f', name: 'f.pdf', mime: 'application/pdf', sizeBytes: 4, sha256: 'a'.repeat(64) };
const letter = (more: Partial<ComposerDraft> = {}): ComposerDraft => ({
  draftId: 'd',
  mode: { kind: 'new' },
  to: ANN,
  cc: [],
  bcc: [],
  subject: 'S',
  bodyHtml: '<p>Words</p>',
  fromAddress: 'me@x.test',
  attachments: [],
  ...more,
});

const BOTH = { allowNoTo: true, allowNoSubject: true };
/**
 * deepEqual compares order too, so reasons stand as validateForSend lists them. `no_to` needs
 * somebody in Cc or Bcc, which is why a letter to nobody gives `no_recipients` alone.
 */
const cases: { name: string; draft: Partial<ComposerDraft>; reasons: string[]; withBoth: string[] }[] = [
  { name: 'a whole letter', draft: {}, reasons: [], withBoth: [] },
  { name: 'nobody', draft: { to: [] }, reasons: ['no_recipients'], withBoth: ['no_recipients'] },
  { name: 'only a Bcc', draft: { to: [], bcc: ANN }, reasons: ['no_to'], withBoth: [] },
  { name: 'no subject', draft: { subject: ' ' }, reasons: ['no_subject'], withBoth: [] },
  {
    name: 'half an address',
    draft: { cc: parseRecipients('bob'), subject: '' },
    reasons: ['invalid_recipient', 'no_subject'],
    withBoth: ['invalid_recipient'],
  },
  { name: 'no word', draft: { bodyHtml: '<p>&nbsp; </p>' }, reasons: ['empty_body'], withBoth: ['empty_body'] },
  { name: 'a picture alone', draft: { bodyHtml: '<p><img src="cid:a"></p>' }, reasons: [], withBoth: [] },
];

for (const { name, draft, reasons, withBoth } of cases) {
  test(`judges ${name}`, () => {
    const judged = [validateForSend(letter(draft)), validateForSend(letter(draft), BOTH)];
    assert.deepEqual(
      judged.map((answer) => (answer.ok ? [] : answer.reasons)),
      [reasons, withBoth],
    );
  });
}

test('the new words of a plain answer are those around its quotation', () => {
  // The first line begins with ">" but stands before "On Monday, Ada wrote:", so it stays. Behind
  // that line both quoted lines go, and the blank one after the first of them makes the third line
  // break in the result.
  const written = '> 5 mm: reject\n\nOn Monday, Ada wrote:\n> How thick?\n\nSee above\n> And when?\nToday';
  const { bodyExcerpt } = buildIntentPreview(letter({ bodyFormat: 'plain', bodyHtml: typedTextToHtml(written) }));
  assert.equal(bodyExcerpt, '> 5 mm: reject\n\n\nSee above\nToday');
});

test('what is to be confirmed names the sender, the new words and what really leaves', () => {
  // A search for the nearest closing tag would leave the last "old" behind; counting the depth
  // does not.
  const quote = '<blockquote>old<blockquote>older</blockquote>old</blockquote>';
  const draft = letter({
    subject: '',
    cc: parseRecipients('bob@x.test, nobody'),
    bodyHtml: `<p>New</p>${quote}<p>words</p>`,
    attachments: [file, { ...file, sha256: '' }, { ...file, sizeBytes: 0 }],
  });
  assert.deepEqual(buildIntentPreview(draft), {
    humanSummary: 'Send "(no subject)" to 2 recipients as me@x.test',
    fromAddress: 'me@x.test',
    subject: '(no subject)',
    recipients: { to: ['ann@x.test'], cc: ['bob@x.test'], bcc: [] },
    bodyExcerpt: 'New\n\nwords',
    attachmentCount: 1,
  });
  const { acceptedIndexes, acceptedB64Bytes } = planDraftAttachmentBudget(draft);
  // Only the first of the three files is sendable, and its 4 bytes become 8 base64 characters, two
  // groups of four.
  assert.deepEqual([acceptedIndexes, acceptedB64Bytes], [[0], 8]);
  assert.match(buildIntentPreview(letter()).humanSummary, /to ann@x\.test as me@x\.test$/);
});

test('a megabyte of broken markup is judged at once', () => {
  const startedAt = performance.now();
  // A tag pattern that ran on across "<" would scan the rest again from each one, in quadratic
  // time.
  for (const part of ['<', '<p ', '&nbsp;', ' ']) bodyIsEmpty(part.repeat(1_000_000 / part.length));
  assert.ok(performance.now() - startedAt < 2000);
});
