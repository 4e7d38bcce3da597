// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { OutboxItem, UpdateOutboxStatusInput } from '../../../bridge/outbox.ts';
import type { ConfirmIntentRequest, SendDraftResult, SendRefusal } from '../../../bridge/sending.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import { PRE_TRANSPORT_LOCAL_OUTBOX_REASON } from '../../shared/sending/sendOutcome.ts';
import { resetSendCompletionRegistry, wasSendCompleted } from '../composer/model/sendCompletion.ts';
import { reportReadThroughResult } from '../readThroughSignal.ts';
import {
  BASE_BACKOFF_MS,
  drainOutbox,
  isDueForAutoReplay,
  MAX_BACKOFF_MS,
  MAX_REPLAY_ATTEMPTS,
  mountOutboxReplayer,
  replayBackoffMs,
  replayItem,
  type ReplayerBridge,
} from './replayer.ts';

const NOW = Date.UTC(2030, 0, 7);
/**
 * Queued with nextAttemptAt 0, so a letter is due at once unless a test says otherwise. A changed
 * id does not change draftId, which stays 'one' until it is given too.
 */
const itemOf = (change: Partial<OutboxItem> = {}): OutboxItem => ({
  id: 'one',
  accountId: 'acc:a',
  rail: 'native',
  to: ['bo@x.example'],
  cc: [],
  bcc: [],
  subject: 'Boats',
  idempotencyKey: 'key',
  fromIdentity: '',
  draftId: 'one',
  rfc822: '',
  html: '',
  text: '',
  inReplyTo: '',
  references: [],
  attachments: [],
  status: 'queued',
  createdAt: 0,
  attempts: 0,
  nextAttemptAt: 0,
  ...change,
});

/** An outbox whose letters are confirmed and sent as the test says. */
function open(...letters: OutboxItem[]) {
  // Insertion order is the order in which outboxList hands the letters out, and so the order in
  // which drainOutbox takes them.
  const items = new Map(letters.map((item) => [item.id, item]));
  // The bridge reads consent, outcome, cloud and journal at each call, so a test may replace them
  // after opening. The map is different: the bridge holds on to it directly, so change its entries
  // and never assign another to world.items.
  const world = {
    items,
    asked: [] as ConfirmIntentRequest[],
    sent: [] as unknown[],
    consent: { ok: true, token: 'yes' } as { ok: true; token: string } | { ok: false; reason: string },
    outcome: (async () => ({ ok: true, queuedTaskId: 't' })) as () => Promise<SendDraftResult>,
    cloud: async (): Promise<unknown> => ({ ok: true }),
    journal: { ok: true, rows: [], retainedAfterFiling: [], resendFailures: [] } as ListUnfiledSendsResult,
  };
  const bridge = {
    async confirmIntent(request: ConfirmIntentRequest) {
      world.asked.push(request);
      return world.consent;
    },
    async sendDraft(request: object) {
      world.sent.push(request);
      return world.outcome();
    },
    live: {
      outboxList: async () => [...items.values()],
      // Merges like a partial update: a field that the change leaves out, such as error, keeps its
      // old value. bumpAttempt is taken out first, as it is an order to count and not a field of
      // the letter. The id must exist, or reading attempts throws.
      async outboxUpdateStatus({ id, bumpAttempt, ...change }: UpdateOutboxStatusInput) {
        const item = items.get(id)!;
        items.set(id, { ...item, ...change, attempts: item.attempts + (bumpAttempt ? 1 : 0) });
        return [];
      },
      async outboxRemove(id: string) {
        items.delete(id);
        return [];
      },
      async platformSend(request: object) {
        world.sent.push(request);
        return world.cloud();
      },
      listUnfiledSends: async () => world.journal,
    },
  } as unknown as ReplayerBridge;
  return Object.assign(world, { bridge });
}
/**
 * Leaves the engineMessage key out altogether when there is no message, instead of setting it to
 * undefined.
 */
const refusal = (rejectedReason: SendRefusal, engineMessage?: string) => async (): Promise<SendDraftResult> => ({
  ok: false,
  rejectedReason,
  ...(engineMessage && { engineMessage }),
});

// The clock stands at NOW until a test advances it, so a planned time can be compared with NOW and
// no wait runs out by itself.
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
// The registry of completed sends outlives a test, and nearly all letters here are called 'one';
// without the reset, one test's send would show in the next.
afterEach(() => {
  vi.useRealTimers();
  resetSendCompletionRegistry();
});

test('a letter is confirmed by its name, sent once, and then known as sent', async () => {
  const world = open(itemOf());
  // The click has to come first. It enters the letter as under way before drainOutbox has read its
  // list, so the drain, which counts as unexpected, answers 'retry' instead of sending a second
  // time.
  const outcomes = await Promise.all([replayItem(world.bridge, { id: 'one' }), drainOutbox(world.bridge)]);
  assert.deepEqual(outcomes, ['sent', ['retry']]);
  assert.deepEqual([world.sent.length, world.items.size, wasSendCompleted('one')], [1, 0, true]);
  assert.deepEqual(world.asked[0], {
    source: 'outbox',
    operationId: 'one',
    rail: 'native',
    accountId: 'acc:a',
    draftId: 'one',
    fromIdentity: '',
    rfc822: '',
  });
});

// The last number tells which failures use up one of the five attempts. Being offline or without
// an engine costs nothing, a server that turns the letter away for now costs one, and letters
// parked as failed or uncertain here keep their count.
test.for<[what: string, outcome: () => Promise<SendDraftResult>, status: string, error: string, attempts: number]>([
  ['no network', refusal('pre_transport', 'pre_transport: offline: gone'), 'queued', 'network:offline', 0],
  [
    'a server that is down',
    refusal('pre_transport', 'pre_transport: temporarily unavailable: mail.example: connection refused'),
    'queued',
    'network:pre_transport',
    1,
  ],
  ['a busy server', refusal('pre_transport', 'pre_transport: 451 later'), 'queued', 'network:pre_transport', 1],
  ['a wrong password', refusal('pre_transport', 'auth_required: no'), 'failed', 'login_refused', 0],
  ['no engine', refusal('engine_unavailable'), 'queued', 'network:engine_unavailable', 0],
  ['a full disk', refusal('pre_transport', 'journal_unreadable'), 'queued', PRE_TRANSPORT_LOCAL_OUTBOX_REASON, 1],
  ['a lost answer', refusal('post_transport_uncertain'), 'uncertain', 'post_transport_uncertain', 0],
  ['an answer that says nothing', refusal('unknown'), 'uncertain', 'unknown', 0],
  [
    'a refusal in whatever words',
    refusal('provider_refused', '554 post_transport offline'),
    'failed',
    'provider_refused: 554 post_transport offline',
    0,
  ],
  [
    'a send that breaks off',
    () => Promise.reject(new Error('gone')),
    'uncertain',
    'post_transport_uncertain:replay_threw',
    0,
  ],
])('%s leaves the letter where it belongs', async ([, outcome, status, error, attempts]) => {
  const world = open(itemOf());
  world.outcome = outcome;
  await drainOutbox(world.bridge);
  const [item] = world.items.values();
  assert.deepEqual([item!.status, item!.error, item!.attempts], [status, error, attempts]);
  // Only a queued letter gets a time ahead; parking sets it to 0. The second drain therefore skips
  // the letter either way, by its wait or by its status.
  assert.equal(item!.nextAttemptAt > NOW, status === 'queued');
  await drainOutbox(world.bridge);
  assert.equal(world.sent.length, 1, 'not again before its time');
});

test('a refused login is tried with one letter, and not again with each of the others of its mailbox', async () => {
  // The order matters: 'one' fails and locks out acc:a, 'two' is marked failed without a send, and
  // 'other' is still tried because it belongs to acc:b. That makes three failures from two sends.
  const world = open(itemOf(), itemOf({ id: 'two' }), itemOf({ id: 'other', accountId: 'acc:b' }));
  world.outcome = refusal('pre_transport', 'auth_required: no');
  assert.deepEqual(await drainOutbox(world.bridge), ['failed', 'failed', 'failed']);
  assert.equal(world.sent.length, 2);
  assert.equal(world.items.get('two')!.error, 'login_refused');
});

test('a letter waits through any time without a network, and through five refusals at most', async () => {
  const world = open(itemOf({ rail: 'platform' }));
  const run = async (reason: string) => {
    world.cloud = async () => ({ ok: false, reason });
    // The clock stands still, so only a drain that ignores the waits can try the same letter round
    // after round.
    await drainOutbox(world.bridge, { respectBackoff: false });
    return world.items.get('one')!;
  };
  for (let count = 0; count < 2 * MAX_REPLAY_ATTEMPTS; count++)
    assert.equal((await run('network:offline')).status, 'queued');
  // The first refusal that counts, after ten outages that did not. The 90 seconds asked for win
  // over the letter's own backoff, which is at most 15 seconds here.
  const slowed = await run('http_429: retry after 90');
  assert.ok(slowed.nextAttemptAt >= NOW + 90_000);
  // Refusals two to four leave it queued. The fifth reaches the limit, so it is parked with its
  // count raised to 5 and no next time.
  for (let count = 2; count < MAX_REPLAY_ATTEMPTS; count++) assert.equal((await run('http_503')).status, 'queued');
  const { status, attempts, nextAttemptAt } = await run('http_503');
  assert.deepEqual([status, attempts, nextAttemptAt], ['failed', MAX_REPLAY_ATTEMPTS, 0]);
});

test('who says no is not asked again, and what was changed meanwhile stays as it is', async () => {
  const world = open(itemOf(), itemOf({ id: 'two', draftId: 'two' }));
  world.consent = { ok: false, reason: 'user_cancelled' };
  assert.deepEqual(await drainOutbox(world.bridge), ['cancelled', 'cancelled']);
  assert.deepEqual(await drainOutbox(world.bridge), []);
  assert.deepEqual([world.asked.length, world.sent.length, world.items.get('one')!.status], [2, 0, 'held']);
  world.consent = { ok: true, token: 'yes' };
  // Consent would be given now, but a held letter is turned down before any question, as is one
  // that has left the outbox.
  assert.equal(await replayItem(world.bridge, { id: 'one' }), 'cancelled');
  world.items.clear();
  assert.equal(await replayItem(world.bridge, { id: 'two' }), 'cancelled');
  assert.equal(world.sent.length, 0);
});

test('a send that this computer could not record is repeated only when its journal speaks for that', async () => {
  const error = PRE_TRANSPORT_LOCAL_OUTBOX_REASON;
  const row = {
    accountId: 'acc:a',
    draftId: 'one',
    messageIdHeader: '<m>',
    submittedAt: '',
    phase: 'accepted' as const,
  };
  // An unreadable journal makes the letter wait, and a row with the same account and draft makes
  // it uncertain. A row for another draft, or having no local store, lets it go; it then leaves
  // the outbox, hence the undefined status.
  const journals: [journal: ListUnfiledSendsResult, sends: number, status: string | undefined][] = [
    [{ ok: false, reason: 'read_failed', error: '' }, 0, 'queued'],
    [{ ok: true, rows: [row], retainedAfterFiling: [], resendFailures: [] }, 0, 'uncertain'],
    [{ ok: true, rows: [{ ...row, draftId: 'x' }], retainedAfterFiling: [], resendFailures: [] }, 1, undefined],
    [{ ok: false, reason: 'no_local_store', error: '' }, 1, undefined],
  ];
  for (const [journal, sends, status] of journals) {
    const world = open(itemOf({ error }));
    world.journal = journal;
    await drainOutbox(world.bridge);
    assert.deepEqual([world.asked.length, world.sent.length, world.items.get('one')?.status], [sends, sends, status]);
  }
});

test('opening the window sends nothing; a connection that comes back and the end of a wait do', async () => {
  const world = open(itemOf());
  // The replayer starts as if the connection had failed, so the first good report sets off a
  // drain. Mounting alone sends nothing, and its first tick is 15 seconds away.
  const leave = mountOutboxReplayer(world.bridge);
  await vi.advanceTimersByTimeAsync(10);
  assert.equal(world.sent.length, 0);
  reportReadThroughResult(true);
  await vi.advanceTimersByTimeAsync(10);
  assert.equal(world.sent.length, 1);
  // Due 60,020 ms after mounting. The online event and the ticks up to 45 s come too early, and so
  // does the one at 60 s, by 20 ms; the tick at 75 s sends it.
  world.items.set('two', itemOf({ id: 'two', nextAttemptAt: Date.now() + 60_000 }));
  window.dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(50_000);
  assert.equal(world.sent.length, 1);
  await vi.advanceTimersByTimeAsync(30_000);
  assert.equal(world.sent.length, 2);
  const waiting = { nextAttemptAt: Date.now() + 600_000, error: 'network:timeout' };
  world.items.set('cloud', itemOf({ id: 'cloud', rail: 'platform', ...waiting }));
  world.items.set('server', itemOf({ id: 'server', ...waiting }));
  // Only a failure followed by a success counts as coming back. That lifts the wait of a platform
  // letter with a network error, but not of the native one, whose server may still be down.
  for (const isReached of [false, true]) reportReadThroughResult(isReached);
  await vi.advanceTimersByTimeAsync(10);
  assert.deepEqual([...world.items.keys()], ['server']);
  world.items.clear();
  // Takes the cloud letter's send off again, so that the count is back at 2 for the check below.
  // Four ticks would fall within that minute if the timer still ran.
  world.sent.pop();
  leave();
  world.items.set('three', itemOf({ id: 'three' }));
  await vi.advanceTimersByTimeAsync(60_000);
  assert.equal(world.sent.length, 2);
  assert.doesNotThrow(mountOutboxReplayer(world.bridge, false));
});

test('a clock that was set back keeps no letter waiting, and a server still gets the rest that it asked for', () => {
  const hour = 60 * 60_000;
  // A wait equal to the ceiling still holds, and only one beyond it is dropped. The ceiling is 15
  // minutes, or the server's own figure where that is longer: 3600 seconds keeps one hour waiting,
  // but not three.
  const waits: [aheadMs: number, error: string, isDue: boolean][] = [
    [0, 'network:x', true],
    [MAX_BACKOFF_MS, 'network:x', false],
    [3 * hour, 'network:x', true],
    [hour, 'http_429: retry after 3600', false],
    [3 * hour, 'http_429: retry after 3600', true],
  ];
  const found = waits.map(([aheadMs, error]) => isDueForAutoReplay(itemOf({ nextAttemptAt: NOW + aheadMs, error })));
  assert.deepEqual(
    found,
    waits.map(([, , isDue]) => isDue),
  );
});

test('each wait doubles up to a ceiling, and no number breaks it', () => {
  // A random value of 1 gives the whole step: 15, 30 and 60 seconds, then the cap of 15 minutes
  // for 99. NaN and -1 count as attempt 0.
  const longest = [0, 1, 2, 99, Number.NaN, -1].map((attempt) => replayBackoffMs(attempt, () => 1));
  const [first, ceiling] = [BASE_BACKOFF_MS, MAX_BACKOFF_MS];
  assert.deepEqual(longest, [first, 2 * first, 4 * first, ceiling, first, first]);
  // A random value of 0 gives half the step, the shortest wait: attempt 2 has a step of 60
  // seconds, so 30 remain.
  assert.equal(
    replayBackoffMs(2, () => 0),
    2 * first,
  );
});
