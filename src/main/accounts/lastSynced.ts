/**
 * Knows when each account was last in step with its server, also after a restart. A time that nobody knows stays
 * unknown: it is neither "never" nor "now".
 */
import type { AccountId, AccountSummary } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { table } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

export const LAST_SYNCED_STORE_KEY = 'accountLastSynced.v1';
/** When each first synchronisation began that has not come to its end. */
export const FIRST_SYNC_STORE_KEY = 'accountFirstSync.v1';

const isTime = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

export interface LastSyncedPort {
  get(accountId: AccountId): number | null;
  set(accountId: AccountId, atMs: number): boolean;
  delete(accountId: AccountId): void;
}

export class LastSyncedStore implements LastSyncedPort {
  readonly #settings: PersistentStore;
  readonly #key: string;

  constructor(settings: PersistentStore, key = LAST_SYNCED_STORE_KEY) {
    this.#settings = settings;
    this.#key = key;
  }

  get(accountId: AccountId): number | null {
    const times = table.parse(this.#settings.get(this.#key, {}));
    const id = accountId.trim();
    const time = Object.hasOwn(times, id) ? times[id] : undefined;
    return isTime(time) ? time : null;
  }

  set(accountId: AccountId, atMs: number): boolean {
    const id = accountId.trim();
    return id !== '' && isTime(atMs) && this.#change((times) => ({ ...times, [id]: atMs }));
  }

  delete(accountId: AccountId): void {
    const id = accountId.trim();
    this.#change((times) => {
      if (!Object.hasOwn(times, id)) return null;
      const { [id]: _, ...others } = times;
      return others;
    });
  }

  /** A failed read must not end in a write: that would erase the times of all other accounts. */
  #change(work: (times: Record<string, unknown>) => Record<string, unknown> | null): boolean {
    try {
      const times = work(table.parse(this.#settings.get(this.#key, {})));
      if (times) this.#settings.set(this.#key, times);
      return times !== null;
    } catch {
      return false;
    }
  }
}

/** Joins the times of this run with those of earlier ones; the newest counts. */
export interface SyncTimesPorts {
  stored?: LastSyncedPort | undefined;
  firstSyncs?: LastSyncedPort | undefined;
  now(): number;
}

export function createSyncTimes({ stored, firstSyncs, now }: SyncTimesPorts) {
  const seen = new Map<AccountId, number>();

  function newest(accountId: AccountId, own?: unknown): number | undefined {
    const times = [own, seen.get(accountId), read(stored, accountId)].filter((time) =>
      Number.isFinite(time),
    ) as number[];
    return times.length > 0 ? Math.max(...times) : undefined;
  }

  function read(times: LastSyncedPort | undefined, accountId: AccountId): number | null {
    try {
      return times?.get(accountId) ?? null;
    } catch {
      return null;
    }
  }

  function note(accountId: AccountId, atMs: number): void {
    seen.set(accountId, atMs);
    stored?.set(accountId, atMs);
  }

  function forget(accountId: AccountId): void {
    seen.delete(accountId);
    stored?.delete(accountId);
    firstSyncs?.delete(accountId);
  }

  return {
    forget,
    /** An attempt is no synchronisation: only one that ended well, or is moving, counts. */
    observe(event: EngineEvent): void {
      if (event.event !== 'sync_status') return;
      const { state, progress, starts_over: startsOver } = event.state;
      if (startsOver) forget(event.account_id);
      const isUnderWay = read(firstSyncs, event.account_id) !== null;
      if (state === 'idle' && isUnderWay) firstSyncs?.delete(event.account_id);
      else if (state !== 'idle' && !isUnderWay && newest(event.account_id) === undefined) {
        firstSyncs?.set(event.account_id, now());
      }
      if (state === 'idle' || (state === 'syncing' && (progress ?? 0) > 0)) note(event.account_id, now());
    },

    stamp<Row extends AccountSummary>(row: Row): Row {
      const atMs = newest(row.account_id, row.last_synced_at_ms);
      return {
        ...row,
        ...(atMs !== undefined && { last_synced_at_ms: atMs }),
        ...(read(firstSyncs, row.account_id) !== null && { is_first_sync: true as const }),
      };
    },

    /** The mailbox goes on under another id, and is never made to look older there. */
    carry(from: AccountId, to: AccountId): void {
      const atMs = newest(from);
      forget(from);
      if (atMs !== undefined && atMs > (newest(to) ?? -Infinity)) note(to, atMs);
    },
  };
}
