/** What `SEARCH` can ask, also in Google's own words after `X-GM-RAW`. */
import { labelsOf, type Copy, type GoogleMessage, type Tab } from './googleMailbox.ts';
import { decodeName, parseSet, textOf, type Token } from './imapWire.ts';
import { fieldsOf, splitHeader } from './messageParts.ts';

export type Wanted = (copy: Copy, sequence: number) => boolean;

/** The highest numbers in the open folder, for which "*" stands. */
interface Last {
  uid: number;
  sequence: number;
}

const FLAGS = ['\\Answered', '\\Draft', '\\Flagged', '\\Seen'];
const TABS: Tab[] = ['primary', 'social', 'promotions', 'updates', 'forums'];
const DAY_MS = 24 * 60 * 60_000;

const isAscii = (token: Token): boolean =>
  Array.isArray(token) ? token.every(isAscii) : /^[\0-\x7f]*$/.test(token.toString());

export function parseSearch(tokens: Token[], last: Last): Wanted {
  const rest = [...tokens];
  const hasCharset = String(rest[0]).toUpperCase() === 'CHARSET';
  if (hasCharset && String(rest.splice(0, 2)[1]).toUpperCase() !== 'UTF-8') throw new SyntaxError('Unknown charset');
  if (!hasCharset && !rest.every(isAscii)) throw new SyntaxError('Could not parse command');
  return parseKeys(rest, last);
}

function parseKeys(rest: Token[], last: Last): Wanted {
  const wanted: Wanted[] = [];
  while (rest.length > 0) wanted.push(parseKey(rest, last));
  return (copy, sequence) => wanted.every((matches) => matches(copy, sequence));
}

function parseKey(rest: Token[], last: Last): Wanted {
  const token = rest.shift();
  if (Array.isArray(token)) return parseKeys([...token], last);
  const key = textOf(token).toUpperCase();
  const next = () => {
    const value = rest.shift();
    // Only a literal may hold others.
    if (typeof value === 'string' && !isAscii(value)) throw new SyntaxError('Could not parse command');
    return textOf(value);
  };
  const within = (set: string, highest: number) => {
    const ranges = parseSet(set, highest);
    return (number: number) => ranges.some(([first, end]) => number >= first && number <= end);
  };
  const message = (matches: (message: GoogleMessage) => boolean): Wanted => {
    return (copy) => matches(copy.message);
  };
  const field = (name: string, text: string) =>
    message(({ source }) => fieldsOf(splitHeader(source).header, name).some((value) => has(value, text)));
  const flag = FLAGS.find((one) => key.replace(/^UN/, '') === one.slice(1).toUpperCase());
  if (flag) return message(({ flags }) => flags.has(flag) !== key.startsWith('UN'));
  if (/^[\d*]/.test(key)) {
    const matches = within(key, last.sequence);
    return (_, sequence) => matches(sequence);
  }
  switch (key) {
    case 'ALL':
      return () => true;
    case 'DELETED':
    case 'UNDELETED':
      return ({ isDeleted }) => isDeleted === (key === 'DELETED');
    case 'NOT': {
      const matches = parseKey(rest, last);
      return (copy, sequence) => !matches(copy, sequence);
    }
    case 'OR': {
      const [one, other] = [parseKey(rest, last), parseKey(rest, last)];
      return (copy, sequence) => one(copy, sequence) || other(copy, sequence);
    }
    case 'UID': {
      const matches = within(next(), last.uid);
      return ({ uid }) => matches(uid);
    }
    case 'MODSEQ': {
      const modseq = Number(next());
      return (copy) => copy.modseq >= modseq;
    }
    case 'HEADER':
      return field(next(), next());
    case 'SUBJECT':
    case 'FROM':
    case 'TO':
    case 'CC':
    case 'BCC':
      return field(key, next());
    case 'TEXT':
    case 'BODY': {
      const text = next();
      return message(({ source }) => has((key === 'BODY' ? splitHeader(source).body : source).toString(), text));
    }
    case 'LARGER':
    case 'SMALLER': {
      const size = Number(next());
      return message(({ source: { length } }) => (key === 'LARGER' ? length > size : length < size));
    }
    case 'SINCE':
    case 'BEFORE':
    case 'ON': {
      const fromMs = Date.parse(`${next()} UTC`);
      const isSince = message(({ receivedMs }) => receivedMs >= fromMs);
      const isBefore = message(({ receivedMs }) => receivedMs < fromMs + (key === 'ON' ? DAY_MS : 0));
      if (key === 'ON') return (copy, sequence) => isSince(copy, sequence) && isBefore(copy, sequence);
      return key === 'SINCE' ? isSince : isBefore;
    }
    case 'X-GM-MSGID': {
      const id = next();
      return message((one) => one.id === id);
    }
    case 'X-GM-THRID': {
      const id = next();
      return message(({ threadId }) => threadId === id);
    }
    case 'X-GM-LABELS': {
      const label = decodeName(next());
      return message((one) => hasLabel(one, label));
    }
    case 'X-GM-RAW':
      return message(parseRaw(next()));
    default:
      throw new SyntaxError(`Unknown search key ${key}`);
  }
}

const has = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());

const hasLabel = (message: GoogleMessage, label: string) =>
  labelsOf(message).some((one) => one.toLowerCase() === label.toLowerCase());

type Matches = (message: GoogleMessage) => boolean;

const RAW_TOKEN = /\s*(?:(-?\()|(\))|(-?)(?:([a-z]+):)?(?:"((?:[^"\\]|\\.)*)"|([^\s()"]+)))/iy;

/** Google's own language: neighbours must all match, of those around OR one. What is not known here is an error. */
function parseRaw(text: string): Matches {
  const open: { isNot: boolean; groups: Matches[][] }[] = [{ isNot: false, groups: [] }];
  let isJoined = false;
  const add = (matches: Matches, isNot: boolean) => {
    const { groups } = open.at(-1)!;
    const one: Matches = isNot ? (message) => !matches(message) : matches;
    if (isJoined && groups.length > 0) groups.at(-1)!.push(one);
    else groups.push([one]);
    isJoined = false;
  };
  const close = (): Matches => {
    const { groups } = open.pop()!;
    return (message) => groups.every((group) => group.some((matches) => matches(message)));
  };
  RAW_TOKEN.lastIndex = 0;
  for (let at = 0; text.slice(at).trim() !== ''; at = RAW_TOKEN.lastIndex) {
    const token = RAW_TOKEN.exec(text);
    if (!token) throw new SyntaxError(`Unknown search ${text}`);
    const [, opening, closing, minus, operator = '', quoted, word] = token;
    if (opening) open.push({ isNot: opening !== '(', groups: [] });
    else if (closing) {
      const { isNot } = open.at(-1)!;
      if (open.length === 1) throw new SyntaxError('a parenthesis too many');
      add(close(), isNot);
    } else if (word === 'OR' && !minus && !operator) isJoined = true;
    else add(parseTerm(operator.toLowerCase(), quoted?.replace(/\\(.)/g, '$1') ?? word!), minus === '-');
  }
  if (open.length > 1) throw new SyntaxError('a parenthesis is missing');
  return close();
}

const FLAGS_TOLD: Record<string, Matches> = {
  'in:inbox': ({ labels }) => labels.has('\\Inbox'),
  'in:sent': ({ labels }) => labels.has('\\Sent'),
  'in:drafts': ({ flags }) => flags.has('\\Draft'),
  'in:chats': () => false,
  'is:important': ({ isImportant }) => isImportant,
  'is:starred': ({ flags }) => flags.has('\\Flagged'),
  'is:unread': ({ flags }) => !flags.has('\\Seen'),
  'is:read': ({ flags }) => flags.has('\\Seen'),
  'has:attachment': ({ source }) => /^Content-Disposition: attachment/im.test(source.toString()),
};

function parseTerm(operator: string, value: string): Matches {
  const name = value.toLowerCase();
  switch (operator) {
    case '':
      return ({ source }) => has(source.toString(), value);
    case 'from':
    case 'to':
    case 'cc':
    case 'subject':
      return ({ source }) => fieldsOf(splitHeader(source).header, operator).some((field) => has(field, value));
    case 'after':
    case 'before': {
      const atMs = Date.parse(`${value.replaceAll('/', '-')}T00:00Z`);
      if (Number.isNaN(atMs)) throw new SyntaxError(`Unknown date ${value}`);
      return ({ receivedMs }) => receivedMs >= atMs === (operator === 'after');
    }
    case 'label':
      return (message) => hasLabel(message, value);
    case 'category':
      if (!TABS.some((tab) => tab === name)) throw new SyntaxError(`Unknown category ${value}`);
      return ({ category }) => category === name;
    default: {
      const matches = FLAGS_TOLD[`${operator}:${name}`];
      if (!matches) throw new SyntaxError(`Unknown search operator ${operator}:${value}`);
      return matches;
    }
  }
}
