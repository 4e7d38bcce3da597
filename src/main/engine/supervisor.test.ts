/*
 * Drives a supervisor whose engine processes are fakes: a test sends commands, lets the newest
 * process speak or exit through `latest()`, and reads what listeners heard. Answers, time limits,
 * refusals, damaged output, buffering and the notices about a stopped engine are covered. Time
 * stands still unless a test advances it, so a request stays pending and a restart stays due until
 * then. `listen` adds a listener that writes to the shared `heard` and returns the function that
 * removes it.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { encodeFrame, encodeJsonFrame } from '../../engine/frames.ts';
import { engineRecoveredMessage, storeTooNewMessage } from '../../engine/notices.ts';
import type { MailTaskWire } from '../../engine/tasks.ts';
import { superviseFakes } from './fakeEngine.ts';
import { resolveRequestTimeoutMs } from './requests.ts';
import type { EngineSupervisorOptions } from './supervisor.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The caller's options come last and so win over the limit of 1000 ms.
 */
function runningEngine(options: Partial<EngineSupervisorOptions> = {}) {
  const engine = superviseFakes({ requestTimeoutMs: 1000, ...options });
  engine.supervisor.start();
  return engine;
}

const changed = (accountId: string): EngineEvent => ({ event: 'contacts_changed', account_id: accountId });
const accounts = (requestId: number): EngineEvent => ({ event: 'accounts', request_id: requestId, accounts: [] });
/**
 * Turns a rejection into its message. The handler is attached at once, so a request that fails
 * before the test awaits it is no unhandled rejection.
 */
const outcomeOf = (answer: Promise<EngineEvent>) => answer.catch((error: Error) => error.message);

test('a command is answered by the event with its number, which listeners see first', async () => {
  const { supervisor, latest } = runningEngine();
  const requestId = supervisor.nextRequestId();
  const order: unknown[] = [];
  // Notes the number of pending requests at the moment a listener is called, which shows whether
  // the request was settled before or after.
  supervisor.onEvent((event) => order.push([event.event, supervisor.status().pendingRequests]));
  const answer = supervisor.sendCommand({ command: 'list_accounts', request_id: requestId });
  const answered = answer.then(() => order.push('answered'));
  // No await is needed: `sendCommand` runs as far as its write before it hands back the promise.
  assert.deepEqual(latest().received(), [{ command: 'list_accounts', request_id: requestId }]);
  latest().say(accounts(requestId + 99));
  // Carries the right number but is not among the answers, so the request must go on waiting.
  latest().say({ event: 'oauth_authorize_url', request_id: requestId, url: 'https://idp.example' });
  latest().say(accounts(requestId));
  await answered;
  // The count falls to 0 before listeners see the answer, because settling comes before
  // publishing. The sender's own code still runs last, since a promise's callbacks wait until the
  // current code has finished.
  assert.deepEqual(order, [['accounts', 1], ['oauth_authorize_url', 1], ['accounts', 0], 'answered']);
  assert.deepEqual(await answer, accounts(requestId));
});

test('an unanswered command ends at its limit and leaves the engine alone', async () => {
  const { supervisor, children, latest, heard, listen } = runningEngine();
  listen();
  const outcome = outcomeOf(supervisor.sendCommand({ command: 'list_accounts', request_id: 5 }));
  vi.advanceTimersByTime(999);
  assert.equal(supervisor.status().pendingRequests, 1);
  vi.advanceTimersByTime(1);
  assert.equal(await outcome, 'request 5 timed out after 1000ms');
  // The late answer finds no waiter and settles nothing, yet listeners still get it.
  latest().say(accounts(5));
  assert.deepEqual([children.length, latest().signals, heard], [1, [], [accounts(5)]]);
});

// Sending a letter counts as a long task and may wait two hours. That is above the ten minutes
// from which `failPatient` rejects a request at the engine's death, so no time has to pass here. A
// short request would be left to its own limit.
test('whoever sends a letter hears at once that the engine has died', async () => {
  const { supervisor, latest } = runningEngine();
  const task = { op: 'send_draft', draft_id: 'd', intent: 'i' } as const;
  const send = outcomeOf(supervisor.sendCommand({ command: 'execute_task', request_id: 6, account_id: 'a', task }));
  latest().exit(1);
  assert.equal(await send, 'engine died');
});

test('a command with a limit of its own waits that long', () => {
  const command: ClientCommand = { command: 'list_accounts', request_id: 1 };
  const limits = [299_999, 300_000, 360_000, 0, -1, Number.NaN, Number.POSITIVE_INFINITY];
  // The row is a lower bound: 299,999 rises to 300,000 while 360,000 stays. NaN and Infinity
  // cannot be compared usefully, so the row replaces them.
  assert.deepEqual(
    limits.map((configuredMs) => resolveRequestTimeoutMs(command, configuredMs, { list_accounts: 300_000 })),
    [300_000, 300_000, 360_000, 300_000, 300_000, 300_000, 300_000],
  );
  // Without a row the configured value comes back untouched, even NaN, which strict `deepEqual`
  // takes as equal to itself.
  assert.deepEqual(
    limits.map((configuredMs) => resolveRequestTimeoutMs(command, configuredMs)),
    limits,
  );
  const taskMs = (task: MailTaskWire) =>
    resolveRequestTimeoutMs({ command: 'execute_task', request_id: 1, account_id: 'a', task }, 30_000);
  // This task is not a long one and `execute_task` has no row, so the configured limit stands.
  assert.equal(taskMs({ op: 'discard_draft', draft_id: 'd' }), 30_000);
  // A large letter over a slow line, a full folder on a slow server.
  assert.ok(taskMs({ op: 'send_draft', draft_id: 'd', intent: 'i' }) > 3_600_000);
  assert.ok(taskMs({ op: 'delete_folder', key: 'Clients' }) > 3_600_000);
});

const refusals = [
  { name: 'while the engine is stopped', prepare: 'stop', refusal: 'engine not running (phase=stopped)' },
  { name: 'between two engines', prepare: 'crash', refusal: 'engine stdin unavailable — child not ready' },
  { name: 'under a number that waits already', prepare: 'send', refusal: 'duplicate request_id 1 in flight' },
] as const;

for (const { name, prepare, refusal } of refusals) {
  test(`a command is refused ${name}`, async () => {
    const { supervisor, latest } = runningEngine();
    const send = () => outcomeOf(supervisor.sendCommand({ command: 'list_accounts', request_id: 1 }));
    if (prepare === 'stop') supervisor.stop();
    // The clock is not advanced, so the next engine has not been started and `latest()` is still
    // the dead one.
    if (prepare === 'crash') latest().exit(1);
    // Stays unanswered on purpose, so that number 1 is taken when the second command comes.
    if (prepare === 'send') void send();
    // Reading empties the list. Without this, the first command of the `send` case would look like
    // one that the refused attempt had written.
    latest().received();
    assert.equal(await send(), refusal);
    assert.deepEqual(latest().received(), []);
  });
}

test('an acknowledged command gets a number and the verdict of the engine', async () => {
  const { supervisor, latest } = runningEngine();
  const verdict = async (answer: Promise<unknown>, ok: boolean, error: string | null) => {
    // The command was written while the argument was evaluated, before this body runs. Its number
    // was minted by the supervisor, so the test has to read it from there to answer.
    const [command] = latest().received() as { request_id: number }[];
    latest().say({ event: 'task_result', request_id: command?.request_id ?? 0, ok, error });
    return answer.catch((failure: Error) => failure.message);
  };
  const unknown = 'reconnect: unknown account ghost';
  assert.equal(await verdict(supervisor.reconnectAccount('ghost'), false, unknown), unknown);
  // An error of blanks alone counts as none, and the standard sentence takes its place.
  assert.equal(await verdict(supervisor.setAppActivity(false), false, ' '), 'engine rejected the command');
  assert.equal(await verdict(supervisor.setAppActivity(true), true, null), undefined);
});

// `provide_token` does carry a request number, but nobody waits for an answer under it. Both
// commands therefore resolve after the write with a made-up success numbered -1, and no fake has
// to reply.
test('what nobody answers is done once written', async () => {
  const { supervisor, latest } = runningEngine();
  const commands: ClientCommand[] = [
    { command: 'network_changed' },
    { command: 'provide_token', request_id: 1, account_id: 'platform:7', token: null, error: 'no_jwt' },
  ];
  for (const command of commands) {
    assert.deepEqual(await supervisor.sendCommand(command), {
      event: 'task_result',
      request_id: -1,
      ok: true,
      error: null,
    });
  }
  assert.deepEqual(latest().received(), commands);
});

test('a payload that is no event is dropped without a word of it in the log', () => {
  const { latest, heard, listen, notes } = runningEngine();
  listen();
  // Three ways to fail inside a sound frame: JSON that breaks off, JSON that is no object, and an
  // error event without its message. The stream stays readable, so the engine is kept and the next
  // event arrives.
  for (const payload of ['{"subject":"our secret', 'null', '{"event":"error"}']) {
    latest().stdout.emit('data', encodeFrame(Buffer.from(payload)));
  }
  latest().say(changed('a'));
  assert.deepEqual([heard, latest().signals, notes.join().includes('secret')], [[changed('a')], [], false]);
});

test('after a corrupt frame the engine is replaced, and what came before it still counts', () => {
  const { children, latest, heard, listen } = runningEngine();
  listen();
  const [corrupt] = children;
  // One chunk holds a whole frame and then bytes that make none. The good frame must be delivered
  // before the engine is told to end.
  corrupt?.stdout.emit('data', Buffer.concat([encodeJsonFrame(changed('a')), Buffer.from([255, 255, 255, 255, 0])]));
  assert.deepEqual([heard, corrupt?.signals], [[changed('a')], ['SIGTERM']]);
  corrupt?.exit(null);
  vi.advanceTimersByTime(100);
  // The first engine has been replaced by now, so `b` must not reach anybody.
  corrupt?.stdout.emit('data', encodeJsonFrame(changed('b')));
  latest().say(changed('c'));
  assert.deepEqual([children.length, latest().signals, heard], [2, [], [changed('a'), changed('c')]]);
});

test('events that nobody hears wait for the first listener, the oldest giving way', () => {
  using warnings = vi.spyOn(console, 'warn').mockReturnValue();
  const { supervisor, latest, heard, listen } = runningEngine({ replayBufferCap: 3 });
  // Six events for three places: `a`, `b` and `c` are pushed out, and `d`, `e` and `f` remain.
  for (const account of 'abcdef') latest().say(changed(account));
  assert.equal(supervisor.status().bufferedEvents, 3);
  const stopListening = listen();
  supervisor.onEvent(() => {
    throw new Error('a listener that fails keeps nothing from the others');
  });
  // The first listener has emptied the buffer, so this one is told nothing old and `heard` stays
  // at three.
  listen();
  assert.deepEqual(heard, [changed('d'), changed('e'), changed('f')]);
  stopListening();
  latest().say(changed('g'));
  // Three replayed events and `g` make four. `g` is heard once, by the second listener, although
  // the failing one was subscribed before it.
  assert.deepEqual([heard.length, supervisor.status().bufferedEvents, warnings.mock.calls.length], [4, 0, 1]);
});

test('every listener learns once why the engine has stopped for good, until it lives again', () => {
  const { supervisor, latest, heard, listen } = runningEngine();
  const notice: EngineEvent = { event: 'error', message: storeTooNewMessage() };
  const retraction: EngineEvent = { event: 'error', message: engineRecoveredMessage() };
  const deadEngine = latest();
  deadEngine.exit(78);
  // The notice is kept apart from the buffer: a buffered event would go to the first listener
  // alone, and this one is owed to each.
  assert.equal(supervisor.status().bufferedEvents, 0);
  listen();
  // The last words of a dead engine are no sign of life.
  deadEngine.say(changed('a'));
  // Subscribes and leaves at once, which is enough to be told the notice.
  listen()();
  assert.deepEqual(heard, [notice, changed('a'), notice]);
  supervisor.reset();
  supervisor.start();
  latest().say(changed('b'));
  listen()();
  // The first listener is still there and hears the retraction once, before the new engine's
  // event. The brief listener above adds nothing, so the notice is gone.
  assert.deepEqual(heard.slice(3), [retraction, changed('b')]);
});

test('a rebuilt store is announced to its reader', () => {
  // Throws to show that a failing hook does not keep the event from the listeners.
  const onStoreReplaced = vi.fn<() => void>(() => {
    throw new Error('the reader is closing');
  });
  const { latest, heard, listen } = runningEngine({ onStoreReplaced });
  listen();
  latest().say({ event: 'error', message: 'Rebuilding your mailbox from the server… moved aside' });
  assert.deepEqual([onStoreReplaced.mock.calls.length, heard.length], [1, 1]);
});
