/** Folds away what a reader has seen before, and puts a conversation in the order in which it was written. */
import { beginningOf } from '../../shared/beginningOf.ts';
import { dataStateMask, textOfMarkup, withoutElement } from './markup.ts';
import { splitQuoted, type BodyMode, type Region } from './quotedText.ts';

export interface FoldedBody {
  fresh: string;
  /** Behind the button. */
  trimmed: string;
  hasTrimmed: boolean;
}

export interface FoldOptions {
  /** The message answers or forwards another one. */
  replyContext?: boolean;
}

const LONG_SIGNATURE_MIN_LINES = 4;

const shows = (part: string, mode: BodyMode) =>
  mode === 'text' ? part.trim() !== '' : /<(?:img|svg)\b/i.test(part) || textOfMarkup(part).trim() !== '';

export function foldQuoted(
  body: string | null | undefined,
  mode: BodyMode = 'html',
  { replyContext = true }: FoldOptions = {},
): FoldedBody {
  if (!body?.trim()) return { fresh: '', trimmed: '', hasTrimmed: false };
  const whole = { fresh: body, trimmed: '', hasTrimmed: false };
  const split = splitQuoted(body, mode);
  let { fresh, quoted: trimmed } = split;
  let hasTrimmed = split.hasQuote;
  const cut =
    mode === 'html' ? earliestHtmlCut(fresh, replyContext, split.answered) : earliestTextCut(fresh, replyContext);
  if (cut !== undefined && cut > 0 && cut < fresh.length) {
    const [top, moved] = [fresh.slice(0, cut).trimEnd(), fresh.slice(cut).trim()];
    if (moved && shows(top, mode)) {
      trimmed = [moved, trimmed].filter(Boolean).join(mode === 'html' ? '' : '\n');
      fresh = top;
      hasTrimmed = true;
    }
  }
  if (!hasTrimmed || !trimmed.trim()) return whole;
  // The only text there is must not lie behind a button.
  if (!shows(fresh, mode)) return { fresh: trimmed.trim(), trimmed: '', hasTrimmed: false };
  return { fresh, trimmed, hasTrimmed };
}

const earliest = (cuts: (number | undefined)[]) =>
  cuts.filter((cut) => cut !== undefined && cut > 0).sort((a, b) => a! - b!)[0];

function earliestTextCut(text: string, replyContext: boolean): number | undefined {
  const history = earliest([
    trailingQuoteOfText(text),
    replyContext ? /^[ \t]*From:[^\n]*\n(?:[^\n]+\n)?[ \t]*Sent:/m.exec(text)?.index : undefined,
  ]);
  const own = text.slice(0, history);
  const signature = /^-- ?$/m.exec(own)?.index;
  const isLast = signature !== undefined && !/^[ \t]*>/m.test(own.slice(signature));
  return isLast && isLong(own.slice(signature)) ? signature : history;
}

/** Where the ">" lines begin that end the text; nothing when there is no other text. */
function trailingQuoteOfText(text: string): number | undefined {
  const lines = text.split('\n');
  let first = lines.length;
  while (first > 0 && /^[ \t]*(?:>|$)/.test(lines[first - 1]!)) first--;
  if (first === 0 || !lines.slice(first).some((line) => /^[ \t]*>/.test(line))) return undefined;
  return lines.slice(0, first).reduce((length, line) => length + line.length + 1, 0);
}

// The space after it is limited where it is used: in a body of blank lines each would be a start.
const LINE_START = String.raw`(?<=^|<br\s*/?>|\n|<(?:div|p|td)\b[^>]{0,200}>)`;
const OUTLOOK_HEADER = new RegExp(
  String.raw`${LINE_START}\s{0,20}(?:<(?:b|strong|span|font)\b[^>]{0,200}>\s{0,20}){0,4}From:(?:[^<\n]|</?(?:b|strong|span|font|a)\b[^>]{0,300}>){0,300}(?:<br\s*/?>|\n)\s*(?:<(?:b|strong|span|font)\b[^>]{0,200}>\s*){0,4}Sent:`,
  'gi',
);
const SIGNATURE_DELIMITER = new RegExp(String.raw`${LINE_START}\s{0,20}-- ?(?=<br\s*/?>|\n|</)`, 'gi');
const SIGNATURE_ELEMENT = /<[a-z]\w*\b[^>]{0,300}\bclass\s*=\s*["']?[^"'>]{0,200}gmail_signature\b/gi;

function earliestHtmlCut(html: string, replyContext: boolean, answered: readonly Region[]): number | undefined {
  let mask: Uint8Array | undefined;
  const first = (pattern: RegExp) => {
    for (const { index } of html.matchAll(pattern)) {
      mask ??= maskOfOwn(html, answered);
      if (mask[index]) return index;
    }
    return undefined;
  };
  const history = earliest([
    replyContext && /\bSent:/i.test(html) ? first(OUTLOOK_HEADER) : undefined,
    html.includes('&gt;') ? trailingQuoteOfHtml(html) : undefined,
  ]);
  const end = history ?? html.length;
  /** What is short from its first delimiter on is short from every later one. Above an answer it is not the end. */
  const longSignature = (pattern: RegExp) => {
    const at = first(pattern);
    if (at === undefined || at >= end || answered.some(({ from }) => from > at && from < end)) return undefined;
    return isLong(textOfMarkup(html.slice(at, end))) ? at : undefined;
  };
  return earliest([
    history,
    html.includes('--') ? longSignature(SIGNATURE_DELIMITER) : undefined,
    html.includes('gmail_signature') ? longSignature(SIGNATURE_ELEMENT) : undefined,
  ]);
}

/** Without what others wrote, whose letters have ends of their own. */
function maskOfOwn(html: string, answered: readonly Region[]): Uint8Array {
  const mask = dataStateMask(html);
  for (const { from, to } of answered) mask.fill(0, from, to);
  return mask;
}

/** The same for a plain text that some program wrote down as markup. */
function trailingQuoteOfHtml(html: string): number | undefined {
  const breaks = Array.from(
    html.matchAll(/<br\s*\/?>|\n|<\/(?:p|div)>/gi),
    ({ index, 0: mark }) => index + mark.length,
  );
  let cut: number | undefined;
  let end = html.length;
  for (const start of [0, ...breaks].reverse()) {
    const line = textOfMarkup(html.slice(start, end)).trim();
    if (line.startsWith('>')) cut = start;
    else if (line) return cut;
    end = start;
  }
  return undefined;
}

/** The line of the delimiter itself does not count. */
const isLong = (signature: string) =>
  signature.split('\n').filter((line) => line.trim() && !/^-- ?$/.test(line.trim())).length >= LONG_SIGNATURE_MIN_LINES;

const REPLY_PREFIX = /^(?:re|fwd?|aw|wg|sv|vs|antw|tr|rv|ref)\s*(?:\[\d+\])?\s*:/i;

export interface ReplyHints {
  references?: readonly string[];
  subject?: string;
  inReplyTo?: string | null;
}

export const hasReplyContext = ({ references, subject, inReplyTo }: ReplyHints, threadSubject = ''): boolean =>
  Boolean(references?.length || inReplyTo?.trim()) || REPLY_PREFIX.test((subject ?? threadSubject).trim());

/** White space, and the signs with which newsletters fill a preview */
const INVISIBLE = /(?:\s|\u{200b}|\u{200c}|\u{200d}|\u{feff}|\u{34f}|\u{ad})+/gu;

/** Enough of a long body to find its first line in. */
const SUMMARY_SOURCE_CHARS = 40_000;

export function messageFirstLine(
  { bodyText, bodyHtml }: { bodyText: string | null; bodyHtml: string | null },
  characterOf?: (entity: string) => string,
  max = 120,
): string {
  const text = foldQuoted(bodyText?.slice(0, SUMMARY_SOURCE_CHARS), 'text').fresh;
  const source = text.trim() ? text : firstTextOfHtml(bodyHtml, characterOf);
  const line = source
    .split('\n')
    .map((one) => one.replace(INVISIBLE, ' ').trim())
    .find((one) => one && !one.startsWith('>'));
  if (!line) return '';
  return line.length > max ? `${beginningOf(line, max - 1)}…` : line;
}

function firstTextOfHtml(bodyHtml: string | null, characterOf?: (entity: string) => string): string {
  if (!bodyHtml) return '';
  // A newsletter may begin with more styles than text.
  const body = withoutElement(withoutElement(bodyHtml, 'style'), 'head').slice(0, SUMMARY_SOURCE_CHARS);
  return textOfMarkup(foldQuoted(body).fresh, characterOf);
}

const bareId = (id: string | null | undefined) => id?.trim().replace(/^<|>$/g, '') || undefined;

export interface ConversationMember {
  messageIdHeader?: string | null;
  fromName: string;
  references?: readonly string[];
}

/** Whom a message answers, where that is not simply the one before it. */
export function replyParentLabel(messages: readonly ConversationMember[], index: number): string | null {
  const parentId = bareId(messages[index]?.references?.[0]);
  if (!parentId) return null;
  const parentAt = messages.findIndex(({ messageIdHeader }) => bareId(messageIdHeader) === parentId);
  return parentAt < 0 || parentAt === index || parentAt === index - 1 ? null : messages[parentAt]!.fromName;
}

/** As they were written; a message without a readable time comes last. */
export function orderThreadMessages<Message extends { iso: string }>(messages: readonly Message[]): Message[] {
  const timeOf = ({ iso }: Message) => {
    const time = Date.parse(iso);
    return Number.isNaN(time) ? Infinity : time;
  };
  return messages
    .map((message) => ({ message, time: timeOf(message) }))
    .sort((a, b) => (a.time === b.time ? 0 : a.time - b.time))
    .map(({ message }) => message);
}

interface ReadState {
  messageId: string;
  read: boolean;
}

export const initialExpandedMessageId = (messages: readonly ReadState[]): string | null =>
  (messages.findLast(({ read }) => !read) ?? messages.at(-1))?.messageId ?? null;

export const initialExpandedMessageIds = (messages: readonly ReadState[]): Set<string> =>
  new Set(
    messages.filter(({ read }, index) => !read || index === messages.length - 1).map(({ messageId }) => messageId),
  );

/** Where someone goes on reading. */
export const landingMessageId = (messages: readonly ReadState[]): string | null =>
  (messages.find(({ read }) => !read) ?? messages.at(-1))?.messageId ?? null;

export function isOwnSender(email: string, selfAddresses: readonly string[] = []): boolean {
  const address = email.trim().toLowerCase();
  return address !== '' && selfAddresses.some((own) => own.trim().toLowerCase() === address);
}
