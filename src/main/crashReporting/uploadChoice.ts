/** Whether the user lets crash reports be sent, kept in a file of its own, and where they would go. */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';

export const crashUploadChoicePath = (userDataDir: string): string => join(userDataDir, 'crash-reporting.json');

/** Anything but a plain yes is a no. */
export function readCrashUploadOptIn(userDataDir: string, log: (line: string) => void): boolean {
  let text: string;
  try {
    text = readFileSync(crashUploadChoicePath(userDataDir), 'utf8');
  } catch (error) {
    const { code = 'io' } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT') log(`[crash-reporting] preference unreadable (${code}) — treating as OFF`);
    return false;
  }
  try {
    return (JSON.parse(text) as { optIn?: unknown } | null)?.optIn === true;
  } catch {
    log('[crash-reporting] preference is not valid JSON — treating as OFF');
    return false;
  }
}

export function writeCrashUploadOptIn(userDataDir: string, optIn: boolean): void {
  const path = crashUploadChoicePath(userDataDir);
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 });
  writeFileAtomicallySync(path, JSON.stringify({ optIn }), { mode: 0o600, temporaryPath: `${path}.tmp` });
}

/** Null where reports can't be sent, or not without others reading along. */
export function resolveCrashSubmitUrl(candidate: string | null): string | null {
  const text = candidate?.trim() ?? '';
  const url = URL.parse(text);
  return url?.protocol === 'https:' && !url.username && !url.password ? text : null;
}
