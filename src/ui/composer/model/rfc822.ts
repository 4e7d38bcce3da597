/**
 * Writes a draft as the message that is saved, confirmed and sent. Files stand in it as marks, which the main process
 * replaces.
 */
import { sanitizeMailBodyHtml } from '../../../data/render/signatures.ts';
import { formatAddress } from '../../../pim/addresses.ts';
import { inLines, textInBase64Lines } from '../../../pim/base64Lines.ts';
import {
  domainFromAddress,
  encodedWords,
  encodeHeaderWord,
  encodeSubject,
  foldHeader,
  formatDate,
  generateMessageId,
  partType,
  stripHeaderInjection,
} from '../../../pim/headers.ts';
import { asciiAddress, isValidRecipientAddress } from '../../../shared/compose/recipientAddress.ts';
import { stagedFileMark } from '../../../shared/compose/stagedFiles.ts';
import { isEngineDraftId } from '../../../shared/sending/draftIds.ts';
import { referencedContentIds, replaceContentIds } from '../../../shared/contentIds.ts';
import type { ComposerDraft, InlinePart, RecipientChip } from '../draft.ts';
import { dispositionHeader } from './partHeaders.ts';
import { plainTextOf, typedTextOf } from './plainText.ts';
import { sendableAttachments } from './readiness.ts';
import { recipientsFromTexts } from './recipients.ts';
import type { Sanitize } from './seedDraft.ts';
import { threadingHeadersFor } from './threading.ts';

interface MimePart {
  headers: string[];
  body: string;
}

export function toRfc822(draft: ComposerDraft, sanitize: Sanitize = sanitizeKeepingPictures, now = new Date()): string {
  const text =
    draft.bodyFormat === 'plain' ? textPart('plain', typedTextOf(draft.bodyHtml)) : richBody(draft, sanitize);
  const files = sendableAttachments(draft.attachments).map(({ mime, name, sha256 }) =>
    filePart(mime, dispositionHeader('attachment', name), stagedFileMark(sha256)),
  );
  const content = files.length > 0 ? multipart('mixed', [text, ...files]) : text;
  return `${written({ ...content, headers: [...letterHeaders(draft, now), ...content.headers] })}\r\n`;
}

// ---------------------------------------------------------------------------------------- headers

/** The mail engine finds every saved copy of a draft by it. */
export const draftMessageIdHeader = (draftId: string, fromAddress: string): string =>
  isEngineDraftId(draftId)
    ? `<tavren-draft-id.${draftId}@${domainFromAddress(fromAddress)}>`
    : generateMessageId(fromAddress);

function letterHeaders(draft: ComposerDraft, now: Date): string[] {
  const { inReplyTo, references } = threadingHeadersFor(draft.mode);
  const fields: [name: string, value: string][] = [
    ['From', senderText(draft)],
    ['To', recipientList(draft.to)],
    ['Cc', recipientList(draft.cc)],
    ['Bcc', recipientList(draft.bcc)],
    ['Subject', encodeSubject(stripHeaderInjection(draft.subject))],
    ['Date', formatDate(now)],
    ['Message-ID', draftMessageIdHeader(draft.draftId, stripHeaderInjection(draft.fromAddress))],
    ['In-Reply-To', messageIds([inReplyTo])],
    ['References', messageIds(references)],
    ['MIME-Version', '1.0'],
  ];
  return fields.flatMap(([name, value]) => (value || name === 'Subject' ? [foldHeader(name, value)] : []));
}

function senderText({ fromAddress, fromName }: ComposerDraft): string {
  const from = stripHeaderInjection(fromAddress);
  const [sender] = from.includes('<') ? recipientsFromTexts([from]) : [{ email: from, name: undefined }];
  const address = sender && asciiAddress(sender.email);
  // Whatever this is, it stays in sight, and the confirmation refuses it.
  if (!address) return encodeHeaderWord(from);
  return formatAddress(stripHeaderInjection(fromName ?? sender.name ?? ''), address);
}

/**
 * What is no address yet is saved too, behind the others and in a form that nobody takes for one: no letter with it can be
 * sent, and its writer finds it again.
 */
function recipientList(chips: readonly RecipientChip[]): string {
  const people = chips.filter(isReachable).map(({ name = '', email }) => {
    return formatAddress(stripHeaderInjection(name).trim(), asciiAddress(email)!);
  });
  const unfinished = chips
    .filter((chip) => !isReachable(chip))
    .map(({ raw }) => encodedWords(stripHeaderInjection(raw)));
  return [...people, ...unfinished].join(', ');
}

const isReachable = ({ email, valid }: RecipientChip) => valid && isValidRecipientAddress(email);

/** Ids come from strangers: what is none would spoil the others. */
const messageIds = (ids: readonly string[]) =>
  ids
    .map((id) => id.trim().replace(/^(?!<)(.+)$/, '<$1>'))
    .filter((id) => /^<[!-;=?-~]{1,900}>$/.test(id))
    .join(' ');

// ------------------------------------------------------------------------------------------- body

function richBody(draft: ComposerDraft, sanitize: Sanitize): MimePart {
  const pieces = piecesOf(draft.bodyHtml).map(sanitize);
  const { html, pictures } = withPicturesApart(pieces.join(''), draft);
  const text = pieces.map(plainTextOnce).filter(Boolean).join('\n\n');
  const alternative = multipart('alternative', [textPart('plain', text), textPart('html', html)]);
  return pictures.length > 0 ? multipart('related', [alternative, ...pictures]) : alternative;
}

/** The quotation comes last, is often long and seldom changes: whoever saves every few seconds reads it once. */
function piecesOf(html: string): string[] {
  const quotation = html.search(/<(?:blockquote|div) data-source-date=/);
  return quotation > 0 ? [html.slice(0, quotation), html.slice(quotation)] : [html];
}

let lastLong = { html: '', text: '' };

function plainTextOnce(html: string): string {
  if (html === lastLong.html) return lastLong.text;
  const text = plainTextOf(html);
  if (html.length > 20_000) lastLong = { html, text };
  return text;
}

const DATA_PICTURE =
  /(<img\b(?:[^"'>]|"[^"]*"|'[^']*')*?\ssrc=")data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]+)(?=")/gi;
/** Means the same in markup and in a header. */
const PLAIN_CONTENT_ID = /^[\w.@+$-]{1,200}$/;

/** No picture travels within the markup, and none that the markup no longer shows. */
function withPicturesApart(markup: string, { draftId, inlineParts = [] }: ComposerDraft) {
  const pictures: MimePart[] = [];
  const html = markup.replace(DATA_PICTURE, (_, before: string, mime: string, base64: string) => {
    const cid = `tn-inline-${pictures.length + 1}.${draftId}@tavren-mail`;
    pictures.push(picturePart({ cid, mime }, inLines(base64.replace(/\s/g, ''))));
    return `${before}cid:${cid}`;
  });
  const shown = referencedContentIds(html);
  const ids = new Map<string, string>();
  for (const [index, part] of inlineParts.entries()) {
    const key = part.cid.toLowerCase();
    if (!shown.has(key) || ids.has(key)) continue;
    const cid = PLAIN_CONTENT_ID.test(part.cid) ? part.cid : `tn-kept-${index + 1}.${draftId}@tavren-mail`;
    ids.set(key, cid);
    pictures.push(picturePart({ ...part, cid }, stagedFileMark(part.sha256)));
  }
  return { html: replaceContentIds(html, (contentId) => ids.get(contentId.toLowerCase())), pictures };
}

const picturePart = ({ cid, mime, filename }: Pick<InlinePart, 'cid' | 'mime' | 'filename'>, body: string): MimePart =>
  filePart(mime, dispositionHeader('inline', filename), body, [`Content-ID: <${cid}>`]);

/** The allow-list knows no `cid:`. Such pictures go through it as remote ones. */
function sanitizeKeepingPictures(html: string): string {
  const contentIds: string[] = [];
  const masked = html.replace(/(<img\b[^<>]*\ssrc=")cid:([^"]*)/gi, (_, before: string, contentId: string) => {
    return `${before}https://content-id.invalid/${contentIds.push(contentId) - 1}`;
  });
  return sanitizeMailBodyHtml(masked).replace(/https:\/\/content-id\.invalid\/(\d+)/g, (address, index: string) => {
    const contentId = contentIds[Number(index)];
    return contentId === undefined ? address : `cid:${contentId}`;
  });
}

// ------------------------------------------------------------------------------------------ parts

const filePart = (mime: string, disposition: string, body: string, more: string[] = []): MimePart => ({
  headers: [`Content-Type: ${partType(mime)}`, ...more, 'Content-Transfer-Encoding: base64', disposition],
  body,
});

const textPart = (subtype: 'plain' | 'html', text: string): MimePart => ({
  headers: [`Content-Type: text/${subtype}; charset=utf-8`, 'Content-Transfer-Encoding: base64'],
  body: textInBase64Lines(text),
});

/** Its boundary is new each time: the letter may one day lie within another. */
function multipart(subtype: 'mixed' | 'related' | 'alternative', parts: readonly MimePart[]): MimePart {
  const boundary = `=_${crypto.randomUUID()}`;
  const body = parts.map((part) => `--${boundary}\r\n${written(part)}\r\n`).join('');
  return {
    headers: [`Content-Type: multipart/${subtype}; boundary="${boundary}"`],
    body: `${body}--${boundary}--`,
  };
}

const written = ({ headers, body }: MimePart) => `${headers.join('\r\n')}\r\n\r\n${body}`;
