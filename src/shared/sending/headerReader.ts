/**
 * Reads from a finished message to whom it goes, so that the user confirms what really leaves. Whatever two readers might
 * understand in two ways is refused: it is better not to send than to show one list and deliver to another.
 */
import { neutraliseDialogText } from './dialogText.ts';

export interface Rfc822Mailbox {
  address: string;
  /** On one line; empty when there is none. */
  name: string;
}

export interface Rfc822Headers {
  from: Rfc822Mailbox[];
  to: Rfc822Mailbox[];
  cc: Rfc822Mailbox[];
  bcc: Rfc822Mailbox[];
  /** Who gets answers and receipts, where that is not the sender. */
  answersTo: Rfc822Mailbox[];
  subject: string;
  isReply: boolean;
  attachments: { filename: string }[];
  /** The length of the whole message. */
  totalChars: number;
}

/** How a dialog shows one. */
/** What stands in brackets must not look like another recipient behind them. */
export const mailboxLabel = ({ address, name }: Rfc822Mailbox): string =>
  name ? `${address} (${name.replaceAll('(', '[').replaceAll(')', ']')})` : address;

/** Enough of a large message to tell to whom it goes. */
export const headOf = (message: string): string => message.slice(0, message.search(/\r\n\r\n|\n\n/) + 4);

type AddressRefusal = 'group_syntax' | 'malformed_address' | 'malformed_header';

export type Rfc822HeaderRefusal =
  | AddressRefusal
  | 'not_text'
  | 'no_header_block'
  | 'duplicate_header'
  | 'no_recipients';

export type Rfc822HeaderResult = { ok: true; headers: Rfc822Headers } | { ok: false; reason: Rfc822HeaderRefusal };

/** Twice one of these, and two readers may each believe another. */
const SINGLE_FIELDS = new Set(['from', 'to', 'cc', 'bcc', 'subject', 'in-reply-to', 'message-id', 'reply-to']);
const ANSWER_FIELDS = ['reply-to', 'disposition-notification-to', 'return-receipt-to'];

const refuse = <Reason extends string>(reason: Reason) => ({ ok: false, reason }) as const;

export function parseRfc822Headers(message: unknown): Rfc822HeaderResult {
  if (typeof message !== 'string' || message === '') return refuse('not_text');
  const end = message.search(/\r\n\r\n|\n\n/);
  if (end < 0 || /^\r?\n/.test(message)) return refuse('no_header_block');
  const fields = readFields(message.slice(0, end));
  if (typeof fields === 'string') return refuse(fields);

  const lists = { from: [], to: [], cc: [], bcc: [] } as Record<'from' | 'to' | 'cc' | 'bcc', Rfc822Mailbox[]>;
  for (const name of ['from', 'to', 'cc', 'bcc'] as const) {
    const read = parseAddressHeader(fields.get(name));
    if (!read.ok) return read;
    lists[name] = read.list;
  }
  const answers = parseAddressHeader(ANSWER_FIELDS.flatMap((name) => fields.get(name) ?? []).join(', '));
  if (!answers.ok) return answers;
  const senders = new Set(lists.from.map(({ address }) => address.toLowerCase()));
  const answersTo = answers.list.filter(({ address }) => !senders.has(address.toLowerCase()));
  // Nobody can send without a sender, and only a missing header is filled in.
  if (fields.has('from') && lists.from.length === 0) return refuse('malformed_address');
  if (lists.to.length + lists.cc.length + lists.bcc.length === 0) return refuse('no_recipients');
  const subject = decodeHeaderText(fields.get('subject') ?? '');
  if (subject === null) return refuse('malformed_header');
  return {
    ok: true,
    headers: {
      ...lists,
      answersTo,
      subject: flat(subject),
      isReply: (fields.get('in-reply-to') ?? '').trim() !== '',
      attachments: findAttachments(message),
      totalChars: message.length,
    },
  };
}

/** Names in lower case with their values, or why the block cannot be trusted. */
function readFields(block: string): Map<string, string> | 'malformed_header' | 'duplicate_header' {
  const fields: { name: string; value: string }[] = [];
  for (const line of block.split(/\r?\n/)) {
    // A bare carriage return or another control character ends the line for some readers and not for others.
    if (/[^\t -~]/.test(line)) return 'malformed_header';
    const last = fields.at(-1);
    if (/^[ \t]/.test(line)) {
      if (!last) return 'malformed_header';
      last.value += ` ${line.trim()}`;
      continue;
    }
    const [, name, value] = /^([!-9;-~]+):[ \t]*(.*)$/.exec(line) ?? [];
    if (name === undefined || value === undefined) return 'malformed_header';
    fields.push({ name: name.toLowerCase(), value });
  }
  const byName = new Map<string, string>();
  for (const { name, value } of fields) {
    if (!byName.has(name)) byName.set(name, value);
    else if (SINGLE_FIELDS.has(name)) return 'duplicate_header';
  }
  return byName;
}

// --------------------------------------------------------------------------------------- addresses

export function parseAddressHeader(
  value: string | undefined,
): { ok: true; list: Rfc822Mailbox[] } | { ok: false; reason: AddressRefusal } {
  const parts = splitAddressList(value ?? '');
  if (parts === 'group') return refuse('group_syntax');
  if (!parts) return refuse('malformed_address');
  const list: Rfc822Mailbox[] = [];
  for (const part of parts) {
    const mailbox = parseMailbox(part);
    if (mailbox === 'control') return refuse('malformed_header');
    if (!mailbox) return refuse('malformed_address');
    list.push(mailbox);
  }
  return { ok: true, list };
}

export function splitAddressList(value: string): string[] | 'group' | null {
  const parts: string[] = [];
  let start = 0;
  let isQuoted = false;
  let comments = 0;
  let brackets = 0;
  for (let at = 0; at < value.length; at++) {
    const char = value[at]!;
    if (char === '\\' && (isQuoted || comments > 0)) at++;
    else if (isQuoted) isQuoted = char !== '"';
    else if (char === '(') comments++;
    else if (char === ')') {
      if (--comments < 0) return null;
    } else if (comments > 0) continue;
    else if (char === '"') isQuoted = true;
    else if (char === '<') brackets++;
    else if (char === '>') {
      if (--brackets < 0) return null;
    } else if (brackets > 0) continue;
    else if (char === ':' || char === ';') return 'group';
    else if (char === ',') {
      parts.push(value.slice(start, at));
      start = at + 1;
    }
  }
  if (isQuoted || comments > 0 || brackets > 0) return null;
  return [...parts, value.slice(start)].map((part) => part.trim()).filter(Boolean);
}

/** What looks like a comment within quotes belongs to the name. */
const QUOTED_OR_COMMENT = /("(?:[^"\\]|\\.)*")|\((?:[^()\\]|\\.)*\)/g;
/** An address before the brackets may be the one that another reader takes. */
const PHRASE = /^(?:"(?:[^"\\]|\\.)*"|[^"(),:;<>@[\]\\])*$/;
const ADDRESS = /^[\w!#$%&'*+/=?^`{|}~-][\w!#$%&'*+/=?^`{|}~.-]*@[\w-]+(?:\.[\w-]+)*$/;

export function parseMailbox(part: string): Rfc822Mailbox | 'control' | null {
  const text = part.replace(QUOTED_OR_COMMENT, (_, quoted?: string) => quoted ?? ' ').trim();
  const [, phrase = '', inner] = /^(.*)<([^<>]*)>$/.exec(text) ?? [];
  const address = (inner ?? text).trim();
  if (!ADDRESS.test(address) || !PHRASE.test(phrase)) return null;
  const [, unquoted] = /^"(.*)"$/.exec(phrase.trim()) ?? [];
  const name = decodeHeaderText(unquoted?.replace(/\\(.)/g, '$1') ?? phrase.trim());
  return name === null ? 'control' : { address, name: flat(name) };
}

// ------------------------------------------------------------------------------------ encoded words

const WORD = String.raw`=\?[^?\s]+\?[bq]\?[^?\s]*\?=`;
const BETWEEN_WORDS = new RegExp(String.raw`(${WORD})\s+(?=${WORD})`, 'gi');

export function decodeEncodedWords(value: string): string {
  return value
    .replace(BETWEEN_WORDS, '$1')
    .replace(/=\?([^?\s]+)\?([bq])\?([^?\s]*)\?=/gi, (word, charset: string, encoding: string, text: string) => {
      try {
        const bytes = encoding.toLowerCase() === 'b' ? base64ToBytes(text) : qToBytes(text);
        return new TextDecoder(charset.replace(/\*.*$/, '')).decode(bytes);
      } catch {
        // An unknown character set, or text that is no Base64: it stays as it was written.
        return word;
      }
    });
}

const bytesOf = (text: string) => Uint8Array.from(text, (char) => char.charCodeAt(0));
const base64ToBytes = (text: string) => bytesOf(atob(text));

export const qToBytes = (text: string): Uint8Array<ArrayBuffer> =>
  bytesOf(
    text
      .replaceAll('_', ' ')
      .replace(/=([\dA-Fa-f]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))),
  );

/** Null where the text would bring a header line of its own along. */
export function decodeHeaderText(value: string): string | null {
  const text = decodeEncodedWords(value);
  // oxlint-disable-next-line no-control-regex
  return /[\0-\u{8}\n-\u{1f}\u{7f}]/u.test(text) ? null : text;
}

const flat = (text: string) => neutraliseDialogText(text).replaceAll('\t', ' ').trim();

// ------------------------------------------------------------------------------------------- files

const DISPOSITION = 'content-disposition:';
const FOLDED_FIELD = /[^\n]*(?:\n[ \t][^\n]*)*/y;
const PARAMETERS = /;\s*([^\s=;]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s;]*))/g;

/** Goes from line to line: one pattern over a message with large files would take far longer. */
export function findAttachments(message: string): { filename: string }[] {
  const found: { filename: string }[] = [];
  for (let at = 0; ;) {
    const first = message.charCodeAt(at) | 0x20;
    if (first === 0x63 && message.slice(at, at + DISPOSITION.length).toLowerCase() === DISPOSITION) {
      FOLDED_FIELD.lastIndex = at + DISPOSITION.length;
      const value = FOLDED_FIELD.exec(message)![0].replace(/\r?\n[ \t]+/g, ' ');
      if (/^\s*attachment\b/i.test(value)) found.push({ filename: fileNameIn(value) || '(unnamed file)' });
    }
    at = message.indexOf('\n', at) + 1;
    if (at === 0) return found;
  }
}

export function fileNameIn(disposition: string): string {
  // All parameters are read, because a quoted one before it may hold anything.
  for (const [, name, quoted, plain = ''] of disposition.matchAll(PARAMETERS)) {
    if (/^filename\*?$/i.test(name!)) return flat(decodeEncodedWords(quoted?.replace(/\\(.)/g, '$1') ?? plain));
  }
  return '';
}
