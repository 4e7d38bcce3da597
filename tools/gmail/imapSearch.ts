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

export function parseSearch(tokens: Token[], last: Last): Wanted {
  const rest = [...tokens];
  if (String(rest[0]).toUpperCase() === 'CHARSET') rest.splice(0, 2);
  const wanted: Wanted[] = [];
  while (rest.length > 0) wanted.push(parseKey(rest, last));
  return (copy, sequence) => wanted.every((matches) => matches(copy, sequence));
}

function parseKey(rest: Token[], last: Last): Wanted {
  const token = rest.shift();
  if (Array.isArray(token)) return parseSearch(token, last);
  const key = textOf(token).toUpperCase();
  const next = () => textOf(rest.shift());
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
    case 'X-GM-RAW': {
      const terms = next().match(/-?(?:\w+:)?(?:"[^"]*"|[^\s"]+)/g) ?? [];
      const wanted = terms.map(parseTerm);
      return message((one) => wanted.every((matches) => matches(one)));
    }
    default:
      throw new SyntaxError(`Unknown search key ${key}`);
  }
}

const has = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());

const hasLabel = (message: GoogleMessage, label: string) =>
  labelsOf(message).some((one) => one.toLowerCase() === label.toLowerCase());

/** One of Google's own, such as "-in:inbox". One that is not known here is an error, so that no test goes by it. */
function parseTerm(term: string): (message: GoogleMessage) => boolean {
  if (term.startsWith('-')) {
    const matches = parseTerm(term.slice(1));
    return (message) => !matches(message);
  }
  const [, operator = '', value = ''] = /^(?:(\w+):)?"?([^"]*)"?$/.exec(term) ?? [];
  const name = value.toLowerCase();
  switch (`${operator}:${operator === 'in' || operator === 'is' ? name : ''}`) {
    case 'in:inbox':
      return ({ labels }) => labels.has('\\Inbox');
    case 'in:sent':
      return ({ labels }) => labels.has('\\Sent');
    case 'in:drafts':
      return ({ flags }) => flags.has('\\Draft');
    case 'in:chats':
      return () => false;
    case 'is:important':
      return ({ isImportant }) => isImportant;
    case 'is:starred':
      return ({ flags }) => flags.has('\\Flagged');
    case 'is:unread':
      return ({ flags }) => !flags.has('\\Seen');
    case 'label:':
      return (message) => hasLabel(message, value);
    case 'category:':
      if (!TABS.some((tab) => tab === name)) throw new SyntaxError(`Unknown category ${value}`);
      return ({ category }) => category === name;
    case ':':
      return ({ source }) => has(source.toString(), value);
    default:
      throw new SyntaxError(`Unknown search operator ${operator}:${value}`);
  }
}
