/** Reads one message into what the store keeps of it. Whatever arrives, something comes out. */
import { createHash } from 'node:crypto';
import { addressParser } from 'postal-mime';
import type { AttachmentRef, EmailAddress, MessageImportance } from '../../src/engine/mail.ts';
import { unspacedWords } from '../../src/engine/unspacedWords.ts';
import { beginningOf } from '../../src/shared/beginningOf.ts';
import { isReferenced, referencedContentIds } from '../../src/shared/contentIds.ts';
import { readBody, type Body } from './bodyText.ts';
import { readBounce, type Bounce } from './bounce.ts';
import { readDate } from './dates.ts';
import { decodeWords, fieldOf, fieldText, readHeader, type HeaderField } from './header.ts';
import { htmlText } from './htmlText.ts';
import { identityOfBody, type LargeBody } from './largeBody.ts';
import { charsetOf, splitParts } from './mimeParts.ts';

export interface ParsedBody {
  /** What makes two copies one message: the sender's header fields and what lies below them. */
  fingerprint: string;
  /** Null when the sender wrote none; an empty message has an empty text. */
  html: string | null;
  text: string | null;
  /** The words of the message where they are not those of `text`. */
  searchText: string | null;
  snippet: string;
  inlineAttachments: AttachmentRef[];
  attachments: AttachmentRef[];
  /** Only where the message is the notice of one. */
  bounce?: Bounce;
}

export interface ParsedMessage {
  /** Same for the header block alone and for the whole message. */
  headerDigest: string;
  messageId: string | null;
  inReplyTo: string | null;
  /** Message-IDs that this one follows, oldest first. */
  follows: string[];
  /** Of these nobody can tell from the message alone whether they are Message-IDs or the addresses of people. */
  mayFollow: string[];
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
  /** With it, the source holds the first bytes of a whole message. */
  large?: LargeBody;
}

const MOST_NAME_CHARS = 255;
// Two of them and all else that is known of a message fit one answer to the main process.
export const MAX_BODY_CHARS = 8_000_000;
/** The words behind these cannot be found here. `schema.ts` knows the messages that have so many by this number. */
const MAX_SEARCH_CHARS = 500_000;
const MAX_ADDRESSES = 1000;
const MAX_REFERENCES = 50;
const MAX_FIELD_CHARS = 20_000;
const SNIPPET_CHARS = 200;
/** How much of a message is shown that no parser can bear. */
const MAX_RAW_BYTES = 256 * 1024;

const IDENTITY_FIELDS =
  'from sender reply-to to cc subject date message-id content-type content-transfer-encoding'.split(' ');

export function parseMessage({ source, part, large }: MessageSource): ParsedMessage {
  const bytes = bufferOf(source);
  const bodyAt = part === 'header' ? bytes.length : startOfBody(bytes);
  const { fields, root: found } = splitParts(bytes);
  const root = large?.root ?? found;
  const charset = charsetOf(root);
  const headers = describeHeader(bytes.subarray(0, bodyAt), fields, readPeople(fields, charset), charset);
  if (part === 'header') return { ...headers, body: null };
  const fingerprint = identify(fields, identityOfBody(bytes, bodyAt, large));
  const bounce = readBounce(root);
  return { ...headers, body: { ...describeBody(readBody(root), fingerprint), ...(bounce && { bounce }) } };
}

const bufferOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => Buffer.from(buffer, byteOffset, byteLength);

function startOfBody(bytes: Buffer): number {
  const ends = ['\r\n\r\n', '\n\n'].map((end) => bytes.indexOf(end)).filter((at) => at >= 0);
  return ends.length ? Math.min(...ends) : bytes.length;
}

type People = Pick<ParsedMessage, 'from' | 'to' | 'cc' | 'bcc' | 'replyTo'>;

function describeHeader(
  header: Buffer,
  fields: HeaderField[],
  people: People,
  charset?: string,
): Omit<ParsedMessage, 'body'> {
  const text = (name: string) => {
    const value = fieldOf(fields, name, charset);
    return value === undefined ? null : clean(value).slice(0, MAX_FIELD_CHARS);
  };
  const { from, to, cc, bcc, replyTo } = people;
  const addresses = new Set([from, ...to, ...cc, ...bcc, replyTo].map((person) => person?.email.toLowerCase()));
  // Old programs name the person whom they answer, and some name themselves. That would join all mail of that person.
  const messageIds = (name: string) => {
    const { ids, doubtful } = readMessageIds(fieldOf(fields, name));
    const isId = (id: string) => !addresses.has(id.slice(1, -1).toLowerCase());
    return { ids: ids.filter(isId), doubtful: doubtful.filter(isId) };
  };
  const { ids: inReplyTo, doubtful } = messageIds('in-reply-to');
  const follows = [...new Set([...messageIds('references').ids, ...inReplyTo])];
  const subject = fieldOf(fields, 'subject', charset);
  return {
    headerDigest: createHash('sha256').update(header.toString('latin1').trimEnd()).digest('hex'),
    messageId: messageIds('message-id').ids[0] ?? null,
    inReplyTo: inReplyTo[0] ?? null,
    // The first names the conversation, the last ones what was answered.
    follows: follows.length > MAX_REFERENCES ? [follows[0]!, ...follows.slice(1 - MAX_REFERENCES)] : follows,
    mayFollow: doubtful.slice(0, MAX_REFERENCES),
    subject: subject === undefined ? null : oneLine(decodeWords(subject)).slice(0, MAX_FIELD_CHARS),
    ...people,
    dateMs: readDate(fieldOf(fields, 'date')),
    importance: readImportance(fieldOf(fields, 'importance') ?? fieldOf(fields, 'x-priority') ?? ''),
    listId: readListId(text('list-id')),
    listUnsubscribe: text('list-unsubscribe'),
    listUnsubscribePost: text('list-unsubscribe-post'),
    authenticationResults: text('authentication-results'),
  };
}

/** What the file is says its end. */
function shortened(filename: string): string {
  if (filename.length <= MOST_NAME_CHARS) return filename;
  const [extension = ''] = /\.[^.\s]{1,11}$/.exec(filename) ?? [];
  return filename.slice(0, MOST_NAME_CHARS - extension.length) + extension;
}

function describeBody(body: Body, fingerprint: string): ParsedBody {
  const html = clean(body.html).slice(0, MAX_BODY_CHARS);
  const text = clean(body.text).slice(0, MAX_BODY_CHARS);
  const fromHtml = html ? htmlText(html) : '';
  // Many text parts only say that the message is HTML.
  const isTextComplete = text.length > 0 && text.length * 2 >= fromHtml.length;
  // Its length tells whether it was cut.
  const words = (isTextComplete ? text : `${text}\n${fromHtml}`).trimStart().slice(0, MAX_SEARCH_CHARS);
  const unspaced = unspacedWords(words);
  const inlineAttachments: AttachmentRef[] = [];
  const attachments: AttachmentRef[] = [];
  // Gathered once: a message may have thousands of parts, and a text of nothing but such names.
  const shownIds = referencedContentIds(html);
  for (const file of body.files) {
    const contentId = file.contentId === null ? null : clean(file.contentId);
    // Whatever its sender calls it, a part that the text does not show is a file like any other.
    (isReferenced(contentId, shownIds) ? inlineAttachments : attachments).push({
      attachment_id: file.id,
      filename: shortened(oneLine(file.filename ?? '')) || unnamed(file.type),
      mime_type: clean(file.type).slice(0, 255),
      size_bytes: file.sizeBytes,
      content_id: contentId,
    });
  }
  return {
    fingerprint,
    html: html || null,
    text: text || (html ? null : ''),
    searchText: isTextComplete && !unspaced ? null : [words, unspaced].filter(Boolean).join('\n') || null,
    snippet: snippet(isTextComplete ? text : fromHtml || text),
    inlineAttachments,
    attachments,
  };
}

const NAMES_OF_UNNAMED: Record<string, string> = { 'message/rfc822': 'message.eml', 'text/calendar': 'invite.ics' };
const unnamed = (mimeType: string) => NAMES_OF_UNNAMED[mimeType] ?? 'attachment';

/** Servers add fields and refold the others, but leave what the sender wrote and everything below it alone. */
function identify(fields: HeaderField[], body: (Uint8Array | string)[]): string {
  const hash = createHash('sha256');
  for (const name of IDENTITY_FIELDS) hash.update(`${(fieldOf(fields, name) ?? '').replace(/\s+/g, ' ')}\n`);
  for (const piece of body) hash.update(piece);
  return `${sortableTime(readDate(fieldOf(fields, 'date')) ?? 0)}-${hash.digest('base64url')}`;
}

/** Seconds in eight characters that sort as the times do. */
export const sortableTime = (ms: number) =>
  Math.floor(ms / 1000)
    .toString(36)
    .padStart(8, '0');

/** Between two letters or two pictures, a joiner is a part of how they are written. */
const INVISIBLE =
  /(?:\p{Cf}|\u{34f}|\u{115f}|\u{1160}|\u{17b4}|\u{17b5})(?<!(?<=[\p{L}\p{M}\p{Extended_Pictographic}\p{Emoji_Modifier}\u{fe0f}])[\u{200c}\u{200d}](?=[\p{L}\p{Extended_Pictographic}]))/gu;

/** The first words that the sender wrote: no quoted mail, no invisible filling, no bare addresses of web pages. */
function snippet(text: string): string {
  const lines = text.slice(0, 20_000).split('\n');
  const written = lines.filter((line) => !/^\s*(>|--\s*$)/.test(line)).join(' ');
  const words = (written.trim() ? written : lines.join(' '))
    .replace(INVISIBLE, '')
    .replace(/[[(<]?\bhttps?:\/\/\S+/g, ' ');
  const short = oneLine(words);
  return short.length <= SNIPPET_CHARS ? short : `${beginningOf(short, SNIPPET_CHARS).trimEnd()}…`;
}

/**
 * SQLite ends a text at a NUL, and half a character pair is no text at all. The other control characters show nothing and
 * take six times their room on the way to the main process.
 */
const clean = (text: string) =>
  text
    .replaceAll('\0', '')
    // oxlint-disable-next-line no-control-regex
    .replace(/[\u0001-\u0007\u000b\u000e-\u001f]/g, ' ')
    .toWellFormed();

const oneLine = (text: string) =>
  clean(text)
    // oxlint-disable-next-line no-control-regex
    .replace(/[\s\u0000-\u001f\u007f]+/g, ' ')
    .trim();

function readMessageIds(value = ''): { ids: string[]; doubtful: string[] } {
  const bracketed = value.match(/<[^<>\s]{3,}>/g) ?? [];
  const words = value.trim().split(/[\s,]+/);
  const isListOfIds = bracketed.length === 0 && words.every((word) => /^[^<>@]+@[^<>@]+$/.test(word));
  const found = (isListOfIds ? words.map((id) => `<${id}>`) : bracketed).map(clean).filter((id) => id.length <= 1000);
  // Beside words, an address may be that of a person ("Ann <ann@far.example> wrote"); most ids have digits in them.
  const hasWords = /[a-z]/i.test(value.replace(/<[^<>]*>|\([^()]*\)/g, '')) && !isListOfIds;
  const isCertain = (id: string) => !hasWords || /\d.*@/.test(id);
  return { ids: found.filter(isCertain), doubtful: found.filter((id) => !isCertain(id)) };
}

function readPeople(fields: HeaderField[], charset?: string): People {
  const read = (name: string) => {
    const values = fields.filter((field) => field.name === name).map(({ value }) => fieldText(value, charset));
    return readAddresses(values.join(', '));
  };
  return {
    from: read('from')[0] ?? read('sender')[0] ?? { display_name: null, email: '' },
    to: read('to'),
    cc: read('cc'),
    bcc: read('bcc'),
    replyTo: read('reply-to')[0] ?? null,
  };
}

/** Encoded words become quoted ones first: what is in them may look like the marks between addresses. */
function readAddresses(value: string): EmailAddress[] {
  const plain = value.replace(/"(?:[^"\\]|\\.)*"|(?:=\?[\w*-]+\?[bq]\?[^?]*\?=\s*)+/gi, (name) => {
    if (!name.includes('=?')) return name;
    const text = decodeWords(name.startsWith('"') ? name.slice(1, -1) : name);
    return `"${text.replace(/["\\]/g, '\\$&')}" `;
  });
  return addressParser(plain)
    .flatMap((entry) => entry.group ?? entry)
    .slice(0, MAX_ADDRESSES)
    .map(({ name, address }) => ({
      display_name: oneLine(name).slice(0, 500) || null,
      email: readAddress(address),
    }))
    .filter(({ display_name, email }) => email || display_name);
}

/** Signs that turn the reading direction round would let an address read as that of somebody else. */
const readAddress = (text = '') =>
  oneLine(text)
    .slice(0, 500)
    .replace(/[\u{61c}\u{200e}\u{200f}\u{202a}-\u{202e}\u{2066}-\u{2069}]/gu, '\u{fffd}');

function readImportance(value: string): MessageImportance {
  if (/^\s*(high|urgent|[12]\b)/i.test(value)) return 'high';
  return /^\s*(low|non-urgent|[45]\b)/i.test(value) ? 'low' : 'normal';
}

function readListId(value: string | null): string | null {
  return value === null ? null : (/<([^<>]*)>/.exec(value)?.[1] ?? value).trim() || null;
}

/** The least that can be said of a message: neither its parts nor its lists of addresses are looked at. */
export function outlineOf({ source, part, large }: MessageSource): ParsedMessage {
  const bytes = bufferOf(source);
  const bodyAt = startOfBody(bytes);
  const { fields } = readHeader(bytes.subarray(0, Math.min(bodyAt, MAX_RAW_BYTES)), 0);
  const email = readAddress(/[^\s<>]+@[^\s<>]+/.exec((fieldOf(fields, 'from') ?? '').slice(0, 1000))?.[0]);
  const people = { from: { display_name: null, email }, to: [], cc: [], bcc: [], replyTo: null };
  const headers = describeHeader(bytes.subarray(0, bodyAt), fields, people);
  if (part === 'header') return { ...headers, body: null };
  const text = bytes.toString('utf8', bodyAt, bodyAt + MAX_RAW_BYTES).trim();
  const fingerprint = identify(fields, identityOfBody(bytes, bodyAt, large));
  return { ...headers, body: describeBody({ html: '', text, files: [] }, fingerprint) };
}
