/*
 * Tests the local diagnostics server over real HTTP and sockets on the loopback address, with an
 * engine and account lists made up in memory. `start` runs a plane in a folder of its own and
 * hands back `ask`, which sends a request with the plane's token, `sent`, which records what
 * reached the engine, and `tell`, which plays engine events. Many tests ask a route, compare
 * status and error, and then look into `sent` for what the engine heard. The plane is kept in a
 * shared variable, so a test that needs a second listening one has to stop the first.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import type { AccountSummary } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { AppWindow } from '../../runtime/desktop.ts';
import { until } from '../../../tools/until.ts';
import { ConsoleRingBuffer } from '../logs/consoleBuffer.ts';
import { ControlPlane, MAX_BODY_BYTES, type ControlPlaneOptions } from './controlPlane.ts';
import { createDebugSeam } from './debugSeam.ts';
import type { DiagContext } from './diagContext.ts';
import { capDiagEvalResult } from './handlers/debug.ts';
import { ALLOWED_TOOLS } from './handlers/mailAct.ts';
import { MOST_UNREAD_BYTES } from './router.ts';

/**
 * An ordinary mailbox, which the routes meant for test accounts have to refuse.
 */
const NORA: AccountSummary = { account_id: 'acc:nora', email: 'nora@feldt.example', display_name: 'Nora' };
/**
 * Its id looks ordinary; the address that begins with `test+` is what makes it a test account.
 */
const TRIAL = { ...NORA, account_id: 'acc:trial', email: 'test+one@feldt.example' };
/**
 * The two linked mailboxes differ in id and provider. With a provider the trace says `engine`,
 * without one `platform`.
 */
const LINKED = { ...NORA, account_id: 'platform:7', source: 'platform', oauth_provider: 'google' } as AccountSummary;
const LINKED_ELSEWHERE = { ...LINKED, account_id: 'platform:9', oauth_provider: null } as AccountSummary;

let plane: ControlPlane;
// The `?.` covers a test that ends before any plane was made.
afterEach(() => plane?.stop());

/**
 * `lists` replaces single account lists, while `context` replaces whole fields of the context and
 * is spread last, so an `accounts` given there would win over `lists`.
 */
interface Scene extends Partial<ControlPlaneOptions> {
  context?: Partial<DiagContext>;
  lists?: Partial<DiagContext['accounts']>;
}

async function start({ context, lists, ...options }: Scene = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'control-plane-'));
  const listeners = new Set<(event: EngineEvent) => void>();
  const sent: Record<string, unknown>[] = [];
  const notes: string[] = [];
  let lastId = 0;
  const ctx = {
    status: () => ({ phase: 'running', pid: 7, restarts: 1, pendingRequests: 0, bufferedEvents: 0 }),
    supervisor: {
      // Notes each command before it answers, and always reports success with the id it was given.
      // A refusal in a test therefore comes from the plane and not from this engine.
      async sendCommand(command: Record<string, unknown>) {
        sent.push(command);
        return { event: 'task_result', request_id: command['request_id'], ok: true, error: null };
      },
      onEvent(listener: (event: EngineEvent) => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
    // Counts from 1 for each `start`, so the first command of a test has id 1.
    engineRequestId: () => ++lastId,
    engineRestart: async () => {},
    engineLogPath: join(userDataDir, 'engined.log'),
    reader: { sourceMode: 'mock', isLive: false, openError: undefined, ensureLive: () => assert.fail() },
    folderCounts: async () => [],
    accounts: {
      engineList: async () => [NORA, TRIAL],
      platformList: async () => ({ ok: true, accounts: [LINKED, LINKED_ELSEWHERE] }),
      nativeList: () => [],
      ...lists,
    },
    authState: () => ({ signedIn: true }),
    appVersion: '1.0',
    startedAtMs: Date.now(),
    env: {
      engineOAuthRail: true,
      requireLiveSource: false,
      debugEngineRail: false,
      debugPlatformApi: false,
      dbPath: join(userDataDir, 'store'),
      engineBinaryPath: '',
    },
    intentNonceCount: () => 2,
    isErasing: () => false,
    ...context,
  } as unknown as DiagContext;
  // Not packaged and with the flag set, the gate is open by default; `options` comes last, so a
  // test can close it.
  plane = new ControlPlane({
    ctx,
    isPackaged: false,
    env: { TAVREN_MAIL_DIAG: '1' },
    userDataDir,
    log: { note: (line) => notes.push(line) },
    ...options,
  });
  const isListening = await plane.start();
  // A string body is sent untouched, which lets a test send broken JSON; anything else is turned
  // into JSON, and undefined sends no body. Headers given by the caller replace the plane's
  // authorization.
  const ask = async (route: string, body?: unknown, headers: Record<string, string> = {}) => {
    const [method, path] = route.split(' ') as [string, string];
    const answer = await fetch(`http://127.0.0.1:${plane.port}${path}`, {
      method,
      headers: { authorization: `Bearer ${plane.bearerToken}`, ...headers },
      ...(body !== undefined && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
    });
    return { status: answer.status, headers: answer.headers, body: (await answer.json()) as Record<string, any> };
  };
  const tell = (event: object) => listeners.forEach((listener) => listener(event as EngineEvent));
  return { ask, ctx, isListening, listeners, notes, sent, tell, userDataDir };
}

test('without its gate there is no port, no token and no file', async () => {
  // The flag in the environment stays set in the last two cases, so in a packaged program it
  // doesn't open the gate, not even together with this consent.
  for (const gate of [{ env: {} }, { isPackaged: true }, { isPackaged: true, packagedConsent: true }]) {
    const { isListening, userDataDir } = await start(gate);
    assert.deepEqual([isListening, plane.port, plane.bearerToken, readdirSync(userDataDir)], [false, null, null, []]);
  }
});

test('only who has read the file gets in, and nothing stays of it afterwards', async () => {
  const { ask, notes, userDataDir } = await start();
  const path = join(userDataDir, 'diag.json');
  // This file is how a client learns the port and the token.
  const { port, token } = JSON.parse(readFileSync(path, 'utf8')) as { port: number; token: string };
  // The mask drops the bits for the file type; what is left lets only the owner read and write.
  assert.deepEqual([port, token, lstatSync(path).mode & 0o777], [plane.port, plane.bearerToken, 0o600]);
  // No token, a wrong one, the right one after a lower-case scheme, and the right one with a
  // letter too many: only the exact header counts.
  for (const authorization of ['', 'Bearer x', `bearer ${token}`, `Bearer ${token}x`]) {
    // The route doesn't exist, and still the answer is 401 and not 404, so a caller without the
    // token can't find out which routes there are.
    const { status, body, headers } = await ask('GET /no/such/route', undefined, { authorization });
    assert.deepEqual([status, body['error'], headers.get('access-control-allow-origin')], [401, 'unauthorized', null]);
  }
  assert.equal((await ask('GET //', undefined, { authorization: '' })).status, 401);
  // Doubled and trailing slashes don't matter: this reaches `/health`.
  assert.equal((await ask('GET //health/')).status, 200);
  assert.ok(!notes.join().includes(token));
  // A connection that has sent nothing. `stop` must end it as well, or the `close` awaited below
  // would not come.
  const waiting = connect(port, '127.0.0.1');
  await once(waiting, 'connect');
  plane.stop();
  await once(waiting, 'close');
  assert.deepEqual([existsSync(path), plane.bearerToken], [false, null]);
});

test('whoever sends requests behind one another without waiting is not heard out', async () => {
  const { notes } = await start();
  const flood = connect(plane.port!, '127.0.0.1');
  // The server may cut the connection during the write, and an `error` event without a listener
  // would be thrown.
  flood.on('error', () => {});
  // All thousand requests go out in one write without a token. `resume` lets the answers drain, so
  // that the socket can come to its `close`.
  flood.resume().write('GET /health HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(1000));
  await once(flood, 'close');
  // One refusal is noted and not a thousand, so the connection was dropped after the first.
  assert.equal(notes.filter((line) => line.includes('→ 401')).length, 1);
});

test('the token never goes where a link leads that somebody has put in its place', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'control-plane-link-'));
  const elsewhere = join(userDataDir, 'read-by-others');
  writeFileSync(elsewhere, '');
  // The link has to be in place before the plane starts, which is why this test brings its own
  // folder.
  symlinkSync(elsewhere, join(userDataDir, 'diag.json'));
  await start({ userDataDir });
  // The target is still empty and `diag.json` is now a regular file, so the link was replaced and
  // not followed.
  assert.deepEqual([readFileSync(elsewhere, 'utf8'), lstatSync(join(userDataDir, 'diag.json')).isFile()], ['', true]);
});

// Some rows fix an order of checks or a limit. The body one byte over the maximum is the smallest
// that is too large. Broken JSON to `/mail/act` gives 403, so the missing capability is noticed
// before the body is. A test address in the request doesn't help where the id belongs to an
// ordinary mailbox, neither for adding nor for removing. `list_threads` and `test_account` are
// refused for what they carry, with 400, and `execute_task` and `shutdown` for what they are, with
// 403.
test.for<[route: string, body: unknown, status: number, error: string]>([
  ['GET /nothing', undefined, 404, 'not_found'],
  ['GET /reader/thread/%zz', undefined, 400, 'bad_request'],
  ['POST /engine/command', '{"half', 400, 'bad_request'],
  ['POST /engine/command', '', 400, 'bad_request'],
  ['POST /engine/command', 'x'.repeat(MAX_BODY_BYTES + 1), 413, 'body_too_large'],
  ['POST /engine/command', { command: 'execute_task' }, 403, 'command_blocked'],
  ['POST /engine/command', { command: 'shutdown' }, 403, 'command_not_allowed'],
  ['POST /engine/command', { command: 'list_threads', account_id: 'a' }, 400, 'bad_command'],
  ['POST /engine/command', { command: 'test_account', config: { oauth: { mode: 'x' } } }, 400, 'bad_command'],
  ['POST /accounts/test', {}, 400, 'bad_command'],
  ['POST /accounts/test', { config: { account_id: 'acc:nora', oauth: {} } }, 400, 'bad_command'],
  ['POST /accounts/test-add', { config: { account_id: 'x', email: 'ann@one.example' } }, 403, 'not_test_account'],
  [
    'POST /accounts/test-add',
    { config: { account_id: 'acc:nora', email: 'test+x@y.example' } },
    403,
    'not_test_account',
  ],
  ['DELETE /accounts/acc:nora', { email: 'test+x@y.example' }, 403, 'not_test_account'],
  ['DELETE /accounts/acc:gone', undefined, 403, 'not_test_account'],
  ['POST /reader/ensure-live', {}, 400, 'bad_request'],
  ['POST /rail/rebroker?accountId=acc:nora', undefined, 422, 'not_platform_account'],
  ['POST /rail/rebroker?accountId=platform:7', undefined, 503, 'api_not_wired'],
  ['POST /config/flag', { flag: 'other' }, 404, 'unknown_flag'],
  ['POST /config/flag', { flag: 'debugEngineRail', value: 'true' }, 400, 'bad_request'],
  ['POST /send/dry-run', { accountId: 'acc:nora', intentToken: 'abc' }, 400, 'intent_token_present'],
  ['POST /triage/dry-run', { accountId: 'a', threadId: 't', action: 'move' }, 400, 'bad_request'],
  ['GET /calendar', undefined, 503, 'calendar_unavailable'],
  ['GET /debug/console', undefined, 403, 'capability_disabled'],
  ['POST /mail/act', '{bad', 403, 'capability_disabled'],
  ['POST /send', {}, 404, 'not_found'],
])('%s with %o is refused with %i, and the engine hears nothing', async ([route, body, status, error]) => {
  // A fresh plane for each row, so `sent` holds only what this request caused.
  const { ask, sent } = await start();
  const answer = await ask(route, body);
  assert.deepEqual([answer.status, answer.body['error'], sent], [status, error, []]);
});

test('the engine is asked as it was meant, and its answer passed on as it is', async () => {
  const { ask, sent } = await start();
  const answer = await ask('POST /engine/command', { command: 'reconnect', account_id: 'acc:nora', more: 1 });
  // The client gave no request id; the 1 comes from the context's counter.
  assert.deepEqual(answer.body['event'], { event: 'task_result', request_id: 1, ok: true, error: null });
  // Here the address is ordinary and the id that begins with `local:diag-test-` marks the test
  // account.
  await ask('POST /accounts/test-add', { config: { account_id: 'local:diag-test-1', email: 'ann@one.example' } });
  // The first may be removed for its address, the second for its id, although no list knows it.
  for (const id of ['acc:trial', 'local:diag-test-2']) assert.equal((await ask(`DELETE /accounts/${id}`)).status, 200);
  assert.deepEqual(
    sent.map(({ command, account_id }) => [command, account_id]),
    [
      ['reconnect', 'acc:nora'],
      ['add_account', undefined],
      ['remove_account', 'acc:trial'],
      ['remove_account', 'local:diag-test-2'],
    ],
  );
});

test('a list that can’t be read is named, never empty, and takes nothing from the rest', async () => {
  // The two lists fail in different ways, one by throwing and one by answering that it is not ok.
  // Both must be named, while the engine's count of 2 stays as it is.
  const { ask } = await start({
    lists: {
      nativeList() {
        // The message carries a token and an address, both of which have to be blotted out before
        // it is passed on.
        throw new Error('Bearer abcdefgh of nora@feldt.example');
      },
      platformList: async () => ({ ok: false, reason: 'network', detail: 'network:offline' }),
    },
  });
  const { body: health } = await ask('GET /health');
  assert.deepEqual([health['accounts'].engine, health['accountsUnavailable']], [2, ['platform', 'native']]);
  assert.deepEqual(health['accounts'].native, {
    unavailable: true,
    reason: 'native_error',
    detail: 'Bearer [scrubbed] of [address]',
  });
  const { body: trace } = await ask('GET /rail/trace?accountId=platform:7');
  // Without the platform's list nobody can say which way the mailbox goes, so the trace says
  // `unknown` and doesn't guess.
  assert.deepEqual([trace['routing'], trace['gates'][0].verdict], ['unknown', 'unknown']);
  assert.match(trace['gates'][0].detail, /platform inventory unreadable \(network/);
  const { body: send } = await ask('POST /send/dry-run', { accountId: 'platform:7' });
  // The reason names the list that can't be read, and doesn't claim that there is no such account.
  assert.equal(send['rejectedReason'], 'registry_unavailable');
  // With all lists readable this removal is allowed. It is refused here because the unreadable
  // list might hold the same id for somebody's real mailbox.
  const { status, body: stays } = await ask('DELETE /accounts/acc:trial');
  assert.equal(status, 403);
  assert.match(stays['message'], /native inventory unreadable .* nobody can tell/);
});

test('a test mailbox can be removed after the engine has forgotten it, and nobody’s who has its id by then', async () => {
  // The list is read through this variable at each request, so a later assignment changes what the
  // engine knows.
  let known: AccountSummary[] = [];
  const { ask, sent } = await start({ lists: { engineList: async () => known } });
  assert.match((await ask('DELETE /accounts/acc:trial')).body['message'], /after it was added again/);
  // The engine's list stays empty after this; the removal below works because the plane remembers
  // what was added through it.
  await ask('POST /accounts/test-add', { config: TRIAL });
  assert.equal((await ask('DELETE /accounts/acc:trial')).status, 200);
  assert.deepEqual(
    sent.map(({ command }) => command),
    ['add_account', 'remove_account'],
  );
  // The same id now belongs to an ordinary mailbox, and what the list says outweighs what the
  // plane remembers.
  known = [{ ...NORA, account_id: TRIAL.account_id }];
  assert.equal((await ask('DELETE /accounts/acc:trial')).status, 403);
});

test('a dry run and a trace tell what would happen, and nothing does', async () => {
  const { ask, sent } = await start();
  const { body: send } = await ask('POST /send/dry-run', { accountId: ' acc:nora ', draftId: 'd' });
  // The spaces around the account id did no harm, and the assembled command is shown but never
  // sent.
  assert.deepEqual([send['assembledCommand'].task.draft_id, send['intentNonceCount'], sent], ['d', 2, []]);
  assert.equal(
    (await ask('POST /send/dry-run', { accountId: 'platform:7' })).body['rejectedReason'],
    'account_cannot_send',
  );
  const { body: sort } = await ask('POST /triage/dry-run', { accountId: 'platform:7', threadId: 't', action: 'star' });
  assert.deepEqual([sort['accountOrigin'], sort['wouldTriage']], ['platform', true]);
  // Only a linked mailbox with a provider goes through the engine. One that the platform doesn't
  // list has no source, hence null for `acc:nora`.
  for (const [accountId, routing] of [
    ['platform:7', 'engine'],
    ['platform:9', 'platform'],
    ['acc:nora', 'platform'],
  ]) {
    const { body: trace } = await ask(`GET /rail/trace?accountId=${accountId}`);
    assert.deepEqual(
      [trace['routing'], trace['accountSource']],
      [routing, accountId === 'acc:nora' ? null : 'platform'],
    );
  }
});

test('while all mail is being erased nobody opens its files', async () => {
  // The restart fails when it is called, so a 409 shows that the refusal came before it.
  const { ask } = await start({ context: { isErasing: () => true, engineRestart: () => assert.fail() } });
  assert.equal((await ask('POST /engine/restart')).status, 409);
  assert.equal((await ask('POST /reader/ensure-live', { accountId: 'a' })).status, 409);
});

test('another store never takes the place of the user’s', async () => {
  const { ask } = await start();
  const { body } = await ask('POST /reader/ensure-live', { accountId: 'a', dbPath: '/tmp/other' });
  // The reader keeps the source it had, although the request names another path.
  assert.deepEqual([body['nowLive'], body['sourceMode']], [false, 'mock']);
});

test('whoever listens hears the engine, without secrets, and is let go of when it doesn’t read', async () => {
  const { listeners, tell } = await start();
  // `ask` can't be used here: it waits for a whole JSON body, and this stream stays open.
  const listen = () =>
    fetch(`http://127.0.0.1:${plane.port}/events`, { headers: { authorization: `Bearer ${plane.bearerToken}` } });
  const [one, other] = [await listen(), await listen()];
  // An event told before both have subscribed would be lost to them.
  await until('both listen', () => listeners.size === 2);
  await other.body!.cancel();
  await until('one has gone', () => listeners.size === 1);
  // This event and the next hold secrets or whole mail and must be withheld; only the third may be
  // heard.
  tell({ event: 'persist_oauth_tokens', tokens: 'secret' });
  tell({ event: 'raw_message_result', raw: 'whole' });
  tell({ event: 'delta', account_id: 'acc:nora' });
  let heard = '';
  // The text can be cut at any place on its way, so the pieces are joined until the last event is
  // in. Leaving the loop also cancels the stream, which is what lets the plane drop this listener.
  for await (const piece of one.body!.pipeThrough(new TextDecoderStream())) {
    heard += piece;
    if (heard.includes('acc:nora')) break;
  }
  // Comparing the whole text shows that the two withheld events left no trace, not even a name.
  assert.equal(heard, ': diag-sse open\n\nevent: delta\ndata: {"event":"delta","account_id":"acc:nora"}\n\n');

  await until('nobody is left', () => listeners.size === 0);
  // A bare socket, because it can stay connected and yet stop reading.
  const deaf = connect(plane.port!, '127.0.0.1');
  deaf.write(`GET /events HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${plane.bearerToken}\r\n\r\n`);
  deaf.pause();
  await until('it listens', () => listeners.size > 0);
  // With its wrapping, one such event is already larger than the limit, and the listener still has
  // to survive it.
  const long = 'x'.repeat(MOST_UNREAD_BYTES);
  tell({ event: 'delta', long });
  assert.equal(listeners.size, 1, 'one long event is no sign that nobody reads');
  // Told again at each check, because the system's own buffers take in an unknown amount before
  // anything piles up in the plane.
  await until('it is let go of', () => (tell({ event: 'delta', long }), listeners.size === 0));
  deaf.destroy();
});

test('mail is sorted by the one executor, once for each question', async () => {
  const asked: string[] = [];
  const waiting: (() => void)[] = [];
  // Always fails, so the test can see that a failure of the executor is passed on as an answer.
  const execute: NonNullable<ControlPlaneOptions['mailAct']>['execute'] = async (request) => {
    asked.push(request.tool);
    assert.ok(Date.parse(request.expires_at) > Date.now() && request.surface === 'mail' && !request.conversation_id);
    // Holds the call open until the test calls the stored function, which keeps a request in
    // flight for as long as needed.
    if (request.args['wait']) await new Promise<void>((done) => waiting.push(done));
    return { ...request, request_id: request.id, success: false, output: '{}', error: 'engine offline' };
  };
  const { ask } = await start({ mailAct: { execute } });
  for (const tool of ALLOWED_TOOLS) await ask('POST /mail/act', { tool });
  assert.deepEqual(asked, ALLOWED_TOOLS);
  // Sending is refused with 403. The others get 400: a tool from elsewhere, arguments that aren't
  // an object, no tool at all, and broken JSON.
  const refusals = [
    { tool: 'mail_send_draft' },
    { tool: 'settings_set' },
    { tool: 'mail_move', args: [1] },
    {},
    '{bad',
  ];
  const statuses = refusals.map(async (body) => (await ask('POST /mail/act', body)).status);
  assert.deepEqual(await Promise.all(statuses), [403, 400, 400, 400, 400]);

  const move = { tool: 'mail_move', args: { message_id: 'm1', wait: true } };
  const first = ask('POST /mail/act', move);
  await until('it asks', () => waiting.length === 1);
  // The same tool with the same arguments is turned away while the first still runs; the next
  // request names another message and goes through.
  assert.equal((await ask('POST /mail/act', move)).body['error'], 'duplicate_in_flight');
  assert.equal((await ask('POST /mail/act', { tool: 'mail_move', args: { message_id: 'm2' } })).status, 200);
  waiting.shift()!();
  // Only these four fields come back, not the rest of the request that the executor echoed.
  assert.deepEqual((await first).body, { ok: false, tool: 'mail_move', output: '{}', error: 'engine offline' });
});

test('the window is shown as it is, its pictures to their owner alone, and code only where that was allowed', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'screenshots-'));
  const png = Buffer.alloc(40);
  // A PNG has its width at byte 16 and its height at byte 20, both big-endian; the rest of the
  // picture can stay zero.
  png.writeUInt32BE(960, 16);
  png.writeUInt32BE(600, 20);
  const contents = {
    invalidate() {},
    // Calls back at once, so no shot has to wait for the paint timeout.
    once: (_event: 'paint', painted: () => void) => painted(),
    capturePage: async () => png,
    async runBeside(code: string) {
      if (code === 'throw') throw new Error('x'.repeat(3000));
      return code;
    },
  };
  // The seam reads this variable at each request, so the window can disappear in the middle of the
  // test.
  let window: unknown = { contents, isDestroyed: () => false };
  const lines = new ConsoleRingBuffer();
  for (const message of ['a', 'b', 'c']) lines.push({ ts: 1, level: 0, message });
  let now = 100;
  let isErasing = false;
  const seamOf = (mayRunCode: boolean) =>
    createDebugSeam({
      userData,
      mainWindow: () => window as AppWindow,
      console: lines,
      uiState: { latest: () => null },
      mayRunCode,
      isErasedMailInSight: () => isErasing,
      // Grows with each reading, so no two shots are taken at the same time.
      now: () => now++,
    });
  const { ask } = await start({ debug: seamOf(true) });
  for (let shots = 0; shots < 22; shots++) await ask('GET /debug/screenshot');
  const folder = join(userData, 'diag-screenshots');
  // Of 22 pictures 20 are left, and only the owner can open the folder.
  assert.deepEqual([readdirSync(folder).length, lstatSync(folder).mode & 0o777], [20, 0o700]);
  const { body: shot } = await ask('GET /debug/screenshot');
  assert.deepEqual([shot['width'], shot['height'], lstatSync(shot['path']).mode & 0o777], [960, 600, 0o600]);
  const { body: told } = await ask('GET /debug/console?tail=2');
  // `tail=2` gives the last two of the three lines, the older one first.
  assert.deepEqual([told['count'], told['lines'][0].message], [2, 'b']);
  assert.deepEqual((await ask('GET /ui/state')).body, { ok: true, state: null });
  assert.equal((await ask('POST /debug/devtools', { action: 'explode' })).body['error'], 'bad_action');
  assert.equal((await ask('POST /debug/eval', { code: '1' })).body['result'], '1');
  const { status, body: thrown } = await ask('POST /debug/eval', { code: 'throw' });
  // The status is 200 because the request itself went well and only the code threw. The message of
  // 3000 letters comes back cut to 2001.
  assert.deepEqual([status, thrown['error'], thrown['detail'].length], [200, 'eval_threw', 2001]);
  isErasing = true;
  // No picture may be taken while erased mail could still be seen in the window.
  assert.equal((await ask('GET /debug/screenshot')).status, 503);
  window = null;
  // `isErasing` still holds here, and the answer names the missing window.
  assert.equal((await ask('GET /debug/screenshot')).body['detail'], 'no_window');
  // `start` puts a new plane into the shared variable, and `afterEach` would then stop only that
  // one.
  plane.stop();
  assert.equal((await (await start({ debug: seamOf(false) })).ask('POST /debug/eval', { code: '1' })).status, 403);
  // Asked directly, without a plane: a long result is cut, and its full length is told beside it.
  assert.partialDeepStrictEqual(capDiagEvalResult('x'.repeat(50_000)), { truncated: true, original_chars: 50_000 });
  mkdirSync(folder, { recursive: true });
});
