/**
 * Finds the messages in what the user picked: an mbox file, a single message, a maildir, or a folder of any of them.
 * Nothing is read into memory before its turn comes.
 */
import { createReadStream } from 'node:fs';
import { lstat, open, readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { readDate } from '../mime/dates.ts';
import type { MessageFlags } from '../store/types.ts';
import { LINE_FEED, readMbox, RETURN, unquote, type MboxEntry } from './mbox.ts';

const CHUNK_BYTES = 1024 * 1024;
/** Above what any provider takes. */
const LARGEST_MESSAGE_BYTES = 150 * 1024 * 1024;
const SNIFFED_BYTES = 4096;
/** The engine answers nobody while it changes the line ends of so much. */
const PIECE_BYTES = 4 * 1024 * 1024;
/** Whatever tells date and state of a message stands before this. */
const HEADER_BYTES = 1024 * 1024;

export interface MailFile {
  path: string;
  kind: 'mbox' | 'message';
  sizeBytes: number;
  modifiedMs: number;
  /** What the name of a maildir's file says. */
  flags?: MessageFlags;
}

export interface FoundMessage {
  /** As it came by mail, its lines ended by CRLF. Null when it cannot be read. */
  source: Buffer | null;
  flags: MessageFlags;
  receivedMs: number;
  /** How much of its file has been read. */
  readBytes: number;
}

/** Empty when the user picked something that holds no mail. Rejects when it cannot be read. */
export async function findMailFiles(path: string, signal: AbortSignal): Promise<MailFile[]> {
  const entry = await stat(path);
  if (entry.isDirectory()) return findInFolder(path, signal);
  // Opening a pipe would wait for whoever writes to it.
  if (!entry.isFile()) return [];
  const kind = await kindOf(path);
  return kind ? [{ path, kind, sizeBytes: entry.size, modifiedMs: entry.mtimeMs }] : [];
}

async function findInFolder(folder: string, signal: AbortSignal): Promise<MailFile[]> {
  signal.throwIfAborted();
  const entries = (await readdir(folder, { withFileTypes: true })).sort((a, b) => (a.name < b.name ? -1 : 1));
  const names = new Set(entries.filter((entry) => entry.isDirectory()).map(({ name }) => name));
  const isMaildir = names.has('cur') || names.has('new');
  const found = await Promise.all(
    // Links are not followed: they can lead in circles.
    entries.filter((entry) => entry.isFile()).map(({ name }) => describeFile(join(folder, name))),
  );
  const files = found.filter((file) => file !== undefined);
  for (const name of names) {
    const inner = join(folder, name);
    const isOfMaildir = isMaildir && ['cur', 'new', 'tmp'].includes(name);
    if (isOfMaildir && name === 'tmp') continue;
    const inside = isOfMaildir ? findInMaildir(inner) : findInFolder(inner, signal);
    files.push(...(await inside.catch(() => [unreadable(inner)])));
  }
  signal.throwIfAborted();
  return files;
}

/** Counts as one message that failed, and does not keep the others from coming. */
const unreadable = (path: string): MailFile => ({ path, kind: 'message', sizeBytes: 0, modifiedMs: 0 });

async function describeFile(path: string): Promise<MailFile | undefined> {
  const { size: sizeBytes, mtimeMs: modifiedMs } = await lstat(path);
  const kind = /\.eml$/i.test(path) ? 'message' : await kindOf(path).catch(() => 'message' as const);
  return kind && { path, kind, sizeBytes, modifiedMs };
}

async function findInMaildir(folder: string): Promise<MailFile[]> {
  const names = (await readdir(folder)).filter((name) => !name.startsWith('.')).sort();
  const files = await Promise.all(
    names.map(async (name): Promise<MailFile[]> => {
      const path = join(folder, name);
      const entry = await lstat(path);
      // Windows has no colon in names.
      const letters = /[:;!]2,(\w*)$/.exec(name)?.[1] ?? '';
      const isDeleted = letters.includes('T');
      if (!entry.isFile() || isDeleted) return [];
      const flags = { isRead: letters.includes('S'), isStarred: letters.includes('F'), isDraft: letters.includes('D') };
      return [{ path, kind: 'message', sizeBytes: entry.size, modifiedMs: entry.mtimeMs, flags }];
    }),
  );
  return files.flat();
}

async function kindOf(path: string): Promise<MailFile['kind'] | undefined> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFFED_BYTES), 0, SNIFFED_BYTES, 0);
    const start = buffer.toString('latin1', 0, bytesRead);
    if (start.startsWith('From ')) return 'mbox';
    return looksLikeMail(start) ? 'message' : undefined;
  } finally {
    await file.close();
  }
}

/** A header of at least one field that every mail has, whatever else stands in it. */
const looksLikeMail = (start: string) =>
  /^[!-9;-~]+:/.test(start) && /^(?:from|date|received|message-id|return-path|subject):/im.test(start);

export async function countMessages(files: MailFile[], signal: AbortSignal): Promise<number> {
  let count = 0;
  for (const file of files) {
    signal.throwIfAborted();
    if (file.kind === 'message') count++;
    else for await (const _ of entriesOf(file, signal)) count++;
  }
  return count;
}

export async function* readMessages(file: MailFile, signal: AbortSignal): AsyncGenerator<FoundMessage> {
  if (file.kind === 'message') {
    const source = file.sizeBytes > LARGEST_MESSAGE_BYTES ? null : await readFile(file.path).catch(() => null);
    yield await describe(source, file.flags, file.modifiedMs, file.sizeBytes);
    return;
  }
  for await (const { fromLine, source, endsAt } of entriesOf(file, signal)) {
    yield await describe(source && unquote(source), undefined, dateIn(fromLine) ?? file.modifiedMs, endsAt);
  }
}

async function* entriesOf(file: MailFile, signal: AbortSignal): AsyncGenerator<MboxEntry> {
  const chunks = createReadStream(file.path, { highWaterMark: CHUNK_BYTES, signal });
  try {
    for await (const entry of readMbox(chunks, LARGEST_MESSAGE_BYTES)) {
      // Some programs only mark what the user has deleted, and take it out of the file some day.
      if (!entry.source || !stateOf(entry.source).isDeleted) yield entry;
    }
  } catch (error) {
    if (signal.aborted) throw error;
    // The rest of the file cannot be read; other files can.
    yield { fromLine: '', source: null, endsAt: file.sizeBytes };
  }
}

async function describe(
  source: Buffer | null,
  flags: MessageFlags | undefined,
  arrivedMs: number,
  readBytes: number,
): Promise<FoundMessage> {
  const isBlank = !source || source.subarray(0, SNIFFED_BYTES).toString('latin1').trim() === '';
  const message = isBlank ? null : await withCrlf(source);
  const date = message && /^date:(.{0,200})/im.exec(headerOf(message.subarray(0, HEADER_BYTES)))?.[1];
  return {
    source: message,
    flags: flags ?? (message ? stateOf(message).flags : { isRead: true, isStarred: false, isDraft: false }),
    receivedMs: (date && readDate(date)) || arrivedMs,
    readBytes,
  };
}

/** Servers send mail so; only then is a message here the same as its copy there. */
async function withCrlf(source: Buffer): Promise<Buffer> {
  const firstEnd = source.indexOf('\n');
  if (firstEnd < 0 || source[firstEnd - 1] === RETURN) return source;
  const pieces: Buffer[] = [];
  for (let start = 0; start < source.length; start += PIECE_BYTES) {
    if (start > 0) await nextTurn();
    pieces.push(pieceWithCrlf(source, start, Math.min(start + PIECE_BYTES, source.length)));
  }
  return Buffer.concat(pieces);
}

function pieceWithCrlf(source: Buffer, start: number, end: number): Buffer {
  const piece = Buffer.allocUnsafe((end - start) * 2);
  let length = 0;
  for (let at = start; at < end; at++) {
    if (source[at] === LINE_FEED && source[at - 1] !== RETURN) piece[length++] = RETURN;
    piece[length++] = source[at]!;
  }
  return piece.subarray(0, length);
}

export function headerOf(source: Buffer): string {
  const ends = [source.indexOf('\n\n'), source.indexOf('\n\r\n')].filter((at) => at >= 0);
  return source.toString('latin1', 0, Math.min(...ends, source.length) + 1);
}

/** What other programs have noted in the header of a message about its state. */
const STATE_FIELD = /^(status|x-status|x-mozilla-status):[ \t]*(\w*)/gim;
const MOZILLA = { read: 0x1, starred: 0x4, deleted: 0x8 };

function stateOf(source: Buffer): { flags: MessageFlags; isDeleted: boolean } {
  const fields = new Map(
    Array.from(headerOf(source.subarray(0, HEADER_BYTES)).matchAll(STATE_FIELD), ([, name = '', value = '']) => [
      name.toLowerCase(),
      value,
    ]),
  );
  const status = fields.get('status');
  const marks = fields.get('x-status') ?? '';
  const bits = fields.has('x-mozilla-status') ? Number.parseInt(fields.get('x-mozilla-status')!, 16) : undefined;
  // Without any note it is old mail, and a thousand unread messages would help nobody.
  const isRead = bits === undefined ? status === undefined || status.includes('R') : (bits & MOZILLA.read) !== 0;
  return {
    flags: { isRead, isStarred: marks.includes('F') || ((bits ?? 0) & MOZILLA.starred) !== 0, isDraft: false },
    isDeleted: marks.includes('D') || ((bits ?? 0) & MOZILLA.deleted) !== 0,
  };
}

const dateIn = (fromLine: string) => readDate(/\b(?:Sun|Mon|Tue|Wed|Thu|Fri|Sat),? .*$/.exec(fromLine)?.[0]);

export const nameOf = (file: MailFile) => basename(file.path);
