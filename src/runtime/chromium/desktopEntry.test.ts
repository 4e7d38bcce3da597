/*
 * The test runs the desktop entry against real xdg-mime and gio, in a throwaway home with another
 * mail program already registered. The program is a small shell script that writes down how it was
 * started. Each round writes the entry, asks for the default and opens a mailto link; the second
 * does so after the program's folder was renamed. State carries over on purpose: being the default
 * is won in the first round and must survive into the second.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, test } from 'vitest';
import { until } from '../../../tools/until.ts';
import { installDesktopEntry } from './desktopEntry.ts';
import { runProgram } from './programs.ts';
import { createProtocolClients } from './systemShell.ts';

const home = mkdtempSync(join(tmpdir(), 'desktop-entry-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('mail links of other programs open here, wherever the program lies by now, and no web page does', async () => {
  const env = {
    HOME: home,
    PATH: '/usr/bin:/bin',
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_CURRENT_DESKTOP: 'GNOME',
  };
  // Putting `env` last makes it win over any environment in the options, so the tools read and
  // write below the temporary home.
  const run: typeof runProgram = (program, args, options) => runProgram(program, args, { ...options, env });
  const iconPath = join(home, 'icon.svg');
  writeFileSync(iconPath, '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const defaultFor = async (type: string) => (await run('xdg-mime', ['query', 'default', type])).output.trim();
  const others = join(home, 'data', 'applications');
  mkdirSync(others, { recursive: true });
  const other = '[Desktop Entry]\nType=Application\nName=Another\nExec=true %u\nMimeType=x-scheme-handler/mailto;\n';
  writeFileSync(join(others, 'another-mail.desktop'), other);
  const browser = await defaultFor('text/html');

  const opened = join(home, 'opened');
  const link = 'mailto:ada@harbour.example?subject=Tea%20%26%20cake';
  // The second name holds blanks, quotes, a dollar sign and a backslash, so its launcher cannot
  // stand unquoted in an entry.
  const folders = [join(home, 'plain'), join(home, `my "programs" $HOME \\ 'new'`)];
  for (const [index, folder] of folders.entries()) {
    const launcher = join(folder, 'harbour-mail');
    if (index > 0) renameSync(folders[index - 1]!, folder);
    else {
      mkdirSync(folder);
      // `readlink -f` resolves a link to the script itself, so the first line is the launcher's
      // own path even when the entry starts it through a link.
      writeFileSync(launcher, `#!/bin/sh\nprintf '%s\n' "$(readlink -f "$0")" "$@" >'${opened}'\n`, { mode: 0o755 });
    }
    const entry = { id: 'harbour-mail', appName: 'Harbour Mail', launcher, iconPath };
    installDesktopEntry(entry, env);
    const clients = createProtocolClients({ platform: 'linux', run }, 'harbour-mail.desktop', (scheme) =>
      installDesktopEntry(entry, env, scheme),
    );
    if (index === 0) {
      assert.equal(await clients.isDefaultFor('mailto'), false);
      assert.equal(await clients.setDefaultFor('mailto', true), true);
    }
    assert.equal(await clients.isDefaultFor('mailto'), true);
    rmSync(opened, { force: true });
    await run('gio', ['open', link]);
    await until('the link was opened', () => existsSync(opened) && readFileSync(opened, 'utf8').includes('cake'));
    assert.equal(readFileSync(opened, 'utf8'), `${launcher}\n${link}\n`);
  }
  // Offering the program for mailto must leave the default for web pages as it was before the
  // loop.
  assert.equal(await defaultFor('text/html'), browser);
});
