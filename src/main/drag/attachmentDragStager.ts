/**
 * Keeps copies of files for as long as another program may be taking them out of a drag: the system says neither where
 * they were dropped nor when the other program has finished.
 */
import type { StartAttachmentDragItem } from '../../../bridge/export.ts';
import { uniquePathInDir } from '../attachments/fileNames.ts';
import { writeNewAttachment, type SafeWriteOptions } from '../attachments/safeWrite.ts';
import type { FetchAttachmentBytes } from '../export/attachmentBytes.ts';
import { fallbackNameForAttachment, isContainedInDir, sanitizeDragFilename } from './dragFileNames.ts';
import { parseStartAttachmentDragRequest, stagingKey, type AttachmentDragResult } from './dragRequest.ts';

/** A large file takes a while to reach a slow disk, and a question about replacing another one waits for its answer. */
export const DRAG_END_GRACE_MS = 10 * 60_000;
export const DRAG_STAGE_TTL_MS = 60 * 60_000;
export const DRAG_ATTACHMENT_MAX_BYTES = 150 * 1024 * 1024;
const MOST_BYTES_IN_ALL = 500 * 1024 * 1024;
const MOST_FILES = 25;

export interface AttachmentDragDeps extends Pick<SafeWriteOptions, 'chmodFile' | 'quarantineFile'> {
  fetchBytes: FetchAttachmentBytes;
  isAccountOwned(accountId: string): boolean;
  /** For this launch alone. */
  makeStagingDir(): string;
  writeFile(path: string, bytes: Uint8Array): void;
  platform?: NodeJS.Platform;
  /** It is whole, and nobody has got it yet. */
  noteFile?(path: string): void;
  removeFile(path: string): void;
  removeDir(path: string): void;
  existsSync(path: string): boolean;
  joinPath(folder: string, name: string): string;
  resolvePath(path: string): string;
  sep?: string;
  now?(): number;
  maxBytesPerFile?: number;
  maxTotalBytes?: number;
  maxFiles?: number;
  stageTtlMs?: number;
  endGraceMs?: number;
  randomToken?(): string;
}

interface StagedFile {
  key: string;
  accountId: string;
  path: string;
  sizeBytes: number;
  stagedAt: number;
}

interface DragSession {
  token: string;
  keys: Set<string>;
  startedAt: number;
  endedAt: number | null;
}

type StageResult = { ok: true; file: StagedFile } | { ok: false; reason: string };

const tenCharacters = () => Math.random().toString(36).slice(2, 12);

export class AttachmentDragStager {
  readonly #deps: AttachmentDragDeps;
  readonly #now: () => number;
  readonly #endGraceMs: number;
  readonly #staged = new Map<string, StagedFile>();
  readonly #sessions = new Map<string, DragSession>();
  #folder: string | null = null;
  #hasNoFolder = false;
  #lastNumber = 0;

  constructor(deps: AttachmentDragDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#endGraceMs = deps.endGraceMs ?? DRAG_END_GRACE_MS;
  }

  async start(request: unknown): Promise<AttachmentDragResult> {
    const { maxFiles = MOST_FILES, maxTotalBytes = MOST_BYTES_IN_ALL, isAccountOwned } = this.#deps;
    const { items } = parseStartAttachmentDragRequest(request);
    if (items.length === 0) return { ok: false, reason: 'no_files' };
    if (items.length > maxFiles) return { ok: false, reason: 'too_many_items' };
    if (!items.every(({ accountId }) => isAccountOwned(accountId))) return { ok: false, reason: 'not_owned' };
    const folder = this.#openFolder();
    if (!folder) return { ok: false, reason: 'no_staging_folder' };

    // It holds each copy from the start: a sweep may come while the next one is fetched.
    const session = this.#openSession();
    const files: string[] = [];
    const skipped: { filename: string; reason: string }[] = [];
    let bytesLeft = maxTotalBytes;
    for (const item of items) {
      const result = await this.#stage(folder, item, bytesLeft, session);
      if (result.ok) {
        files.push(result.file.path);
        bytesLeft -= result.file.sizeBytes;
      } else skipped.push({ filename: item.filename ?? '', reason: result.reason });
    }
    if (files.length > 0) return { ok: true, token: session.token, files, skipped };
    this.#sessions.delete(session.token);
    return { ok: false, reason: skipped[0]!.reason };
  }

  /** The receiving program may still be copying. */
  end(token: unknown): void {
    const session = typeof token === 'string' ? this.#sessions.get(token) : undefined;
    if (session) session.endedAt = this.#now();
  }

  /** For a drag that never began: nobody has got its copies, so they go at once. Those of others stay. */
  cancel(token: string): void {
    const session = this.#sessions.get(token);
    if (session) session.endedAt = -Infinity;
    this.sweep();
  }

  /** Deletes what no drag needs any more, and says how many files that were. */
  sweep(nowMs = this.#now()): number {
    const { stageTtlMs = DRAG_STAGE_TTL_MS, removeFile } = this.#deps;
    const reclaimable = new Set<string>();
    for (const { token, keys, startedAt, endedAt } of this.#sessions.values()) {
      const isOver = endedAt === null ? nowMs - startedAt >= stageTtlMs : nowMs - endedAt >= this.#endGraceMs;
      if (!isOver) continue;
      for (const key of keys) reclaimable.add(key);
      this.#sessions.delete(token);
    }
    for (const { key, stagedAt } of this.#staged.values()) if (nowMs - stagedAt >= stageTtlMs) reclaimable.add(key);
    for (const { keys } of this.#sessions.values()) for (const key of keys) reclaimable.delete(key);

    let removed = 0;
    for (const key of reclaimable) {
      const file = this.#staged.get(key);
      if (!file) continue;
      quietly(() => removeFile(file.path));
      this.#staged.delete(key);
      removed += 1;
    }
    return removed;
  }

  /** The mail goes that they came with: of one account, or all. */
  forget(accountId?: string): void {
    for (const { key, path, accountId: from } of this.#staged.values()) {
      if (accountId !== undefined && from !== accountId) continue;
      quietly(() => this.#deps.removeFile(path));
      this.#staged.delete(key);
    }
  }

  dispose(): void {
    const folder = this.#folder;
    this.#staged.clear();
    this.#sessions.clear();
    this.#folder = null;
    if (folder) quietly(() => this.#deps.removeDir(folder));
  }

  /** A folder that can't be made is not tried again. */
  #openFolder(): string | null {
    if (this.#folder || this.#hasNoFolder) return this.#folder;
    quietly(() => (this.#folder = this.#deps.makeStagingDir() || null));
    this.#hasNoFolder = !this.#folder;
    return this.#folder;
  }

  #openSession(): DragSession {
    const random = (this.#deps.randomToken ?? tenCharacters)();
    const token = `drag-${++this.#lastNumber}-${random}`;
    const session = { token, keys: new Set<string>(), startedAt: this.#now(), endedAt: null };
    this.#sessions.set(token, session);
    return session;
  }

  async #stage(
    folder: string,
    item: StartAttachmentDragItem,
    bytesLeft: number,
    session: DragSession,
  ): Promise<StageResult> {
    const { fetchBytes, maxBytesPerFile = DRAG_ATTACHMENT_MAX_BYTES } = this.#deps;
    const key = stagingKey(item);
    const handOver = (file: StagedFile): StageResult => {
      file.stagedAt = this.#now();
      session.keys.add(key);
      return { ok: true, file };
    };
    const known = this.#staged.get(key);
    if (known) return handOver(known);
    const { accountId, messageId, attachmentId } = item;
    const fetched = await fetchBytes({ accountId, messageId, attachmentId });
    if (!fetched.ok) return fetched;
    // Another drag may have fetched it meanwhile.
    const justStaged = this.#staged.get(key);
    if (justStaged) return handOver(justStaged);
    const { bytes } = fetched;
    if (bytes.byteLength > maxBytesPerFile) return { ok: false, reason: 'too_large' };
    if (bytes.byteLength > bytesLeft) return { ok: false, reason: 'too_large_together' };

    const written = await this.#write(folder, item, bytes);
    if (!written.ok) return written;
    this.#deps.noteFile?.(written.path);
    const file = { key, accountId, path: written.path, sizeBytes: bytes.byteLength, stagedAt: 0 };
    this.#staged.set(key, file);
    return handOver(file);
  }

  async #write(folder: string, { filename, attachmentId }: StartAttachmentDragItem, bytes: Uint8Array) {
    const { existsSync, joinPath, resolvePath, sep } = this.#deps;
    const name = sanitizeDragFilename(filename, fallbackNameForAttachment(attachmentId));
    const findPlace = () => uniquePathInDir(folder, name, existsSync, joinPath).path;
    if (!isContainedInDir(folder, findPlace(), resolvePath, sep)) return { ok: false, reason: 'unsafe_path' } as const;
    const { writeFile, chmodFile, quarantineFile, platform = process.platform } = this.#deps;
    return writeNewAttachment(findPlace, bytes, {
      writeFile,
      platform,
      ...(chmodFile && { chmodFile }),
      ...(quarantineFile && { quarantineFile }),
    });
  }
}

function quietly(run: () => void): void {
  try {
    run();
  } catch {
    // What stays behind goes with the folder, or with the system's own clearing of it.
  }
}
