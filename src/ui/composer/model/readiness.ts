/** Whether a letter can be sent, and what its writer is asked to confirm. */
import {
  planAttachmentBudget,
  type AttachmentBudgetEntry,
  type AttachmentBudgetPlan,
} from '../../../shared/compose/attachmentBudget.ts';
import { beginningOf } from '../../../shared/beginningOf.ts';
import { base64Length, isSha256 } from '../../../shared/compose/stagedFiles.ts';
import { referencedContentIds } from '../../../shared/contentIds.ts';
import type { AttachmentRef, ComposerDraft, RecipientChip } from '../draft.ts';
import { isTypedText, plainTextOf, typedTextOf } from './plainText.ts';

export type SendProblem = 'no_recipients' | 'no_to' | 'invalid_recipient' | 'no_subject' | 'empty_body';

/** Granted only by a click of the user. */
export interface SendOverrides {
  allowNoTo?: boolean;
  allowNoSubject?: boolean;
}

/** What shows nothing but a picture is not empty. */
export const bodyIsEmpty = (html: string): boolean =>
  !/<img\b/i.test(html) &&
  html
    .replace(/<[^<>]*>/g, '')
    .replace(/&(?:nbsp|#160|#xa0);/gi, ' ')
    .trim() === '';

export function validateForSend(
  draft: ComposerDraft,
  { allowNoTo = false, allowNoSubject = false }: SendOverrides = {},
): { ok: true } | { ok: false; reasons: SendProblem[] } {
  const all = [...draft.to, ...draft.cc, ...draft.bcc];
  const checks: [reason: SendProblem, applies: boolean][] = [
    ['no_recipients', all.length === 0],
    ['no_to', draft.to.length === 0 && all.length > 0 && !allowNoTo],
    ['invalid_recipient', all.some(({ valid }) => !valid)],
    ['no_subject', !draft.subject.trim() && !allowNoSubject],
    ['empty_body', bodyIsEmpty(draft.bodyHtml)],
  ];
  const reasons = checks.flatMap(([reason, applies]) => (applies ? [reason] : []));
  return reasons.length === 0 ? { ok: true } : { ok: false, reasons };
}

/** A file whose bytes are missing never leaves, is never counted and costs nothing. */
export const sendableAttachments = (attachments: readonly AttachmentRef[]): AttachmentRef[] =>
  attachments.filter(({ sha256, sizeBytes }) => isSha256(sha256) && sizeBytes > 0);

export const countSendableAttachments = ({ attachments }: ComposerDraft): number =>
  sendableAttachments(attachments).length;

const entryOf = ({ name, sizeBytes }: Pick<AttachmentRef, 'name' | 'sizeBytes'>): AttachmentBudgetEntry => ({
  name,
  b64Length: base64Length(sizeBytes),
});

export type LetterContent = Pick<ComposerDraft, 'attachments' | 'bodyFormat' | 'bodyHtml' | 'inlineParts'>;

const UNNAMED_PICTURE = 'A picture in the text';
const DATA_PICTURES = /\ssrc="data:image\/[^"]*/g;
/** The text is judged at each key, and changes less often. */
let lastText: { html: string; contentIds: ReadonlySet<string>; dataLengths: number[] } | undefined;

function picturesIn(html: string) {
  if (lastText?.html !== html) {
    const dataLengths = Array.from(html.matchAll(DATA_PICTURES), ([{ length }]) => length);
    lastText = { html, contentIds: referencedContentIds(html), dataLengths };
  }
  return lastText;
}

/** As long as nobody has taken them: until its turn comes, a pasted picture stands in the text with all of its bytes. */
export const withoutDataPictures = <Letter extends LetterContent>(letter: Letter): Letter => ({
  ...letter,
  bodyHtml: letter.bodyHtml.replace(DATA_PICTURES, ''),
});

/** What takes room in the message beside words: its files, and the pictures that its text shows. */
export function budgetEntriesOf(letter: LetterContent): Record<'files' | 'pictures', AttachmentBudgetEntry[]> {
  const { attachments, bodyFormat, bodyHtml, inlineParts = [] } = letter;
  const files = sendableAttachments(attachments).map(entryOf);
  if (bodyFormat === 'plain') return { files, pictures: [] };
  const { contentIds, dataLengths } = picturesIn(bodyHtml);
  const shown = inlineParts.filter(({ cid }) => contentIds.has(cid.toLowerCase()));
  const pictures = [
    ...shown.map(({ filename, sizeBytes }) => entryOf({ name: filename || UNNAMED_PICTURE, sizeBytes })),
    ...dataLengths.map((b64Length) => ({ name: UNNAMED_PICTURE, b64Length })),
  ];
  return { files, pictures };
}

/** Its indexes are places among the sendable files, then the pictures, then what is about to join them. */
export function planDraftAttachmentBudget(
  letter: LetterContent,
  ...joining: AttachmentBudgetEntry[]
): AttachmentBudgetPlan {
  const { files, pictures } = budgetEntriesOf(letter);
  return planAttachmentBudget([...files, ...pictures, ...joining]);
}

/** The mail engine takes no larger message, or could not give it back. */
const MOST_SAVED_B64_BYTES = 40 * 1024 * 1024;
export const isTooLargeToSave = (letter: LetterContent): boolean =>
  planDraftAttachmentBudget(letter).requestedB64Bytes > MOST_SAVED_B64_BYTES;

export interface IntentPreviewSummary {
  humanSummary: string;
  fromAddress: string;
  subject: string;
  recipients: Record<'to' | 'cc' | 'bcc', string[]>;
  /** The new words alone. */
  bodyExcerpt: string;
  attachmentCount: number;
}

const EXCERPT_CHARS = 280;
/** Says who wrote the quotation that follows. */
const ATTRIBUTION = /<p>[^<]*<\/p>(?=<blockquote data-source-date=)/;

export function buildIntentPreview(draft: ComposerDraft): IntentPreviewSummary {
  const addressesOf = (chips: readonly RecipientChip[]) => chips.filter(({ valid }) => valid).map(({ email }) => email);
  const recipients = { to: addressesOf(draft.to), cc: addressesOf(draft.cc), bcc: addressesOf(draft.bcc) };
  const all = Object.values(recipients).flat();
  const subject = draft.subject.trim() ? draft.subject : '(no subject)';
  const { fromAddress } = draft;
  const text = ownWordsOf(draft.bodyHtml);
  return {
    humanSummary: `Send "${subject}" to ${all.length === 1 ? all[0] : `${all.length} recipients`} as ${fromAddress}`,
    fromAddress,
    subject,
    recipients,
    bodyExcerpt: text.length > EXCERPT_CHARS ? `${beginningOf(text, EXCERPT_CHARS).trimEnd()}…` : text,
    attachmentCount: countSendableAttachments(draft),
  };
}

const ownWordsOf = (html: string): string =>
  isTypedText(html)
    ? withoutQuotedLines(typedTextOf(html)).trim()
    : plainTextOf(withoutQuotes(html.replace(ATTRIBUTION, '')));

/** In front of it a line may begin with ">" and be no quotation. */
const ATTRIBUTION_LINE = /^On\b.{1,300}\bwrote:\s*\n(?=>)/m;

function withoutQuotedLines(text: string): string {
  const attribution = ATTRIBUTION_LINE.exec(text);
  if (!attribution) return text;
  const answer = text.slice(attribution.index + attribution[0].length).replace(/^>.*\n?/gm, '');
  return text.slice(0, attribution.index) + answer;
}

/** Quotations lie within each other. */
function withoutQuotes(html: string): string {
  let kept = '';
  let depth = 0;
  let at = 0;
  for (const { 0: tag, 1: slash, index } of html.matchAll(/<(\/?)blockquote\b[^<>]*>/gi)) {
    if (depth === 0) kept += html.slice(at, index);
    depth = Math.max(0, depth + (slash ? -1 : 1));
    at = index + tag.length;
  }
  return depth === 0 ? kept + html.slice(at) : kept;
}
