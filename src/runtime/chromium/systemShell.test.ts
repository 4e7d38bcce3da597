import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, test } from 'vitest';
import { createSystemShell } from './systemShell.ts';

const folder = mkdtempSync(join(tmpdir(), 'tavren-opener-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Opens a file with an opener of the user's own that does this. */
function openWith(script: string): Promise<string> {
  const opener = join(folder, 'xdg-open');
  writeFileSync(opener, `#!/bin/sh\n${script}\n`);
  chmodSync(opener, 0o755);
  const env = { PATH: '/nowhere', TAVREN_USER_PATH: `${folder}:/usr/bin:/bin` };
  return createSystemShell({ platform: 'linux', env }).openPath(folder);
}

test('opening is answered once the application runs, and a refusal is told', async () => {
  const pid = join(folder, 'pid');
  assert.equal(await openWith(`echo $$ > ${pid}; exec sleep 60`), '');
  // It still runs, and in a group of its own: what ends this process leaves it alone.
  process.kill(-Number(readFileSync(pid, 'utf8')), 'SIGTERM');
  assert.equal(await openWith('exit 0'), '');
  assert.equal(await openWith('exit 3'), 'The system knows no application for it');
  rmSync(join(folder, 'xdg-open'));
  const env = { PATH: folder };
  const shell = createSystemShell({ platform: 'linux', env });
  await assert.rejects(
    shell.openExternal('https://example.org/'),
    /"xdg-open", which opens links and files, is missing/,
  );
});
