/*
 * Clears the folders of unsent letters in several ways, each time with the folder replaced by a
 * link to a place that also holds other files. Each row pairs a folder below the profile with the
 * call that clears it; one shared test plants both kinds of files and expects just the foreign
 * ones to remain.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { createKeptDrafts } from '../drafts/keptDrafts.ts';
import { testSeal as seal } from '../drafts/sampleDraft.ts';
import { createStagedFiles } from '../drafts/stagedFiles.ts';
import { createSealedFolder } from '../secrets/sealedFolder.ts';

const DIGEST = 'a'.repeat(40);
const OURS = [DIGEST, `${DIGEST}.sending`, `.${DIGEST}.0123.tmp`];
/**
 * In sorted order, as it is compared with a sorted listing. The last one is made as a folder, so
 * the loop that writes files leaves it out.
 */
const THEIRS = ['.DS_Store', '.notes.tmp', 'facade.txt', 'thesis.pdf', 'year'];

const clearings: [folder: string, clear: (userData: string) => unknown][] = [
  [
    'composer-drafts',
    async (userData) => {
      const kept = createKeptDrafts({ userData, seal, now: Date.now, wasHandedOver: () => false });
      await kept.removeHalfWritten();
      await kept.clear(new Set());
    },
  ],
  ['composer-files', (userData) => createStagedFiles({ userData, seal }).clear(new Set())],
  ['composer-files', (userData) => createStagedFiles({ userData, seal }).sweep(new Set(), Date.now())],
  [
    'outbox-letters',
    (userData) => {
      const letters = createSealedFolder(join(userData, 'outbox-letters'), seal);
      letters.names().forEach(letters.remove);
    },
  ],
];

test.each(clearings)(
  'where %s leads to a folder of the user’s, only letters are deleted there',
  async (name, clear) => {
    const [userData, elsewhere] = [0, 1].map(() => mkdtempSync(join(tmpdir(), 'linked-'))) as [string, string];
    symlinkSync(elsewhere, join(userData, name));
    mkdirSync(join(elsewhere, 'year'));
    for (const file of [...OURS, ...THEIRS.slice(0, -1)]) {
      writeFileSync(join(elsewhere, file), '');
      // One second after the epoch, so that no file is spared for being recent.
      utimesSync(join(elsewhere, file), 1, 1);
    }
    await clear(userData);
    assert.deepEqual(readdirSync(elsewhere).sort(), THEIRS);
  },
);
