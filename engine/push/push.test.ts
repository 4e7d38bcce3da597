/*
 * Runs the push family against a local HTTPS site that plays the relay, with a made-up engine
 * around it. Commands go in through the handlers, notices through the open stream, and the tests
 * read what comes out: mailboxes looked at, states told and bearers sent. Rests and pauses follow
 * the trial clock, which a test moves with pass, while network traffic takes real time and is
 * awaited with until.
 */
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { afterEach, beforeEach, test } from 'vitest';
import type { EngineEvent } from '../../src/engine/events.ts';
import { RELAY_AUTH_FAILED_PREFIX } from '../../src/engine/failures.ts';
import { type SecureSite, startSecureSite } from '../../tools/secureSite.ts';
import { createTrialClock } from '../../tools/trialClock.ts';
import { until } from '../../tools/until.ts';
import type { Engine } from '../types.ts';
import { createPushFamily } from './push.ts';
import { RELAY_EVENTS_PATH } from './relayStream.ts';

const BEARER = 'tvp_opens-the-relay';
const UNREACHABLE = 'unavailable: push unavailable (Tavren push service unreachable) — IDLE/poll';
const LONGEST_PAUSE_MS = 15 * 60_000;

let site: SecureSite;
/** The connections that stand, the latest last, and with which bearer each was asked for. */
let streams: ServerResponse[];
let bearers: string[];
let stop: () => void;

beforeEach(async () => {
  [streams, bearers] = [[], []];
  site = await startSecureSite();
  site.listener = (request, response) => {
    // Noted before the path is checked, so each request counts, also one for a wrong path.
    bearers.push(request.headers.authorization!);
    if (request.url !== RELAY_EVENTS_PATH) return void response.writeHead(404).end();
    // A line that starts with a colon is a comment in an event stream: it opens the line without
    // telling of a change.
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' }).write(': here\n\n');
    streams.push(response);
  };
});
afterEach(() => {
  // The family goes first, or it would try to reconnect to a closed site. It is set by listen,
  // which each test must therefore call.
  stop();
  site.close();
});

/** An engine with two mailboxes, of which the second has no connection. */
async function listen({ silentMs = 60_000 } = {}) {
  const clock = createTrialClock();
  const looks: string[] = [];
  const said: string[] = [];
  let move: (from: string) => void = () => {};
  const sessions = new Map(
    ['acc:a', 'acc:b'].map((id) => [id, { isOnline: () => id === 'acc:a', synchronise: async () => looks.push(id) }]),
  );
  const family = createPushFamily(
    {
      ...clock,
      accounts: {
        get: (id: string) => sessions.get(id),
        // Keeps the family's listener, so that a test can play the removal of an account.
        onMoved: (listener: typeof move) => ((move = listener), () => {}),
      },
      emit(event: EngineEvent) {
        if (event.event === 'push_status') said.push(`${event.state}: ${event.message}`);
      },
    } as unknown as Engine,
    silentMs,
  );
  stop = () => void family.stop!();
  const handlers = family.handlers as Required<typeof family.handlers>;
  // Null means that the command was accepted.
  const errorOf = (answer: unknown) => (answer as { error: string | null }).error;
  const give = (relay_bearer: string, relay_origin = new URL(site.url).origin) =>
    errorOf(
      handlers.set_push_relay_credential({
        command: 'set_push_relay_credential',
        request_id: 1,
        relay_origin,
        relay_bearer,
      }),
    );
  const start = (account_id: string) =>
    errorOf(
      handlers.start_cloud_push({
        command: 'start_cloud_push',
        request_id: 1,
        config: { account_id } as never,
        relay_account_id: `relay-${account_id}`,
      }),
    );
  const end = (account_id: string, reason: string) =>
    errorOf(handlers.stop_cloud_push({ command: 'stop_cloud_push', request_id: 1, account_id, reason }));
  const tell = (event: 'reauthorization_required' | 'subscription_removed', account_id = 'acc:a') =>
    errorOf(handlers.cloud_push_lifecycle({ command: 'cloud_push_lifecycle', request_id: 1, account_id, event }));
  return { ...clock, family, looks, said, give, start, end, tell, move: (id: string) => move(id) };
}

const notice = (accountId: string) =>
  `event: mailbox_changed\ndata: ${JSON.stringify({ account_id: `relay-${accountId}` })}\n\n`;

test('a notice has its mailbox looked at, in whatever pieces it comes and whatever comes beside it', async () => {
  const { give, start, tell, looks, said, pass } = await listen();
  // The first start comes before any credential and is refused. The second opens the line, the
  // third joins it, and the last names an account that the engine does not have.
  assert.deepEqual(
    [start('acc:a'), give(BEARER), start('acc:a'), start('acc:b'), start('acc:c')],
    ['refused: nothing opens the push relay', null, null, null, 'unknown account'],
  );
  await until('the relay is heard', () => streams.length === 1);
  const [stream] = streams;
  const strange = 'event: mailbox_changed\ndata: no JSON\n\nevent: news\ndata: {}\n\nnonsense\n\n';
  // None of these may end the stream or lead to a look: the number is no account id, nobody
  // listens as relay-nobody, and acc:b is offline, so its look ends without synchronising.
  stream!.write(`${strange}event: mailbox_changed\ndata: {"account_id":7}\n\n${notice('nobody')}${notice('acc:b')}`);
  for (const letter of notice('acc:a')) {
    stream!.write(letter);
    // Gives each letter a chance to travel alone, so the reader has to join an event from many
    // pieces.
    await new Promise(setImmediate);
  }
  await until('the mailbox is looked at', () => looks.length > 0);

  // A hundred more are one more look, after a rest.
  tell('reauthorization_required', 'acc:b');
  // The notice for acc:b comes last and clears the state told just above. Its "active" thus proves
  // that the hundred before it have been read.
  stream!.write(notice('acc:a').repeat(100) + notice('acc:b'));
  await until('the last is heard', () => said.at(-1) === 'active: push active');
  assert.deepEqual(looks, ['acc:a']);
  // Ends the rest of 10 seconds. The hundred notices left a single mark, hence a single look.
  pass(10_000);
  await until('it is looked at once more', () => looks.length > 1);
  // Nothing was marked during the second rest, so no third look may follow; the real wait gives a
  // wrong one time to show.
  pass(10_000);
  await new Promise((done) => setTimeout(done, 100));
  assert.deepEqual([looks, bearers], [['acc:a', 'acc:a'], [`Bearer ${BEARER}`]]);
  const [renewing, active] = ['renewing: push renewing', 'active: push active'];
  // Both mailboxes are told renewing at their start and active when the line opens; the last two
  // are acc:b's own. A message equal to the last one told to a mailbox is left out.
  assert.deepEqual(said, [renewing, renewing, active, active, renewing, active]);
});

test('a line that falls silent is given up', async () => {
  const { give, start } = await listen({ silentMs: 300 });
  give(BEARER);
  start('acc:a');
  // The silence is measured in real time, so no pass is needed here.
  await until('it is closed', () => streams[0]?.destroyed);
});

test('a line that breaks is taken up again, with pauses that grow', async () => {
  const { give, start, said, pass, family } = await listen();
  const { listener } = site;
  give(BEARER);
  start('acc:a');
  await until('the relay is heard', () => said.at(-1) === 'active: push active');
  streams[0]!.destroy();
  await until('the end is heard', () => said.at(-1) === 'renewing: push renewing');

  site.listener = (_, response) => {
    bearers.push('');
    response.destroy();
  };
  const before = bearers.length;
  // The pause after failure n is 2000 × 2^(n-1) ms, times a random factor from 0.5 to 1. Passing
  // the full length is enough for each of the four tries.
  for (const [tries, pauseMs] of [2000, 4000, 8000, 16_000].entries()) {
    pass(pauseMs);
    await until('it asks again', () => bearers.length > before + tries);
    // Lets the failure arrive and the next pause begin; time passed before that would not count
    // towards it.
    await new Promise((done) => setTimeout(done, 50));
  }
  // The fifth failure in a row asks for 32 seconds, at least 16 after the random factor, so 8
  // bring no further try.
  pass(8000);
  await new Promise((done) => setTimeout(done, 50));
  assert.deepEqual([bearers.length - before, said.at(-1)], [4, UNREACHABLE]);

  site.listener = listener;
  // Wakes the pause only because no relay has refused a credential; after a refusal it would run
  // on.
  family.networkChanged!();
  await until('another network ends the pause', () => said.at(-1) === 'active: push active');
});

test('a relay that refuses the credential is told of with each new one, and not stormed', async () => {
  const { give, start, said, pass } = await listen();
  const refused = `unavailable: push unavailable (${RELAY_AUTH_FAILED_PREFIX} (HTTP 401)) — IDLE/poll`;
  site.listener = ({ headers }, response) => {
    bearers.push(headers.authorization!);
    // A year is asked for, but a pause is capped at 15 minutes.
    response.writeHead(401, { 'retry-after': String(365 * 86_400) }).end();
  };
  give('first');
  start('acc:a');
  await until('it is refused', () => said.at(-1) === refused);
  // One refusal so far, so a new credential ends the pause at once. After the second refusal in a
  // row the third has to wait the pause out.
  give('second');
  assert.equal(said.at(-1), 'renewing: push renewing');
  await until('the second is refused', () => said.at(-1) === refused);
  give('third');
  await new Promise((done) => setTimeout(done, 100));
  assert.deepEqual(bearers, ['Bearer first', 'Bearer second']);
  pass(LONGEST_PAUSE_MS);
  await until('the third is tried', () => bearers.length === 3);
  // A bearer must be printable ASCII without spaces, and an origin must equal its own parsed form,
  // which one with a path does not.
  assert.deepEqual(
    [give('line\nbreak'), give(BEARER, 'http://relay.example'), give(BEARER, 'https://relay.example/push')],
    [
      'refused: this opens no push relay',
      'refused: the push relay needs an https origin',
      'refused: the push relay needs an https origin',
    ],
  );
  assert.doesNotMatch(said.join(), /first|second|third/);
});

test('what ends a mailbox’s push is its state, and nobody listens for nobody', async () => {
  const { give, start, end, tell, said, move } = await listen();
  give(BEARER);
  start('acc:a');
  await until('the relay is heard', () => said.at(-1) === 'active: push active');
  tell('reauthorization_required');
  tell('subscription_removed');
  // A notice clears the mailbox's own state, and it shows the line's again, which has been active
  // all along.
  streams[0]!.write(notice('acc:a'));
  await until('a change shows that it goes on', () => said.at(-1) === 'active: push active');
  assert.deepEqual(said.slice(-3, -1), [
    'renewing: push renewing',
    'unavailable: push unavailable (the provider no longer tells Tavren of this mailbox) — IDLE/poll',
  ]);

  // The last listener leaves, which closes the line and drops the credential. That is why the
  // start below is refused until a new one is given.
  end('acc:a', 'signed out of Tavren — mail keeps syncing by polling');
  assert.equal(
    said.at(-1),
    'unavailable: push unavailable (signed out of Tavren — mail keeps syncing by polling) — IDLE/poll',
  );
  await until('the line is closed', () => streams[0]!.destroyed);
  assert.equal(tell('subscription_removed'), 'refused: nobody listens for this account');
  assert.equal(start('acc:a'), 'refused: nothing opens the push relay');

  give(BEARER);
  start('acc:a');
  await until('it is heard again', () => streams.length === 2);
  // Takes the same way as the stop command, but tells no state.
  move('acc:a');
  await until('a removed mailbox closes it too', () => streams[1]!.destroyed);
});
