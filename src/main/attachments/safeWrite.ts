/**
 * Writes what came with a message: for the user alone, and marked as a file from the internet. Else it is not written.
 * Until it is whole it lies beside its place under a name of ours.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { chmodSync, linkSync, lstatSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { NotAFile, replacedPlace } from './replacedPlace.ts';

type SafeWriteFailure =
  | 'disk_full'
  | 'no_permission'
  | 'not_a_file'
  | 'write_failed'
  | 'chmod_failed'
  | 'quarantine_failed';
export type SafeWriteResult = { ok: true } | { ok: false; reason: SafeWriteFailure };

export const ATTACHMENT_WRITE_MODE = 0o600;
export const ATTACHMENT_QUARANTINE_XATTR = 'com.apple.quarantine';
const XATTR_TOOL = '/usr/bin/xattr';
const XATTR_TIMEOUT_MS = 5000;
const ZONE_STREAM_SUFFIX = ':Zone.Identifier';
const ZONE_IDENTIFIER_CONTENTS = '[ZoneTransfer]\r\nZoneId=3\r\n';

/** Resolves when the program ended well, and rejects otherwise. */
export type RunTool = (program: string, args: string[], timeoutMs: number) => Promise<void>;

const runTool: RunTool = (program, args, timeout) =>
  new Promise((resolve, reject) =>
    execFile(program, args, { timeout }, (error) => (error ? reject(error) : resolve())),
  );

export interface QuarantineOptions {
  platform?: NodeJS.Platform;
  run?: RunTool;
  writeStream?(path: string, text: string): void;
}

export function formatQuarantineValue(now = Date.now()): string {
  return `0083;${Math.floor(now / 1000).toString(16)};Tavren Mail;`;
}

/** True also where the system has no such mark. */
export async function applyQuarantine(
  path: string,
  { platform = process.platform, run = runTool, writeStream = writeFileSync }: QuarantineOptions = {},
): Promise<boolean> {
  try {
    if (platform === 'darwin') {
      await run(XATTR_TOOL, ['-w', ATTACHMENT_QUARANTINE_XATTR, formatQuarantineValue(), path], XATTR_TIMEOUT_MS);
    } else if (platform === 'win32') {
      writeStream(path + ZONE_STREAM_SUFFIX, ZONE_IDENTIFIER_CONTENTS);
    }
    return true;
  } catch {
    return false;
  }
}

export const applySecureMode = (path: string): void => chmodSync(path, ATTACHMENT_WRITE_MODE);

export interface SafeWriteOptions extends QuarantineOptions {
  writeFile?(path: string, bytes: Uint8Array): void;
  chmodFile?(path: string, mode: number): void;
  quarantineFile?(path: string): boolean | Promise<boolean>;
}

/** To where the user said. What lies there stays whole until the new file is, and a link stays a link. */
export async function writeAttachmentSafely(
  path: string,
  bytes: Uint8Array,
  options: SafeWriteOptions = {},
): Promise<SafeWriteResult> {
  let place: string;
  try {
    place = replacedPlace(path);
  } catch (error) {
    return { ok: false, reason: writeFailure(error) };
  }
  return writeBeside(place, bytes, options, (unfinished) => renameSync(unfinished, place));
}

export type NewFileResult = { ok: true; path: string } | { ok: false; reason: SafeWriteFailure };

/** To a place that is free, asked for once more when the file is whole: another one may have come there meanwhile. */
export async function writeNewAttachment(
  findPlace: () => string,
  bytes: Uint8Array,
  options: SafeWriteOptions = {},
): Promise<NewFileResult> {
  let path = findPlace();
  const written = await writeBeside(path, bytes, options, (unfinished) => {
    path = moveToFreePlace(unfinished, findPlace);
  });
  return written.ok ? { ok: true, path } : written;
}

async function writeBeside(
  path: string,
  bytes: Uint8Array,
  options: SafeWriteOptions,
  moveToItsPlace: (unfinished: string) => void,
): Promise<SafeWriteResult> {
  const { platform = process.platform, chmodFile = applySecureMode, writeFile = writeForOwner } = options;
  const quarantine = options.quarantineFile ?? ((to: string) => applyQuarantine(to, options));
  const folder = dirname(path);
  removeLeftovers(folder);
  const unfinished = join(folder, `.tavren-mail-${randomUUID()}.part`);
  const fail = (reason: SafeWriteFailure): SafeWriteResult => {
    unlinkWrittenAttachment(unfinished);
    return { ok: false, reason };
  };
  try {
    writeFile(unfinished, bytes);
  } catch (error) {
    return fail(writeFailure(error));
  }
  try {
    chmodFile(unfinished, ATTACHMENT_WRITE_MODE);
  } catch {
    return fail('chmod_failed');
  }
  let isMarked: boolean;
  try {
    isMarked = await quarantine(unfinished);
  } catch {
    isMarked = false;
  }
  const needsMark = platform === 'darwin' || platform === 'win32';
  if (needsMark && !isMarked) return fail('quarantine_failed');
  try {
    moveToItsPlace(unfinished);
  } catch (error) {
    return fail(writeFailure(error));
  }
  return { ok: true };
}

const MOST_TRIES = 10;

/** A second name is given only where there is none yet, which no look beforehand can promise. */
function moveToFreePlace(unfinished: string, findPlace: () => string): string {
  for (let tries = 1; ; tries++) {
    const path = findPlace();
    try {
      linkSync(unfinished, path);
    } catch (error) {
      const isTakenNow = (error as NodeJS.ErrnoException).code === 'EEXIST';
      if (isTakenNow && tries < MOST_TRIES) continue;
      if (isTakenNow || isTaken(path)) throw error;
      // Not every disk knows second names.
      renameSync(unfinished, path);
      return path;
    }
    unlinkWrittenAttachment(unfinished);
    return path;
  }
}

/** Also by a link that leads nowhere. */
export function isTaken(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

/** No file takes so long to be written. */
const LEFT_BEHIND_MS = 60 * 60_000;
const UNFINISHED = /^\.tavren-mail-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.part$/;

export const isUnfinished = (name: string): boolean => UNFINISHED.test(name);

/** What a program of before has not finished holds somebody's mail. */
function removeLeftovers(folder: string): void {
  try {
    for (const name of readdirSync(folder)) {
      if (!isUnfinished(name)) continue;
      const path = join(folder, name);
      const found = lstatSync(path);
      if (found.isFile() && Date.now() - found.mtimeMs > LEFT_BEHIND_MS) unlinkWrittenAttachment(path);
    }
  } catch {
    // A folder that can't be listed may still be written to.
  }
}

export const writeForOwner = (path: string, bytes: Uint8Array): void =>
  writeFileSync(path, bytes, { mode: ATTACHMENT_WRITE_MODE, flag: 'wx' });

function writeFailure(error: unknown): SafeWriteFailure {
  if (error instanceof NotAFile) return 'not_a_file';
  const code = (error as NodeJS.ErrnoException).code ?? '';
  if (['ENOSPC', 'EDQUOT'].includes(code)) return 'disk_full';
  return ['EACCES', 'EPERM', 'EROFS'].includes(code) ? 'no_permission' : 'write_failed';
}

export function unlinkWrittenAttachment(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The first failure is the one to tell.
  }
}
