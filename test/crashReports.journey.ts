/** What is left of a crash, who gets it, and how it goes: with the browser's own dumps, and a receiver on this computer. */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { gunzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, beforeEach, test, vi } from 'vitest';
import { clearCrashDumps, listCrashDumps } from '../src/main/crashReporting/crashDumps.ts';
import { Application } from '../tools/application.ts';
import { makeCertificate } from '../tools/mailServer.ts';
import { processesOf } from '../tools/processes.ts';
import { root } from '../tools/steps.ts';
import { until } from '../tools/until.ts';

/**
 * Certificate, launcher and profiles all lie in this one folder, which goes at the end. The
 * receiver collects what arrives in one list for the whole file, so the first test can count on
 * finding it empty. The path of Node is kept because the setup replaces it with the launcher.
 */
const folder = mkdtempSync(join(tmpdir(), 'tavren-crashes-'));
const reports: string[] = [];
const node = process.execPath;
let receiver: ReturnType<typeof createServer>;
let userData: string;
let application: Application;

/**
 * The application in a view of the disk of its own: there the receiver's certificate is the system's one authority, and the
 * build names the receiver's address.
 */
function writeLauncher(path: string): void {
  const [manifest, authorities] = [join(folder, 'package.json'), join(folder, 'authorities')];
  // The port is known only once the receiver listens, and the certificate copied below must exist,
  // so the setup calls this after both.
  const { port } = receiver.address() as AddressInfo;
  const build = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { tavrenBuild: object };
  build.tavrenBuild = { ...build.tavrenBuild, crashSubmitUrl: `https://localhost:${port}/crashes` };
  writeFileSync(manifest, JSON.stringify(build));
  mkdirSync(authorities);
  writeFileSync(join(authorities, 'receiver.pem'), readFileSync(join(folder, 'cert.pem')));
  // Joined by &&, so Node does not start if a mount fails. The mounts exist only in the launcher's
  // own mount namespace; other processes go on seeing the real files.
  const mounts = `mount --bind '${manifest}' '${root}/package.json' && mount --bind '${authorities}' /etc/ssl/certs`;
  // Mounting needs root. Anyone else becomes root inside a user namespace of their own.
  const asRoot = process.getuid?.() === 0 ? '' : '--map-root-user';
  writeFileSync(
    path,
    `#!/bin/sh\nexec unshare --mount ${asRoot} sh -c "${mounts} && exec '${node}' \\"\\$@\\"" sh "$@"\n`,
    { mode: 0o755 },
  );
}

beforeAll(async () => {
  makeCertificate(folder);
  const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name)));
  receiver = createServer({ key, cert }, (request, response) => {
    void buffer(request).then((body) => {
      // latin1 turns each byte into exactly one character, so the binary dump inside the form
      // survives and can be searched with a pattern.
      reports.push(gunzipSync(body).toString('latin1'));
      response.end();
    });
  });
  await new Promise<void>((listening) => receiver.listen(0, '127.0.0.1', listening));
  writeLauncher(join(folder, 'launcher'));
  // From here on, whatever is started through process.execPath runs in the launcher's view of the
  // disk.
  process.execPath = join(folder, 'launcher');
});
beforeEach(() => {
  userData = mkdtempSync(join(folder, 'profile-'));
  // Where the browser leaves its dumps by itself.
  vi.stubEnv('XDG_CONFIG_HOME', join(userData, 'config'));
});
afterEach(() => application.quit());
// Removing the folder is tried again while files in it are busy or still being written.
afterAll(() => {
  process.execPath = node;
  vi.unstubAllEnvs();
  receiver.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Within one test the profile stays the same, so a second call is a restart with everything the
 * first run left behind.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData });
  await application.untilShown('Tavren Mail');
}

/**
 * Returns only when the window is back, so it can be called several times in a row.
 */
async function crashPage(): Promise<void> {
  await application.act({ do: 'crashPage' });
  await application.untilAsked(/The window stopped\./);
  await application.act({ do: 'answerDialog', button: 'Reload' });
  await application.untilShown('Tavren Mail');
}

async function openDiagnostics(): Promise<void> {
  await application.press('Ctrl+,');
  await application.until(`document.querySelector('[role=tab][id$=diagnostics]') !== null`);
  await application.act({ do: 'click', selector: '[role=tab][id$=diagnostics]' });
  await application.untilShown('Clear crash reports');
}

/** A browser that has only just started may not notice the first crash of a page. */
async function crashUntilDumped(list: () => Promise<unknown[]>): Promise<void> {
  for (let crashes = 0; crashes < 5; crashes++) {
    await crashPage();
    const isDumped = async () => (await list()).length > 0;
    if (
      await until('there is a dump', isDumped, 15_000).then(
        () => true,
        () => false,
      )
    )
      return;
  }
  throw new Error('no crash leaves a dump');
}

const dumps = () => listCrashDumps(join(userData, 'crashes'));

test('a crash leaves its report here alone; after a yes the next ones are sent once, and all can be cleared', async () => {
  await open();
  await crashUntilDumped(dumps);

  await openDiagnostics();
  await application.until(`!document.querySelector('[role=switch]').disabled`);
  await application.act({ do: 'click', selector: '[role=switch]' });
  await application.until(`document.querySelector('[role=switch]').checked`);
  await crashPage();
  await until('the report of the second crash arrives', () => reports.length > 0);
  // The browser's child processes carry --type= in their command line; the main process does not.
  // The line starts with the process number, and parseInt stops reading after it.
  const browser = processesOf(userData).find((line) => /--remote-debugging-pipe/.test(line) && !/--type=/.test(line));
  process.kill(Number.parseInt(browser!, 10), 'SIGSEGV');
  await until('the report of the browser arrives', () => reports.length > 1);
  await application.quit();

  await open();
  await openDiagnostics();
  await application.goTo('Clear crash reports');
  await application.press('Enter');
  await application.untilAsked(/Delete all local crash reports\?/);
  await application.act({ do: 'answerDialog', button: 'Clear crash reports' });
  // Three dumps: one from before the consent, one from the page after it and one from the browser
  // itself. Only the last two were sent, so the receiver has 2, and the restart has added none.
  await application.untilShown('3 crash reports deleted.');
  assert.deepEqual(await dumps(), []);
  assert.equal(reports.length, 2);
  for (const report of reports)
    assert.match(report, /name="prod"\r\n\r\nTavren Mail\r\n[^]*upload_file_minidump[^]*MDMP/);
  // The configuration folder was pointed into the profile, so a dump in the browser's usual place
  // would show up here.
  assert.ok(!existsSync(join(userData, 'config', 'chromium', 'Crash Reports')));
});

test('where a link takes the place of the folder, no dump leaves the profile and nothing behind it is touched', async () => {
  const elsewhere = join(userData, 'elsewhere');
  mkdirSync(elsewhere);
  // The file has the ending of a dump, so clearing that followed the link would delete it.
  writeFileSync(join(elsewhere, 'theirs.dmp'), '');
  // The link has to be there before the application starts and looks for its folder.
  symlinkSync(elsewhere, join(userData, 'crashes'));
  await open();
  const standIn = join(userData, 'windows', 'unwanted-dumps');
  await crashUntilDumped(() => listCrashDumps(standIn));
  await openDiagnostics();
  await application.goTo('Clear crash reports');
  await application.press('Enter');
  await application.untilAsked(/Delete all local crash reports\?/);
  await application.act({ do: 'answerDialog', button: 'Clear crash reports' });
  await application.untilShown('Couldn’t delete the crash reports');
  // An exact list checks both directions: nothing was deleted behind the link, and no dump was
  // written through it.
  assert.deepEqual(readdirSync(elsewhere), ['theirs.dmp']);
  await application.quit();
  await open();
  // After the restart nothing is left here to clear: dumps that landed in this folder do not
  // outlive the next start.
  assert.equal(await clearCrashDumps(standIn), 0);
});
