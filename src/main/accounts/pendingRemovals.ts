/** Remembers removed accounts whose mail the engine has yet to delete, across restarts. */
import * as z from 'zod';
import type { AccountId } from '../../engine/accounts.ts';
import { listOf } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

/**
 * Keeps a list of account ids under one settings key and reads it afresh at each call, so no copy
 * here can go stale.
 */
const SETTINGS_KEY = 'accounts.pendingRemovals';
const ACCOUNT_IDS = listOf(z.string());

export type PendingRemovals = ReturnType<typeof createPendingRemovals>;

export function createPendingRemovals(settings: PersistentStore) {
  const list = () => ACCOUNT_IDS.parse(settings.get(SETTINGS_KEY, []));
  return {
    list,
    has: (accountId: AccountId) => list().includes(accountId),
    // The set keeps an id that is added twice from being listed twice.
    add: (accountId: AccountId) => settings.set(SETTINGS_KEY, [...new Set([...list(), accountId])]),
    delete(accountId: AccountId): void {
      const others = list().filter((id) => id !== accountId);
      // When the last id goes, the key goes too, and list falls back to its empty default.
      if (others.length > 0) settings.set(SETTINGS_KEY, others);
      else settings.delete(SETTINGS_KEY);
    },
  };
}
