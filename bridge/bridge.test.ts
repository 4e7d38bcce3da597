/*
 * Builds the bridge over a fake transport and checks both directions of traffic: what a page's
 * calls send to the main process, and what answers and pushes become on their way back. Requests
 * and one-way messages land in one list, `reached`, which the tests compare whole, so a stray
 * extra call fails them too. Pushes are played in by hand through `push`. Several tests pass
 * values that the types forbid, because the checks at run time are what they are after.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { archive, executeTaskCommand } from '../src/engine/tasks.ts';
import { createBridge, TAVREN_BRIDGE_ROOT_KEYS, type TavrenBridge } from './bridge.ts';
import * as channels from './channels.ts';

/** A main process that answers every request with `answer` and writes down what reached it. */
function openBridge(answer: unknown = null) {
  // Each entry is the channel followed by the arguments. `invoke` and `send` both write here, so
  // an entry does not tell which of the two was used.
  const reached: unknown[][] = [];
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const bridge = createBridge({
    platform: 'linux',
    // Being async, it turns the thrown error into a rejected promise, as a failed request would
    // be. The call is noted before that, so failed requests are counted as well.
    async invoke(...call) {
      reached.push(call);
      if (answer instanceof Error) throw answer;
      return answer;
    },
    send: (...message) => void reached.push(message),
    readSnapshot: () => answer,
    pathForFile: () => '/tmp/dropped.eml',
    on(channel, listener) {
      // Every registration gets a function of its own, because a Set would merge two registrations
      // of the same listener into one.
      const own = (...args: unknown[]) => listener(...args);
      const registered = listeners.get(channel) ?? new Set();
      listeners.set(channel, registered.add(own));
      return () => void registered.delete(own);
    },
  });
  // A channel that nobody listens on is passed over silently. Without a payload the listener is
  // still called, with undefined.
  const push = (channel: string, payload?: unknown) => listeners.get(channel)?.forEach((listener) => listener(payload));
  return { bridge, reached, push };
}

test('the page gets the 21 root keys and can change nothing at any level', () => {
  const { bridge } = openBridge();
  assert.deepEqual(Object.keys(bridge).sort(), [...TAVREN_BRIDGE_ROOT_KEYS]);
  assert.equal(TAVREN_BRIDGE_ROOT_KEYS.length, 21);
  // Gives the path of every group that is not frozen, so a failure names the place, such as
  // `tavren.settings.appearance`. It has to descend because freezing an object leaves the objects
  // inside it open. Functions and the `platform` text are skipped.
  const openGroups = (group: object, path: string): string[] => [
    ...(Object.isFrozen(group) ? [] : [path]),
    ...Object.entries(group).flatMap(([key, member]) =>
      typeof member === 'object' ? openGroups(member, `${path}.${key}`) : [],
    ),
  ];
  assert.deepEqual(openGroups(bridge, 'tavren'), []);
});

test('no two channels share a name', () => {
  // These are parts of others.
  const { MAILTO_CHANNELS, CALENDAR_WRITE_CHANNELS: _writing, ...maps } = channels;
  // Walks whatever the module exports, so a new channel map is covered without a change here. An
  // export that is a plain text counts as one name, a map as all of its values.
  const names = [
    MAILTO_CHANNELS.openCompose,
    ...Object.values(maps).flatMap((map): string[] => (typeof map === 'string' ? [map] : Object.values(map))),
  ];
  // Keeps the second and later occurrences, so a failure shows the repeated name itself.
  assert.deepEqual(
    names.filter((name, index) => names.indexOf(name) !== index),
    [],
  );
});

/** Page code is not held to its types at run time. */
const untyped = (value: unknown) => value as never;
const DRAFT = { operationId: 'o', accountId: 'a', draftId: 'd', intentToken: 't' };
const ARCHIVE = executeTaskCommand('acc:a', 2 ** 52, archive('m'));

/**
 * An empty last column means that the bridge answered or dropped the call itself and nothing
 * crossed.
 */
const crossings: [name: string, call: (bridge: TavrenBridge) => unknown, reached: unknown[][]][] = [
  ['a confirmed send', ({ sendDraft }) => sendDraft(DRAFT), [['tavren:send-draft', DRAFT]]],
  ['a send without a token', ({ sendDraft }) => sendDraft({ ...DRAFT, intentToken: '' }), []],
  ['an engine task', ({ live }) => live.executeTask(ARCHIVE), [['tavren:live:execute-task', ARCHIVE]]],
  [
    'a send dressed up as an engine task',
    ({ live }) => live.executeTask({ ...ARCHIVE, task: untyped({ op: 'send_draft', draft_id: 'd', intent: 't' }) }),
    [],
  ],
  ['a reading command for the settings', ({ live }) => live.mailboxSettings(untyped({ command: 'list_threads' })), []],
  [
    'a sign-in that asks to be remembered with a text',
    ({ auth }) => auth.login('a@b.example', 'secret', untyped('yes')),
    [['tavren:login', 'a@b.example', 'secret', false]],
  ],
  ['a sign-out', ({ auth }) => auth.logout(), [['tavren:logout', false]]],
  [
    'a truthy wish to be the default client',
    ({ compose }) => compose.setDefaultMailClient(untyped(1)),
    [['tavren:mailto:set-default-client', false]],
  ],
  [
    'a blank shared mailbox',
    ({ accounts }) => accounts.connectProvider('google', { mailboxAddress: '  ' }),
    [['tavren:accounts:connect-provider', 'google']],
  ],
  [
    'a shared mailbox',
    ({ accounts }) => accounts.connectProvider('m365', { mailboxAddress: 'team@b.example' }),
    [['tavren:accounts:connect-provider', 'm365', { mailboxAddress: 'team@b.example' }]],
  ],
  ['view preferences of no account', ({ mail }) => mail.syncViewPrefs('', ['t'], []), []],
  [
    'view preferences with strange entries',
    ({ mail }) => mail.syncViewPrefs('a', untyped(['t', 7, null]), untyped('v')),
    [['tavren:mail:viewPrefsSync', { accountId: 'a', mutedThreadIds: ['t'], vipSenders: [] }]],
  ],
];

// Each row gets a fresh bridge, so `reached` holds the traffic of that one call. The main process
// answers null throughout, which the bridge has to bear without rejecting.
for (const [name, call, expected] of crossings) {
  test(`what reaches the main process: ${name}`, async () => {
    const { bridge, reached } = openBridge();
    await call(bridge);
    assert.deepEqual(reached, expected);
  });
}

test('an opt-in that is neither true nor false is refused before it leaves the page', async () => {
  const { bridge, reached } = openBridge();
  await assert.rejects(bridge.settings.crashReporting.setOptIn(untyped('yes')), TypeError);
  assert.deepEqual(reached, []);
});

test('a composer window counts as open only when the main process says exactly that', async () => {
  // The text 'true' is not true, an array has no `ok`, and the error makes the request itself
  // reject. The surplus `id` must not come through.
  const answers = [{ ok: true, id: 7 }, { ok: 'true' }, { ok: false, reason: 'no_snapshot' }, [], new Error('ipc')];
  const results = await Promise.all(answers.map((answer) => openBridge(answer).bridge.compose.openPopout('d')));
  assert.deepEqual(results, [
    { ok: true },
    { ok: false, reason: '' },
    { ok: false, reason: 'no_snapshot' },
    { ok: false, reason: '' },
    { ok: false, reason: '' },
  ]);
});

test('pushes reach a listener until it leaves, and others stay', () => {
  const { bridge, push } = openBridge();
  const heard: unknown[] = [];
  const listener = (payload: unknown) => void heard.push(payload);
  // The same function is registered twice, hence 'first' is heard twice. Leaving twice must take
  // away one registration only, so 'second' is still heard once.
  const leave = bridge.onAppearanceChanged(listener);
  bridge.onAppearanceChanged(listener);
  push('tavren:appearance-changed', 'first');
  leave();
  leave();
  push('tavren:appearance-changed', 'second');
  assert.deepEqual(heard, ['first', 'first', 'second']);
});

// The first listener gets 'one' and 'two', which came too early, and the second gets neither.
// 'three' reaches both, 'four' only the one that stayed. The menu's 'quit' is dropped, and 'reply'
// arrives without its `thread`.
test('mail links and menu clicks from before the page listened reach its first listener, in order and once', () => {
  const { bridge, push } = openBridge();
  push('tavren:compose:open', { subject: 'one' });
  push('tavren:compose:open', { subject: 'two' });
  // placeholder
  push('tavren:menu:action', { action: 'quit' });
  push('tavren:menu:action', { action: 'reply', thread: 't' });

  const heard: unknown[] = [];
  const leave = bridge.compose.onComposeOpen(({ subject }) => heard.push(`first ${subject}`));
  bridge.compose.onComposeOpen(({ subject }) => heard.push(`second ${subject}`));
  bridge.compose.onMenuAction((payload) => heard.push(payload));
  push('tavren:compose:open', { subject: 'three' });
  leave();
  push('tavren:compose:open', { subject: 'four' });

  assert.deepEqual(heard, [
    'first one',
    'first two',
    { action: 'reply' },
    'first three',
    'second three',
    'second four',
  ]);
});

test('a chat is followed on its own channels until its end, which is told once', async () => {
  const { bridge, push, reached } = openBridge({ ok: true, channel: 'c', toolChannel: 't' });
  // Told are success, reason and conversation id, in this order. A missing outcome counts as
  // success, and an id that is not text, such as 7, is left out.
  const ends: [outcome: unknown, told: unknown[]][] = [
    [undefined, [true, undefined, undefined]],
    [true, [true, undefined, undefined]],
    [false, [false, undefined, undefined]],
    [{ ok: true, conversationId: 'n' }, [true, undefined, 'n']],
    [{ ok: false, reason: 'http_500', conversationId: 7 }, [false, 'http_500', undefined]],
  ];
  for (const [outcome, told] of ends) {
    const heard: unknown[] = [];
    const note = (...args: unknown[]) => void heard.push(args);
    // The promise resolves with the start of the chat, before any text has come; the pushes below
    // play the answer.
    assert.deepEqual(await bridge.auth.chat('', 'hello', note, note, note), { ok: true });
    push('c', 'He');
    push('t', { tool: 'search', args: { q: 1 } });
    push('c:done', outcome);
    // Text after the end and a second end must both go unheard.
    push('c', 'late');
    push('c:done', outcome);
    assert.deepEqual(heard, [['He'], ['search', { q: 1 }], told]);
  }
  // No mail context was given, so null crosses in its place.
  assert.deepEqual(reached[0], ['tavren:chat', '', 'hello', null]);
});

test('a refused chat ends with its answer, and a lapse without a value is over', async () => {
  const { bridge, push } = openBridge({ ok: false, reason: 'not_signed_in' });
  const never = () => assert.fail('nothing was begun');
  assert.deepEqual(await bridge.auth.chat('', 'hello', never, never), { ok: false, reason: 'not_signed_in' });
  // This answer names no channel, so following it by mistake would listen on a name made from
  // undefined. `never` would fail the test then.
  push('undefined:done');
  const heard: unknown[] = [];
  bridge.auth.onSessionLapse((lapse) => heard.push(lapse));
  push('tavren:session:lapse:event');
  assert.deepEqual(heard, [null]);
});
