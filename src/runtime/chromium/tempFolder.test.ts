/*
 * Runs the making and removing of the linked folder against real directories and links in the
 * system's temporary folder, with a fresh profile folder as the link's home.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { makeTempFolder, removeTempFolder } from './tempFolder.ts';

test('the folder of an earlier start goes, what else took its place is no obstacle, and nothing of the user’s goes', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'));
  const link = join(profile, 'temp');
  const left = makeTempFolder(link);
  writeFileSync(join(left, 'printed'), '');
  const next = makeTempFolder(link);
  assert.deepEqual([existsSync(left), readlinkSync(link)], [false, next]);
  removeTempFolder(link);
  assert.deepEqual([existsSync(next), existsSync(link)], [false, false]);

  const thesis = join(profile, 'thesis.txt');
  writeFileSync(thesis, '');
  // The link now leads to the profile itself, whose name does not begin as ours do, so only the
  // link may go.
  symlinkSync(profile, link);
  removeTempFolder(link);
  assert.ok(existsSync(thesis));

  // A real folder stands where the link belongs: reading it as a link fails, and it must be
  // cleared before a new link fits.
  mkdirSync(join(link, 'from a backup'), { recursive: true });
  assert.equal(makeTempFolder(link), readlinkSync(link));
  removeTempFolder(link);
});
