/** Reads what an IMAP client sends, and writes strings as the protocol wants them. */
import type { Socket } from 'node:net';

/** An atom or a quoted string, a literal, or a list in parentheses. */
export type Token = string | Buffer | Token[];

export const textOf = (token: Token | undefined): string => {
  if (token === undefined || Array.isArray(token)) throw new SyntaxError('a string is missing');
  return token.toString();
};

/** Yields each line with the literals in it. `onLiteral` asks for one that the client holds back until then. */
export async function* readCommands(socket: Socket, onLiteral: () => void): AsyncGenerator<(string | Buffer)[]> {
  const chunks = socket[Symbol.asyncIterator]() as AsyncIterator<Buffer>;
  let rest: Buffer = Buffer.alloc(0);
  const more = async () => {
    const { value, done } = await chunks.next();
    return done ? undefined : value;
  };
  for (let pieces: (string | Buffer)[] = []; ;) {
    const end = rest.indexOf('\r\n');
    if (end < 0) {
      const chunk = await more();
      if (!chunk) return;
      rest = Buffer.concat([rest, chunk]);
      continue;
    }
    const line = rest.toString('utf8', 0, end);
    rest = rest.subarray(end + 2);
    const [announcement, size, isSent] = /\{(\d+)(\+?)\}$/.exec(line) ?? [];
    if (!announcement) {
      yield [...pieces, line];
      pieces = [];
      continue;
    }
    if (!isSent) onLiteral();
    const parts = [rest];
    for (let length = rest.length; length < Number(size);) {
      const chunk = await more();
      if (!chunk) return;
      parts.push(chunk);
      length += chunk.length;
    }
    rest = Buffer.concat(parts);
    pieces.push(line.slice(0, -announcement.length), rest.subarray(0, Number(size)));
    rest = rest.subarray(Number(size));
  }
}

/** Parentheses, quoted strings, and atoms, which may have a section in brackets. */
const TOKEN = /([()])|"((?:[^"\\]|\\.)*)"|((?:[^\s()"[]|\[[^\]]*\])+)/g;

export function parseTokens(pieces: (string | Buffer)[]): Token[] {
  const lists: Token[][] = [[]];
  for (const piece of pieces) {
    if (Buffer.isBuffer(piece)) {
      lists.at(-1)!.push(piece);
      continue;
    }
    for (const [, parenthesis, quoted, atom] of piece.matchAll(TOKEN)) {
      if (parenthesis === '(') lists.push([]);
      else if (parenthesis === ')') {
        const list = lists.pop()!;
        if (lists.length === 0) throw new SyntaxError('a parenthesis too many');
        lists.at(-1)!.push(list);
      } else lists.at(-1)!.push(atom ?? quoted!.replace(/\\(.)/g, '$1'));
    }
  }
  if (lists.length !== 1) throw new SyntaxError('a parenthesis is missing');
  return lists[0]!;
}

export const quote = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`;

/** Mailbox names and labels are sent in a form of UTF-7. */
export const encodeName = (name: string) =>
  name.replace(/&/g, '&-').replace(/[^\x20-\x7e]+/g, (text) => {
    const coded = Buffer.from(text, 'utf16le').swap16().toString('base64');
    return `&${coded.replace(/=+$/, '').replaceAll('/', ',')}-`;
  });

export const decodeName = (name: string) =>
  name.replace(/&([^-]*)-/g, (_, coded: string) =>
    coded ? Buffer.from(coded.replaceAll(',', '/'), 'base64').swap16().toString('utf16le') : '&',
  );

/** What a sequence set such as "1:3,7,9:*" names, as ranges. */
export function parseSet(set: string, last: number): [first: number, last: number][] {
  return set.split(',').map((range) => {
    const ends = range.split(':').map((end) => (end === '*' ? last : Number(end)));
    if (ends.length > 2 || ends.some((end) => !Number.isInteger(end))) throw new SyntaxError(`no sequence set: ${set}`);
    return [Math.min(...ends), Math.max(...ends)];
  });
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

export function formatDate(timeMs: number): string {
  const [date, time] = new Date(timeMs).toISOString().split(/[TZ.]/) as [string, string];
  const [year, month, day] = date.split('-');
  return `"${day}-${MONTHS[Number(month) - 1]}-${year} ${time} +0000"`;
}
