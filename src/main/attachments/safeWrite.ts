/** Writes what came with a message: for the user alone, and marked as a file from the internet. Else it is not written. */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { chmodSync, existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

type SafeWriteFailure = 'disk_full' | 'no_permission' | 'write_failed' | 'chmod_failed' | 'quarantine_failed';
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

export async function writeAttachmentSafely(
  path: string,
  bytes: Uint8Array,
  options: SafeWriteOptions = {},
): Promise<SafeWriteResult> {
  const { platform = process.platform, chmodFile = applySecureMode, writeFile = writeForOwner } = options;
  const quarantine = options.quarantineFile ?? ((to: string) => applyQuarantine(to, options));
  // A file that is replaced stays whole until the new one is complete.
  const isReplaced = existsSync(path);
  const written = isReplaced ? join(dirname(path), `.${randomUUID()}.part`) : path;
  const fail = (reason: SafeWriteFailure): SafeWriteResult => {
    unlinkWrittenAttachment(written);
    return { ok: false, reason };
  };
  try {
    writeFile(written, bytes);
  } catch (error) {
    return fail(writeFailure(error));
  }
  try {
    chmodFile(written, ATTACHMENT_WRITE_MODE);
  } catch {
    return fail('chmod_failed');
  }
  let isMarked: boolean;
  try {
    isMarked = await quarantine(written);
  } catch {
    isMarked = false;
  }
  const needsMark = platform === 'darwin' || platform === 'win32';
  if (needsMark && !isMarked) return fail('quarantine_failed');
  try {
    if (isReplaced) renameSync(written, path);
  } catch (error) {
    return fail(writeFailure(error));
  }
  return { ok: true };
}

export const writeForOwner = (path: string, bytes: Uint8Array): void =>
  writeFileSync(path, bytes, { mode: ATTACHMENT_WRITE_MODE });

function writeFailure(error: unknown): SafeWriteFailure {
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
