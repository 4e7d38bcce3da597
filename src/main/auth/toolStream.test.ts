import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { createStandInCloud, type StandInCloud } from '../../../tools/cloud/cloud.ts';
import { until } from '../../../tools/until.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { createCloudSignIn } from './cloudSignIn.ts';
import type { MailToolRequest, MailToolResult } from './toolRequest.ts';
import { createToolStream, parseSseFrames, type SseEvent, SurfaceStreamClient } from './toolStream.ts';

const ANN = 'ann@tavren.example';
const PASSWORD = 'correct horse';
const STREAM = 'GET /api/v1/surfaces/stream';

let cloud: StandInCloud;
let server: Server;
let baseUrl: string;
beforeEach(async () => {
  cloud = createStandInCloud('https://cloud.test', { google: {}, m365: {} } as never);
  server = createServer(cloud.listener);
  // Port 0 lets the system pick a free one, which is why the address is read only after listening
  // has begun.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  // A stream stays open by design, and `close` alone would wait for it.
  server.closeAllConnections();
  server.close();
});

test('events are read whatever pieces they come in, and one without end is dropped', () => {
  // The pieces are cut at awkward places: before the blank line that ends an event, and between
  // the two characters of a CRLF. Comments and events without data give nothing, and an event
  // without a name is a `message`.
  const cases: [pieces: string[], events: SseEvent[]][] = [
    [['event: tool\ndata: {}\n', '\n', ': heartbeat\n\n'], [{ event: 'tool', data: '{}' }]],
    [['event: update\ndata: a\ndata: b\ndata: c\n\n'], [{ event: 'update', data: 'a\nb\nc' }]],
    [['data: payload\n\n'], [{ event: 'message', data: 'payload' }]],
    [['event: ping\n\n', ': keep-alive\n\n', ': \n\n'], []],
    [['event: tool\r\ndata: 1\r', '\n\r', '\n'], [{ event: 'tool', data: '1' }]],
  ];
  for (const [pieces, events] of cases) {
    const heard: SseEvent[] = [];
    const feed = parseSseFrames((event) => heard.push(event));
    pieces.forEach(feed);
    assert.deepEqual(heard, events);
  }
  const feed = parseSseFrames(() => {});
  feed('data: ');
  assert.throws(() => {
    // Only the throw ends this loop. With pieces of 1 MiB and a limit of 8 MiB it comes after
    // about eight rounds.
    for (;;) feed('x'.repeat(1024 * 1024));
  }, /without end/);
});

/** A client whose pauses take no time; it ends after so many. */
async function follow(token: string, pauses: number, config = {}) {
  const waited: number[] = [];
  const lines: string[] = [];
  const client: SurfaceStreamClient = new SurfaceStreamClient({
    baseUrl,
    surfaceToken: token,
    streamFetch: fetch,
    log: (line) => lines.push(line),
    async wait(ms) {
      waited.push(ms);
      // Stopping inside the pause lets `run` finish: its loop looks at the signal next and does
      // not connect again.
      if (waited.length === pauses) client.stop();
    },
    ...config,
  });
  await client.run();
  return { waited, lines };
}

test('a line that fails is tried again ever more slowly, and a dead one is noticed', async () => {
  const { waited, lines } = await follow('unknown', 7);
  // A 401 never counts as an open line, so nothing resets the pause. It doubles from 1000 to
  // 16,000, and the next step, 32,000, is cut to 30,000.
  assert.deepEqual(waited, [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
  assert.deepEqual(new Set(lines), new Set(['surface stream dropped: stream http 401']));

  cloud.signIn.surfaceTokens.add('known');
  cloud.surfaces.behaviour.conduct = 'silent';
  const dead = await follow('known', 2, { silenceMs: 300 });
  // The second pause is 1000 and not 2000 because the line did open before it fell silent, and
  // opening resets the pause.
  assert.deepEqual(dead, { waited: [1000, 1000], lines: Array(2).fill('surface stream dropped: timeout') });
});

test('no question is lost while one line takes the place of another, and each is done', async () => {
  const answered: string[] = [];
  const { open, close } = createToolStream({
    baseUrl: () => baseUrl,
    fetch,
    // Takes the place of the POST to the cloud. The 204 counts as success, so nothing is logged.
    async ask({ body }) {
      answered.push((body as MailToolResult).request_id);
      return { isAnswered: true, status: 204, headers: new Headers(), body: undefined };
    },
    tools: { execute: async ({ id }) => ({ request_id: id }) as MailToolResult },
  });
  for (let turn = 0; turn < 10; turn++) {
    cloud.signIn.surfaceTokens.add(`token-${turn}`);
    open(`token-${turn}`);
    // Until the cloud sees the request for the new line, questions keep coming, so some fall into
    // the change from one line to the next. Each has to be answered before the next is asked,
    // which also keeps the ids apart, as `answered` has grown by then.
    while (cloud.asked(STREAM).length <= turn) {
      const id = `${turn}-${answered.length}`;
      void cloud.surfaces.ask('mail_list_accounts', {}, { id });
      await until(`${id} is answered`, () => answered.includes(id), 5000);
    }
  }
  close();
});

/** Somebody's computer. Each tool says its name, unless a test has it wait. */
function createComputer() {
  const userData = mkdtempSync(join(tmpdir(), 'tool-stream-'));
  const { desktop } = createFakeDesktop({ userData, isPackaged: false });
  const cipher = { ...createFakeCipher(), isEncryptionAvailable: () => true };
  const done: MailToolRequest[] = [];
  // A test puts a promise of its own in `until` to hold a tool in the middle of its work.
  const wait = { until: Promise.resolve() };
  const { runtime, dispose, offerTools } = createCloudSignIn({
    desktop: { ...desktop, keychain: { ...desktop.keychain, ...cipher } },
    version: '1.2.3',
    env: { TAVREN_API_URL: baseUrl },
    fetch,
  });
  offerTools({
    chat: { execute: () => Promise.reject(new Error('nobody chats')) },
    assistant: {
      async execute(request): Promise<MailToolResult> {
        // Noted before the wait, so `done` also holds requests that have begun and not finished.
        done.push(request);
        await wait.until;
        const { id: request_id, correlation_id, tool_use_id, tool } = request;
        return { request_id, correlation_id, tool_use_id, tool, success: true, output: `"${tool}"` };
      },
    },
  });
  // The sign-in is disposed of before the folder it keeps its files in is removed.
  const end = async () => {
    await dispose();
    rmSync(userData, { recursive: true });
  };
  return { runtime, done, wait, end };
}

test('the assistant asks this computer while its user is signed in, through an outage too, and no longer', async () => {
  const { runtime, done, wait, end } = createComputer();
  const { surfaces } = cloud;
  assert.ok((await runtime.login(ANN, PASSWORD, false)).ok);
  const answer = await surfaces.ask('mail_list_accounts', {}, { id: 'r-1' });
  assert.deepEqual(answer, {
    request_id: 'r-1',
    correlation_id: 'c-r-1',
    tool_use_id: 'u-r-1',
    tool: 'mail_list_accounts',
    success: true,
    output: '"mail_list_accounts"',
  });
  // What makes no sense ends nothing.
  surfaces.say('event: surface_tool_request\ndata: NOT_JSON\n\n');
  // Without ids this one cannot be answered and is only logged. The next has them and gets a
  // refusal as its answer.
  surfaces.say('event: surface_tool_request\ndata: {"surface":"office"}\n\n');
  const { success, error } = await surfaces.ask('doc_edit', {}, { surface: 'office' });
  assert.deepEqual(
    [success, error],
    [false, "surface tool 'doc_edit' (surface 'office') is not supported by Tavren Mail desktop"],
  );
  // The line breaks, and is there again by itself.
  cloud.cutLines();
  // Two requests show that the client connected again, and a count of one that the broken line is
  // gone.
  await until('the line is open again', () => cloud.asked(STREAM).length === 2 && surfaces.lineCount() === 1);

  const finished = Promise.withResolvers<void>();
  wait.until = finished.promise;
  void surfaces.ask('mail_archive', {}, { id: 'r-2' });
  // Two, not three: the refused `doc_edit` never reached the executor.
  await until('the assistant’s last wish is here', () => done.length === 2);
  runtime.logout(false);
  await until('no line is open', () => surfaces.lineCount() === 0);
  // The request carries the signal of the sign-in, so a tool still at work learns that its user
  // has left.
  assert.ok(done.at(-1)?.signal?.aborted);
  finished.resolve();
  assert.ok(!surfaces.results.some(({ request_id }) => request_id === 'r-2'));
  await end();
});
