/*
 * Checks which reasons and which overall status a health report gives for a given engine, outbox
 * and set of mailboxes. `setUp` builds those sources in memory: answers by command name, a clock
 * that the tests move by hand, and the listeners through which `say` plays sync events. A test
 * sets the clock, says how mailboxes fare, then calls `report` and compares. The order counts,
 * because a mailbox's last sync is stamped with the clock's time at the moment of the event.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { OutboxItem } from '../../../bridge/outbox.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { AutomationHealth } from './automationHealth.ts';

const HOUR_MS = 60 * 60_000;
const NOON = Date.UTC(2030, 0, 7, 12);
const GOOD = { ok: true, elapsedMs: 1, error: null };

function setUp(
  answers: Record<string, object | null> = {},
  items: object[] | Error = [],
  mailboxes: () => { account_id: string }[] = () => [{ account_id: 'a' }],
) {
  const clock = { now: NOON };
  const listeners: ((event: EngineEvent) => void)[] = [];
  // These defaults describe an engine with nothing waiting. `answers` is spread last, so a test
  // replaces just the commands it names.
  const told: Record<string, object | null> = {
    probe_store_write: { event: 'store_write_probe', ok: true, elapsed_ms: 2 },
    list_offline_ops: { event: 'offline_ops', ops: [] },
    list_scheduled_sends: { event: 'scheduled_sends', sends: [] },
    list_accounts: { event: 'accounts', accounts: [{ account_id: 'b' }, { account_id: 'a' }] },
    ...answers,
  };
  const engine = {
    nextRequestId: () => 1,
    // The function handed back does nothing, so a listener stays in the list even after it was
    // detached.
    onEvent: (listener: (event: EngineEvent) => void) => (listeners.push(listener), () => {}),
    // A null answer becomes a promise that never settles, so only the 50 ms limit below ends the
    // wait.
    sendCommand: ({ command }: { command: string }) =>
      told[command] ? Promise.resolve(told[command]) : new Promise(() => {}),
  } as unknown as EngineCommandPort;
  const outbox = {
    list() {
      if (items instanceof Error) throw items;
      return items as OutboxItem[];
    },
  };
  // Looked up anew for each report, so a test can take the engine away after the setup.
  const state = { engine: engine as EngineCommandPort | null };
  const health = new AutomationHealth({
    engine: () => state.engine,
    outbox: () => outbox,
    mailboxes: async () => mailboxes(),
    now: () => clock.now,
    engineTimeoutMs: 50,
  });
  health.attach(engine);
  const say = (account_id: string, said: object) =>
    listeners.forEach((hear) => hear({ event: 'sync_status', account_id, state: said } as EngineEvent));
  return { clock, health, say, state };
}
const audit = { probeWrite: async () => GOOD };

test('a program that can write, with mailboxes that are up to date, is healthy', async () => {
  const { clock, health, say } = setUp();
  for (const id of ['a', 'b']) say(id, { state: 'idle' });
  // Both mailboxes were idle at noon, so one minute later each lags by 60_000 ms.
  clock.now += 60_000;
  const { status, reasons, accounts } = await health.report(audit);
  assert.deepEqual([status, reasons], ['healthy', []]);
  assert.ok(accounts.readable);
  // The engine lists b before a, and a is also among the wanted mailboxes: the report sorts by id
  // and names each once.
  assert.deepEqual(
    accounts.list.map(({ accountId, lagMs, freshness }) => [accountId, lagMs, freshness]),
    [
      ['a', 60_000, 'fresh'],
      ['b', 60_000, 'fresh'],
    ],
  );
});

test.for<
  [
    what: string,
    answers: Record<string, object | null>,
    items: object[] | Error,
    store: typeof audit | null,
    reasons: string[],
  ]
>([
  ['an engine that reads and never writes', { probe_store_write: null }, [], audit, ['engine_write_failed']],
  [
    'a full disk',
    { probe_store_write: { event: 'store_write_probe', ok: false, elapsed_ms: 1, error: 'disk full' } },
    [],
    audit,
    ['engine_write_failed'],
  ],
  ['no record of what agents do', {}, [], null, ['audit_write_failed']],
  ['an outbox that nobody can read', {}, new Error('outbox store is corrupt'), audit, ['outbox_unreadable']],
  [
    'queues that nobody can read',
    { list_offline_ops: { event: 'error', message: 'locked' } },
    [],
    audit,
    ['engine_queues_unreadable'],
  ],
])('%s is told with its reason', async ([, answers, items, store, reasons]) => {
  // No mailbox has told its state here, and the expected lists show that this alone adds no
  // reason.
  const { health } = setUp(answers, items);
  const report = await health.report(store);
  assert.deepEqual(report.reasons, reasons);
  assert.equal(report.status, reasons[0] === 'engine_queues_unreadable' ? 'degraded' : 'unhealthy');
  if (items instanceof Error) assert.deepEqual(report.outbox, { readable: false, error: items.message });
});

test('without an engine that is the reason, and not what only it knows', async () => {
  const { health, state } = setUp();
  state.engine = null;
  const { reasons, writeProbes, accounts } = await health.report(audit);
  // The store probe and the account list fail too, yet a missing engine gives one reason and not
  // one for each part.
  assert.deepEqual([reasons, writeProbes.engineStore.ok, accounts.readable], [['engine_unavailable'], false, false]);
});

test('a mailbox that the engine doesn’t run is told, and so is a list that nobody can read', async () => {
  // The engine runs no mailbox while the default list still wants a, which makes a an error.
  const without = { list_accounts: { event: 'accounts', accounts: [] } };
  const lost = await setUp(without).health.report(audit);
  assert.deepEqual([lost.status, lost.reasons], ['degraded', ['account_error:a']]);
  const locked = setUp(without, [], () => {
    throw new Error('the keychain is locked');
  });
  const { reasons, accounts } = await locked.health.report(audit);
  assert.deepEqual(
    [reasons, accounts],
    [['accounts_unreadable'], { readable: false, error: 'the keychain is locked' }],
  );
});

test('what is stuck, late or waits for its user is named', async () => {
  // Two are stuck: the first has waited two hours and a minute, past the limit of two hours, and
  // the failed one counts at any age. The held one is the oldest and still doesn't count.
  const items = [
    { status: 'queued', createdAt: NOON - 2 * HOUR_MS - 60_000 },
    { status: 'queued', createdAt: NOON },
    { status: 'failed', createdAt: NOON },
    { status: 'held', createdAt: 0 },
  ];
  // Both are pending, but only the second, three hours late, is also overdue.
  const sends = [
    { state: 'scheduled', send_at_ms: NOON + HOUR_MS },
    { state: 'scheduled', send_at_ms: NOON - 3 * HOUR_MS },
  ];
  const { clock, health, say } = setUp(
    {
      list_offline_ops: { event: 'offline_ops', ops: [{}, {}] },
      list_scheduled_sends: { event: 'scheduled_sends', sends },
    },
    items,
  );
  // The clock goes back so that the last sync of a is two hours old when the report is made at
  // noon.
  clock.now = NOON - 2 * HOUR_MS;
  say('a', { state: 'idle' });
  clock.now = NOON;
  say('b', { state: 'error', message: 'auth_required: sign in again' });
  // A new attempt must not hide that b still waits for its user.
  say('b', { state: 'connecting' });
  const { status, reasons, outbox, engineQueues } = await health.report(audit);
  assert.equal(status, 'degraded');
  assert.deepEqual(reasons, [
    'outbox_stuck',
    'offline_ops_failed',
    'scheduled_sends_stuck',
    'account_stale:a',
    'account_auth_required:b',
  ]);
  assert.partialDeepStrictEqual(outbox, { waiting: 2, failed: 1, held: 1, stuck: 2 });
  assert.partialDeepStrictEqual(engineQueues, { offlineOpsFailed: 2, scheduled: { pending: 2, overdue: 1 } });
});
