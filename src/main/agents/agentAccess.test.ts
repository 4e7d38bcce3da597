/*
 * Drives agent access end to end, over real loopback sockets and real files in a temporary folder,
 * with mail tools that are faked. `start` builds a runtime on a `Computer`, and handing that
 * computer to a second `start` plays a restart of the program. The tests turn access on to get a
 * token, call the port with it, change something while calls are idle or under way, and then
 * compare the answers, the tool runs and what the log kept. The token store and the text
 * comparison are tested directly, without a runtime.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import {
  AGENT_ACCESS_DEFAULTS,
  sanitizeAgentAccess,
  type AgentAccessSettings,
} from '../../shared/settings/settingsFields.ts';
import type { MailToolRequest } from '../auth/toolRequest.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import {
  AGENT_ACCESS_BIND_FAILED_ERROR,
  AGENT_ACCESS_PERSIST_FAILED_ERROR,
  AgentAccessRuntime,
  type AgentAccessPorts,
} from './agentAccessRuntime.ts';
import { createAgentJournals } from './agentJournals.ts';
import {
  AGENT_TOKEN_MAX_AGE_MS,
  AGENT_TOKEN_NO_ENCRYPTION_ERROR,
  AgentTokenStore,
  constantTimeEqual,
} from './agentTokenStore.ts';
import { createAssistantRecord } from './assistantRecord.ts';
import { defaultAgentBind } from './loopbackServer.ts';
import { callAgentPort, type AgentCall } from './trialAgent.ts';

/**
 * `start` adds to this and the hook below empties it. `splice(0)` takes the runtimes out while
 * handing them over, so the next test does not stop them a second time.
 */
const running: AgentAccessRuntime[] = [];
afterEach(() => {
  for (const access of running.splice(0)) access.stop();
});

/**
 * Port 0 lets the system choose. The server is closed before the number is returned, so the port
 * is free at that moment but not reserved: another process could still take it.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((listening) => server.once('listening', listening));
  const { port } = server.address() as AddressInfo;
  await new Promise((closed) => server.close(closed));
  return port;
}

/**
 * What outlives a runtime: the folder with its files, the cipher that can read them, and the
 * settings as last written.
 */
interface Computer {
  folder: string;
  cipher: ReturnType<typeof createFakeCipher>;
  stored: AgentAccessSettings;
}

/** `computer` is that of an earlier start. */
async function start(ports: Partial<AgentAccessPorts> = {}, computer?: Computer) {
  // Without a computer this is a first start: an empty folder, and the default settings on a port
  // that was just free, so that tests do not meet on the default one.
  const { folder, cipher, stored }: Computer = computer ?? {
    folder: mkdtempSync(join(tmpdir(), 'access-')),
    cipher: createFakeCipher(),
    stored: { ...AGENT_ACCESS_DEFAULTS, port: await freePort() },
  };
  // A copy, so settings written by this runtime do not reach the object of an earlier start. The
  // folder and the cipher stay shared.
  const here: Computer = { folder, cipher, stored };
  const runs: MailToolRequest[] = [];
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const tokens = new AgentTokenStore(folder, cipher);
  const journals = createAgentJournals({ path: tokens.sendJournalPath(), log });
  const access = new AgentAccessRuntime({
    readSettings: () => here.stored,
    // Replaces `stored` on `here` and returns the new value. A test that holds `computer`
    // therefore sees the settings as they are now, not as they were at the start.
    writeSettings: (next) => (here.stored = sanitizeAgentAccess(next)),
    tokens,
    journals,
    // Like a wait for a code, and like a question: it lasts until it is ended.
    mail: () => ({
      async execute(request) {
        // Noted before any waiting, so `isRunning` can tell that a tool has begun although it has
        // not answered.
        runs.push(request);
        const { id, correlation_id, tool_use_id, tool, signal } = request;
        const isLong = tool === 'mail_wait_for_otp' || tool === 'mail_send_draft';
        // Ends only through the abort event. A long call whose signal never fires stays open,
        // which is what lets a test change access in the middle of it.
        if (isLong) await new Promise((ended) => signal?.addEventListener('abort', ended));
        const result = isLong ? { success: false, error: 'nobody said yes' } : { success: true };
        // The code is in the output even when the call failed, so a test can show that it does not
        // reach a caller who lost access.
        return { request_id: id, correlation_id, tool_use_id, tool, output: '{"code":"123456"}', ...result };
      },
    }),
    appVersion: '1.2.3',
    log,
    ...ports,
  });
  running.push(access);
  // After a stop there is no listening port. The stored one is called instead, and the refused
  // connection shows that nothing listens there.
  const call = (token: string, route = 'GET /health', details: AgentCall = {}) =>
    callAgentPort(access.listeningPort ?? here.stored.port, route, { token, ...details });
  // Yields to the event loop between looks, since the calls arrive over sockets. `count` is the
  // total since the start, not since the last wait. If it is never reached, only the time limit of
  // the test ends this.
  const isRunning = async (count: number) => {
    while (runs.length < count) await new Promise(setImmediate);
  };
  return { access, call, computer: here, journals, runs, lines, isRunning };
}

/**
 * Fails with the whole result as its message, so a refused `enable` shows its error and not just a
 * missing token.
 */
async function tokenOf(answer: ReturnType<AgentAccessRuntime['enable']>): Promise<string> {
  const result = await answer;
  assert.ok(result.ok, JSON.stringify(result));
  return result.token;
}

test('a token opens until it is too old, replaced or taken back, and lies nowhere in the clear', () => {
  const folder = mkdtempSync(join(tmpdir(), 'token-'));
  const cipher = createFakeCipher();
  let now = Date.UTC(2030, 0, 7);
  const tokens = new AgentTokenStore(folder, cipher, () => now);
  const first = tokens.mint();
  assert.ok(first.ok);
  const { token, ref } = first;
  // Seven candidates, of which only the first is the token: the rest are empty, cut short,
  // lengthened, doubled, or the reference that may be shown. One `user` must remain after the
  // filter.
  const presented = [token, '', 'x', token.slice(0, -1), `${token}x`, token + token, ref];
  assert.deepEqual(presented.map((one) => tokens.verify(one)).filter(Boolean), ['user']);
  assert.equal(tokens.verify(token), 'user');
  assert.match(token, /^[\w-]{43}$/);
  assert.ok(!readFileSync(tokens.filePath, 'utf8').includes(token));
  assert.deepEqual([tokens.activeRef(), tokens.activeExpiry()], [ref, now + AGENT_TOKEN_MAX_AGE_MS]);

  const second = tokens.mint();
  assert.ok(second.ok && second.ref !== ref);
  assert.deepEqual([tokens.verify(token), tokens.verify(second.token)], [null, 'user']);
  // A mint that fails must leave the token before it in force, so the second one still opens.
  cipher.isAvailable = false;
  assert.deepEqual(tokens.mint(), { ok: false, error: AGENT_TOKEN_NO_ENCRYPTION_ERROR });
  assert.equal(tokens.verify(second.token), 'user');
  // The limit itself is already too old: a token minted at `now` opens until `now +
  // AGENT_TOKEN_MAX_AGE_MS - 1`.
  now += AGENT_TOKEN_MAX_AGE_MS;
  assert.equal(tokens.verify(second.token), null);

  // One millisecond back, the second token would be young enough again. The null that follows thus
  // comes from the damaged file and not from its age.
  now -= 1;
  writeFileSync(tokens.filePath, 'not json at all');
  assert.deepEqual([tokens.verify(second.token), tokens.hasToken()], [null, false]);
  cipher.isAvailable = true;
  assert.ok(tokens.mint().ok, 'a damaged file keeps nobody from a new token');
  tokens.revokeAll();
  assert.deepEqual(readdirSync(folder), []);
});

test('texts are equal only when they are the same', () => {
  // Compares 49 pairs, among them prefixes, texts that differ only in the last letter, and one
  // text that is another repeated, where a comparison that wraps round or stops early would go
  // wrong.
  const texts = ['', 'a', 'ab', 'abc', 'abd', 'aaa', 'aaaaaa'];
  for (const a of texts) for (const b of texts) assert.equal(constantTimeEqual(a, b), a === b, `${a} ${b}`);
});

test('on, started again, with a new token, on another port, off', async () => {
  const first = await start();
  const { computer } = first;
  assert.equal((await first.access.syncFromSettings()).listeningPort, null);
  const { port } = computer.stored;
  const token = await tokenOf(first.access.enable());
  assert.deepEqual([computer.stored.enabled, first.access.listeningPort], [true, port]);
  assert.ok(!JSON.stringify([computer.stored, first.access.status()]).includes(token));
  // Stopping is not turning off: `enabled` stays true in the stored settings, so the next start
  // listens again from `syncFromSettings` alone, with the same token.
  first.access.stop();
  await assert.rejects(first.call(token), { code: 'ECONNREFUSED' });

  const { access, call } = await start({}, computer);
  await access.syncFromSettings();
  assert.equal((await call(token)).status, 200);
  const next = await tokenOf(access.regenerateToken());
  assert.deepEqual([(await call(token)).status, (await call(next)).status, access.listeningPort], [401, 200, port]);

  // Moving keeps the token. Only the address changes, and the old port must be closed afterwards.
  const { port: other } = await access.setPort(await freePort());
  assert.deepEqual([access.listeningPort, (await call(next)).status], [other, 200]);
  await assert.rejects(callAgentPort(port, 'GET /health'), { code: 'ECONNREFUSED' });

  const off = await access.disable();
  assert.deepEqual([off.enabled, off.listeningPort, off.tokenRef, off.tokenExpiresAt], [false, null, null, null]);
  await assert.rejects(call(next), { code: 'ECONNREFUSED' });
  const refused = await access.regenerateToken();
  assert.equal(!refused.ok && refused.error, 'Agent access is off — turn it on to mint a token.');
  const log = await access.auditLog({});
  // This entry comes from the call made above with the replaced token, which was answered with
  // 401.
  assert.ok(log.ok && log.entries.some((entry) => entry.kind === 'request' && entry.outcome === 'unauthorized'));
  assert.ok(!JSON.stringify(log).includes(token));
});

test('a new token ends what was begun with the old one: a wait answers nothing, a body that still arrives runs nothing', async () => {
  const { access, call, runs, isRunning } = await start();
  const old = await tokenOf(access.enable());
  const waiting = call(old, 'POST /mail/wait_for_otp', { body: {} });
  await isRunning(1);
  const half = connect(access.listeningPort ?? 0, '127.0.0.1');
  const head = [
    'POST /mail/archive HTTP/1.1',
    `Host: 127.0.0.1:${access.listeningPort}`,
    `Authorization: Bearer ${old}`,
  ];
  // The empty element makes the blank line that ends the head. Two bytes are announced and one is
  // sent, so the request hangs with a head that carried the old token while it was valid.
  half.write([...head, 'Content-Length: 2', '', '{'].join('\r\n'));
  // Its head has been read once a later call is answered.
  assert.equal((await call(old)).status, 200);

  const next = await tokenOf(access.regenerateToken());
  const { status, body } = await waiting;
  assert.deepEqual([status, JSON.stringify(body).includes('123456')], [401, false]);
  half.write('}');
  const [answer] = (await new Promise((heard) => half.once('data', (...data) => heard(data)))) as Buffer[];
  assert.match(String(answer), /^HTTP\/1.1 401 /);
  // The one run is the wait. The archive request got its last byte after the token was replaced,
  // and must not have reached the tool.
  assert.equal(runs.length, 1);
  const log = await access.auditLog({ tool: 'mail_wait_for_otp' });
  assert.match(JSON.stringify(log), /"refused"/);
  assert.equal((await call(next, 'POST /mail/archive', { body: {} })).status, 200);
  half.destroy();
});

test('access that is turned off, or moves, in the middle of a question leaves journals that open again', async () => {
  const { access, call, lines, isRunning, computer } = await start();
  const token = await tokenOf(access.enable());
  // Both ways to break off run on the same runtime. After the first, `call` follows the access to
  // its new port, and `index + 1` counts the run of the first question too.
  for (const [index, end] of [() => access.setPort(computer.stored.port + 1), () => access.disable()].entries()) {
    const asking = call(token, 'POST /mail/send_draft', { body: { account_id: 'ann', draft_id: `d${index}` } });
    // Attached before the end is brought about, so that the broken connection is not reported as
    // an unhandled rejection.
    const hasNoAnswer = assert.rejects(asking);
    await isRunning(index + 1);
    await end();
    await hasNoAnswer;
  }
  const again = await start({}, computer);
  const next = await tokenOf(again.access.enable());
  const { body } = await again.call(next, 'GET /mail/send_receipts');
  const outcomes = (body['receipts'] as { outcome: string }[]).map(({ outcome }) => outcome);
  // Each question has its start and its outcome, in the order asked: `d0` by the move, `d1` by
  // turning off.
  assert.deepEqual(outcomes, ['started', 'refused', 'started', 'refused']);
  assert.equal((await again.call(next, 'GET /audit/actions')).status, 200);
  assert.deepEqual(
    [...lines, ...again.lines].filter((line) => line.includes('journal')),
    [],
  );
});

test('with a log that somebody has changed nothing runs, the user is told, and can begin a new one', async () => {
  const { access, call, computer, journals, runs } = await start();
  const file = join(computer.folder, 'tavren-mail-agent-sends.jsonl.actions');
  // An outcome without a `started` row of the same id. The file has no damage that could explain
  // it, so opening the log throws.
  const forged = { id: 'x', at: 1, actor: 'y', tool: 'mail_move', accountId: null, targetId: null, outcome: 'ok' };
  writeFileSync(file, `${JSON.stringify(forged)}\n`);
  const token = await tokenOf(access.enable());
  const archive = () => call(token, 'POST /mail/archive', { body: { message_id: 'm1' } });
  const record = createAssistantRecord(journals, () => {});
  const request = {
    id: 'r',
    correlation_id: 'c',
    tool_use_id: 't',
    surface: 'mail',
    expires_at: '',
    args: {},
  } as const;
  const done = { request_id: 'r', correlation_id: 'c', tool_use_id: 't', success: true, output: '{}' };
  // Goes through the assistant's record and not the port, but on the same journals, so both meet
  // the same fault.
  const assist = (tool: string, id = 'r') => record({ ...request, id, tool }, async () => ({ ...done, tool }));

  assert.deepEqual([(await archive()).status, runs.length], [503, 0]);
  assert.match(String((await assist('mail_move')).error), /can’t be written; nothing was done/);
  // A search is let through while the log is unusable; a move is not.
  assert.equal((await assist('mail_search')).success, true);
  assert.match(access.status().logFault ?? '', /orphan outcome/);

  assert.equal((await access.beginNewLog()).logFault, null);
  assert.deepEqual([(await archive()).status, (await assist('mail_move')).success], [200, true]);
  // Leaves no action in the log: the list expected below has no `mail_search`.
  await assist('mail_search');
  // The id makes the difference here: with `diag-1` the scope is recorded as `diagnostics`, with
  // `r` as `assistant`.
  await assist('mail_flag', 'diag-1');
  const log = await access.auditLog({});
  const actions = log.ok ? log.entries.filter((entry) => entry.kind === 'action') : [];
  assert.deepEqual(
    actions.map(({ tool, scope, outcome }) => [tool, scope, outcome].join(' ')),
    ['mail_archive user', 'mail_move assistant', 'mail_flag diagnostics'].flatMap((act) => [
      `${act} started`,
      `${act} ok`,
    ]),
  );
  // The refused log is set aside under another name, with the forged row still in it.
  const kept = readdirSync(computer.folder).find((name) => name.includes('.actions.unusable-'));
  assert.match(readFileSync(join(computer.folder, kept!), 'utf8'), /"id":"x"/);
});

const FAILURES: [name: string, ports: (computer: Computer) => Partial<AgentAccessPorts>, error: string][] = [
  [
    'without a keychain',
    ({ cipher }) => {
      // Changes the cipher that the computer shares, so the runtime started next on that computer
      // meets it.
      cipher.isAvailable = false;
      return {};
    },
    AGENT_TOKEN_NO_ENCRYPTION_ERROR,
  ],
  [
    'with settings that keep nothing',
    () => ({ writeSettings: () => AGENT_ACCESS_DEFAULTS }),
    AGENT_ACCESS_PERSIST_FAILED_ERROR,
  ],
  ['without a free port', () => ({ bind: () => Promise.reject(new Error('EACCES')) }), AGENT_ACCESS_BIND_FAILED_ERROR],
];

for (const [name, portsOf, error] of FAILURES) {
  test(`${name} access stays off, and there is no token`, async () => {
    // This first start only provides the computer; the failing ports go to the second.
    const { computer } = await start();
    const { access } = await start(portsOf(computer), computer);
    const result = await access.enable();
    assert.deepEqual([!result.ok && result.error, result.status?.enabled, access.listening], [error, false, false]);
    assert.ok(!readdirSync(computer.folder).some((file) => file.includes('token')));
  });
}

test('where another program holds the port, the status names both', async () => {
  const { access, computer } = await start();
  const { port } = computer.stored;
  // Takes the port after `start` has chosen it and before access is turned on.
  const other = createServer().listen(port, '127.0.0.1');
  await new Promise((listening) => other.once('listening', listening));
  await tokenOf(access.enable());
  const status = access.status();
  // `port` stays the one that was wished for; `listeningPort` tells where access really is.
  assert.equal(status.port, port);
  assert.equal(status.collisionMessage, `using ${status.listeningPort} — ${port} was busy`);
  other.close();
});

test('a quit while access is being turned on leaves nothing that listens', async () => {
  const { access, computer } = await start({
    async bind(...wanted) {
      const server = await defaultAgentBind(...wanted);
      // Stops between the moment the server listens and the moment `enable` gets hold of it. The
      // late server must still be closed, and the settings must not say that access is on.
      access.stop();
      return server;
    },
  });
  const result = await access.enable();
  assert.deepEqual([access.listening, result.ok, computer.stored.enabled], [false, false, false]);
  await assert.rejects(callAgentPort(computer.stored.port, 'GET /health'), { code: 'ECONNREFUSED' });
});
