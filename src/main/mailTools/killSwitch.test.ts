/*
 * Asks the switch about a real temporary folder that each case fills and empties again, so the
 * default lstatSync meets true files, folders and links.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { isAgentKillSwitchOn } from './killSwitch.ts';

test('whatever lies under its name stops agents, and so does all that keeps it from being read', () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'kill-switch-'));
  const file = join(userDataDir, 'agent-kill-switch');
  const isOn = (more: object = {}) => isAgentKillSwitchOn({ env: {}, userDataDir, ...more });
  try {
    assert.equal(isOn(), false);
    assert.equal(isOn({ env: { TAVREN_MAIL_DIAG_KILL: 'true' } }), false);
    assert.equal(isOn({ env: { TAVREN_MAIL_DIAG_KILL: '1' } }), true);
    assert.equal(isOn({ userDataDir: '' }), true);
    const stat = () => {
      throw Object.assign(new Error('no permission'), { code: 'EACCES' });
    };
    assert.equal(isOn({ stat }), true);
    // An empty file, a folder, and a link to nothing. The link counts because lstat looks at the
    // link itself; a stat that follows it would report ENOENT, which means "off".
    const ways = [() => writeFileSync(file, ''), () => mkdirSync(file), () => symlinkSync('nowhere', file)];
    for (const make of ways) {
      make();
      assert.equal(isOn(), true);
      // A folder of that name in the place of the profile's own is none.
      assert.equal(isOn({ userDataDir: join(file, 'below') }), false);
      // Frees the name for the next way. Without recursive, rmSync would throw on the folder.
      rmSync(file, { recursive: true });
    }
  } finally {
    rmSync(userDataDir, { recursive: true });
  }
});
