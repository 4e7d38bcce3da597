/*
 * Sends real requests through the cloud client to a local HTTP server and checks what comes back,
 * what arrived and when a request is given up. The path picks the server's behaviour from a table,
 * and each request is noted in a shared list before it is answered. openApi joins
 * createCloudRequests and createPlatformApiClient with time limits short enough for a test. The
 * server must be listening before a request is made, since its port is read at that moment.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { createCloudRequests, networkReason } from './cloudRequests.ts';
import { FlowingText } from './flowingText.ts';
import { createPlatformApiClient, parseRetryAfter } from './platformApiClient.ts';

/**
 * The whole answer may take four times as long by default, 1,200 ms, so the tests can tell a
 * silent server from an endless one.
 */
const STANDSTILL_MS = 300;
/**
 * Shared by all tests, so whoever compares it empties it first.
 */
const reached: string[] = [];

/** By path. What is not here gets no answer at all. */
const answers: Record<string, (response: ServerResponse) => unknown> = {
  '/wrapped': (response) => response.writeHead(201).end('{"data":{"total":1},"meta":{}}'),
  '/bare': (response) => response.end('{"items":[]}'),
  '/null': (response) => response.end('{"data":null,"meta":{}}'),
  '/text': (response) => response.end('<html>'),
  '/gone': (response) => response.writeHead(204).end(),
  '/busy': (response) => response.writeHead(503, { 'retry-after': '5' }).end('{"data":"secret"}'),
  '/confirm': (response) => response.writeHead(428, { 'retry-after': '5' }).end('{"confirm_token":{"t":1}}'),
  '/stuck': (response) => response.write('{"data":'),
  '/elsewhere': (response) => response.writeHead(307, { location: `http://localhost:${port()}/stolen` }).end(),
  '/slow': async (response) => {
    // Six pieces 100 ms apart take about 600 ms, twice the standstill limit but within the limit
    // for the whole answer. It succeeds only because the wait starts anew with each piece.
    for (const piece of ['{"data"', ':', '"a', 'b', 'c"', '}']) {
      response.write(piece);
      await wait(STANDSTILL_MS / 3);
    }
    response.end();
  },
  '/flood': (response) => {
    // The client stops above 64 × 1024 × 1024 characters, so 64 of these pieces still fit and
    // whatever follows is too much.
    const piece = Buffer.alloc(1024 * 1024, ' ');
    new Readable({
      read: function () {
        this.push(piece);
      },
    }).pipe(response);
  },
  '/endless': async (response) => {
    // A space every 30 ms never counts as a standstill, so only the limit for the whole answer
    // ends it. The loop stops once the client has hung up.
    while (!response.destroyed) {
      response.write(' ');
      await wait(STANDSTILL_MS / 10);
    }
  },
};

const server = createServer((request, response) => void answer(request, response));
async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  let body = '';
  for await (const chunk of request) body += String(chunk);
  const { authorization, 'content-type': type = '' } = request.headers;
  // Parts that are missing or empty are dropped, so a GET without a body is noted as method, path
  // and token only.
  reached.push([request.method, request.url, authorization, type, body].filter(Boolean).join(' '));
  // The query is cut off for the lookup but stays in the note above. A path that is not in the
  // table, such as /silent, is received and left open.
  await answers[request.url?.split('?')[0] ?? '']?.(response);
}
const port = () => (server.address() as AddressInfo).port;
beforeAll(async () => {
  await once(server.listen(0), 'listening');
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

function openApi({
  jwt = 'jwt-1',
  ended = new AbortController().signal,
  lines = [] as string[],
  longestAnswerMs = STANDSTILL_MS * 4,
} = {}) {
  // The base address ends with a slash on purpose: the client strips it, or the paths would arrive
  // with two.
  const ask = createCloudRequests({
    baseUrl: () => `http://127.0.0.1:${port()}/`,
    fetch,
    ended,
    standstillMs: STANDSTILL_MS,
    longestAnswerMs,
  });
  const env = { TAVREN_DEBUG_PLATFORM_API: '1' };
  return createPlatformApiClient({
    ask,
    getJwt: () => jwt,
    isSignedOut: () => true,
    env,
    log: (line) => lines.push(line),
  });
}
type Api = ReturnType<typeof openApi>;

const failed = (reason: string) => ({ ok: false, reason });
/**
 * The same broken answer is judged by who asks: get reports /stuck as a timeout, while postRaw
 * keeps the 200 and marks it foreign, as the cloud may have acted already. In /null the data is
 * null, so the unwrapping falls back to the whole body.
 */
const outcomes: [name: string, ask: (api: Api) => Promise<unknown>, outcome: unknown][] = [
  ['an envelope is opened', (api) => api.post('/wrapped'), { ok: true, data: { total: 1 } }],
  ['a bare answer comes as it is', (api) => api.get('/bare'), { ok: true, data: { items: [] } }],
  ['an envelope around nothing too', (api) => api.get('/null'), { ok: true, data: { data: null, meta: {} } }],
  ['what is no JSON is told', (api) => api.get('/text'), failed('bad_response')],
  ['a page for people is no deletion', (api) => api.delete('/text'), failed('bad_response')],
  ['a deletion needs no words', (api) => api.delete('/gone'), { ok: true, data: {} }],
  ['a refusal keeps its body', (api) => api.get('/busy'), { ...failed('http_503'), retryAfterSeconds: 5 }],
  [
    'unless it is wanted',
    (api) => api.postRaw('/confirm'),
    { ok: true, status: 428, body: { confirm_token: { t: 1 } }, retryAfterSeconds: 5 },
  ],
  ['a server that never answers', (api) => api.get('/silent'), failed('network:timeout')],
  ['one that stops within its answer', (api) => api.get('/stuck'), failed('network:timeout')],
  [
    'the same where something may have been done',
    (api) => api.postRaw('/stuck'),
    { ok: true, status: 200, isForeign: true, body: null, retryAfterSeconds: null },
  ],
  ['a slow answer that goes on arriving', (api) => api.get('/slow'), { ok: true, data: 'abc' }],
  [
    'an answer that would fill the memory',
    // A busy computer takes its time over so much.
    () => openApi({ longestAnswerMs: 60_000 }).get('/flood'),
    failed('network:too much'),
  ],
  ['an answer without end', (api) => api.get('/endless'), failed('network:timeout')],
];

test.each(outcomes)('%s', async (_name, ask, outcome) => {
  assert.deepEqual(await ask(openApi()), outcome);
});

test('a request goes to the cloud alone, with its token; a redirect gets neither token nor body', async () => {
  reached.length = 0;
  const lines: string[] = [];
  const api = openApi({ lines });
  await api.get('/bare?a=1');
  // The redirect points back to this same server under another host name, so following it would
  // leave a /stolen entry in the list.
  assert.deepEqual(await api.post('/elsewhere', { letter: 'dear' }), {
    ...failed('http_307'),
    retryAfterSeconds: null,
  });
  assert.deepEqual(reached, [
    'GET /bare?a=1 Bearer jwt-1',
    'POST /elsewhere Bearer jwt-1 application/json {"letter":"dear"}',
  ]);
  // The log names method, path and status, and neither the token nor the letter.
  assert.deepEqual(lines, [
    '[platform-import] GET /bare?a=1 → HTTP 200',
    '[platform-import] POST /elsewhere → HTTP 307',
  ]);
});

test('a text in pieces arrives as one, each time that it is sent', async () => {
  reached.length = 0;
  const files = [
    new FlowingText([new Blob(['QUJD', 'REVG'])]),
    new FlowingText(['<p title="a\ud83d', '\ude00\n">', 'ä</p>']),
  ];
  // The same two texts go out twice, which fails if sending uses them up.
  for (const token of [null, { t: 1 }]) await openApi().postRaw('/bare', { files, token });
  // The body starts at the first brace, as nothing noted before it contains one.
  const bodies = reached.map((request) => JSON.parse(request.slice(request.indexOf('{'))) as unknown);
  const sent = ['QUJDREVG', '<p title="a\u{1f600}\n">ä</p>'];
  assert.deepEqual(bodies, [
    { files: sent, token: null },
    { files: sent, token: { t: 1 } },
  ]);
});

test('without a usable token nothing is sent, and an odd one is not repeated', async () => {
  reached.length = 0;
  assert.deepEqual(await openApi({ jwt: '' }).get('/bare'), failed('no_jwt'));
  // The token is refused before fetch sees it, because an error about a bad header could repeat
  // its value.
  assert.deepEqual(await openApi({ jwt: 'secret\nx' }).get('/bare'), failed('network:unusable token'));
  assert.deepEqual(reached, []);
});

test('quitting ends what is under way', async () => {
  const ending = new AbortController();
  // This path never answers, so the request can end by a timeout or by the signal. The reason
  // "ended" shows that it was the signal.
  const answer = openApi({ ended: ending.signal }).get('/silent');
  ending.abort();
  assert.deepEqual(await answer, failed('network:ended'));
});

test('when to come back is read from seconds and dates, and never invented', () => {
  // A fixed time with whole seconds, because a date in a header carries no milliseconds. A date
  // 90,000 ms ahead then gives exactly 90, and one in the past gives 0 instead of a negative wait.
  const now = Date.UTC(2030, 0, 7, 12);
  const read = (value: string | null) => parseRetryAfter(value, now);
  assert.deepEqual(
    [' 5 ', '0', new Date(now + 90_000).toUTCString(), new Date(now - 90_000).toUTCString()].map(read),
    [5, 0, 90, 0],
  );
  assert.deepEqual([null, '', '-5', '1.5', 'not-a-date'].map(read), [null, null, null, null, null]);
  // The prefix counts too: "network:" takes 8 characters, which leaves 112 of the 500.
  assert.equal(networkReason('x'.repeat(500)).length, 120);
});
