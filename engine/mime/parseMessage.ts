/** Reads one message into what the store keeps of it. Whatever arrives, something comes out. */
import { createHash } from 'node:crypto';
import PostalMime, { decodeWords, type Address, type Email } from 'postal-mime';
import type { AttachmentRef, EmailAddress, MessageImportance } from '../../src/engine/mail.ts';
import { htmlText } from './htmlText.ts';
import { unspacedWords } from './unspacedWords.ts';

export interface ParsedBody {
  /** What makes two copies one message: the sender's header fields and every byte below them. */
  fingerprint: string;
  /** Null when the sender wrote none; an empty message has an empty text. */
  html: string | null;
  text: string | null;
  /** The words of the message where they are not those of `text`. */
  searchText: string | null;
  snippet: string;
  inlineAttachments: AttachmentRef[];
  attachments: AttachmentRef[];
}

export interface ParsedMessage {
  /** Same for the header block alone and for the whole message. */
  headerDigest: string;
  messageId: string | null;
  inReplyTo: string | null;
  /** Message-IDs that this one follows, oldest first. */
  follows: string[];
  subject: string | null;
  from: EmailAddress;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  replyTo: EmailAddress | null;
  /** Null when the message names no time, or one that no calendar has. */
  dateMs: number | null;
  importance: MessageImportance;
  listId: string | null;
  listUnsubscribe: string | null;
  listUnsubscribePost: string | null;
  authenticationResults: string | null;
  body: ParsedBody | null;
}

export interface MessageSource {
  part: 'whole' | 'header';
  source: Uint8Array;
}

// Far above any real message; what lies beyond would only make the reader slow.
const MAX_BODY_CHARS = 10_000_000;
const MAX_SEARCH_CHARS = 500_000;
const MAX_ADDRESSES = 1000;
const MAX_REFERENCES = 50;
const MAX_FIELD_CHARS = 20_000;
const SNIPPET_CHARS = 200;
/** An endless header names its sender and subject near its beginning. */
const MAX_HEADER_START = 64 * 1024;
/** How much of a message is shown as it stands when its parts cannot be told apart. */
const MAX_RAW_BYTES = 256 * 1024;
const LAST_DAY_MS = Date.UTC(9999, 11, 31);

const IDENTITY_FIELDS =
  'from sender reply-to to cc subject date message-id content-type content-transfer-encoding'.split(' ');

export async function parseMessage({ source, part }: MessageSource): Promise<ParsedMessage> {
  const bytes = Buffer.from(source.buffer, source.byteOffset, source.byteLength);
  const bodyAt = part === 'header' ? bytes.length : startOfBody(bytes);
  const header = bytes.subarray(0, bodyAt);
  const { email, partNumbers } = await readMime(part === 'header' ? header : bytes, header);
  return {
    headerDigest: digest(header.toString('latin1').trimEnd()),
    ...headerFields(email),
    body: part === 'header' ? null : readBody(email, partNumbers, bytes.subarray(bodyAt)),
  };
}

function startOfBody(bytes: Buffer): number {
  const ends = ['\r\n\r\n', '\n\n'].map((end) => bytes.indexOf(end)).filter((at) => at >= 0);
  return ends.length ? Math.min(...ends) : bytes.length;
}

interface MimeNode {
  childNodes: MimeNode[];
  contentType: { parsed: { value: string } };
  contentDisposition: { parsed: { value: string } };
}

/** The parser stops at absurd nesting, part counts and headers; then the message is kept as plain text. */
async function readMime(bytes: Buffer, header: Buffer): Promise<{ email: Email; partNumbers: string[] }> {
  const parser = new PostalMime({ forceRfc822Attachments: true });
  try {
    const email = await parser.parse(bytes);
    return { email, partNumbers: attachmentPartNumbers((parser as unknown as { root: MimeNode }).root) };
  } catch {
    const email = await PostalMime.parse(firstLines(header)).catch(() => ({ headers: [], attachments: [] }) as never);
    const text = bytes.subarray(header.length, header.length + MAX_RAW_BYTES).toString('utf8');
    return { email: { ...email, text, attachments: [] }, partNumbers: [] };
  }
}

function firstLines(header: Buffer): Buffer {
  const start = header.subarray(0, MAX_HEADER_START);
  return Buffer.concat([start.subarray(0, start.lastIndexOf('\n') + 1), Buffer.from('\r\n')]);
}

/** Numbers each attachment as IMAP does ("2", "1.3"), so that it can be fetched alone later. */
function attachmentPartNumbers(root: MimeNode): string[] {
  const numbers: string[] = [];
  const visit = (node: MimeNode, number: string) => {
    node.childNodes.forEach((child, index) => visit(child, number ? `${number}.${index + 1}` : `${index + 1}`));
    if (node.childNodes.length || /^multipart\//i.test(node.contentType.parsed.value)) return;
    const isText = ['text/plain', 'text/html'].includes(node.contentType.parsed.value);
    if (!isText || node.contentDisposition.parsed.value === 'attachment') numbers.push(number || '1');
  };
  visit(root, '');
  return numbers;
}

type HeaderFields = Omit<ParsedMessage, 'headerDigest' | 'body'>;

function headerFields(email: Email): HeaderFields {
  const text = (name: string) => {
    const value = field(email, name);
    return value === undefined ? null : clean(value).slice(0, MAX_FIELD_CHARS);
  };
  const inReplyTo = messageIds(field(email, 'in-reply-to'));
  const follows = [...new Set([...messageIds(field(email, 'references')), ...inReplyTo])];
  const subject = field(email, 'subject');
  return {
    messageId: messageIds(field(email, 'message-id'))[0] ?? null,
    inReplyTo: inReplyTo[0] ?? null,
    // The first names the conversation, the last ones what was answered.
    follows: follows.length > MAX_REFERENCES ? [follows[0]!, ...follows.slice(1 - MAX_REFERENCES)] : follows,
    subject: subject === undefined ? null : oneLine(decodeWords(subject)).slice(0, MAX_FIELD_CHARS),
    from: addresses([email.from ?? email.sender])[0] ?? { display_name: null, email: '' },
    to: addresses(email.to),
    cc: addresses(email.cc),
    bcc: addresses(email.bcc),
    replyTo: addresses(email.replyTo)[0] ?? null,
    dateMs: readDate(field(email, 'date')),
    importance: readImportance(field(email, 'importance') ?? field(email, 'x-priority') ?? ''),
    listId: readListId(text('list-id')),
    listUnsubscribe: text('list-unsubscribe'),
    listUnsubscribePost: text('list-unsubscribe-post'),
    authenticationResults: text('authentication-results'),
  };
}

const field = (email: Email, name: string) => email.headers.find(({ key }) => key === name)?.value;

function readBody(email: Email, partNumbers: string[], bytes: Buffer): ParsedBody {
  const html = clean(email.html ?? '').slice(0, MAX_BODY_CHARS);
  const text = clean(email.text ?? '').slice(0, MAX_BODY_CHARS);
  const fromHtml = html ? htmlText(html) : '';
  // Many text parts only say that the message is HTML.
  const isTextComplete = text.length > 0 && text.length * 2 >= fromHtml.length;
  const words = (isTextComplete ? text : `${text}\n${fromHtml}`).slice(0, MAX_SEARCH_CHARS);
  const unspaced = unspacedWords(words);
  const inlineAttachments: AttachmentRef[] = [];
  const attachments: AttachmentRef[] = [];
  // Gathered once: a message may have thousands of parts, and a text of nothing but such names.
  const shownIds = new Set(Array.from(html.matchAll(/cid:([^\s"'<>)]+)/g), ([, id]) => id));
  email.attachments.forEach((part, index) => {
    const contentId = part.contentId ? clean(part.contentId) : null;
    const isShown = contentId !== null && shownIds.has(contentId.replace(/^<|>$/g, ''));
    const isInline = isShown || (contentId !== null && part.disposition !== 'attachment');
    (isInline ? inlineAttachments : attachments).push({
      attachment_id: partNumbers[index] ?? `${index + 1}`,
      filename: oneLine(part.filename ?? '').slice(0, 255) || unnamed(part.mimeType),
      mime_type: clean(part.mimeType || 'application/octet-stream').slice(0, 255),
      size_bytes: typeof part.content === 'string' ? part.content.length : part.content.byteLength,
      content_id: contentId,
    });
  });
  return {
    fingerprint: fingerprint(email, bytes),
    html: html || null,
    text: text || (html ? null : ''),
    searchText: isTextComplete && !unspaced ? null : `${words}\n${unspaced}`.trim() || null,
    snippet: snippet(isTextComplete ? text : fromHtml || text),
    inlineAttachments,
    attachments,
  };
}

const unnamed = (mimeType: string) => (mimeType === 'message/rfc822' ? 'message.eml' : 'attachment');

/** Servers add fields and refold the others, but leave what the sender wrote and everything below it alone. */
function fingerprint(email: Email, body: Buffer): string {
  const hash = createHash('sha256');
  for (const name of IDENTITY_FIELDS) hash.update(`${(field(email, name) ?? '').replace(/\s+/g, ' ')}\n`);
  let end = body.length;
  while (end > 0 && (body[end - 1] === 0x0a || body[end - 1] === 0x0d)) end--;
  return `${sortableTime(readDate(field(email, 'date')) ?? 0)}-${hash.update(body.subarray(0, end)).digest('base64url')}`;
}

/** Seconds in eight characters that sort as the times do. */
export const sortableTime = (ms: number) =>
  Math.floor(ms / 1000)
    .toString(36)
    .padStart(8, '0');

/** The first words that the sender wrote: no quoted mail, no invisible filling, no bare addresses of web pages. */
function snippet(text: string): string {
  const lines = text.slice(0, 20_000).split('\n');
  const written = lines.filter((line) => !/^\s*(>|--\s*$)/.test(line)).join(' ');
  const words = (written.trim() ? written : lines.join(' '))
    .replace(/\p{Cf}|\u{34f}|\u{115f}|\u{1160}|\u{17b4}|\u{17b5}/gu, '')
    .replace(/[[(<]?\bhttps?:\/\/\S+/g, ' ');
  const short = oneLine(words);
  return short.length <= SNIPPET_CHARS ? short : `${short.slice(0, SNIPPET_CHARS).toWellFormed().trimEnd()}…`;
}

/** SQLite ends a text at a NUL, and half a character pair is no text at all. */
const clean = (text: string) => text.replaceAll('\0', '').toWellFormed();

const oneLine = (text: string) =>
  clean(text)
    // oxlint-disable-next-line no-control-regex
    .replace(/[\s\u0000-\u001f\u007f]+/g, ' ')
    .trim();

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

function messageIds(value = ''): string[] {
  const bracketed = value.match(/<[^<>\s]{3,}>/g) ?? [];
  const bare = bracketed.length ? [] : value.split(/\s+/).filter((word) => /^[^<>@]+@[^<>@]+$/.test(word));
  return [...bracketed, ...bare.map((id) => `<${id}>`)].map(clean).filter((id) => id.length <= 1000);
}

function addresses(list: (Address | undefined)[] = []): EmailAddress[] {
  return list
    .flatMap((entry) => entry?.group ?? entry ?? [])
    .slice(0, MAX_ADDRESSES)
    .map(({ name, address }) => ({
      display_name: oneLine(name).slice(0, 500) || null,
      email: oneLine(address ?? '').slice(0, 500),
    }))
    .filter(({ display_name, email }) => email || display_name);
}

function readDate(value = ''): number | null {
  const ms = Date.parse(value.slice(0, 200).replace(/\([^)]*\)/g, ' '));
  return ms >= 0 && ms <= LAST_DAY_MS ? ms : null;
}

function readImportance(value: string): MessageImportance {
  if (/^\s*(high|urgent|[12]\b)/i.test(value)) return 'high';
  return /^\s*(low|non-urgent|[45]\b)/i.test(value) ? 'low' : 'normal';
}

function readListId(value: string | null): string | null {
  return value === null ? null : (/<([^<>]*)>/.exec(value)?.[1] ?? value).trim() || null;
}

/** The least that can be said of a message, read without any parser. */
export function outlineOf({ source, part }: MessageSource): ParsedMessage {
  const bytes = Buffer.from(source.buffer, source.byteOffset, source.byteLength);
  const header = bytes.subarray(0, startOfBody(bytes));
  const lines = header
    .subarray(0, MAX_RAW_BYTES)
    .toString('utf8')
    .split(/\r?\n(?![ \t])/);
  const headers = lines.flatMap((line) => {
    const colon = line.indexOf(':');
    return colon < 1 ? [] : [{ key: line.slice(0, colon).toLowerCase(), value: line.slice(colon + 1).trim() }];
  });
  const from = headers.find(({ key }) => key === 'from')?.value ?? '';
  const sender = /[^\s<>]+@[^\s<>]+/.exec(from.slice(0, 1000))?.[0] ?? '';
  const text = bytes
    .subarray(header.length, header.length + MAX_RAW_BYTES)
    .toString('utf8')
    .trim();
  const email = {
    headers,
    headerLines: [],
    attachments: [],
    from: { name: '', address: sender },
    text,
  } as unknown as Email;
  return {
    headerDigest: digest(header.toString('latin1').trimEnd()),
    ...headerFields(email),
    body: part === 'header' ? null : readBody(email, [], bytes.subarray(header.length)),
  };
}
