import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { startClaude } from '../../../tools/claude.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { captureClaudeCredential } from './captureCredential.ts';
import { buildMessagesBody, ClaudeClient, decodeSseLines, resolveClaudeModel } from './claudeClient.ts';
import { type ClaudeAccountRecord, ClaudeTokenStore } from './claudeTokenStore.ts';

let claude: Awaited<ReturnType<typeof startClaude>>;
beforeAll(async () => {
  claude = await startClaude();
});
afterAll(() => claude.close());

const clientFor = (record: ClaudeAccountRecord | null, url = claude.url) =>
  new ClaudeClient(
    () => record,
    undefined,
    () => url,
  );

function newStore(now = () => 1000) {
  const cipher = createFakeCipher();
  return { cipher, store: new ClaudeTokenStore(mkdtempSync(join(tmpdir(), 'claude-')), cipher, now) };
}

test('a credential is kept encrypted, replaced as a whole, and read back from an earlier version', () => {
  const { cipher, store } = newStore();
  const asStored = (v: number, record: object) =>
    JSON.stringify({ v, payload: cipher.encryptString(JSON.stringify(record)).toString('base64') });
  assert.equal(store.set({ kind: 'oauth', accessToken: ' ' }), false);
  assert.equal(existsSync(store.filePath), false);
  assert.deepEqual(store.getStatus(), { state: 'absent', hasRefreshToken: false, scopeCount: 0 });

  const token = { kind: 'oauth', accessToken: 'long-secret-token', refreshToken: 'other', expiresAt: 500 };
  assert.equal(store.set({ ...token, label: 'x'.repeat(500), scopes: ['a', 1, '', 'b'] }), true);
  const written = readFileSync(store.filePath, 'utf8');
  assert.ok(written.includes('"v":2') && !written.includes('long-secret-token'));
  assert.deepEqual(store.get(), {
    kind: 'oauth',
    accessToken: 'long-secret-token',
    expiresAt: 500,
    label: 'x'.repeat(200),
    scopes: ['a', 'b'],
  });
  const { state, hasRefreshToken, scopeCount } = store.getStatus();
  assert.deepEqual([state, hasRefreshToken, scopeCount], ['expired', false, 2]);
  const { ino } = statSync(store.filePath);
  assert.equal(store.set({ kind: 'api_key', key: ' k ' }), true);
  assert.notEqual(statSync(store.filePath).ino, ino);
  assert.equal(readdirSync(join(store.filePath, '..')).length, 1);

  writeFileSync(store.filePath, asStored(1, { accessToken: 'old', label: 'mine' }));
  assert.deepEqual([store.getStatus().kind, store.getStatus().label], ['oauth', 'mine']);
  writeFileSync(store.filePath, asStored(3, { accessToken: 'new' }));
  assert.equal(store.get(), null);
  store.clear();
  store.clear();
  assert.equal(store.getStatus().state, 'absent');
});

test('only what Claude takes is stored, and no answer repeats it', async () => {
  const { cipher, store } = newStore();
  const client = clientFor(null);
  const paste = (accessToken: string, more = {}) =>
    captureClaudeCredential(store, (...given) => client.validateCredential(...given), { accessToken, ...more });
  const refusals: [string, object, RegExp][] = [
    ['', {}, /"invalid".*Paste your Anthropic API key or Claude setup token to connect\./],
    ['', { model: '' }, /"invalid".*Connect an API key or Claude setup token before setting a model\./],
    ['sk-ant-oat01-of\n-this-test', {}, /"invalid".*in one piece/],
    ['sk-ant-api03-wrong', {}, /"auth"/],
  ];
  for (const [secret, more, expected] of refusals) {
    const answer = JSON.stringify(await paste(secret, more));
    assert.match(answer, expected);
    assert.ok(!secret || !answer.includes(secret.split('\n')[0]!));
  }
  assert.equal(claude.asked.length, 1);
  cipher.isAvailable = false;
  assert.match(JSON.stringify(await paste(claude.key)), /"store".*could not encrypt the token/);
  cipher.isAvailable = true;
  assert.equal(existsSync(store.filePath), false);

  const connected = await paste(` ${claude.setupToken}\n`, { label: ' mine ', model: 'other', refreshToken: 'r' });
  assert.deepEqual(connected, { ok: true, status: store.getStatus() });
  const { kind, label, model } = store.getStatus();
  assert.deepEqual([kind, label, model], ['oauth', 'mine', 'other']);
  const { headers } = claude.asked.at(-1)!;
  assert.deepEqual([headers['anthropic-beta'], headers['x-api-key']], ['oauth-2025-04-20', undefined]);
  assert.equal((await paste('', { model: ' ' })).ok, true);
  assert.equal(store.getStatus().model, undefined);
});

test('Claude answers on the user’s own credential, and whatever is no whole answer is a failure', async () => {
  const record = { kind: 'api_key', key: claude.key } as const;
  const client = clientFor(record);
  const ask = { prompt: 'When?', system: 'You are brief.' };
  claude.says('', 'At nine.');
  assert.deepEqual(await client.complete(ask), { ok: true, text: 'At nine.' });
  const { headers, model, prompt } = claude.asked.at(-1)!;
  assert.deepEqual([headers['x-api-key'], headers.authorization, prompt], [claude.key, undefined, 'When?']);
  assert.equal(model, resolveClaudeModel(undefined, {}));
  const deltas: string[] = [];
  assert.deepEqual(await client.stream(ask, (text) => deltas.push(text)), { ok: true, text: 'At nine.' });
  assert.equal(deltas.join(''), 'At nine.');

  const reasonOf = async (other = client) => {
    const answer = await other.complete(ask);
    return answer.ok ? answer.text : `${answer.reason}: ${answer.message}`;
  };
  claude.says('', { content: 'Half an', finishReason: 'length' });
  assert.match(await reasonOf(), /^http: Claude broke off/);
  claude.says('', { content: '' });
  assert.match(await reasonOf(), /^http: Claude gave no answer/);
  for (const [message, status, told] of [
    ['Overloaded', 529, /^http: Claude is busy/],
    ['Your credit balance is too low to access the API.', 400, /^http: .* no credit left/],
    ['No', 500, /^http: .*500/],
  ] as const) {
    claude.says('', { error: { message }, status });
    assert.match(await reasonOf(), told);
  }
  assert.match(await reasonOf(clientFor({ ...record, key: 'wrong' })), /^auth: /);
  assert.match(await reasonOf(clientFor(null)), /^not_connected: /);
  assert.match(await reasonOf(clientFor(record, 'http://127.0.0.1:1')), /^transport: Could not reach Claude: /);
  const count = claude.asked.length;
  const expired = { kind: 'oauth', accessToken: claude.setupToken, expiresAt: Date.now() - 1000 } as const;
  assert.match(await reasonOf(clientFor(expired)), /^auth: .*reconnect/i);
  // The platform's own error would quote it.
  assert.match(await reasonOf(clientFor({ ...record, key: 'secret\nkey' })), /^auth: (?!.*secret)/);
  assert.equal(claude.asked.length, count);
});

test('an answer without an end is given up', async () => {
  const server = createServer((_request, response) => {
    const words = Buffer.alloc(256 * 1024, 'x');
    const write = () => {
      while (!response.destroyed && response.write(words));
      response.once('drain', write);
    };
    write();
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const client = clientFor({ kind: 'api_key', key: 'k' }, `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const fault = { ok: false, reason: 'transport', message: 'Could not reach Claude: its answer has no end' };
  assert.deepEqual(await client.complete({ prompt: 'When?' }), fault);
  assert.deepEqual(await client.stream({ prompt: 'When?' }, () => {}), fault);
  server.close();
});

test('the model is the environment’s, then the account’s, then the usual one', () => {
  const usual = resolveClaudeModel(' ', { TAVREN_CLAUDE_MODEL: ' ' });
  assert.equal(usual, 'claude-sonnet-5');
  assert.equal(resolveClaudeModel('mine', {}), 'mine');
  assert.equal(resolveClaudeModel('mine', { TAVREN_CLAUDE_MODEL: ' theirs ' }), 'theirs');
  assert.deepEqual(JSON.parse(buildMessagesBody({ prompt: 'Hi', system: '', model: 'mine' })), {
    model: 'mine',
    max_tokens: 4096,
    thinking: { type: 'adaptive' },
    messages: [{ role: 'user', content: 'Hi' }],
  });
});

test('a letter that is split between two pieces of a stream arrives whole, and the last line needs no end', async () => {
  const bytes = new TextEncoder().encode('one é\ntwo');
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(bytes.slice(0, 5));
      controller.enqueue(bytes.slice(5));
      controller.close();
    },
  });
  assert.deepEqual(await Array.fromAsync(decodeSseLines(body)), ['one é', 'two']);
});
