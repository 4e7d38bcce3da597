import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { createFakeDesktop } from '../fakeDesktop.ts';
import { createAttachmentDrag } from './attachmentDrag.ts';

test('copies that a crash left go at the next start, and nothing that a link leads to', () => {
  const { desktop } = createFakeDesktop({ userData: mkdtempSync(join(tmpdir(), 'drag-')) });
  const { temp } = desktop.paths;
  for (const name of ['tavren-mail-drag-old', 'elsewhere']) {
    mkdirSync(join(temp, name), { recursive: true });
    writeFileSync(join(temp, name, 'plan.pdf'), 'x');
  }
  symlinkSync(join(temp, 'elsewhere'), join(temp, 'tavren-mail-drag-link'));
  const fetchBytes = () => assert.fail();
  createAttachmentDrag({ desktop, accounts: { isWritable: () => true }, fetchBytes }).sweep();
  assert.deepEqual(readdirSync(temp), ['elsewhere', 'tavren-mail-drag-link']);
  assert.deepEqual(readdirSync(join(temp, 'elsewhere')), ['plan.pdf']);
});
