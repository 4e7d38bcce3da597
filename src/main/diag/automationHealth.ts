/**
 * Says whether the program can really act now, and not only read. Each part that can't tell says so with its reason, and
 * never looks like one where nothing waits.
 */
import type { OutboxItem } from '../../../bridge/outbox.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent, EngineEventName } from '../../engine/events.ts';
import { failureKind } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import { splitOutboxCounts } from '../../shared/sending/outboxCounts.ts';
import { classifySyncFreshness, type SyncFreshness } from '../../shared/syncAge.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

/** Longer than any of these takes in an engine that works, also where it waits 10 seconds for a store that another program holds. */
const ENGINE_TIMEOUT_MS = 15_000;
/**
 * The age from which an item that still waits counts as stuck. Failed and uncertain items count at
 * any age, held ones never.
 */
const OUTBOX_STUCK_MS = 2 * 60 * 60_000;
/**
 * With a send due at 11:50, the report at 12:00 doesn't call it overdue, and the one at 12:05
 * does.
 */
const SCHEDULE_OVERDUE_MS = 15 * 60_000;

const NO_ENGINE = 'the mail engine is not available';

export interface WriteProbe {
  ok: boolean;
  elapsedMs: number;
  /** A sentence; null when it could write. */
  error: string | null;
}

/**
 * It has no counts at all, so a caller has to check `readable` before it can use a number, and a
 * zero can't stand for "nobody knows".
 */
type Unreadable = { readable: false; error: string };

export type OutboxHealth =
  | {
      readable: true;
      waiting: number;
      failed: number;
      uncertain: number;
      held: number;
      /**
       * Not a group of its own: these items are also among the waiting, failed or uncertain ones,
       * so adding it to those counts them twice.
       */
      stuck: number;
      oldestStuckAgeMs: number | null;
    }
  | Unreadable;

export type EngineQueuesHealth =
  | {
      readable: true;
      offlineOpsFailed: number;
      /**
       * `overdue` is a part of `pending`, while the other four exclude one another.
       */
      scheduled: Record<'pending' | 'sending' | 'notSent' | 'uncertain' | 'overdue', number>;
    }
  | Unreadable;

export type SyncStateName = 'auth_required' | 'error' | 'idle' | 'offline' | 'syncing' | 'unknown';

export interface AccountHealth {
  accountId: AccountId;
  state: SyncStateName;
  /**
   * The time by this program's clock at which the mailbox was last heard to be idle; null until
   * that happens.
   */
  lastSyncedAt: number | null;
  lagMs: number | null;
  freshness: SyncFreshness;
}

/**
 * A null `lastSyncedAt` means that no sync was seen since `observedSince`, not that the mailbox
 * never had one.
 */
export type AccountsHealth = { readable: true; observedSince: number; list: AccountHealth[] } | Unreadable;

export interface AutomationHealthReport {
  status: 'healthy' | 'degraded' | 'unhealthy';
  checkedAt: number;
  /**
   * Those that make it unhealthy come first, then those that degrade it. Reasons about a mailbox
   * end in its id, as in `account_stale:a`.
   */
  reasons: string[];
  engine: { available: boolean };
  writeProbes: { auditStore: WriteProbe; engineStore: WriteProbe };
  outbox: OutboxHealth;
  engineQueues: EngineQueuesHealth;
  accounts: AccountsHealth;
}

export interface AutomationHealthDeps {
  /** Null when there is none. */
  engine(): EngineCommandPort | null;
  /**
   * Null is reported as an outbox that can't be read, not as an empty one.
   */
  outbox(): { list(): Pick<OutboxItem, 'createdAt' | 'status'>[] } | null;
  /** The mailboxes that the engine should run, once it was told of them. Rejects where nobody can tell. */
  mailboxes?(): Promise<{ account_id: AccountId }[]>;
  now?(): number;
  engineTimeoutMs?: number;
}

export interface AuditStore {
  probeWrite(): Promise<WriteProbe>;
}

/**
 * Stands for a mailbox that no sync event has told of yet. `unknown` is not among `TROUBLES`, so
 * such a state gives no reason.
 */
const UNOBSERVED = { state: 'unknown', lastSyncedAt: null } as const;

/**
 * Picks the event with this name out of the union, so that `#ask` can give each caller the fields
 * of the answer it expects.
 */
type Answer<Name extends EngineEventName> = Extract<EngineEvent, { event: Name }>;

export class AutomationHealth {
  readonly #deps: AutomationHealthDeps;
  readonly #now: () => number;
  readonly #startedAt: number;
  /**
   * Filled by events alone and kept when another engine is attached, so the last sync times
   * outlive a change of engine. An id that is neither run nor wanted stays here but is left out of
   * the report.
   */
  readonly #observed = new Map<AccountId, { state: SyncStateName; lastSyncedAt: number | null }>();
  #attached: EngineCommandPort | null = null;
  /**
   * Starts as a function that does nothing, so the first `attach` needs no special case.
   */
  #detach: () => void = () => {};

  constructor(deps: AutomationHealthDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#startedAt = this.#now();
  }

  /** From now on it knows how the mailboxes of this engine fare. */
  attach(engine: EngineCommandPort): void {
    // Each report with an engine comes through here, so the same engine must not be subscribed to
    // again.
    if (engine === this.#attached) return;
    // Without this the former engine could still write into `#observed` beside the new one.
    this.#detach();
    this.#attached = engine;
    this.#detach = engine.onEvent((event) => this.#observe(event));
  }

  #observe(event: EngineEvent): void {
    // The state is checked at run time as well, because a malformed event would otherwise put a
    // state into the map that isn't a string.
    if (event.event !== 'sync_status' || typeof event.state?.state !== 'string') return;
    const { account_id: accountId, state: told } = event;
    // What was known last stands until the new attempt has ended.
    if (told.state === 'connecting') return;
    const state = stateOf(told);
    // Only `idle` counts as a finished sync; any other state keeps the earlier time. Idle at 10:00
    // and an error at 10:05 leave the state `error` with 10:00, so the lag goes on growing from
    // there.
    const lastSyncedAt = state === 'idle' ? this.#now() : (this.#observed.get(accountId)?.lastSyncedAt ?? null);
    this.#observed.set(accountId, { state, lastSyncedAt });
  }

  async report(auditStore: AuditStore | null): Promise<AutomationHealthReport> {
    // Ages in the outbox, the queues and the accounts are all measured from this one moment,
    // however long the answers take.
    const checkedAt = this.#now();
    const engine = this.#deps.engine();
    if (engine) this.attach(engine);
    // The four run side by side, so their waits overlap. Each turns its own failure into a value,
    // so one that fails doesn't cost the report the other three.
    const [audit, store, engineQueues, accounts] = await Promise.all([
      probeAudit(auditStore),
      this.#probeStore(engine),
      this.#readQueues(engine, checkedAt),
      this.#readAccounts(engine, checkedAt),
    ]);
    const outbox = this.#readOutbox(checkedAt);

    // `engine_write_failed` needs an engine, because without one the probe fails as well and the
    // same cause would be named twice. The degraded reasons about queues and accounts follow the
    // same rule.
    const unhealthy = reasonsOf({
      engine_unavailable: !engine,
      audit_write_failed: !audit.ok,
      engine_write_failed: engine !== null && !store.ok,
      outbox_unreadable: !outbox.readable,
    });
    const scheduled = engineQueues.readable ? engineQueues.scheduled : null;
    const degraded = [
      ...reasonsOf({
        outbox_stuck: outbox.readable && outbox.stuck > 0,
        engine_queues_unreadable: engine !== null && !engineQueues.readable,
        offline_ops_failed: engineQueues.readable && engineQueues.offlineOpsFailed > 0,
        scheduled_sends_stuck: scheduled !== null && scheduled.notSent + scheduled.uncertain + scheduled.overdue > 0,
        accounts_unreadable: engine !== null && !accounts.readable,
      }),
      ...(accounts.readable ? accounts.list.flatMap(troublesOf) : []),
    ];
    // One unhealthy reason outweighs any number of degraded ones, but the reasons of both groups
    // are listed.
    return {
      status: unhealthy.length > 0 ? 'unhealthy' : degraded.length > 0 ? 'degraded' : 'healthy',
      checkedAt,
      reasons: [...unhealthy, ...degraded],
      engine: { available: engine !== null },
      writeProbes: { auditStore: audit, engineStore: store },
      outbox,
      engineQueues,
      accounts,
    };
  }

  /** Rejects where the engine says anything else, or nothing in time. */
  async #ask<Name extends EngineEventName>(
    engine: EngineCommandPort,
    command: 'list_accounts' | 'list_offline_ops' | 'list_scheduled_sends' | 'probe_store_write',
    expected: Name,
    isWhole: (answer: Answer<Name>) => boolean,
  ): Promise<Answer<Name>> {
    const { engineTimeoutMs = ENGINE_TIMEOUT_MS } = this.#deps;
    // Typed `never` because it can only reject, which leaves the type of the race that of the
    // engine's answer.
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(
      () => late.reject(new Error(`engine ${command} did not answer within ${engineTimeoutMs} ms`)),
      engineTimeoutMs,
    );
    try {
      const question = { command, request_id: engine.nextRequestId() } as ClientCommand;
      // The time limit ends only the wait; the command itself isn't called back.
      const answer = await Promise.race([engine.sendCommand(question), late.promise]);
      // The name alone doesn't prove the shape, so `isWhole` checks the field that the caller is
      // about to use before the cast is relied on.
      if (answer.event === expected && isWhole(answer as Answer<Name>)) return answer as Answer<Name>;
      if (answer.event === 'error') throw new Error(answer.message);
      throw new Error(`unexpected engine response '${answer.event}' to ${command}`);
    } finally {
      // Without this each answered question would leave its timer running until the limit, 15
      // seconds by default.
      clearTimeout(timer);
    }
  }

  async #probeStore(engine: EngineCommandPort | null): Promise<WriteProbe> {
    if (!engine) return { ok: false, elapsedMs: 0, error: NO_ENGINE };
    // Needed only for a probe that fails without an answer; otherwise the engine's own measure is
    // used.
    const begunAt = this.#now();
    try {
      const answer = await this.#ask(
        engine,
        'probe_store_write',
        'store_write_probe',
        ({ ok }) => typeof ok === 'boolean',
      );
      const { ok, elapsed_ms: elapsedMs, error } = answer;
      // A probe that could write has a null error, even if the engine sent a text along.
      return { ok, elapsedMs, error: ok ? null : failureText(error, 'engine write probe failed') };
    } catch (error) {
      return { ok: false, elapsedMs: this.#now() - begunAt, error: failureText(error, 'engine write probe failed') };
    }
  }

  async #readQueues(engine: EngineCommandPort | null, now: number): Promise<EngineQueuesHealth> {
    if (!engine) return { readable: false, error: NO_ENGINE };
    try {
      // Both answers are needed: if either fails, the queues as a whole are unreadable, rather
      // than half counted.
      const [{ ops }, { sends }] = await Promise.all([
        this.#ask(engine, 'list_offline_ops', 'offline_ops', (answer) => Array.isArray(answer.ops)),
        this.#ask(engine, 'list_scheduled_sends', 'scheduled_sends', (answer) => Array.isArray(answer.sends)),
      ]);
      const scheduled = { pending: 0, sending: 0, notSent: 0, uncertain: 0, overdue: 0 };
      // A state that isn't one of the three named here counts as uncertain, so an unfamiliar one
      // shows up as trouble instead of vanishing from the counts.
      for (const { state, send_at_ms: dueMs } of sends) {
        if (state === 'scheduled') scheduled.pending += 1;
        else if (state === 'sending') scheduled.sending += 1;
        else if (state === 'not_sent') scheduled.notSent += 1;
        else scheduled.uncertain += 1;
        // Counted on top of `pending`: at 12:00 a send due at 09:00 raises both by one.
        if (state === 'scheduled' && now - dueMs >= SCHEDULE_OVERDUE_MS) scheduled.overdue += 1;
      }
      return { readable: true, offlineOpsFailed: ops.length, scheduled };
    } catch (error) {
      return { readable: false, error: failureText(error, 'engine queues could not be read') };
    }
  }

  async #readAccounts(engine: EngineCommandPort | null, now: number): Promise<AccountsHealth> {
    if (!engine) return { readable: false, error: NO_ENGINE };
    try {
      // Awaited before the engine is asked, since it settles once the engine was told of its
      // mailboxes. In the other order a mailbox just being added could look like one that isn't
      // run. Without this source only the engine's own list counts.
      const wanted = (await this.#deps.mailboxes?.()) ?? [];
      const { accounts } = await this.#ask(engine, 'list_accounts', 'accounts', (answer) =>
        Array.isArray(answer.accounts),
      );
      const running = new Set(accounts.map(({ account_id }) => account_id));
      // The union brings in mailboxes that should run and don't: running b and a, wanted a and c,
      // gives a, b, c. Sorting keeps the order of the reasons the same from one report to the
      // next.
      const ids = [...running.union(new Set(wanted.map(({ account_id }) => account_id)))].sort();
      const list = ids.map((accountId): AccountHealth => {
        const { state: told, lastSyncedAt } = this.#observed.get(accountId) ?? UNOBSERVED;
        // A mailbox that the engine doesn't run is an error whatever was last heard of it, though
        // its last sync time is kept.
        const state = running.has(accountId) ? told : 'error';
        // An `idle` event can come in while the answers are awaited and so be later than `now`;
        // the lag is then 0 and not negative.
        const lagMs = lastSyncedAt === null ? null : Math.max(0, now - lastSyncedAt);
        return { accountId, state, lastSyncedAt, lagMs, freshness: classifySyncFreshness(lastSyncedAt, now) };
      });
      return { readable: true, observedSince: this.#startedAt, list };
    } catch (error) {
      return { readable: false, error: failureText(error, 'engine accounts could not be read') };
    }
  }

  #readOutbox(now: number): OutboxHealth {
    try {
      const items = this.#deps.outbox()?.list();
      if (!items) return { readable: false, error: 'the outbox is not available' };
      // For a limit of two hours: queued for three hours is stuck, queued for one is not, failed a
      // second ago is, and held for a week is not.
      const ages = items.flatMap(({ status, createdAt }) => {
        const ageMs = now - createdAt;
        const isStuck =
          status !== 'held' && (status === 'failed' || status === 'uncertain' || ageMs >= OUTBOX_STUCK_MS);
        return isStuck ? [ageMs] : [];
      });
      // `Math.max` of nothing is -Infinity, hence null when nothing is stuck.
      const oldestStuckAgeMs = ages.length > 0 ? Math.max(...ages) : null;
      return { readable: true, ...splitOutboxCounts(items), stuck: ages.length, oldestStuckAgeMs };
    } catch (error) {
      return { readable: false, error: failureText(error, 'the outbox could not be read') };
    }
  }
}

/** The engine says "error" also of a mailbox that is offline or waits for its user. */
function stateOf({ state, message }: Answer<'sync_status'>['state']): SyncStateName {
  // Other states pass through as they are; only an error has its message looked at for a more
  // exact name.
  if (state !== 'error') return state as SyncStateName;
  const kind = failureKind(message);
  return kind === 'offline' || kind === 'auth_required' ? kind : 'error';
}

async function probeAudit(store: AuditStore | null): Promise<WriteProbe> {
  if (!store) return { ok: false, elapsedMs: 0, error: 'the agent audit store is not available' };
  try {
    // The `await` matters: a rejection of a promise returned without it would pass by this `catch`
    // and fail the whole report.
    return await store.probeWrite();
  } catch (error) {
    return { ok: false, elapsedMs: 0, error: failureText(error, 'audit write probe failed') };
  }
}

/**
 * Keeps the order in which the keys are written, so that order in `report` is the order of the
 * reasons.
 */
const reasonsOf = (reasons: Record<string, boolean>): string[] =>
  Object.entries(reasons).flatMap(([reason, applies]) => (applies ? [reason] : []));

/**
 * `idle`, `syncing` and `unknown` are left out, as they are no failure in themselves.
 */
const TROUBLES: ReadonlySet<SyncStateName> = new Set(['error', 'offline', 'auth_required']);

/**
 * One mailbox can give two reasons, for instance `account_stale:a` and `account_offline:a`.
 */
const troublesOf = ({ accountId, state, freshness }: AccountHealth): string[] => [
  ...(freshness === 'stale' ? [`account_stale:${accountId}`] : []),
  ...(TROUBLES.has(state) ? [`account_${state}:${accountId}`] : []),
];
