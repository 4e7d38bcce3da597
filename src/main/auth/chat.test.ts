/*
 * Runs the chat client, and the channel that serves windows, against a local HTTP cloud that plays
 * scripted turns. Each test queues its turns, sends a chat and compares what was heard, what came
 * out and which requests the cloud received. The first tests call the client directly through ask;
 * the later ones go through openChannel, which adds a fake window and a fake session. The cloud
 * and its server are shared by all tests, so its records are emptied before each one.
 */
import assert from 'node:assert/strict';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import type { TavrenSessionLapse } from '../../../bridge/auth.ts';
import type { Said } from '../../../tools/cloud/chat.ts';
import { createStandInCloud, type StandInCloud } from '../../../tools/cloud/cloud.ts';
import { until } from '../../../tools/until.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import { AUTH_IPC } from '../../../bridge/channels.ts';
import { registerChatChannel } from './chatChannel.ts';
import { type ChatRequest, type LocalToolExecutor, TavrenChatClient } from './tavrenChat.ts';

const ROUTE = 'POST /api/v1/assistant/chat/stream';

let cloud: StandInCloud;
let server: Server;
let baseUrl: string;
beforeAll(async () => {
  cloud = createStandInCloud('https://cloud.test', { google: {}, m365: {} } as never);
  server = createServer(cloud.listener);
  // Port 0 lets the system pick a free port, so the address can be read only after the server
  // listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Closing a server alone waits for its open connections, and a turn with a long pause would hold
  // one of them.
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  // The arrays are emptied in place, since the cloud may go on using the same ones; a turn left
  // over from one test would otherwise be played in the next.
  cloud.requests.length = 0;
  cloud.chat.turns.length = 0;
  delete cloud.faults[ROUTE];
});

/**
 * Takes the executor first and the token second, so that makeChat({ execute }) already has the
 * shape that registerChatChannel wants. Without an executor the key is left out altogether.
 */
const makeChat = (executor?: LocalToolExecutor) => (authToken: string) =>
  new TavrenChatClient({ baseUrl, authToken, streamFetch: fetch, ...(executor && { executor }) });
const sent = () => cloud.asked(ROUTE).map(({ body }) => JSON.parse(body) as Record<string, unknown>);

/**
 * Queues the turns, signs in afresh and sends one question. Text and tool names land in one list
 * in the order they arrive, so "Let me look. [search_mail]" also proves that the text came before
 * the call. The request is spread last and can replace any default, the conversation id included.
 */
async function ask(turns: Said[][], executor?: LocalToolExecutor, request: Partial<ChatRequest> = {}) {
  cloud.chat.turns.push(...turns);
  const heard: string[] = [];
  const outcome = await makeChat(executor)(cloud.signIn.newSession('ann@tavren.example')).send({
    conversationId: 'c1',
    text: 'When does the ferry leave?',
    onDelta: (text) => heard.push(text),
    onToolCall: (tool) => heard.push(`[${tool}]`),
    ...request,
  });
  return { heard: heard.join(''), outcome };
}

/**
 * The tool named broken rejects instead of answering, which lets a test see how the client reports
 * a tool that throws.
 */
const execute: LocalToolExecutor['execute'] = async ({ requestId, toolUseId, tool }) => {
  if (tool === 'broken') throw new Error('no such mailbox');
  return { requestId, toolUseId, tool, success: true, output: 'at nine' };
};
const TOOL = { tool: 'search_mail', args: { query: 'ferry' } };

test('an answer arrives whole, whatever pieces it comes in, and the assistant learns only ids of what is open', async () => {
  // Only the thread id, trimmed, and the folder may reach the cloud. The numeric uid and the
  // subject must both be missing from the request that is compared below.
  const mailContext = { open_thread_id: ' thr-9 ', folder: 'INBOX', open_message_uid: 7, subject: 'secret' };
  const strange = { event: 'text_delta', data: null };
  // The turn holds characters of several bytes, a delta whose data is null and a pause in the
  // middle; the text must come out whole all the same. The empty conversation id is not sent, and
  // the outcome carries the one that the cloud gave.
  const { heard, outcome } = await ask([['Um ', strange, 'neun Uhr – schön. ⛴', { pauseMs: 150 }, '!']], undefined, {
    conversationId: '',
    mailContext,
  });
  assert.equal(heard, 'Um neun Uhr – schön. ⛴!');
  assert.ok(outcome.ok && outcome.conversationId?.startsWith('conversation-'));
  assert.deepEqual(sent(), [
    {
      origin: 'web',
      surface: 'mail',
      message: 'When does the ferry leave?',
      mail_context: { open_thread_id: 'thr-9', folder: 'INBOX' },
    },
  ]);
});

test('what the assistant asks for is done here, and the conversation goes on with it', async () => {
  // The first turn asks for two tools and the second is played when the client comes back with
  // their results, so one question makes two requests.
  const turns = [['Let me look. ', TOOL, { tool: 'broken', args: {} }], ['At nine.']];
  const { heard, outcome } = await ask(turns, { execute }, { mailContext: { folder: 'INBOX' } });
  assert.deepEqual(
    [heard, outcome],
    ['Let me look. [search_mail][broken]At nine.', { ok: true, conversationId: 'c1' }],
  );
  // The first request is skipped. The second one has an empty message and no mail_context,
  // although the question came with a folder: a resumed round carries the results and the
  // conversation id, not the question again.
  const [, resumed] = sent();
  const results = resumed!['local_tool_results'] as Record<string, unknown>[];
  // The results are swapped for an empty list here and checked by themselves below, because their
  // ids differ from run to run.
  assert.deepEqual(
    { ...resumed, local_tool_results: [] },
    {
      origin: 'web',
      surface: 'mail',
      conversationId: 'c1',
      message: '',
      local_tool_results: [],
    },
  );
  // A tool that throws still gets a result, with success false, an empty output and the error's
  // message, so the conversation can go on.
  assert.deepEqual(
    results.map(({ tool, success, output, error }) => [tool, success, output, error]),
    [
      ['search_mail', true, 'at nine', undefined],
      ['broken', false, '', 'no such mailbox'],
    ],
  );
  assert.match(JSON.stringify(results[0]), /"requestId":"request-\d+","toolUseId":"use-\d+"/);
});

const waiting = { event: 'done', data: { awaiting_local_tool: true } };
/**
 * This request names its ids request_id and tool_use_id and brings no args. Followed by a done
 * that waits for a local tool, it must end as local_tool_missing_frame and not leave the chat
 * waiting.
 */
const snake = { event: 'local_tool_request', data: { request_id: 'r', tool_use_id: 't', tool: 'search_mail' } };
/**
 * Each row begins with "At ni" and then goes wrong in its own way. The sizes are chosen to pass
 * the client's limits: 40 events of 500,000 characters make 20 million without any text to show,
 * 40 pieces of 2,000 words make 400,000 characters of text, and 21 turns in a row ask for a tool.
 */
const endings: [name: string, turns: Said[][], executor: LocalToolExecutor | undefined, reason: string][] = [
  ['a line that breaks off', [['At ni', { isCut: true }]], undefined, 'stream_interrupted'],
  ['an assistant that fails', [['At ni', { event: 'error', data: {} }]], undefined, 'stream_error'],
  [
    'an answer without end',
    [['At ni', ...Array.from({ length: 40 }, () => ({ event: 'text_delta', data: { nothing: 'x'.repeat(500_000) } }))]],
    undefined,
    'stream_interrupted',
  ],
  [
    'a text that nobody could read',
    [['At ni', ...Array.from({ length: 40 }, () => 'word '.repeat(2_000))]],
    undefined,
    'stream_interrupted',
  ],
  ['a tool that nobody can run', [['At ni', TOOL]], undefined, 'local_tool_no_executor'],
  ['a question that is none', [['At ni', snake, waiting]], { execute }, 'local_tool_missing_frame'],
  [
    'questions without end',
    [['At ni', TOOL], ...Array.from({ length: 20 }, () => [TOOL])],
    { execute },
    'local_tool_too_many_rounds',
  ],
];
test.each(endings)('%s is no answer', async (_name, turns, executor, reason) => {
  const { heard, outcome } = await ask(turns, executor);
  // Only the first five characters are compared, since some rows deliver more before they fail.
  // What was heard stays heard, but the outcome is a failure that still names the conversation.
  assert.deepEqual([heard.slice(0, 5), outcome], ['At ni', { ok: false, reason, conversationId: 'c1' }]);
});

test('a cloud that refuses or hangs up is told of, and no token with it', async () => {
  // The faults are used up in order: the first question meets the 503, the second a connection
  // that is cut before an answer.
  cloud.faults[ROUTE] = [{ status: 503 }, 'cut_before'];
  assert.deepEqual((await ask([])).outcome, { ok: false, reason: 'http_503' });
  const { outcome } = await ask([]);
  assert.match(outcome.ok ? '' : outcome.reason, /^network:/);
  // The line break makes this token unfit for a header. The reason must say so without repeating
  // any part of it.
  const chat = makeChat()('to\nken');
  const refused = await chat.send({ conversationId: '', text: 'Hi', onDelta: () => {} });
  assert.deepEqual(refused, { ok: false, reason: 'network:unusable token' });
});

/** The channel, with a window that asks on it. */
function openChannel(session: { jwt: string | null; next?: string; lapse?: TavrenSessionLapse }) {
  type Handler = (event: object, ...args: unknown[]) => Promise<{ ok: boolean; channel: string; toolChannel: string }>;
  const handlers: Record<string, Handler> = {};
  const channels = { handle: (name: string, answer: Handler) => (handlers[name] = answer) };
  const doubted: string[] = [];
  // Set when registerChatChannel subscribes below, so signOut works only after that call.
  let tellJwt: (jwt: string | null) => void;
  const runtime = {
    getCurrentJwt: () => session.jwt,
    onJwtChange(listener: typeof tellJwt) {
      tellJwt = listener;
      return () => {};
    },
    renewForUse: async () => {},
    async doubt(jwt: string) {
      doubted.push(jwt);
    },
    currentSessionLapse: () => session.lapse ?? null,
    // Plays a start at which the last sign-in is taken up late: next becomes the token, and
    // without a next the session stays signed out.
    async bootstrapSession() {
      session.jwt = session.next ?? null;
      return session.jwt !== null;
    },
  };
  registerChatChannel(channels as never, runtime, makeChat({ execute }));
  const window = createFakeWindow();
  const call = (name: string, ...args: unknown[]) => handlers[name]!({ sender: window.window.contents }, ...args);
  const chat = (...args: unknown[]) => call(AUTH_IPC.tavrenChat, ...args);
  const end = () => call(AUTH_IPC.tavrenChatEnd);
  // Signing out only tells the listener that the token is gone. With no lapse set, that ends the
  // running chats.
  return { ...window, chat, end, doubted, signOut: () => tellJwt(null) };
}

test('each chat has channels of its own, and its end comes once', async () => {
  const { chat, pushes } = openChannel({ jwt: null, next: cloud.signIn.newSession('ann@tavren.example') });
  cloud.chat.turns.push([TOOL], ['One'], ['Two']);
  const first = await chat('c1', 'Hello', null);
  // The handler has answered but nothing is pushed yet, because a page can listen only once it
  // knows the channel names.
  assert.deepEqual(pushes, []);
  // Three pushes are the tool call, the text and the end. The second chat adds two, which makes
  // five.
  await until('the first answer is there', () => pushes.length === 3);
  // An array is no record, so the channel passes it on as no mail context instead of refusing the
  // chat.
  const second = await chat('c1', 'Hello', ['no context']);
  await until('the second answer is there', () => pushes.length === 5);
  // Both chats belong to c1, yet all four names must differ, or the answers would mix in one
  // window.
  assert.equal(new Set([first.channel, first.toolChannel, second.channel, second.toolChannel]).size, 4);
  assert.ok([first.channel, second.toolChannel].every((channel) => channel.includes(':c1:')));
  assert.deepEqual(pushes, [
    [first.toolChannel, TOOL],
    [first.channel, 'One'],
    [`${first.channel}:done`, { ok: true, conversationId: 'c1' }],
    [second.channel, 'Two'],
    [`${second.channel}:done`, { ok: true, conversationId: 'c1' }],
  ]);

  const out = openChannel({ jwt: null });
  assert.deepEqual([await out.chat('c1', 'Hello', null), out.pushes], [{ ok: false, reason: 'not_signed_in' }, []]);
  // With retrying true the page hears the outage's own reason; without a lapse it hears
  // not_signed_in.
  const outage = { rail: 'device', reason: 'renewal_unreachable', retrying: true } as const;
  const cutOff = openChannel({ jwt: null, lapse: outage });
  assert.deepEqual(await cutOff.chat('c1', 'Hello', null), { ok: false, reason: 'renewal_unreachable' });
});

test('a token that the cloud refuses is looked into', async () => {
  const { chat, pushes, doubted } = openChannel({ jwt: 'revoked' });
  await chat('c1', 'Hello', null);
  // The page is told first and the token doubted afterwards, so waiting for the push alone could
  // look too early.
  await until('the refusal is told', () => pushes.length === 1 && doubted.length === 1);
  assert.deepEqual(doubted, ['revoked']);
});

test('a chat that its window ends does nothing more on this computer, nor one whose user signs out', async () => {
  for (const leave of ['end', 'signOut'] as const) {
    const open = openChannel({ jwt: cloud.signIn.newSession('ann@tavren.example') });
    // The pause is far longer than the test waits, so only an abort can end this chat. A tool call
    // after it would add a push.
    cloud.chat.turns.push(['One', { pauseMs: 60_000 }, TOOL]);
    await open.chat('c1', 'Hello', null);
    await until('it has begun', () => open.pushes.length === 1);
    await open[leave]();
    // The second push is the end, with ok false. A window that ends its own chat is still open and
    // is told so.
    await until('it is over', () => open.pushes.length === 2);
    assert.equal((open.pushes[1]![1] as { ok: boolean }).ok, false);
  }
});

test('a window that closes ends its chat', async () => {
  const { chat, pushes, emitFromPage } = openChannel({ jwt: cloud.signIn.newSession('ann@tavren.example') });
  cloud.chat.turns.push(['One', { pauseMs: 60_000 }, 'Two']);
  await chat('c1', 'Hello', null);
  await until('it has begun', () => pushes.length === 1);
  const connections = () => new Promise<number>((done) => server.getConnections((_, count) => done(count)));
  // Counted while the answer is paused, so a lower number later shows that the abort reached the
  // connection and did not merely silence the window.
  const before = await connections();
  await emitFromPage('destroyed');
  await until('the line is closed', async () => (await connections()) < before);
  // Still only the text: a page that is gone gets no done message.
  assert.equal(pushes.length, 1);
});
