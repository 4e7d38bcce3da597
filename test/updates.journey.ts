/** A packaged version finds the next one, and becomes it: real windows, real servers, an authority that the system trusts. */
import assert from 'node:assert/strict';
import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { publicKeyText } from '../src/main/updates/offer.ts';
import { packagedVersion } from '../tools/build.ts';
import { makeFeed } from '../tools/feed.ts';
import { makeCertificate } from '../tools/mailServer.ts';
import { startScreen, type Screen } from '../tools/screen.ts';

/**
 * The number of the offered version, far above the packaged one so that it counts as newer. The
 * update must also leave a folder of this name beside current, which the last directory listing
 * checks.
 */
const NEXT = '999.0.0';
/**
 * One key serves both sides of a run: makeFeed gets it, and makeVersion writes its public text
 * into the package.json of both versions. A feed made with another key would not match them.
 */
const { privateKey } = generateKeyPairSync('ed25519');
const folder = mkdtempSync(join(tmpdir(), 'tavren-updates-'));
const program = join(folder, 'program');
const feed = join(folder, 'feed');
const authorities = join(folder, 'authorities');
/**
 * The program has to find this folder by itself through XDG_DATA_HOME, so the path must agree with
 * the one in env: data there, data/tavren-mail here.
 */
const userData = join(folder, 'data', 'tavren-mail');
const servers: Server[] = [];
/**
 * Requests in order of arrival, as origin name and path, for example first/latest-linux-x64.json.
 * The test reads the fallback from one origin to the other out of this order.
 */
const asked: string[] = [];
const started: ChildProcess[] = [];
/** What the program writes where nobody reads it, and how it ends. */
const said: string[] = [];
/**
 * Built from nothing instead of inherited, so settings of the computer that runs the test stay
 * out. The program and xdotool share this object, and DISPLAY joins it in beforeAll; nothing that
 * needs a window may start earlier.
 */
const env: NodeJS.ProcessEnv = { PATH: process.env['PATH'], HOME: folder, XDG_DATA_HOME: join(folder, 'data') };
let screen: Screen;
let version: string;

/**
 * The key and certificate must lie in the folder already. An answer of undefined becomes a 403,
 * anything else a 200 with that body; the file name is the URL without its leading slash.
 */
async function serve(name: string, answer: (file: string) => Buffer | undefined): Promise<string> {
  const tls = { key: readFileSync(join(folder, 'key.pem')), cert: readFileSync(join(folder, 'cert.pem')) };
  const server = createServer(tls, ({ url }, response) => {
    asked.push(`${name}${url}`);
    const body = answer(url!.slice(1));
    response.writeHead(body ? 200 : 403).end(body);
  });
  servers.push(server);
  // Port 0 lets the system pick a free one, and address() knows it only once the server listens,
  // hence the wait.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return `https://localhost:${(server.address() as AddressInfo).port}`;
}

beforeAll(async () => {
  const built = packagedVersion();
  makeCertificate(folder);
  // Links are copied as the files they lead to, so the copy can stand on its own once start mounts
  // it over the original folder.
  cpSync('/etc/ssl/certs', authorities, { recursive: true, dereference: true });
  cpSync(join(folder, 'cert.pem'), join(authorities, 'test-authority.pem'));
  // This origin refuses whatever it is asked, which forces the program on to the second.
  const primary = await serve('first', () => undefined);
  // The feed is read at the time of a request, so its folder need not exist yet. The servers come
  // before makeVersion because their ports go into the manifests.
  const secondary = await serve('second', (file) => readFileSync(join(feed, file)));

  /** The same program under another number. Node.js stays where it is: packing it would take most of the time. */
  const makeVersion = (where: string, number: string) => {
    cpSync(built, where, { recursive: true, filter: (path) => path !== join(built, 'node') });
    // With exec, Node.js takes the place of the shell, so signals and exit codes pass with no
    // shell in between.
    writeFileSync(join(where, 'node'), `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o755 });
    const file = join(where, 'app', 'package.json');
    const manifest = JSON.parse(readFileSync(file, 'utf8')) as object;
    const tavrenBuild = { updateKey: publicKeyText(privateKey), updateOrigins: { primary, secondary } };
    writeFileSync(file, JSON.stringify({ ...manifest, version: number, tavrenBuild }));
  };
  for (const name of ['tavren-mail', 'current']) cpSync(join(built, '..', name), join(program, name));
  // The file holds the number of the version to start and a line break. Trimmed, the number names
  // that version's folder.
  version = readFileSync(join(program, 'current'), 'utf8').trim();
  makeVersion(join(program, version), version);
  makeVersion(join(folder, 'next'), NEXT);
  await makeFeed({ version: join(folder, 'next'), feed, privateKey });

  // The first steps keep the keyboard to themselves.
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, 'tavren-mail-appearance.json'), '{"settings.onboardingCompleted":true}');

  screen = await startScreen();
  env['DISPLAY'] = screen.display;
});

afterAll(async () => {
  // A process that was killed has a signalCode and no exitCode, so both must be null for one that
  // still runs. Waiting for the exit of one already gone would never end.
  const running = started.filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null);
  await Promise.all(running.map((one) => (one.kill(), once(one, 'exit'))));
  screen?.stop();
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** As a user does, on a computer that trusts the test's authority. */
function start(): ChildProcess {
  // unshare gives the process its own view of mounts, so the bind mount changes the authorities
  // for this program alone. Mounting needs root, which --map-root-user grants inside the namespace
  // when the test runs as somebody else. The exec keeps the process id, so kill() does not stop at
  // a shell.
  const mount = `mount --bind '${authorities}' /etc/ssl/certs && exec '${join(program, 'tavren-mail')}'`;
  const asRoot = process.getuid?.() === 0 ? [] : ['--map-root-user'];
  const application = spawn('unshare', [...asRoot, '--mount', 'sh', '-c', mount], { env });
  for (const stream of [application.stdout, application.stderr]) stream.on('data', (text) => said.push(String(text)));
  // The code is null after a death by signal, so this notes for example "ended: 0" or "ended:
  // SIGTERM".
  application.on('exit', (code, signal) => said.push(`ended: ${code ?? signal}`));
  started.push(application);
  return application;
}

const mouseAndKeys = (...does: string[]) => spawnSync('xdotool', does, { env, encoding: 'utf8' }).stdout.trim();

/**
 * xdotool prints one window id per line. With no match the output is empty and so is the result,
 * which until and closed take as "not there".
 */
const windowNamed = (name: string) => mouseAndKeys('search', '--onlyvisible', '--name', `^${name}$`).split('\n')[0]!;

async function press(window: string, ...keys: string[]): Promise<void> {
  mouseAndKeys('windowfocus', '--sync', window);
  for (const key of keys) {
    // The pause lets what one key opened appear before the next key, such as the menu between
    // alt+h and c.
    await sleep(200);
    mouseAndKeys('key', key);
  }
}

/** Answers a box with the button that has the focus. One that has only just appeared may not hear it yet. */
async function closed(name: string): Promise<boolean> {
  const box = windowNamed(name);
  if (box) await press(box, 'Return');
  // True means that no such box was there at the first look, so a press always leads to another
  // look by until. It is also true before a box has ever appeared; callers must know by other
  // means that it came.
  return !box;
}

async function until<Value>(what: string, look: () => Value | Promise<Value>): Promise<NonNullable<Value>> {
  // Looks at least once and then about ten times a second for a minute. A falsy value means "not
  // yet", while an error thrown by look ends the wait at once.
  for (const deadline = Date.now() + 60_000; ; await sleep(100)) {
    const value = await look();
    if (value) return value;
    if (Date.now() > deadline) throw new Error(`${what} never came; asked: ${asked.join()}; said: ${said.join('\n')}`);
  }
}

test('an update comes from the second origin, asks once, waits for the quit, and the next start is the new version', async () => {
  const old = start();
  const window = await until('the window', () => windowNamed('Tavren Mail'));
  const shownAt = Date.now();
  // press gives undefined, so the keys are repeated until a request arrives. Escape first closes a
  // menu that a failed try left open.
  await until('the check', async () => asked.length > 0 || (await press(window, 'Escape', 'alt+h', 'c', 'Return')));
  assert.ok(Date.now() - shownAt < 25_000, 'after 30 s the program would have asked by itself');
  await until('the question', async () => (await closed('Update found')) && windowNamed('Update ready'));
  const manifest = `latest-${process.platform}-${process.arch}.json`;
  assert.deepEqual(asked.slice(0, 2), [`first/${manifest}`, `second/${manifest}`]);
  await until('the end of the question', () => closed('Update ready'));
  // The update is ready, yet the old program still runs and current still names it: the change has
  // to wait for the quit.
  assert.deepEqual([old.exitCode, readFileSync(join(program, 'current'), 'utf8')], [null, `${version}\n`]);

  old.kill();
  // The pair [0, null] shows that the program caught the signal and ended by itself; otherwise it
  // would be [null, 'SIGTERM'].
  assert.deepEqual(await once(old, 'exit'), [0, null]);
  start();
  await until('the new window', () => windowNamed('Tavren Mail'));
  // The old folder may go some time after the new window appears, so this polls before the exact
  // listing below.
  await until('the end of the old version', () => !readdirSync(program).includes(version));
  assert.deepEqual(readdirSync(program).sort(), [NEXT, 'current', 'tavren-mail']);
  const { outcome } = JSON.parse(readFileSync(join(userData, 'last-update-check.json'), 'utf8')) as { outcome: string };
  assert.equal(outcome, 'downloaded');
});
