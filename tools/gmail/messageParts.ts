/** The parts of a message, as `BODYSTRUCTURE`, `ENVELOPE` and `BODY[…]` tell them. */
import addressparser from 'nodemailer/lib/addressparser';
import { quote } from './imapWire.ts';

interface Part {
  /** With the empty line at its end. */
  header: Buffer;
  body: Buffer;
  type: string;
  subtype: string;
  params: Record<string, string>;
  parts: Part[];
}

export function splitHeader(source: Buffer): { header: Buffer; body: Buffer } {
  const end = source.indexOf('\r\n\r\n');
  const start = end < 0 ? source.length : end + 4;
  return { header: source.subarray(0, start), body: source.subarray(start) };
}

/** The fields with that name, unfolded. */
export function fieldsOf(header: Buffer, name: string): string[] {
  const unfolded = header.toString('utf8').replace(/\r\n(?=[ \t])/g, '');
  const prefix = `${name.toLowerCase()}:`;
  return unfolded
    .split('\r\n')
    .filter((line) => line.toLowerCase().startsWith(prefix))
    .map((line) => line.slice(prefix.length).trim());
}

/** Of a field such as "text/plain; charset=utf-8". */
function parameters(field: string): { value: string; params: Record<string, string> } {
  const [value = ''] = field.split(';');
  const found = field.slice(value.length).matchAll(/;\s*([^\s=;]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^;\s]*))/g);
  const params = [...found].map(([, name, quoted, plain]) => [name!.toLowerCase(), quoted ?? plain ?? '']);
  return { value: value.trim().toLowerCase(), params: Object.fromEntries(params) as Record<string, string> };
}

function parsePart(source: Buffer): Part {
  const { header, body } = splitHeader(source);
  const { value, params } = parameters(fieldsOf(header, 'content-type')[0] ?? 'text/plain; charset=us-ascii');
  const [type = 'text', subtype = 'plain'] = value.split('/');
  const boundary = type === 'multipart' && params['boundary'];
  return { header, body, type, subtype, params, parts: boundary ? split(body, boundary).map(parsePart) : [] };
}

function split(body: Buffer, boundary: string): Buffer[] {
  const text = body.toString('latin1');
  const escaped = boundary.replace(/[^\w]/g, '\\$&');
  const marks = [...text.matchAll(new RegExp(`(?:^|\\r\\n)--${escaped}(--)?[ \\t]*(?:\\r\\n|$)`, 'g'))];
  return marks.flatMap((mark, index) => {
    const next = marks[index + 1];
    // The end of one line may belong to the mark after it.
    const start = mark.index + mark[0].length;
    return mark[1] ? [] : [body.subarray(start, Math.max(start, next ? next.index : body.length))];
  });
}

const nil = (text: string | undefined) => (text === undefined ? 'NIL' : quote(text));
const paramList = (params: Record<string, string>) => {
  const entries = Object.entries(params).flat().map(quote);
  return entries.length > 0 ? `(${entries.join(' ')})` : 'NIL';
};

export const bodyStructure = (source: Buffer): string => describe(parsePart(source));

function describe({ header, body, type, subtype, params, parts }: Part): string {
  const field = fieldsOf(header, 'content-disposition')[0];
  const told = field && parameters(field);
  const disposition = told ? `(${quote(told.value)} ${paramList(told.params)})` : 'NIL';
  if (parts.length > 0) {
    return `(${parts.map(describe).join('')} ${quote(subtype)} ${paramList(params)} ${disposition} NIL NIL)`;
  }
  const encoding = fieldsOf(header, 'content-transfer-encoding')[0] ?? '7bit';
  const lines = () => body.toString('latin1').split('\r\n').length - 1;
  const items = [quote(type), quote(subtype), paramList(params), nil(fieldsOf(header, 'content-id')[0])];
  items.push(nil(fieldsOf(header, 'content-description')[0]), quote(encoding), String(body.length));
  if (type === 'message' && subtype === 'rfc822') items.push(envelope(body), bodyStructure(body), String(lines()));
  if (type === 'text') items.push(String(lines()));
  return `(${[...items, 'NIL', disposition, 'NIL', 'NIL'].join(' ')})`;
}

export function envelope(source: Buffer): string {
  const { header } = splitHeader(source);
  const text = (name: string) => nil(fieldsOf(header, name)[0]);
  const people = (name: string) => {
    const found = addressparser(fieldsOf(header, name).join(', '), { flatten: true });
    const written = found.map(({ name: person, address }) => {
      const at = address.lastIndexOf('@');
      return `(${nil(person || undefined)} NIL ${quote(address.slice(0, at))} ${quote(address.slice(at + 1))})`;
    });
    return written.length > 0 ? `(${written.join('')})` : 'NIL';
  };
  const from = people('from');
  const senders = [from, ...['sender', 'reply-to'].map((name) => (people(name) === 'NIL' ? from : people(name)))];
  const others = ['to', 'cc', 'bcc'].map(people);
  return `(${[text('date'), text('subject'), ...senders, ...others, text('in-reply-to'), text('message-id')].join(' ')})`;
}

/** What stands between the brackets of `BODY[…]`; nothing where there is no such part. */
export function section(source: Buffer, name: string): Buffer | undefined {
  const [, path, what = ''] = /^((?:\d+(?:\.(?=\d)|$|(?=\.)))*)\.?(.*)$/s.exec(name.trim())!;
  if (!path && !what) return source;
  let part: Part | undefined;
  if (path) {
    part = parsePart(source);
    for (const number of path.split('.').map(Number)) {
      if (part?.type === 'message' && part.subtype === 'rfc822') part = parsePart(part.body);
      // What has no parts is its own first one.
      part = part && part.parts.length > 0 ? part.parts[number - 1] : number === 1 ? part : undefined;
    }
    if (!part) return undefined;
    if (!what) return part.body;
    if (what.toUpperCase() === 'MIME') return part.header;
  }
  const { header, body } = splitHeader(part ? part.body : source);
  const [, kind, names] = /^(HEADER|TEXT)(?:\.FIELDS(?:\.NOT)? *\((.*)\))?$/is.exec(what) ?? [];
  if (kind?.toUpperCase() === 'TEXT') return body;
  if (!kind) throw new SyntaxError(`no section: ${name}`);
  if (names === undefined) return header;
  const wanted = new Set(names.toLowerCase().replaceAll('"', '').split(/\s+/));
  const isWanted = (line: string) => wanted.has(line.split(':')[0]!.toLowerCase()) !== /\.NOT/i.test(what);
  const fields = header
    .toString('latin1')
    .split(/\r\n(?![ \t])/)
    .filter((line) => line && isWanted(line));
  return Buffer.from([...fields, '', ''].join('\r\n'), 'latin1');
}
