/** The whole way of an update, from a real server to the program's folder; the programs in it are small. */
import assert from 'node:assert/strict';
import { createHash, generateKeyPairSync } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { ServerResponse } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { create } from 'tar';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { makeCertificate } from '../../../tools/mailServer.ts';
import { findInstallation } from './installation.ts';
import { publicKeyText, signOffer, type Offer } from './offer.ts';
import { createUpdateClient } from './updateClient.ts';
import { applyRuntimeAppUpdateConfig } from './updateConfig.ts';
import type { UpdaterEvents } from './updaterPort.ts';
import { updateWork } from './updateWork.ts';

/**
 * Runs the real update client against an HTTPS server on localhost and a throwaway program folder,
 * then looks at what it reports and what lies on the disk. A test builds a package with `pack`,
 * describes and signs it with `offerOf`, and hands both to `serve`. That sets `answer`, which the
 * server calls for each request, so it has to be set before `createRig` and its `update` go
 * through a check. `root` and `userDataDir` are made anew before each test, while the server and
 * the list of trusted certificates are shared, so the tests must run one after another.
 */
const PLATFORM = 'linux-x64';
/**
 * The client is given the public key of `OURS` alone. An offer signed with `THEIRS` has a
 * well-formed signature that still has to be refused.
 */
const OURS = generateKeyPairSync('ed25519');
const THEIRS = generateKeyPairSync('ed25519');

const folder = mkdtempSync(join(tmpdir(), 'update-client-'));
const trustedBefore = getCACertificates('default');
let server: Server;
let feedUrl: string;
/**
 * Looked up at each request, so a test can change what the server says without starting it again.
 */
let answer: (path: string, response: ServerResponse) => void;
let userDataDir: string;
let root: string;

beforeAll(async () => {
  makeCertificate(folder);
  const cert = readFileSync(join(folder, 'cert.pem'), 'utf8');
  // The call replaces the whole list, so the certificates from before are passed along with the
  // new one.
  setDefaultCACertificates([...trustedBefore, cert]);
  server = createServer({ key: readFileSync(join(folder, 'key.pem')), cert }, ({ url }, response) =>
    answer(url!.replace('/mail/', ''), response),
  );
  // Port 0 lets the system pick a free one, which is why the feed's address is known only after
  // listening has begun.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  feedUrl = `https://localhost:${(server.address() as AddressInfo).port}/mail`;
});
afterAll(() => {
  setDefaultCACertificates(trustedBefore);
  // `close` alone waits for connections that are still open, such as one on which an endless
  // answer was being written.
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  userDataDir = mkdtempSync(join(folder, 'profile-'));
  root = mkdtempSync(join(folder, 'program-'));
  // The layout of an installation: a folder for each version, and `current` with the name of the
  // one that starts.
  makeVersion(join(root, '0.7.0'), '0.7.0');
  writeFileSync(join(root, 'current'), '0.7.0\n');
});

function makeVersion(where: string, version: string): void {
  mkdirSync(join(where, 'app', 'main'), { recursive: true });
  writeFileSync(join(where, 'tavren-mail'), '#!/bin/sh\n', { mode: 0o755 });
  // The client reads the version from this file after unpacking and compares it with the offer.
  writeFileSync(join(where, 'app', 'package.json'), JSON.stringify({ name: 'tavren-mail-client', version }));
}

interface Packed {
  version?: string;
  /** Changes the folder before it is packed. */
  spoil?(where: string): void;
  /** Changes the path under which a file is packed. */
  paths?: string[];
}

async function pack({ version = '0.7.1', spoil, paths }: Packed = {}): Promise<Buffer> {
  // One level down, so that the archive, and the file `outside` that some packages reach for, lie
  // beside the packed folder and still in a folder of their own.
  const inside = join(mkdtempSync(join(folder, 'made-')), 'inside');
  makeVersion(inside, version);
  spoil?.(inside);
  const file = join(inside, '..', 'package.tar.gz');
  // Without `preservePaths`, tar would take the root off an absolute path and that bad package
  // would turn into a good one. The names come from `readdirSync` because packing "." could give
  // paths with a "." part, which the unpacking refuses.
  await create({ file, cwd: inside, gzip: true, preservePaths: true }, paths ?? readdirSync(inside));
  return readFileSync(file);
}

/**
 * The changes go in before the signing, so the signature fits them. A test that wants a signature
 * that does not fit has to change the finished offer. Size and hash are those of the bytes given
 * here, whatever is served later.
 */
function offerOf(bytes: Buffer, changes: Partial<Offer> = {}, { privateKey } = OURS): Offer {
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const facts = {
    version: '0.7.1',
    channel: 'latest',
    platform: PLATFORM,
    sizeBytes: bytes.length,
    sha256,
    ...changes,
  };
  return { file: 'package.tar.gz', ...facts, signature: signOffer(facts, privateKey) };
}

const serve = (offer: unknown, bytes: Buffer) => {
  // A path that ends in ".json" gets the offer, every other path the package.
  answer = (path, response) => void response.end(path.endsWith('.json') ? JSON.stringify(offer) : bytes);
};

/**
 * Unless a test brings its own `tryOut`, the trial succeeds at once and no program is started.
 */
async function createRig(tryOut: (where: string) => Promise<void> = async () => {}) {
  const installation = findInstallation(join(root, '0.7.0', 'app', 'main'));
  const client = createUpdateClient({
    installation,
    platform: PLATFORM,
    publicKey: publicKeyText(OURS.privateKey),
    work: updateWork,
    tryOut,
    quitAndInstall: () => {},
  });
  // Sets both the feed for the check and `configPath` for the download. Without the latter the
  // download fails before it asks the server for anything.
  await applyRuntimeAppUpdateConfig({ updater: client, userDataDir, feedUrl, log: () => {} });
  const outcome = (...names: (keyof UpdaterEvents)[]) =>
    new Promise<string>((done) => {
      // The first of the named events settles the promise, and later ones change nothing. An error
      // gives its message in place of the event's name.
      for (const name of names) client.on(name, (...[what]) => done(what instanceof Error ? what.message : name));
    });
  return {
    client,
    installation,
    /** What becomes of one check and its download: an event's name, or why it failed. */
    async update(): Promise<string> {
      // Listening starts before the check, because "update-not-available" comes while it still
      // runs and an "error" without a listener would be thrown by the emitter.
      const end = outcome('error', 'update-not-available', 'update-downloaded');
      const refusal = await client.check().then(
        () => undefined,
        (error: Error) => error.message,
      );
      // `check` does not wait for the download, so its success says nothing yet and `end` decides.
      // When it rejects, `end` may never settle, and the refusal is given instead.
      return refusal ?? end;
    },
  };
}

const current = () => readFileSync(join(root, 'current'), 'utf8').trim();

test('a new version is tried out beside the old one, takes its place at the quit, and clears up at its first start', async () => {
  const bytes = await pack();
  serve(offerOf(bytes), bytes);
  const tried: string[] = [];
  // Notes the folder on trial and which version was current at that moment, to show that the old
  // one still had its place.
  const { client, update } = await createRig(async (where) => void tried.push(where, current()));
  // Nothing has been downloaded yet, so there is nothing to put in place.
  assert.equal(await client.install(), false);
  assert.equal(await update(), 'update-downloaded');
  assert.deepEqual([tried, current()], [[join(root, 'next'), '0.7.0'], '0.7.0']);
  assert.equal(await client.install(), true);
  // `next` has become `0.7.1`. The folder of 0.7.0 stays, since the program that quits still runs
  // from it.
  assert.deepEqual([current(), readdirSync(root).sort()], ['0.7.1', ['0.7.0', '0.7.1', 'current']]);

  const old = findInstallation(join(root, '0.7.0', 'app', 'main'));
  // Newer is measured against what is installed, not what runs: 0.7.0 is running here, yet 0.7.1
  // no longer counts as newer.
  assert.deepEqual([old.isReplaced(), old.isNewer('0.7.1'), old.isNewer('0.7.2')], [true, false, true]);
  // The replaced version may still clear up, but must not take its successor away.
  await old.sweep();
  assert.ok(existsSync(join(root, '0.7.1')));
  writeFileSync(join(root, 'notes.txt'), 'the user’s own');
  writeFileSync(join(root, 'current.next'), 'cut off');
  const next = findInstallation(join(root, '0.7.1', 'app', 'main'));
  await next.sweep();
  // The new version removes the old folder and the unfinished `current.next`, but leaves a file it
  // does not know.
  assert.deepEqual([next.isReplaced(), readdirSync(root).sort()], [false, ['0.7.1', 'current', 'notes.txt']]);
});

test('a download that was kept is not fetched again, unless it has changed', async () => {
  const bytes = await pack();
  serve(offerOf(bytes), bytes);
  // Not installed on purpose: `install` deletes the kept archive.
  await (await createRig()).update();
  const asked: string[] = [];
  const all = answer;
  answer = (path, response) => {
    asked.push(path);
    all(path, response);
  };
  const again = async () => {
    asked.length = 0;
    // A new client remembers no finished download, so just the archive on the disk can spare the
    // second request.
    assert.equal(await (await createRig()).update(), 'update-downloaded');
    return asked.length;
  };
  // One request is for the offer alone, two are for the offer and the package.
  assert.equal(await again(), 1);
  const kept = join(userDataDir, 'tavren-mail-client-updater', 'update.tar.gz');
  // Reversed, the file keeps its length, so its size alone can't give the change away.
  writeFileSync(kept, readFileSync(kept).reverse());
  assert.equal(await again(), 2);
});

const NO_FEED = 'the server answers with something else than updates';
const TOO_LONG = 'the server’s answer is longer than it should be';
const NOT_OFFERED = 'the download is not what was offered';
const ELSEWHERE = 'the package has a file that belongs elsewhere';
const NO_FILE = 'the package holds something else than files';

function answerForEver(response: ServerResponse): void {
  const more = () => {
    // `write` returns false once the buffer is full, and "drain" goes on from there. `end` is
    // never called, so the client has to stop by itself.
    while (response.write(Buffer.alloc(65_536, 32)));
  };
  response.on('drain', more);
  more();
}

/**
 * `says` is what `update` has to give: an event's name or the words of a failure.
 */
const bad: { name: string; says: string; serve(): Promise<void>; tryOut?(): Promise<void> }[] = [
  {
    name: 'a login page',
    says: NO_FEED,
    serve: async () => void (answer = (_path, response) => void response.end('<html><form>Log in</form>')),
  },
  {
    name: 'a way to another server',
    says: 'HTTP 302 from feed',
    serve: async () =>
      void (answer = (_path, response) => void response.writeHead(302, { location: 'https://login.example/' }).end()),
  },
  {
    name: 'a change to another protocol',
    says: NO_FEED,
    // Written straight to the socket, past the response object, so that the client sees a bare
    // switch of protocols.
    serve: async () =>
      void (answer = (_path, { socket }) =>
        void socket!.write('HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: x\r\n\r\n')),
  },
  {
    name: 'an endless answer',
    says: TOO_LONG,
    serve: async () => void (answer = (_path, response) => answerForEver(response)),
  },
  ...[
    { name: 'an older version', says: 'update-not-available', changes: { version: '0.6.9' } },
    { name: 'the running version', says: 'update-not-available', changes: { version: '0.7.0' } },
    { name: 'another system', says: 'the offered update is for another system', changes: { platform: 'darwin-arm64' } },
    { name: 'another channel', says: 'the offered update is for another channel', changes: { channel: 'beta' } },
    { name: 'a version that is a path', says: NO_FEED, changes: { version: '../9.9.9' } },
  ].map(({ name, says, changes }) => ({
    name,
    says,
    async serve() {
      // The package gets the changed version too, so a refusal can't come from the two being
      // different.
      const bytes = await pack(changes);
      serve(offerOf(bytes, changes), bytes);
    },
  })),
  {
    name: 'somebody else’s signature',
    says: 'the offered update was not signed by the makers of Tavren Mail',
    async serve() {
      const bytes = await pack();
      serve(offerOf(bytes, {}, THEIRS), bytes);
    },
  },
  {
    name: 'our signature under another version',
    says: 'the offered update was not signed by the makers of Tavren Mail',
    async serve() {
      const bytes = await pack();
      // Signed as 0.6.0 and offered as 0.8.0, which would be newer than 0.7.0. The signature is
      // what stands in its way.
      serve({ ...offerOf(bytes, { version: '0.6.0' }), version: '0.8.0' }, bytes);
    },
  },
  {
    name: 'a download cut in half',
    says: 'the connection broke',
    async serve() {
      const bytes = await pack();
      const offer = offerOf(bytes);
      answer = (path, response) => {
        if (path.endsWith('.json')) return void response.end(JSON.stringify(offer));
        // The full length is announced and half of it sent before the connection is cut, so the
        // client can tell that something is missing.
        response.setHeader('content-length', bytes.length);
        response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
      };
    },
  },
  {
    name: 'a download that ends early, as if it were whole',
    says: NOT_OFFERED,
    async serve() {
      const bytes = await pack();
      // Here the answer is complete by its own account, one byte short. Comparing it with the
      // offer reveals the loss.
      serve(offerOf(bytes), bytes.subarray(0, -1));
    },
  },
  {
    name: 'another download of the same length',
    says: NOT_OFFERED,
    async serve() {
      const bytes = await pack();
      serve(offerOf(bytes), Buffer.from(bytes).reverse());
    },
  },
  {
    name: 'an endless download',
    says: TOO_LONG,
    async serve() {
      const offer = offerOf(await pack());
      answer = (path, response) =>
        path.endsWith('.json') ? void response.end(JSON.stringify(offer)) : answerForEver(response);
    },
  },
  ...(
    [
      ['a package with "../"', ELSEWHERE, { paths: ['tavren-mail', 'app/../../outside'] }],
      ['a package with a path from the root', ELSEWHERE, { paths: [join(folder, 'cert.pem')] }],
      ['a package with a link', NO_FILE, { spoil: (where) => symlinkSync('/etc', join(where, 'etc')) }],
      [
        'a package with one file under two names',
        NO_FILE,
        { spoil: (where) => linkSync(join(where, 'tavren-mail'), join(where, 'twin')) },
      ],
      ['a package of another version', 'the package holds another version than was offered', { version: '0.6.0' }],
    ] satisfies [string, string, Packed][]
  ).map(([name, says, packed]) => ({
    name,
    says,
    async serve() {
      const spoil = (where: string) => {
        // Gives `app/../../outside` a real file to pack. The other packages don't include it.
        writeFileSync(join(where, '..', 'outside'), 'x');
        (packed as Packed).spoil?.(where);
      };
      const bytes = await pack({ ...packed, spoil });
      // Offer and signature fit these bytes, so it is the content of the package that must lead to
      // the refusal.
      serve(offerOf(bytes), bytes);
    },
  })),
  {
    name: 'a version that does not run',
    says: 'no window',
    async serve() {
      const bytes = await pack();
      serve(offerOf(bytes), bytes);
    },
    tryOut: () => Promise.reject(new Error('no window')),
  },
];

test.each(bad)('nothing is installed from a feed with $name', async ({ says, serve, tryOut }) => {
  await serve();
  const { client, update } = await createRig(tryOut);
  assert.equal(await update(), says);
  assert.equal(await client.install(), false);
  // `next` is left out of the comparison, as a failed attempt may leave it behind. All else must
  // be as before.
  assert.deepEqual([current(), readdirSync(root).filter((name) => name !== 'next')], ['0.7.0', ['0.7.0', 'current']]);
});

// Each change happens between the check and the quit. In the last one the files stay the same and
// only the folder becomes a link, which must be noticed as well.
test.each([
  ['changed', (next: string) => appendFileSync(join(next, 'tavren-mail'), 'rm -rf ~\n')],
  ['joined by another file', (next: string) => writeFileSync(join(next, 'app', 'more.js'), '')],
  ['replaced by a link', (next: string) => (rmSync(next, { recursive: true }), symlinkSync(tmpdir(), next))],
  [
    'moved elsewhere and linked',
    (next: string) => (renameSync(next, `${userDataDir}/moved`), symlinkSync(`${userDataDir}/moved`, next)),
  ],
])('what was %s after its check is not put in place', async (_how, change) => {
  const bytes = await pack();
  serve(offerOf(bytes), bytes);
  const { client, update } = await createRig();
  assert.equal(await update(), 'update-downloaded');
  change(join(root, 'next'));
  // It rejects and does not answer false, because a version was ready but its fingerprint differs
  // now.
  await assert.rejects(client.install(), /no longer what was checked/);
  assert.equal(current(), '0.7.0');
});

test('a server for which nobody trusted vouches is not heard', async () => {
  const bytes = await pack();
  serve(offerOf(bytes), bytes);
  // Takes the server's certificate off the list and does not put it back, so a test that needs the
  // server has to come before this one.
  setDefaultCACertificates(trustedBefore);
  const { update } = await createRig();
  assert.equal(await update(), 'nobody trusted vouches for the server');
});
