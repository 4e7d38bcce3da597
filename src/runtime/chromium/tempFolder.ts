/**
 * On Linux the browser leaves what it has printed among the system's temporary files. There it gets a folder of its own,
 * which goes with it, or with the next start after a crash. The profile has only a link to it: the browser also puts a
 * socket there, whose path must be short.
 */
import { mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

const START_OF_NAME = 'tavren-';
const OURS = /^tavren-[A-Za-z0-9]{6}$/;

export function removeTempFolder(link: string): void {
  try {
    const folder = readlinkSync(link);
    // Somebody may have led the link to a place that holds more.
    if (OURS.test(basename(folder))) rmSync(folder, { recursive: true, force: true });
  } catch {
    // There is none, or a backup has put a folder in its place.
  }
  rmSync(link, { recursive: true, force: true });
}

export function makeTempFolder(link: string): string {
  removeTempFolder(link);
  const folder = mkdtempSync(join(tmpdir(), START_OF_NAME));
  symlinkSync(folder, link);
  return folder;
}
