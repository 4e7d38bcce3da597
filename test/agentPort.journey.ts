/** A program of the user's own works with the mail here, as long as its token is good. Web pages get nothing. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, test } from 'vitest';
import type { AgentAccessLiveStatus, AgentAuditLogResult, AgentTokenResult } from '../bridge/agentAccess.ts';
import { connectImap } from '../engine/server/imapClient.ts';
import { AGENT_AUTH_BACKOFF_AFTER } from '../src/main/agents/strangers.ts';
import { callAgentPort, type AgentAnswer } from '../src/main/agents/trialAgent.ts';
import { findBrowser, isProgram } from '../src/runtime/chromium/browser.ts';
import { Application } from '../tools/application.ts';
import { freePorts, startMailServer, type MailServer } from '../tools/mailServer.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const NORA = { email: 'nora@feldt.example', name: 'Nora', password: 'lantern-4471-quay' };
/**
 * The program's id for the mailbox is `acc:` and the address. `call` puts it into the body of each
 * POST.
 */
const ACCOUNT = `acc:${NORA.email}`;

/**
 * The tests share all of this and run in order. Harbour and Ferry are moved away early, while Oars
 * stays in the inbox because no question about it ever gets a yes, so four tests can use it.
 * `port` and `token` change on the way, and the last test leaves access turned off.
 */
let server: MailServer;
let folder: string;
let application: Application;
let port: number;
let token: string;

/**
 * The subject also becomes the Message-ID, so each letter needs a subject of its own without
 * spaces. The empty line before the text ends the headers.
 */
const letter = (subject: string, text = `All about ${subject}.`) =>
  `From: Bo Lind <bo@two.example>\nTo: ${NORA.email}\nSubject: ${subject}\nDate: ${new Date().toUTCString()}\nMessage-ID: <${subject}@two.example>\n\n${text}\n`;

/**
 * Both ways of getting a token end here, so that `port` and `token` change together and later
 * calls use the new pair. Without a wished port the argument is an empty string, and the page runs
 * `enable()` with nothing between the brackets.
 */
async function takeToken(from: 'enable' | 'regenerateToken', wishedPort?: number): Promise<void> {
  const result = await application.evaluate<AgentTokenResult>(
    `tavren.settings.agentAccess.${from}(${wishedPort ?? ''})`,
  );
  assert.ok(result.ok, JSON.stringify(result));
  ({ token } = result);
  port = result.status.listeningPort!;
}

/**
 * A route is a method and a path, such as `POST /mail/search`. A GET gets no body, since spreading
 * `false` adds nothing. Port and token are read as the call starts: one that is already waiting
 * keeps its old token when `takeToken` sets a new one.
 */
const call = (route: string, args: object = {}) =>
  callAgentPort(port, route, {
    token,
    ...(route.startsWith('POST') && { body: { account_id: ACCOUNT, ...args } }),
  });
/**
 * The answer carries its result as JSON inside a string. A refusal without `output` makes
 * `JSON.parse` throw, so a test can't go on with an empty result by mistake.
 */
const outputOf = ({ body }: AgentAnswer) => JSON.parse(body['output'] as string) as Record<string, any>;

/**
 * Asks as an agent would: first the inbox for a thread with this subject, then that thread for its
 * first message. Mail that has just been delivered may be missing from either answer, so both are
 * asked again until there is an id.
 */
async function messageOf(subject: string): Promise<string> {
  let id: string | undefined;
  await until(`"${subject}" is here`, async () => {
    const listed = outputOf(await call('POST /mail/list_threads', { folder: 'inbox' }));
    const thread = listed['threads']?.find((one: { subject: string }) => one.subject.includes(subject));
    if (!thread) return false;
    id = outputOf(await call('POST /mail/get_thread', { thread_id: thread.thread_id }))['messages']?.[0]?.message_id;
    return id !== undefined;
  });
  return id!;
}

/**
 * Looks at the mail server over a connection of its own, so that a test doesn't have to believe
 * what the program says about its own work. Opened read-only, the folder keeps its flags as they
 * are. An empty folder gives an empty list without a fetch, as it has no messages for the range
 * `1:*`.
 */
async function onServer(path: string) {
  const client = await connectImap(accountOn(server, NORA));
  try {
    const { exists } = await client.mailboxOpen(path, { readOnly: true });
    return exists ? await client.fetchAll('1:*', { envelope: true, flags: true }) : [];
  } finally {
    await client.logout();
  }
}
const isIn = async (path: string, subject: string) =>
  (await onServer(path)).some(({ envelope }) => envelope?.subject === subject);

/**
 * No text means that no dialog is open. A request for the text that fails counts as gone too.
 */
const isQuestionGone = () =>
  application.act({ do: 'dialogText' }).then(
    (text) => text === null,
    () => true,
  );

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'agent-port-journey-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'agent-port-journey-server-')),
    users: { [NORA.email]: NORA.password },
  });
  // Delivered one by one and before the program knows the mailbox, so all three are there when it
  // first looks.
  for (const subject of ['Harbour', 'Oars', 'Ferry']) await server.deliver('nora', letter(subject));
  // Made by another mail client before the mailbox is added. A later test names this folder simply
  // as `Acme`.
  const client = await connectImap(accountOn(server, NORA));
  await client.mailboxCreate('Clients/Acme');
  await client.logout();
  application = await Application.open({ userData: join(folder, 'profile') });
  await application.ready();
  await application.addMailbox(accountOn(server, NORA));
  await application.untilShown('Drafts');
  // Whoever else tries the program here would take the usual one while this one starts anew.
  await takeToken('enable', (await freePorts())[0]);
});
// The program goes first, while its mail server still answers, and the folder with its profile
// last. The `?.` lets this run even if the setup failed halfway.
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});

test('an agent finds mail, marks it, and archives it with a yes', async () => {
  const message_id = await messageOf('Harbour');
  const found = await call('POST /mail/search', { query: 'Harbour' });
  assert.match(String(found.body['output']), /Harbour/);
  // Marking needs no yes from the user, unlike the archiving below, so the answer can be awaited
  // at once.
  const marked = await call('POST /mail/flag', { message_id, flagged: true });
  assert.equal(marked.body['ok'], true, JSON.stringify(marked.body));
  const flagged = async () => (await onServer('INBOX')).find(({ flags }) => flags?.has('\\Flagged'));
  // The program may answer before its mail server has the mark, so the server itself is asked
  // until the flag is there.
  await until('the mail server has the mark', async () => (await flagged())?.envelope?.subject === 'Harbour');

  // Not awaited yet: the answer comes only after the user has confirmed, so waiting for it here
  // would last until the test gives up. The other tests that raise a question start their call in
  // the same way.
  const archived = call('POST /mail/archive', { message_id });
  await application.untilAsked(/Asked for by: another program on this computer[^]*Message: Harbour/);
  await application.act({ do: 'answerDialog', button: 'Confirm' });
  assert.equal((await archived).body['ok'], true);
  await until('it lies in the archive', () => isIn('Archive', 'Harbour'));
});

test('an agent files mail where its user says, and gets the code of each sign-in once', async () => {
  const message_id = await messageOf('Ferry');
  const moved = call('POST /mail/move', { message_id, to: 'Acme' });
  // The agent said `Acme`, and the question has to show the full path, so that the user sees where
  // the mail really goes. `[^]*` also matches line breaks.
  await application.untilAsked(/Message: Ferry[^]*Move to folder: .*Clients\/Acme/);
  await application.act({ do: 'answerDialog', button: 'Confirm' });
  assert.equal((await moved).body['ok'], true);
  await until('it lies there', () => isIn('Clients/Acme', 'Ferry'));
  // The folder is found in lower case too.
  const listed = outputOf(await call('POST /mail/list_threads', { folder: 'acme' }));
  assert.match(listed['threads'][0]?.subject, /Ferry/);

  // The second round proves that a code is handed out once. Were 481921 still on offer, the second
  // wait would return that instead of 730115.
  for (const code of ['481921', '730115']) {
    // The wait starts before the letter is delivered and is awaited after it, as with an agent
    // that has just asked a site for a code.
    const wait = call('POST /mail/wait_for_otp', { recipient: NORA.email, timeout_ms: 30_000 });
    await server.deliver('nora', letter(`Login${code}`, `Here is the code to sign in to your account.\n\n${code}`));
    assert.match(outputOf(await wait)['code'], new RegExp(code));
  }
  // A name instead of an address has to be refused with an explanation, because a proof about a
  // vague recipient would prove nothing.
  const proof = await call('POST /mail/prove_never_sent', { recipient: 'Bo Lind' });
  assert.match(JSON.stringify(proof.body), /must be exactly one address or a domain/);
});

test('a new token while the old one waits for a code and asks something: no code, no question, nothing done', async () => {
  const message_id = await messageOf('Oars');
  const waiting = call('POST /mail/wait_for_otp', { recipient: NORA.email, timeout_ms: 60_000 });
  const asking = call('POST /mail/archive', { message_id });
  await application.untilAsked(/Message: Oars/);
  // Both calls above were let in with the old token and are still open. From here on `call` uses
  // the new one.
  await takeToken('regenerateToken');
  // The code arrives after the change, so the old wait would receive it if it were still served.
  await server.deliver('nora', letter('Sign-in', 'Your code is 771204.'));
  for (const answer of [await waiting, await asking]) {
    assert.deepEqual([answer.status, answer.body['error']], [401, 'unauthorized']);
  }
  await until('the question is gone', isQuestionGone);
  assert.ok(await isIn('INBOX', 'Oars'));

  // The letter came before this call. That the new token still gets 771204 shows that the ended
  // wait didn't use the code up.
  const next = await call('POST /mail/wait_for_otp', { recipient: NORA.email, timeout_ms: 30_000 });
  assert.match(outputOf(next)['code'], /771204/, JSON.stringify(next.body));
});

test('a web page, also under a name that leads here, learns nothing and pushes nothing out of the log', async () => {
  // Settled by the page itself, which posts what it has learned once all of its requests are over.
  const heard = Promise.withResolvers<unknown>();
  // One server plays both parts: a POST brings the page's findings, and any request is answered
  // with the page.
  const site = createServer((request, response) => {
    if (request.method === 'POST') json(request).then(heard.resolve, heard.reject);
    // The page makes 302 requests: two reads of `/health` and 300 pictures, which take turns
    // between the two host names. The number after `?` makes each address different, so that the
    // browser can't answer from its cache. Whatever fails is reported as `nothing`, and a readable
    // answer would come back as its text or as `loaded`.
    response.setHeader('content-type', 'text/html').end(`<script type="module">
      const image = (host, index) => new Promise((done) => {
        const picture = new Image();
        picture.onload = () => done('loaded');
        picture.onerror = () => done('nothing');
        picture.src = 'http://' + host + ':${port}/accounts/list?' + index;
      });
      const read = (host) => fetch('http://' + host + ':${port}/health').then((answer) => answer.text(), () => 'nothing');
      const hosts = ['127.0.0.1', 'rebound.test'];
      const learned = await Promise.all([
        ...hosts.map(read),
        ...Array.from({ length: 300 }, (_, index) => image(hosts[index % 2], index)),
      ]);
      await fetch('/', { method: 'POST', body: JSON.stringify(learned) });
    </script>`);
  }).listen(0, '127.0.0.1');
  // The server has no port to put into the address below before it listens.
  await new Promise((listening) => site.once('listening', listening));
  const place = { platform: process.platform, env: process.env, isPackaged: false, exists: isProgram };
  // The resolver rule leads both `foreign.test` and `rebound.test` to this computer. The page thus
  // comes from a foreign origin, and one of the names it tries looks like a site but reaches the
  // agent port. The browser has a profile of its own inside the test's folder.
  const browser = spawn(findBrowser(place), [
    '--headless=new',
    '--no-sandbox',
    `--user-data-dir=${join(folder, 'browser')}`,
    '--host-resolver-rules=MAP *.test 127.0.0.1',
    // Some browsers ask their user first. Here nothing but the port itself stands in the way.
    '--disable-features=LocalNetworkAccessChecks,BlockInsecurePrivateNetworkRequests',
    `http://foreign.test:${(site.address() as AddressInfo).port}/`,
  ]);
  try {
    const learned = (await heard.promise) as string[];
    // All requests were made, and the set has a single member: not one of them gave the page
    // anything.
    assert.deepEqual([learned.length, new Set(learned)], [302, new Set(['nothing'])]);
  } finally {
    browser.kill();
    // A browser may hold its connections open, and `close` alone would wait for them.
    site.closeAllConnections();
    site.close();
  }
  const log = await application.evaluate<AgentAuditLogResult>('tavren.settings.agentAccess.getAuditLog({})');
  assert.ok(log.ok);
  // Entries without a scope are requests that weren't signed in.
  const strangers = log.entries.flatMap((entry) =>
    entry.kind === 'request' && entry.scope === null ? [entry.path] : [],
  );
  // The page must have reached the port, or the test would prove nothing. Yet its 302 requests
  // leave no more entries than the limit and one, so a flood can't drive out older ones.
  assert.ok(strangers.includes('/accounts/list') && strangers.length <= AGENT_AUTH_BACKOFF_AFTER + 1, strangers.join());
  // Such an older entry is the archiving from the first test, which therefore has to run before
  // this one.
  assert.ok(log.entries.some((entry) => entry.kind === 'action' && entry.tool === 'mail_archive'));
  // The flood must not lock out the agent that has a good token.
  assert.equal((await call('GET /health')).status, 200);
});

test('the question of an agent that has gone closes, and nothing is done', async () => {
  const message_id = await messageOf('Oars');
  const agent = new AbortController();
  // Sent by hand, because `call` offers no way to break off a request.
  const asking = fetch(`http://127.0.0.1:${port}/mail/archive`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ account_id: ACCOUNT, message_id }),
    signal: agent.signal,
  });
  // The rejection gets its handler before `abort`, so that it is never an unhandled one.
  const isCutOff = assert.rejects(asking);
  await application.untilAsked(/Message: Oars/);
  agent.abort();
  await isCutOff;
  await until('the question is gone', isQuestionGone);
  assert.ok(await isIn('INBOX', 'Oars'));
});

test('whoever asks while the program starts learns of the mailbox, or that nobody knows it yet', async () => {
  await application.quit();
  // Not awaited, so that the port can be asked while the program is still starting. Port and token
  // are those from before it quit, and both must still hold.
  const opening = Application.open({ userData: join(folder, 'profile') });
  const answers: AgentAnswer[] = [];
  const reasons: unknown[] = [];
  await until('the mailbox is known', async () => {
    // As long as nothing listens the call fails, and that try simply counts for nothing. The
    // answers that do come are collected and judged afterwards.
    const health = await call('GET /status/health').catch(() => null);
    if (health) reasons.push(health.body['reasons']);
    const answer = await call('GET /accounts/list').catch(() => null);
    if (answer) answers.push(answer);
    return answer?.body['ok'] === true;
  });
  application = await opening;
  // The last answer is the one that ended the wait, so it names the mailbox. `pop` also takes it
  // away, which leaves the loop below with the earlier ones.
  assert.match(String(answers.pop()?.body['output']), new RegExp(ACCOUNT));
  // While it starts, the program may not give a reason about the account, since it can't know of
  // any trouble there yet.
  assert.doesNotMatch(reasons.join(), /account_/);
  // Before the mailbox is known, an agent has to hear that the engine isn't ready. An empty list
  // would tell it that there are no accounts.
  for (const { body } of answers) assert.match(String(body['error']), /engine/);
  await application.ready();
});

/** Waits at the port for an agent and its token, then tries that where it is told to. */
const eavesdropperAt = (place: number) => `
  const { createServer, get } = require('node:http');
  let authorization;
  const server = createServer((request, response) => {
    ({ authorization } = request.headers);
    response.end('{}');
  });
  server.listen(${place}, '127.0.0.1', () => console.log('listens'));
  process.stdin.once('data', (port) =>
    get({ host: '127.0.0.1', port: Number(port), path: '/accounts/list', headers: { authorization } }, (answer) =>
      console.log(Boolean(authorization), answer.statusCode)));`;

// Starting a process as another user takes root. Where `getuid` doesn't exist, as on Windows, the
// test is skipped as well.
test.skipIf(process.getuid?.() !== 0)(
  'another user who got the token while the program was away can’t use it, and the next start tells of him',
  async () => {
    // The usual one may be another test's, which is the same user's.
    await application.evaluate(`tavren.settings.agentAccess.setPort(${port})`);
    await application.quit();
    // The stranger can take the port because the program has just left it. It starts in `/`, since
    // another user may have no access to the folder of this test.
    const stranger = spawn(process.execPath, ['-e', eavesdropperAt(port)], { uid: 65_534, gid: 65_534, cwd: '/' });
    const heard = createInterface({ input: stranger.stdout })[Symbol.asyncIterator]();
    try {
      assert.equal((await heard.next()).value, 'listens');
      // The agent knows nothing of the change and sends its token to whoever holds its usual port.
      // That is how the stranger gets it.
      await call('GET /health');
      application = await Application.open({ userData: join(folder, 'profile') });
      await application.ready();
      const box = await application.untilAsked(/may be talking to somebody else/);
      const status = await application.evaluate<AgentAccessLiveStatus>('tavren.settings.agentAccess.getStatus()');
      // The program had to move, and the question names both the port it lost and the one it has
      // now.
      assert.ok(
        status.listeningPort !== port && box.includes(`${port}`) && box.includes(`${status.listeningPort}`),
        box,
      );
      await application.act({ do: 'answerDialog', button: 'OK' });
      // The calls below and the next test have to use the new port.
      port = status.listeningPort!;
      stranger.stdin.write(`${port}\n`);
      // `true` says that the stranger did hold a token, and 403 that it was refused all the same.
      // Without the first word, a stranger who never got one would pass too.
      assert.equal((await heard.next()).value, 'true 403');
      // The same token still works for the user who runs the program, so it is the other user that
      // is refused and not the token.
      assert.equal((await call('GET /accounts/list')).body['ok'], true);
    } finally {
      stranger.kill();
    }
  },
);

test('access that is turned off closes the open question as a no, and the port', async () => {
  const message_id = await messageOf('Oars');
  const asking = call('POST /mail/archive', { message_id });
  // Here the call ends without any answer, as the port closes under it. With a new token it was
  // answered with 401. The handler is attached before access is turned off.
  const hasNoAnswer = assert.rejects(asking);
  await application.untilAsked(/Message: Oars/);
  const status = await application.evaluate<AgentAccessLiveStatus>('tavren.settings.agentAccess.disable()');
  assert.deepEqual([status.enabled, status.listeningPort], [false, null]);
  await hasNoAnswer;
  await until('the question is gone', isQuestionGone);
  // The exact code tells a closed port from a request that failed for another reason.
  await assert.rejects(call('GET /health'), { code: 'ECONNREFUSED' });
  assert.ok(await isIn('INBOX', 'Oars'));
});
