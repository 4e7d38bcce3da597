/** Whoever helps looks into the running program, knowing nothing but its profile's folder. Without the switches there is nothing to find. */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { AgentTokenResult } from '../bridge/agentAccess.ts';
import { callAgentPort } from '../src/main/agents/trialAgent.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * The last test looks for the address and the password in the program's logs, and for the password
 * in its answers too, so both must be strings that would not stand there by chance.
 */
const NORA = { email: 'nora@feldt.example', name: 'Nora', password: 'lantern-4471-quay' };
const ACCOUNT = `acc:${NORA.email}`;
/**
 * The four switches together open each route used here. With the first alone the port is there,
 * but reading the console and acting on mail are answered with capability_disabled, as the last
 * test shows.
 */
const ALL = {
  TAVREN_MAIL_DIAG: '1',
  TAVREN_MAIL_DIAG_ALLOW_DEBUG: '1',
  TAVREN_MAIL_DIAG_ALLOW_EVAL: '1',
  TAVREN_MAIL_DIAG_ALLOW_WRITES: '1',
};

let server: MailServer;
let folder: string;
/**
 * Holds the program started last. A new start overwrites it without ending the one before, so a
 * test has to quit or kill that one first.
 */
let application: Application;
/** All that was answered. */
let answers = '';

const profile = () => join(folder, 'profile');
/**
 * The file is there while a program with the switches runs, is gone after an orderly quit, and
 * outlives a kill until the next start.
 */
const handshake = () => join(profile(), 'diag.json');
/**
 * The subject is also the Message-ID and part of the text, so each subject should be delivered
 * once. The first test recognises the loaded body by "All about Harbour".
 */
const letter = (subject: string) =>
  `From: Bo Lind <bo@two.example>\nTo: ${NORA.email}\nSubject: ${subject}\nDate: ${new Date().toUTCString()}\nMessage-ID: <${subject}@two.example>\n\nAll about ${subject}.\n`;

async function open(switches: Record<string, string>): Promise<void> {
  // Each start uses the same profile, so mailboxes and leftovers pass from one program to the
  // next. The switches are spread last and win over equal names in the environment.
  application = await Application.open({ userData: profile(), among: { env: { ...process.env, ...switches } } });
  await application.ready();
}

/**
 * Read afresh for each question, because a restarted program may have another port and token.
 */
const found = () => JSON.parse(readFileSync(handshake(), 'utf8')) as { port: number; token: string };

/**
 * Takes a route such as "GET /health" and splits it at the blank into method and path. The HTTP
 * status is not looked at, so a refusal comes back as an object whose error the tests can compare.
 */
async function ask(route: string, body?: object): Promise<Record<string, any>> {
  const { port, token } = found();
  const [method, path] = route.split(' ') as [string, string];
  const headers = { authorization: `Bearer ${token}` };
  const answer = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers,
    ...(body && { body: JSON.stringify(body) }),
  });
  const text = await answer.text();
  // Collected before it is parsed, so that an answer that is no JSON is searched for the password
  // as well.
  answers += text;
  return JSON.parse(text) as Record<string, any>;
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'diagnostics-journey-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'diagnostics-journey-server-')),
    users: { [NORA.email]: NORA.password },
  });
  await server.deliver('nora', letter('Harbour'));
  // The mailbox has to be added in a start without switches, since accounts can't be changed while
  // diagnostics are on. The second start finds it in the same profile.
  await open({});
  await application.addMailbox(accountOn(server, NORA));
  await application.untilShown('Harbour');
  await application.quit();
  await open(ALL);
  await application.untilShown('Harbour');
});
afterAll(async () => {
  // When the preparation failed halfway, some of these are still undefined. Without the question
  // marks the clean-up would throw here and leave the folder behind.
  await application?.quit();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});

test('a script reads health, mail, window and console, and hears a new letter', async () => {
  // Mail shows before the engine has heard of its accounts.
  await until('the engine runs', async () => (await ask('GET /health'))['accounts'].engine === 1);
  const health = await ask('GET /health');
  assert.deepEqual([health['engine'].phase, health['reader'].isLive, health['accounts'].engine], ['running', true, 1]);
  const { headers } = await ask(`GET /reader/search?accountId=${ACCOUNT}&q=harbour`);
  // Its text comes after its first lines.
  await until('the letter can be read', async () => {
    const { messages } = await ask(`GET /reader/thread/${encodeURIComponent(headers[0].thread_id)}`);
    return /All about Harbour/.test(JSON.stringify(messages));
  });
  assert.equal((await ask('GET /ui/state'))['state'].accountCount, 1);
  const { path, width } = await ask('GET /debug/screenshot');
  // The answer names a file instead of carrying the picture, so the file itself is measured.
  assert.ok(width > 500 && statSync(path).size > 10_000);

  const { port, token } = found();
  // Listening begins before the letter is delivered. In the other order its event could pass
  // before anyone hears it, and the loop below would wait for nothing.
  const stream = await fetch(`http://127.0.0.1:${port}/events`, { headers: { authorization: `Bearer ${token}` } });
  await server.deliver('nora', letter('Oars'));
  let heard = '';
  for await (const piece of stream.body!.pipeThrough(new TextDecoderStream())) {
    // A piece can end in the middle of an event's name, so the search runs over everything heard
    // so far. Leaving the loop also cancels the stream.
    heard += piece;
    if (/event: delta/.test(heard)) break;
  }
  answers += heard;
});

test('code runs beside the page, never within it, and one without end is ended there too', async () => {
  const run = async (code: string) => ask('POST /debug/eval', { code });
  assert.equal((await run('document.body.innerText'))['result'].includes('Harbour'), true);
  await application.evaluate('globalThis.own = 1');
  // The code sees the same document, as the line with innerText proves, but has globals of its
  // own: neither the page's variable nor its bridge exists there.
  assert.equal((await run('[typeof own, typeof tavren].join()'))['result'], 'undefined,undefined');
  assert.equal((await run('for (;;);'))['detail'], 'eval_timeout');
  // The page can answer this only if its thread is free again after the endless loop.
  await application.until('1 + 1');

  // One that only waits must not end what the page itself does at that moment.
  await application.evaluate(`globalThis.turns = 0;
    (function turn() { turns++; for (const end = performance.now() + 8; performance.now() < end; ); if (turns > 0) setTimeout(turn, 4); })()`);
  assert.equal((await run('new Promise(() => {})'))['detail'], 'eval_timeout');
  // Counted after the timeout, so the next wait proves that the page's own timer loop survived:
  // with 40 turns here, it must get beyond 45.
  const turns = await application.evaluate<number>('turns');
  await application.until(`turns > ${turns + 5}`);
  // Adding one to minus infinity changes nothing, so the next turn fails its test for more than
  // zero and sets no further timer.
  await application.evaluate('turns = -Infinity');
});

test('mail is archived only after a yes in the program’s own window, and the same is not asked twice', async () => {
  const { headers } = await ask(`GET /reader/threads?accountId=${ACCOUNT}&folder=inbox`);
  const { messages } = await ask(`GET /reader/thread/${encodeURIComponent(headers.at(-1).thread_id)}`);
  const request = { tool: 'mail_archive', args: { account_id: ACCOUNT, message_id: messages[0].message_id } };
  // Not awaited, because the answer comes only after the dialog has been answered, further down.
  // Waiting here would block the test.
  const archiving = ask('POST /mail/act', request);
  await application.untilAsked(/Harbour/);
  // The same request is refused at once while the first one still waits for its yes, so no second
  // question is opened for it.
  assert.equal((await ask('POST /mail/act', request))['error'], 'duplicate_in_flight');
  await application.act({ do: 'answerDialog', button: 'Confirm' });
  assert.equal((await archiving)['ok'], true);
});

test('outside automation learns whether the program can act', async () => {
  const access = await application.evaluate<AgentTokenResult>(`tavren.settings.agentAccess.enable()`);
  // Whoever may have pictures of the window could read the token there.
  assert.ok(!access.ok && /diagnostics/.test(access.error));
  // Nor does anything leave that no question of the main process would stop.
  const sent = await application.evaluate<object>(`tavren.settings.domainSend.send({ accountId: '${ACCOUNT}' })`);
  assert.match(JSON.stringify(sent), /Nothing was sent: while diagnostics/);
  // What such code changed in a mailbox would outlast the diagnostics.
  for (const change of [`add({})`, `update({})`, `remove('${ACCOUNT}')`]) {
    const { ok, error } = await application.evaluate<{ ok: boolean; error: string }>(`tavren.accounts.${change}`);
    assert.ok(!ok && /mailboxes stay as they are/.test(error), change);
  }
  const emptying = { command: 'execute_task', request_id: 1, account_id: ACCOUNT, task: { op: 'empty_trash' } };
  const deleted = await application.evaluate<object>(`tavren.live.executeTask(${JSON.stringify(emptying)})`);
  assert.match(JSON.stringify(deleted), /the trash is not emptied/);
  await application.quit();
  // The same profile without switches: what was refused above is granted now, which ties the
  // refusal to the diagnostics and not to the account.
  await open({});
  const granted = await application.evaluate<AgentTokenResult>(`tavren.settings.agentAccess.enable()`);
  assert.ok(granted.ok);
  const { token, status } = granted;
  const health = () => callAgentPort(status.listeningPort, 'GET /status/health', { token });
  await until('it is healthy', async () => (await health()).body['status'] === 'healthy');
  assert.deepEqual((await health()).body['reasons'], []);
});

test('a start without the switches finds what a killed one left behind, and takes it away', async () => {
  // The test before left a program running without switches, so no file may be there. These tests
  // build on each other and must run in this order.
  assert.equal(existsSync(handshake()), false);
  await application.quit();
  await open({ TAVREN_MAIL_DIAG: '1' });
  assert.equal((await ask('GET /debug/console'))['error'], 'capability_disabled');
  assert.equal((await ask('POST /mail/act', { tool: 'mail_flag' }))['error'], 'capability_disabled');
  // Taken before the kill, because the next start removes the file, and the logs are searched for
  // this token afterwards.
  const { token } = found();
  // SIGKILL can't be caught, so the program has no chance to remove its file as it does when it
  // quits.
  application.process.kill('SIGKILL');
  await until('it has ended', () => application.process.signalCode !== null);
  assert.equal(existsSync(handshake()), true);
  await open({});
  assert.equal(existsSync(handshake()), false);

  const logs = join(profile(), 'logs');
  // Without a log folder the text stays empty and the search below passes, as nothing was written.
  const text = existsSync(logs)
    ? readdirSync(logs)
        .map((name) => readFileSync(join(logs, name), 'utf8'))
        .join('')
    : '';
  for (const secret of [token, NORA.password, NORA.email, 'Harbour']) assert.ok(!text.includes(secret), secret);
  assert.ok(!answers.includes(NORA.password));
});
