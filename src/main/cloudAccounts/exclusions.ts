/** Remembers which mailboxes of the cloud stay hidden, because an account on this device has taken their place. */
import * as z from 'zod';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { table, trimmedName } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

export const EXCLUSIONS_KEY = 'accounts.platformExclusions';

const RECORD = z.object({ replacedBy: trimmedName, at: z.number().catch(0) });

export interface PlatformExclusion {
  platformId: AccountId;
  replacedBy: AccountId;
  /** In epoch milliseconds; 0 when nobody knows. */
  at: number;
}

export class PlatformAccountExclusionStore {
  readonly #settings: PersistentStore;
  readonly #now: () => number;

  constructor(settings: PersistentStore, now: () => number = Date.now) {
    this.#settings = settings;
    this.#now = now;
  }

  list(): PlatformExclusion[] {
    return Object.entries(this.#stored()).flatMap(([platformId, raw]) => {
      const record = RECORD.safeParse(raw).data;
      return record && isPlatformShapedAccountId(platformId) ? [{ platformId, ...record }] : [];
    });
  }

  has(platformId: AccountId): boolean {
    return this.list().some((exclusion) => exclusion.platformId === platformId);
  }

  /** False when it was refused, and nothing was written. */
  add(platformId: unknown, replacedBy: unknown): boolean {
    const id = trimmedName.safeParse(platformId).data;
    const replacement = trimmedName.safeParse(replacedBy).data;
    if (!id || !replacement || !isPlatformShapedAccountId(id)) return false;
    this.#settings.set(EXCLUSIONS_KEY, { ...this.#stored(), [id]: { replacedBy: replacement, at: this.#now() } });
    return true;
  }

  /** The account on this device is gone. Answers which mailboxes may be listed again. */
  releaseReplacedBy(standaloneId: AccountId): AccountId[] {
    const released = this.list().filter(({ replacedBy }) => replacedBy === standaloneId);
    const ids = released.map(({ platformId }) => platformId);
    if (ids.length > 0) {
      const others = Object.entries(this.#stored()).filter(([id]) => !ids.includes(id));
      this.#settings.set(EXCLUSIONS_KEY, Object.fromEntries(others));
    }
    return ids;
  }

  #stored(): Record<string, unknown> {
    return table.parse(this.#settings.get(EXCLUSIONS_KEY, {}));
  }
}
