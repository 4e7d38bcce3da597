/*
 * Runs the start-up sweep on a real temp folder that holds a leftover drag folder, an unrelated
 * folder and a link, then checks which copies are gone, kept or untouched.
 */
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'vitest';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { noteCopy } from '../attachments/givenCopies.ts';
import { createAttachmentDrag } from './attachmentDrag.ts';

test('copies that a crash left go at the next start, but none that a program changed in place, and nothing that a link leads to', () => {
  const { desktop } = createFakeDesktop({ userData: mkdtempSync(join(tmpdir(), 'drag-')) });
  const { temp } = desktop.paths;
  for (const name of ['tavren-mail-drag-old', 'elsewhere']) {
    mkdirSync(join(temp, name), { recursive: true });
    for (const file of ['plan.pdf', 'minutes.odt']) {
      writeFileSync(join(temp, name, file), 'x');
      noteCopy(join(temp, name, file));
    }
  }
  // The change has to follow noteCopy: it makes the file differ from what was noted, so the sweep
  // hands it to keep, while the unchanged plan.pdf is deleted.
  appendFileSync(join(temp, 'tavren-mail-drag-old', 'minutes.odt'), ' and a remark');
  // The link's name carries the drag prefix and so passes the name filter. Its target is spared
  // because lstat sees a link there, not a folder.
  symlinkSync(join(temp, 'elsewhere'), join(temp, 'tavren-mail-drag-link'));
  const kept: string[] = [];
  createAttachmentDrag({
    desktop,
    isReadable: () => true,
    fetchBytes: () => assert.fail(),
    changedCopies: { keep: (path) => void kept.push(basename(path)) },
  }).sweep();
  assert.deepEqual(kept, ['minutes.odt']);
  assert.equal(existsSync(join(temp, 'tavren-mail-drag-old', 'plan.pdf')), false);
  assert.equal(existsSync(join(temp, 'elsewhere', 'plan.pdf')), true);
});
