/*
 * Runs whole planes over real HTTP on the loopback address and checks what an agent, a web page,
 * another user or a silent program gets. `start` builds each plane from journals in a fresh folder
 * and a fake mail runner, and hands back what the tests compare: requests that reached the runner,
 * tokens that were looked at, and log lines. Calls go through `callAgentPort`, which can send
 * headers and paths that `fetch` would change or forbid. The test of the slowdown brings its own
 * clock and decides itself when a wait ends.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { connect, createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, test } from 'vitest';
import type { MailToolRequest, MailToolResult } from '../auth/toolRequest.ts';
import { AgentActionJournal } from './actionJournal.ts';
import { AgentSendJournal } from './sendJournal.ts';
import { AGENT_AUTH_BACKOFF_AFTER } from './strangers.ts';
import { callAgentPort, type AgentCall } from './trialAgent.ts';
import { maybeStartUserAgentPlane, UserAgentPlane, type UserAgentPlaneOptions } from './userAgentPlane.ts';

/**
 * The prefix is there to be searched for: tests look for `Tk-` in answers and in the log, where it
 * must not turn up.
 */
const TOKEN = 'Tk-'.padEnd(43, 'x');
/**
 * What the journals name as the actor in place of the token.
 */
const REF = 'agent-token:0123456789abcdef';
const DRAFT = { account_id: 'ann', draft_id: 'd1' };
const ENVELOPE = {
  from: 'ann@example.org',
  to: ['bob@example.org'],
  cc: [],
  bcc: [],
  subject: 'Lunch',
  messageId: '<1@example.org>',
  date: null,
  sizeBytes: 9,
  sha256: 'a'.repeat(64),
  attachments: [],
};

const breakOff = (): never => {
  throw new Error('broken off');
};

const planes: UserAgentPlane[] = [];
// `splice(0)` empties the list as it is read, so no plane is carried into the next test. Some
// tests have already stopped their own by then; a second `stop` finds no server and does no harm.
afterEach(() => {
  for (const plane of planes.splice(0)) plane.stop();
});

/**
 * Returns just what differs from a plain success with the output `{}`.
 */
type Execute = (request: MailToolRequest) => Partial<MailToolResult>;

/**
 * Every part can be replaced, because `others` is spread last. An explicit `null` therefore takes
 * a journal or the mail away, which leaving the option out would not do.
 */
async function start(options: Partial<UserAgentPlaneOptions> & { execute?: Execute } = {}) {
  const { execute = () => ({}), ...others } = options;
  const folder = mkdtempSync(join(tmpdir(), 'plane-'));
  const log = join(folder, 'actions');
  const runs: MailToolRequest[] = [];
  const tokens: string[] = [];
  const lines: string[] = [];
  const plane = await maybeStartUserAgentPlane({
    settings: { enabled: true, port: 17_326, tokenRef: REF },
    verifyToken(presented) {
      // Noted before it is compared, so a test can tell a refusal that came before the token check
      // from one that came out of it.
      tokens.push(presented);
      return presented === TOKEN ? 'user' : null;
    },
    mail: {
      async execute(request) {
        // Noted before `execute` runs, so a tool that throws still counts as a run.
        runs.push(request);
        const { id, correlation_id, tool_use_id, tool } = request;
        const answer = { request_id: id, correlation_id, tool_use_id, tool, success: true, output: '{}' };
        return { ...answer, ...execute(request) };
      },
    },
    sendJournal: new AgentSendJournal(join(folder, 'sends')),
    actionJournal: await AgentActionJournal.open(log),
    appVersion: '1.2.3',
    log: (line) => lines.push(line),
    ...others,
  });
  assert.ok(plane);
  planes.push(plane);
  const call = (route: string, details: AgentCall = {}) =>
    callAgentPort(plane.port, route, { token: TOKEN, ...details });
  return { plane, call, runs, tokens, lines, log };
}

test('off: nothing listens, and nobody asks for a token', async () => {
  const off = {
    settings: { enabled: false, port: 17_326, tokenRef: null },
    // Failing stubs: if the switched-off plane so much as looked at a token or tried a port, the
    // test would end here.
    verifyToken: () => assert.fail(),
    mail: null,
    appVersion: '1',
    bind: () => assert.fail(),
  };
  assert.equal(await maybeStartUserAgentPlane(off), null);
  // The helper above never makes a plane when access is off, so `start` has to be shown to hold
  // back by itself too.
  const plane = new UserAgentPlane(off);
  assert.deepEqual([await plane.start(), plane.port, plane.listening], [false, null, false]);
});

/**
 * Valid JSON, so that its size is the one thing wrong with it.
 */
const tooLarge = JSON.stringify({ q: 'x'.repeat(300_000) });
/**
 * Each row is one call with a single thing wrong. `headers` replaces what `callAgentPort` would
 * send, and `undefined` takes a header away; a body given as text goes out unchanged, which is how
 * half an object gets to the parser.
 */
const REFUSALS: [name: string, route: string, call: AgentCall, status: number, error: string][] = [
  ['a web page with the token', 'GET /health', { headers: { origin: 'null' } }, 403, 'forbidden_origin'],
  ['a name that leads here', 'GET /health', { headers: { host: 'evil.example:17326' } }, 403, 'forbidden_host'],
  ['localhost', 'GET /health', { headers: { host: 'localhost:17326' } }, 403, 'forbidden_host'],
  ['another port', 'GET /health', { headers: { host: '127.0.0.1:1' } }, 403, 'forbidden_host'],
  ['no host', 'GET /health', { headers: { host: undefined } }, 403, 'forbidden_host'],
  ['a wrong token', 'GET /health', { token: 'x'.repeat(43) }, 401, 'unauthorized'],
  ['no token', 'GET /health', { headers: { authorization: undefined } }, 401, 'unauthorized'],
  ['a path that is not there', 'POST /engine/command', { body: {} }, 404, 'not_found'],
  ['a path with more', 'GET /health/', {}, 404, 'not_found'],
  ['a way round', 'GET /mail/../health', {}, 404, 'not_found'],
  ['another method', 'GET /mail/search', {}, 404, 'not_found'],
  ['what a browser asks first', 'OPTIONS /health', {}, 404, 'not_found'],
  ['a body of 300 KB', 'POST /mail/search', { body: tooLarge }, 413, 'body_too_large'],
  ['a list', 'POST /mail/search', { body: [1] }, 400, 'bad_request'],
  ['half an object', 'POST /mail/search', { body: '{"q":' }, 400, 'bad_request'],
  ['a line break', 'POST /mail/send_draft', { body: { ...DRAFT, draft_id: 'd\n1' } }, 400, 'bad_request'],
  ['no account', 'POST /mail/send_draft', { body: { draft_id: 'd1' } }, 400, 'bad_request'],
  ['no send id', 'POST /mail/send_domain', { body: {} }, 400, 'bad_request'],
  ['a time before all times', 'GET /audit/log?since=-1', {}, 400, 'bad_request'],
  ['no health read', 'GET /status/health', {}, 503, 'health_unavailable'],
];

test('whatever is wrong gets a status and a sentence, runs nothing, and tells no web page', async () => {
  for (const [name, route, details, status, error] of REFUSALS) {
    // A new plane for each row, since failed callers are counted and later rows would otherwise
    // meet the slowdown.
    const { plane, call, runs, tokens } = await start();
    const answer = await call(route, details);
    assert.deepEqual([answer.status, answer.body['error'], runs.length], [status, error, 0], name);
    assert.match(String(answer.body['message']), /\w+ \w+/, name);
    assert.deepEqual(
      Object.keys(answer.headers).filter((header) => header.startsWith('access-control')),
      [],
    );
    // Origin, host and user are checked before the token, so a 403 leaves the list empty. The row
    // without a token has `headers` set and presents none, so it expects 0 as well; the others got
    // as far as one look.
    assert.equal(tokens.length, status === 403 || details.headers ? 0 : 1, name);
    // A refusal leaves the plane working for the next valid call.
    assert.equal((await call('GET /health')).status, 200, name);
    plane.stop();
  }
});

// Running a program under another user id takes root. Where `getuid` doesn't exist the comparison
// is with `undefined`, and the test is skipped too.
test.skipIf(process.getuid?.() !== 0)('another user of the computer gets nothing, even with the token', async () => {
  const { plane, call, runs, tokens } = await start();
  // Written by hand over bash's `/dev/tcp`, so the connection belongs to the bash process and its
  // user. `Connection: close` lets `cat` come to an end after the answer.
  const request = (close: string) => `exec 3<>/dev/tcp/127.0.0.1/${plane.port}
    printf 'POST /mail/archive HTTP/1.1\\r\\nHost: 127.0.0.1:${plane.port}\\r\\nAuthorization: Bearer ${TOKEN}\\r\\nConnection: close\\r\\nContent-Length: 2\\r\\n\\r\\n{}' >&3
    ${close}`;
  const ask = async (uid: number, close: string) =>
    (await promisify(execFile)('bash', ['-c', request(close)], { uid, gid: uid, cwd: '/' })).stdout;
  assert.match(await ask(65_534, 'cat <&3'), /^HTTP\/1.1 403 [^]*"forbidden_user"/);
  // The system soon forgets whose a closed connection was.
  for (let hurried = 0; hurried < 20; hurried += 1) await ask(65_534, 'exec 3>&-');
  // Twenty connections that were closed without reading must not have slowed or stopped the user's
  // own agent.
  assert.equal((await call('GET /health')).status, 200);
  // The one token is that of the health call just made: none of the other user's requests came as
  // far as the check.
  assert.deepEqual([runs.length, tokens.length], [0, 1]);
  // The same request under the uid that runs the test is let in, so it was the user and not the
  // form of the request that was refused.
  assert.match(await ask(0, 'cat <&3'), /^HTTP\/1.1 200 /);
});

test('says who it is and what each route takes, and no more', async () => {
  const { plane, call } = await start();
  const { body } = await call('GET /health');
  assert.deepEqual(Object.keys(body).sort(), ['appVersion', 'ok', 'port', 'routes', 'scope', 'tier']);
  assert.deepEqual([body['scope'], body['port'], body['appVersion']], ['user', plane.port, '1.2.3']);
  // Neither the token nor its reference may show, even to a caller who has the token.
  assert.doesNotMatch(JSON.stringify(body), /agent-token|Tk-/);
  const routes = body['routes'] as { method: string; path: string; takes: object }[];
  // A POST route that lists no arguments would leave an agent guessing how to call it.
  const silent = routes.filter(({ method, takes }) => method === 'POST' && Object.keys(takes).length === 0);
  assert.deepEqual(silent, []);
});

test('the route chooses the tool, and the log has the call, its caller and its end, without its content', async () => {
  const { plane, call, runs, log } = await start({ execute: () => ({ output: '{"found":1}' }) });
  // `tool` in the body names a sending tool on purpose. It is passed on as a plain argument, and
  // the route still decides that a search runs.
  const body = { tool: 'mail_send_draft', q: 'secret plans' };
  const found = await call('POST /mail/search', { body, headers: { 'x-agent-session': 's-1' } });
  assert.deepEqual(found.body, { ok: true, output: '{"found":1}', error: null });
  assert.deepEqual([runs[0]?.tool, runs[0]?.args], ['mail_search_local', body]);
  // Puts a secret in the query and a wrong token in the header; the check at the end looks for
  // both.
  await call('GET /health?token=in-the-address', { token: 'wrong' });
  await call('POST /engine/command');
  const outcomes = plane.recentActivity().map(({ path, scope, outcome }) => [path, scope, outcome]);
  // The wrong token has no scope, since that is set on admission. The unknown path came with a
  // valid one and so has `user`.
  assert.deepEqual(outcomes, [
    ['/mail/search', 'user', 'ok'],
    ['/health', null, 'unauthorized'],
    ['/engine/command', 'user', 'not_found'],
  ]);
  const { body: logged } = await call('GET /audit/log?tool=mail_search_local');
  const entries = (logged['entries'] as Record<string, unknown>[]).map(({ kind, actor, outcome, sessionId }) => [
    kind,
    actor,
    outcome,
    sessionId,
  ]);
  // One call leaves three entries: the action's beginning, its end, and the request itself. The
  // reading of the log is not among them, as it is recorded after its answer has been put
  // together.
  assert.deepEqual(entries, [
    ['action', REF, 'started', 's-1'],
    ['action', REF, 'ok', 's-1'],
    ['request', REF, 'ok', 's-1'],
  ]);
  assert.doesNotMatch(
    readFileSync(log, 'utf8') + JSON.stringify(plane.recentActivity()),
    /secret plans|wrong|in-the-address|Tk-/,
  );
});

const declined = { success: false, error: 'mail_send_draft: explicit user confirmation required' };
/**
 * The columns after the tool's behaviour are the status of the first answer, the receipt that
 * follows `started`, and what a second try gets: an error code, or 200 when the tool may run
 * again.
 */
const SENDS: [name: string, execute: Execute, status: number, receipt: string, again: string | number][] = [
  ['sent', () => ({ output: JSON.stringify({ envelope: ENVELOPE }) }), 200, 'sent', 'already_sent'],
  ['declined', () => declined, 200, 'refused', 200],
  ['without an outcome', () => ({ success: false, error: 'send outcome unknown' }), 200, 'unknown', 'outcome_unknown'],
  ['broken off', breakOff, 500, 'unknown', 'outcome_unknown'],
];

for (const [name, execute, status, receipt, again] of SENDS) {
  test(`a send that was ${name} leaves its receipt, and what may have left is never sent again`, async () => {
    const { call, runs } = await start({ execute });
    const first = await call('POST /mail/send_draft', { body: DRAFT });
    const { body } = await call('GET /mail/send_receipts');
    const outcomes = (body['receipts'] as { outcome: string }[]).map(({ outcome }) => outcome);
    // The receipt of a send has two entries, one from the claim before the tool ran and one from
    // its end.
    assert.deepEqual([first.status, outcomes], [status, ['started', receipt]]);
    const second = await call('POST /mail/send_draft', { body: DRAFT });
    // After a refusal the second try reaches the tool, which declines again: two runs and the
    // tool's own error. In the other rows the claim is turned down, so the count stays at one.
    assert.deepEqual([second.body['error'] ?? null, runs.length], again === 200 ? [declined.error, 2] : [again, 1]);
    const { body: log } = await call('GET /audit/log');
    const envelopes = (log['entries'] as { kind: string }[]).filter(({ kind }) => kind === 'envelope');
    // Just a send that succeeded has its envelope in the log; a declined one has none, though it
    // ran twice.
    assert.equal(envelopes.length, receipt === 'sent' ? 1 : 0);
  });
}

test('a log that can’t be written any more: nothing runs, and what has just run is not called done', async () => {
  const health = async () => ({ status: 'healthy' as const, reasons: [] });
  // A folder in the place of the file makes writing fail for root as well, whom file permissions
  // would not stop.
  const breakLog = () => {
    rmSync(log);
    mkdirSync(log);
  };
  const { call, runs, log } = await start({
    health,
    // The log breaks while the tool runs, so its beginning was still written and its end can't be.
    execute() {
      breakLog();
      return {};
    },
  });
  assert.equal((await call('GET /status/health')).body['status'], 'healthy');
  const during = await call('POST /mail/archive', { body: { message_id: 'm1' } });
  const after = await call('POST /mail/archive', { body: { message_id: 'm2' } });
  const send = await call('POST /mail/send_draft', { body: DRAFT });
  // The first call has run and must not be told that nothing was done, hence `outcome_unknown`.
  // The other two fail at the beginning of the log entry and never reach the tool.
  assert.deepEqual(
    [during, after, send].map(({ status, body }) => [status, body['error']]),
    [
      [503, 'outcome_unknown'],
      [503, 'mail_unavailable'],
      [503, 'mail_unavailable'],
    ],
  );
  assert.equal(runs.length, 1);
  const { body } = await call('GET /status/health');
  // The health read itself still says healthy; the plane lowers that because its own request
  // entries were lost.
  assert.deepEqual([body['status'], body['reasons']], ['degraded', ['audit_request_write_failed']]);
  const { body: receipts } = await call('GET /mail/send_receipts');
  // The send had already claimed its receipt when the log failed, and the claim was closed as
  // `refused`. The send journal is a separate file and still works.
  assert.match(JSON.stringify(receipts), /"refused"/);
});

test('without a part that it needs, a route says so', async () => {
  const cases: [Partial<UserAgentPlaneOptions>, string][] = [
    [{ mail: null }, 'POST /mail/archive'],
    [{ actionJournal: null }, 'POST /mail/mark_read'],
    [{ actionJournal: null }, 'GET /audit/log'],
    [{ sendJournal: null }, 'POST /mail/send_draft'],
    [{ sendJournal: null }, 'GET /mail/send_receipts'],
  ];
  for (const [missing, route] of cases) {
    const { plane, call, runs } = await start(missing);
    const { status, body } = await call(route, route.startsWith('POST') ? { body: DRAFT } : {});
    // The same status and code whichever part is missing, and in no case does a tool run.
    assert.deepEqual([status, body['error'], runs.length], [503, 'mail_unavailable', 0], route);
    plane.stop();
  }
});

test('an unhealthy program answers with a status that tells so', async () => {
  const report = { status: 'unhealthy' as const, reasons: ['engine_unavailable'], accounts: [] };
  const { call } = await start({ health: async () => report });
  const { status, body } = await call('GET /status/health');
  // The answer is a 503, yet it carries the whole report, so a script can go by the status and a
  // person by the reasons.
  assert.deepEqual([status, body], [503, { ...report, plane: { auditWriteFailures: 0 } }]);
});

test('a tool that breaks takes nothing else down', async () => {
  const { call, lines } = await start({ execute: breakOff });
  // This tool sends nothing, so its error leaves `runTool` and becomes a plain `internal`. What
  // was thrown is told to the log alone.
  assert.equal((await call('POST /mail/flag', { body: {} })).body['error'], 'internal');
  assert.equal((await call('GET /health')).status, 200);
  assert.match(lines.at(-1) ?? '', /broken off/);
});

test('hundreds of calls without a token are slowed together, leave a few lines, and slow no agent', async () => {
  let now = Date.UTC(2030, 0, 7, 12);
  let waits: (() => void)[] = [];
  const { plane, call } = await start({
    now: () => now,
    // Waits end when the test says so: each one is put in a list, and calling the entry lets it go
    // on.
    delay: () => new Promise<void>((resolve) => waits.push(resolve)),
  });
  // Mixes two kinds, an empty token and a web page's origin, because both count towards the same
  // slowdown.
  const strange = (count: number) =>
    Array.from({ length: count }, (_, index) =>
      call('GET /health', index % 2 ? { token: '' } : { headers: { origin: 'https://evil.example' } }),
    );
  const rows = () => plane.recentActivity().filter(({ scope }) => scope === null);

  // One short of the threshold, so these are all answered without a wait; otherwise `Promise.all`
  // would hang.
  const few = strange(AGENT_AUTH_BACKOFF_AFTER - 1);
  await Promise.all(few);
  const fifth = call('GET /health', { token: 'x' });
  // `setImmediate` lets the network go on between looks until the call is really being held back.
  while (waits.length === 0) await new Promise(setImmediate);
  // Answered while the stranger still waits, and it also sets the count of failures back, on which
  // the next check relies.
  assert.equal((await call('GET /health')).status, 200);
  waits.splice(0).forEach((end) => end());
  assert.equal((await fifth).status, 401);
  assert.equal((await call('GET /health', { token: 'x' })).status, 401);
  assert.equal(waits.length, 0, 'one after a valid call is answered at once');
  assert.equal(rows().at(-1)?.outcome, 'auth_backoff');

  const answered: number[] = [];
  for (let minute = 0; minute < 3; minute += 1) {
    const many = Promise.all(strange(100).map(async (answer) => answered.push((await answer).status)));
    for (let valid = 0; valid < 5; valid += 1) assert.equal((await call('GET /health')).status, 200);
    while (answered.length < 100 * (minute + 1)) {
      // A hundred callers share one wait instead of each starting a timer.
      assert.ok(waits.length <= 1);
      waits.splice(0).forEach((end) => end());
      await new Promise(setImmediate);
    }
    await many;
    // Moves the plane's clock on by a minute, so that each round falls into a new one.
    now += 60_000;
  }
  waits = [];
  // The three hundred calls of the loop don't get a row each: all that failed here comes to just
  // two rows more than the threshold.
  assert.equal(rows().length, AGENT_AUTH_BACKOFF_AFTER + 2);
});

// Holds one valid call open while 300 connections say nothing, to show that clearing these away
// spares the one being answered.
test('programs that say nothing keep no agent out, end no call, and are soon gone', async () => {
  const [asked, health] = [Promise.withResolvers<void>(), Promise.withResolvers<{ status: 'healthy'; reasons: [] }>()];
  const { plane, call } = await start({
    health() {
      asked.resolve();
      return health.promise;
    },
  });
  const earlier = call('GET /status/health');
  await asked.promise;
  // `resume` is needed: a socket that nobody reads doesn't get to its end, and `close` would not
  // come.
  const silent = Array.from({ length: 300 }, () => connect(plane.port!, '127.0.0.1').resume());
  // Listens before the connections are awaited, since one that is closed early would otherwise go
  // unnoticed and the test would hang.
  const gone = silent.map((socket) => once(socket, 'close'));
  await Promise.all(silent.map((socket) => once(socket, 'connect')));
  assert.equal((await call('GET /health')).status, 200);
  await Promise.all(gone);
  health.resolve({ status: 'healthy', reasons: [] });
  assert.equal((await earlier).status, 200);
});

test('takes the next free port, and says so', async () => {
  // Port 0 lets the system choose one, which is then taken for certain when the plane asks for it.
  const other = createServer().listen(0, '127.0.0.1');
  await new Promise((listening) => other.once('listening', listening));
  const { port } = other.address() as AddressInfo;
  const { plane, lines } = await start({ settings: { enabled: true, port, tokenRef: REF } });
  assert.notEqual(plane.port, port);
  // The log line names both ports, the one in use and the one that was wanted.
  assert.match(lines[0] ?? '', new RegExp(`127.0.0.1:${plane.port} \\(preferred ${port} was in use\\)$`));
  other.close();
});
