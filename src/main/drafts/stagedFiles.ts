/**
 * The files of letters that are being written. They lie on the disk under their digests, sealed, and stand ready as the
 * Base64 lines of a message, so that nobody waits for them when a letter is saved or sent. Large files are read, encoded
 * and sealed in pieces: others get their turn in between.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, unlinkSync } from 'node:fs';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AttachmentDrop, AttachmentPick } from '../../../bridge/compose.ts';
import { safeCidDataUri } from '../../data/render/messageRenderer.ts';
import { LongText } from '../../engine/longText.ts';
import { isSha256, MAX_ATTACHMENT_BYTES, stagedFileMark, STAGED_FILE_MARKS } from '../../shared/compose/stagedFiles.ts';
import { detectMime, stagedIntegrity } from '../attachments/fileType.ts';
import { writeFileAtomically } from '../files/atomicWrite.ts';
import { isLetterFile } from '../files/letterFiles.ts';
import { createPace } from '../pace/pace.ts';
import { STAGED_FILES_FOLDER } from '../secrets/encryptedMail.ts';
import type { Seal } from '../secrets/storeKey.ts';
import { readChosen } from './readChosen.ts';

/** A line of a message has room for 76 characters. */
const LINE_BYTES = 57;
/** Sealed and encoded at once: whole lines, and a millisecond or two of work. */
const PIECE_BYTES = LINE_BYTES * 2048;
const LONGEST_TURN_MS = 5;
const LENGTH_BYTES = 4;
const MARK = stagedFileMark('');
/** A letter with all that fits into it, and one more. What is not ready is read from the disk again. */
const MOST_READY_CHARS = 64 * 1024 * 1024;

export type StageResult = { ok: true; file: AttachmentPick } | { ok: false; reason: AttachmentDrop['reason'] };

const refuse = (reason: AttachmentDrop['reason']): StageResult => ({ ok: false, reason });

function toLines(bytes: Buffer): string {
  const lines: string[] = [];
  for (let at = 0; at < bytes.length; at += LINE_BYTES) lines.push(bytes.toString('base64', at, at + LINE_BYTES));
  return lines.join('\r\n');
}

export type StagedFiles = ReturnType<typeof createStagedFiles>;

export function createStagedFiles({ userData, seal }: { userData: string; seal: Seal }) {
  const folder = join(userData, STAGED_FILES_FOLDER);
  const pathOf = (sha256: string) => join(folder, sha256);
  /** Least recently used first. */
  const ready = new Map<string, string[]>();
  const sizes = new Map<string, number>();
  /** How many letters may have taken a file in since this start, whether or not they have been kept yet. */
  const takers = new Map<string, number>();

  function remember(sha256: string, lines: string[]): void {
    ready.delete(sha256);
    ready.set(sha256, lines);
    const sizeOf = (pieces: string[]) => pieces.reduce((sum, piece) => sum + piece.length, 0);
    let chars = [...ready.values()].reduce((sum, pieces) => sum + sizeOf(pieces), 0);
    for (const [oldest, pieces] of ready) {
      if (chars <= MOST_READY_CHARS || oldest === sha256) return;
      ready.delete(oldest);
      chars -= sizeOf(pieces);
    }
  }

  const take = (sha256: string) => void takers.set(sha256, (takers.get(sha256) ?? 0) + 1);

  async function digestOf(bytes: Buffer): Promise<string> {
    const hash = createHash('sha256');
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      hash.update(bytes.subarray(at, at + PIECE_BYTES));
      if (at > 0) await nextTurn();
    }
    return hash.digest('hex');
  }

  async function write(sha256: string, bytes: Buffer): Promise<void> {
    const lines: string[] = [];
    async function* sealed() {
      for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
        const piece = bytes.subarray(at, at + PIECE_BYTES);
        lines.push(toLines(piece));
        const closed = seal.seal(piece);
        const length = Buffer.alloc(LENGTH_BYTES);
        length.writeUInt32BE(closed.length);
        yield length;
        yield closed;
      }
    }
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    await writeFileAtomically(pathOf(sha256), sealed(), { mode: 0o600 });
    sizes.set(sha256, bytes.length);
    remember(sha256, lines);
  }

  /** Nothing when the file is not there, or is not what was put there. */
  async function read(sha256: string): Promise<string[] | undefined> {
    try {
      const stored = await readFile(pathOf(sha256));
      const hash = createHash('sha256');
      const lines: string[] = [];
      let sizeBytes = 0;
      for (let at = 0; at < stored.length;) {
        const start = at + LENGTH_BYTES;
        at = start + stored.readUInt32BE(at);
        const piece = Buffer.from(seal.open(stored.subarray(start, at)));
        hash.update(piece);
        sizeBytes += piece.length;
        lines.push(toLines(piece));
        await nextTurn();
      }
      if (hash.digest('hex') !== sha256) return undefined;
      sizes.set(sha256, sizeBytes);
      return lines;
    } catch (error) {
      const { code, name } = error as NodeJS.ErrnoException;
      if (code !== 'ENOENT') console.warn(`[tavren-mail][drafts] a file of a letter cannot be read: ${code ?? name}`);
      return undefined;
    }
  }

  async function linesOf(sha256: string): Promise<string[] | undefined> {
    const lines = ready.get(sha256) ?? (await read(sha256));
    if (lines) remember(sha256, lines);
    return lines;
  }

  async function stage(fileName: string, mimeType: string, content: Uint8Array): Promise<StageResult> {
    const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
    if (bytes.length === 0) return refuse('empty');
    if (bytes.length > MAX_ATTACHMENT_BYTES) return refuse('oversize');
    const sha256 = await digestOf(bytes);
    // From here on no sweep takes it away.
    take(sha256);
    try {
      if (!existsSync(pathOf(sha256)) || !(await linesOf(sha256))) await write(sha256, bytes);
    } catch (error) {
      const { code, name } = error as NodeJS.ErrnoException;
      console.warn(`[tavren-mail][drafts] a file of a letter could not be kept: ${code ?? name}`);
      return refuse(/^(?:ENOSPC|EDQUOT)$/.test(String(code)) ? 'disk_full' : 'unreadable');
    }
    // The first bytes tell the type.
    const { detectedMime = null, typeMismatch } = stagedIntegrity(bytes.subarray(0, LINE_BYTES), mimeType);
    return { ok: true, file: { fileName, mimeType, sizeBytes: bytes.length, sha256, detectedMime, typeMismatch } };
  }

  return {
    stage,

    async stagePath(path: string, fileName: string, mimeType: string): Promise<StageResult> {
      const content = await readChosen(path, MAX_ATTACHMENT_BYTES).catch(() => 'unreadable' as const);
      return typeof content === 'string' ? refuse(content) : stage(fileName, mimeType, content);
    },

    /** The message as it will leave, with each file in the place of its mark; null when one is not there. */
    async fill(rfc822: string): Promise<string | LongText | null> {
      if (!rfc822.includes(MARK)) return rfc822;
      const pieces: string[] = [];
      for (const [index, part] of rfc822.split(STAGED_FILE_MARKS).entries()) {
        // Every second one is the digest of a mark.
        const lines = index % 2 === 0 ? [part] : await linesOf(part);
        if (!lines) return null;
        pieces.push(...lines.flatMap((piece, at) => (at === 0 ? [piece] : ['\r\n', piece])));
      }
      return new LongText(pieces);
    },

    /** The Base64 of a file without its lines; undefined when it is not there. */
    async base64Of(sha256: string): Promise<Blob | undefined> {
      const lines = await linesOf(sha256);
      if (!lines) return undefined;
      const pace = createPace(LONGEST_TURN_MS);
      const pieces: Blob[] = [];
      for (const piece of lines) {
        pieces.push(new Blob([piece.replaceAll('\r\n', '')]));
        if (pace.isSpent()) await pace.rest();
      }
      return new Blob(pieces);
    },

    /** Of a file that was taken in or filled in since the start. */
    sizeOf: (sha256: string): number | undefined => sizes.get(sha256),

    /** A `data:` address for a page; null for anything but a plain picture. */
    async pictureOf(sha256: unknown): Promise<string | null> {
      const lines = isSha256(sha256) ? await linesOf(sha256) : undefined;
      if (!lines) return null;
      const mime = detectMime(Buffer.from(lines[0]!.slice(0, 76), 'base64'));
      return mime === undefined
        ? null
        : safeCidDataUri(mime, lines.map((piece) => piece.replaceAll('\r\n', '')).join(''));
    },

    /** A letter was closed. Its files may have gone over to another one. */
    release(files: readonly string[]): void {
      for (const sha256 of files) {
        take(sha256);
        ready.delete(sha256);
      }
    },

    /** A letter has ended. What others name or may have taken in stays, if need be until the next start. */
    drop(files: readonly string[], named: ReadonlySet<string>): void {
      for (const sha256 of new Set(files)) {
        ready.delete(sha256);
        if (!named.has(sha256) && (takers.get(sha256) ?? 0) <= 1) removeFile(pathOf(sha256));
      }
    },

    /** Deletes all but these. */
    async clear(except: ReadonlySet<string>): Promise<void> {
      for (const known of [ready, sizes, takers]) {
        for (const sha256 of known.keys()) if (!except.has(sha256)) known.delete(sha256);
      }
      const names = existsSync(folder) ? (await readdir(folder)).filter(isLetterFile) : [];
      for (const name of names) if (!except.has(name)) await rm(pathOf(name), { force: true });
    },

    /** Once, at the start: removes what lies there since before `olderThanMs` and belongs to no kept letter. */
    async sweep(named: ReadonlySet<string>, olderThanMs: number): Promise<void> {
      named.forEach(take);
      const names = await readdir(folder).catch(() => []);
      for (const name of names.filter(isLetterFile)) {
        const path = join(folder, name);
        const found = takers.has(name) ? undefined : await stat(path).catch(() => undefined);
        // It may have been taken in again while this looked.
        if (found && found.mtimeMs < olderThanMs && !takers.has(name)) removeFile(path);
      }
    },
  };
}

function removeFile(path: string): void {
  try {
    unlinkSync(path);
  } catch {
    // The next start tries again.
  }
}
