/*
 * Plays the cloud, the main process and the screen by hand against one real chat store. The helper
 * below builds the chat on fake ports that record what they are called with. A test then sends a
 * question, takes the recorded call and feeds its callbacks pieces, tool names and an end. Nothing
 * is drawn until the test asks for it, and promise work needs a turn of the event loop before its
 * effect can be compared. The checks read the chat's snapshot, the calls made and the
 * conversations handed over for keeping.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KeptConversation, KeptConversationResult } from '../../../bridge/assistant.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createTavrenChat } from './chat.ts';

/**
 * One question as it reached the port. The callbacks are held so that a test decides when, in what
 * order and how late the reply comes.
 */
interface Call {
  conversationId: string;
  text: string;
  onDelta(text: string): void;
  onDone(isOk?: boolean, reason?: string, conversationId?: string): void;
  onToolCall(tool: string): void;
}
type Handshake = { ok: true } | { ok: false; reason: string };

/**
 * Waits for a macrotask, by which time chains of already resolved promises have run out. A single
 * awaited promise could return in the middle of restoring, asking and handshake.
 */
const settle = () => new Promise((done) => setImmediate(done));
const you = (text: string) => ({ who: 'you' as const, text });
const tavren = (text: string) => ({ who: 'tavren' as const, text });

/**
 * Opens a chat that has begun to restore. With a plain `found` it is ready on return; with a
 * promise still pending it is not yet restored, so what is sent meanwhile has to wait.
 */
async function openChat(
  found: KeptConversationResult | Promise<KeptConversationResult> = { ok: true, conversation: null },
  handshake: () => Promise<Handshake> = async () => ({ ok: true }),
) {
  const calls: Call[] = [];
  // Each entry is the number of calls made when the chat ended a reply, so `[1]` means ended once,
  // before a second question went out.
  const ended: number[] = [];
  const kept: (KeptConversation | null)[] = [];
  const drawings: (() => void)[] = [];
  let tell: (event: EngineEvent) => void = () => {};
  const chat = createTavrenChat({
    auth: {
      chat(conversationId, text, onDelta, onDone, onToolCall, ...others) {
        // The chat catches this throw like any call that breaks. A further argument would
        // therefore show as a failed turn and a call that is missing from `calls`.
        assert.deepEqual(others, []);
        calls.push({ conversationId, text, onDelta, onDone, onToolCall } as Call);
        return handshake();
      },
      async endChat() {
        ended.push(calls.length);
        return { ok: true };
      },
    },
    live: {
      async keepConversation(conversation) {
        kept.push(conversation);
        return { ok: true };
      },
      keptConversation: async () => found,
      onEngineEvent(listener) {
        tell = listener;
        return () => {};
      },
    },
    beforeNextPicture: (draw) => void drawings.push(draw),
  });
  const leave = chat.attend();
  await settle();
  return {
    chat,
    calls,
    ended,
    kept,
    leave,
    // Empties the list before it runs anything, so a drawing is never run twice.
    draw: () => drawings.splice(0).forEach((draw) => draw()),
    tell: (event: EngineEvent) => tell(event),
    // Gives back the latest call, which is this question's own only if it was free to go. A
    // question that has to wait gets the call of the one before it.
    async ask(text: string) {
      assert.ok(chat.send(text));
      await settle();
      return calls.at(-1)!;
    },
    said: () => chat.snapshot().turns,
  };
}

test('a reply is one turn, however many pieces it comes in, and names the conversation for the next message', async () => {
  const { chat, ask, calls, draw, said, kept } = await openChat();
  const first = await ask('  Ferries? ');
  assert.deepEqual([first.conversationId, first.text], ['', 'Ferries?']);
  // Three pieces ask for one drawing, because the chat asks for no other until that one has run.
  for (const piece of ['Hel', 'lo', ' world']) first.onDelta(piece);
  draw();
  assert.deepEqual(said(), [you('Ferries?'), tavren('Hello world')]);
  first.onToolCall('mail_search');
  assert.deepEqual(chat.snapshot().tools, ['mail_search']);
  // The first piece after a tool call starts a new paragraph, hence the blank line in the expected
  // turn. No `draw()` follows: the end of a reply writes its whole text by itself.
  first.onDelta('At nine.');
  first.onDone(true, undefined, 'c-1');
  const conversation = [you('Ferries?'), tavren('Hello world\n\nAt nine.')];
  assert.deepEqual([said(), chat.snapshot().tools], [conversation, []]);
  assert.deepEqual(kept.at(-1), { conversationId: 'c-1', turns: conversation, waiting: [], truncated: false });
  const second = await ask('And boats?');
  // Written before the reply is complete, it waits for that.
  await ask('And ropes?');
  assert.deepEqual([calls.length, chat.snapshot().waiting], [2, ['And ropes?']]);
  second.onDelta('At ten.');
  // Ends without naming the conversation, which must leave `c-1` in force for the question that
  // waited.
  second.onDone(true);
  await settle();
  assert.deepEqual(
    calls.slice(1).map(({ conversationId, text }) => [conversationId, text]),
    [
      ['c-1', 'And boats?'],
      ['c-1', 'And ropes?'],
    ],
  );
  // Six turns are three questions, two answers and the empty turn that stands for the third reply
  // while it is coming.
  assert.deepEqual([said().length, chat.snapshot().waiting], [6, []]);
});

test('questions behind one that failed wait for the user’s next step, and keep their place before new ones', async () => {
  // First the failed question is asked again, then a new one is asked in its stead.
  for (const next of ['When?', 'And ropes?']) {
    const before = await openChat();
    const failed = await before.ask('When?');
    before.chat.send('And boats?');
    failed.onDelta('At ni');
    // Sending during a reply keeps the conversation at once, without the unfinished reply. That is
    // why 'At ni' is not in what is kept below.
    before.chat.send('And oars?');
    // The program ends here, or the session does.
    const conversation = before.kept.at(-1)!;
    assert.deepEqual([conversation.turns, conversation.waiting], [[you('When?')], ['And boats?', 'And oars?']]);
    failed.onDone(false, 'stream_interrupted');
    await settle();
    // The chat that saw the failure and one restored from what was kept before it must go on
    // alike. The second finds a question as the last turn and takes it for unanswered.
    for (const open of [before, await openChat({ ok: true, conversation })]) {
      const { chat, calls, ask } = open;
      // The first chat has already made one call and the restored one none, so only calls from
      // here on are compared.
      const asked = calls.length;
      const { unanswered, waiting } = chat.snapshot();
      assert.deepEqual([unanswered, waiting], ['When?', ['And boats?', 'And oars?']]);
      await ask(next);
      // Four rounds, one for each letter. Three answer the three questions; the last repeats the
      // end of a finished reply, which must send nothing more.
      for (const _ of 'four') {
        calls.at(-1)!.onDelta('At ten.');
        calls.at(-1)!.onDone(true);
        await settle();
      }
      // Asked again, a question comes before those that were written after it.
      const order = next === 'When?' ? ['When?', 'And boats?', 'And oars?'] : ['And boats?', 'And oars?', 'And ropes?'];
      assert.deepEqual(
        calls.slice(asked).map(({ text }) => text),
        order,
      );
    }
  }
});

test('what is said to a conversation that was left is heard by no other', async () => {
  const leavings: [string, (open: Awaited<ReturnType<typeof openChat>>) => void][] = [
    ['begun anew', ({ chat }) => chat.newConversation()],
    ['mail erased', ({ tell }) => tell({ event: 'mail_erasing' })],
    ['signed out', ({ leave }) => leave()],
  ];
  for (const [name, leaveIt] of leavings) {
    const open = await openChat();
    const old = await open.ask('Old?');
    old.onDelta('Old ');
    leaveIt(open);
    // Counted after leaving, since beginning anew itself hands over a `null`. Only what the late
    // reply would add is of interest.
    const { length } = open.kept;
    old.onDelta('answer');
    open.draw();
    old.onToolCall('mail_search');
    // The late name goes to the conversation that was left, not to its successor, whose first
    // question below still carries an empty one.
    old.onDone(true, undefined, 'old-id');
    assert.equal(open.kept.length, length, name);
    assert.deepEqual(open.ended, name === 'signed out' ? [] : [1], name);
    if (name === 'signed out') continue;
    assert.deepEqual(open.said(), [], name);
    assert.equal((await open.ask('New?')).conversationId, '', name);
    assert.deepEqual(open.said(), [you('New?'), tavren('')], name);
  }
});

/**
 * How an answer can fail, and the turns expected after the question. Where the handshake fails,
 * the message is told as not sent; where the failure comes through `onDone`, it has been taken and
 * the words only say to try again.
 */
const failures: [name: string, handshake: () => Promise<Handshake>, end: (call: Call) => void, turns: string[]][] = [
  [
    'a refusal',
    async () => ({ ok: false, reason: 'not_signed_in' }),
    () => {},
    ['Tavren couldn’t answer that — your session has ended. Your message wasn’t sent; try again.'],
  ],
  [
    'a call that breaks',
    () => Promise.reject(new Error('gone')),
    () => {},
    ['Tavren couldn’t answer that. Your message wasn’t sent; try again.'],
  ],
  [
    'a stream that breaks',
    async () => ({ ok: true }),
    ({ onDelta, onDone }) => {
      // What had arrived stays as a turn of its own, with the failure after it.
      onDelta('At ni');
      onDone(false, 'stream_interrupted');
    },
    ['At ni', 'Tavren couldn’t answer that — the answer broke off. Try again.'],
  ],
  [
    'an answer without a word',
    async () => ({ ok: true }),
    ({ onDone }) => onDone(),
    ['Tavren couldn’t answer that. Try again.'],
  ],
];
for (const [name, handshake, end, turns] of failures) {
  test(`${name} is told in the place of the answer, and the next message can be sent`, async () => {
    const { chat, ask, said } = await openChat(undefined, handshake);
    end(await ask('When?'));
    await settle();
    assert.deepEqual(said(), [you('When?'), ...turns.map(tavren)]);
    // The same text as the unanswered question, so it is asked at once and doesn't go through the
    // waiting list.
    assert.ok(chat.send('When?'));
  });
}

test('a kept conversation goes on, and one that is lost is said to be', async () => {
  const conversation = {
    conversationId: 'c-7',
    turns: [you('When?'), tavren('At nine.')],
    waiting: [],
    truncated: true,
  };
  // Stays pending while the chat opens, so that a question can be sent before the old conversation
  // is there.
  const kept = Promise.withResolvers<KeptConversationResult>();
  const { chat, calls, said } = await openChat(kept.promise);
  // Whoever types faster than the disk answers means the old conversation.
  chat.send('Sure?');
  kept.resolve({ ok: true, conversation });
  await settle();
  assert.deepEqual([calls[0]!.conversationId, chat.snapshot().missing], ['c-7', 'earlier']);
  assert.deepEqual(said(), [...conversation.turns, you('Sure?'), tavren('')]);

  // A kept conversation that ends with a question gets a failure turn in place of the reply that
  // never came.
  const cut = await openChat({ ok: true, conversation: { ...conversation, turns: [you('When?')] } });
  assert.deepEqual(cut.said(), [you('When?'), tavren('Tavren couldn’t answer that. Try again.')]);

  const lost = await openChat({ ok: false, reason: 'unreadable' });
  assert.deepEqual([lost.chat.snapshot().missing, lost.said()], ['all', []]);
  // With nothing readable to go on from, the question starts a conversation that has no name yet.
  assert.equal((await lost.ask('When?')).conversationId, '');
});
