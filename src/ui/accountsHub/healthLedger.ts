/** The health of every account, built up from the engine's events in the order in which they come. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { isEngineGoneMessage } from '../../engine/notices.ts';
import {
  classifySyncState,
  EMPTY_STICKY,
  healthSeededFromStore,
  isBrokenHealth,
  toAccountHealth,
  type AccountHealth,
  type AccountHealthSticky,
  type AccountPushHealth,
} from '../accountStatus/accountHealth.ts';
import type { AccountSummary } from './accountRecord.ts';

export type AccountStatuses = ReadonlyMap<AccountId, AccountHealth>;

export function createHealthLedger() {
  /** Replaced at each change, so that views can tell one by its identity. */
  let statuses: AccountStatuses = new Map();
  const held = new Map<AccountId, AccountHealthSticky>();
  const pushes = new Map<AccountId, AccountPushHealth>();
  let connected = new Set<AccountId>();
  /** Whether the first synchronisation goes on, as far as that is known. */
  const firstSyncs = new Map<AccountId, boolean>();
  /** When an account got another server: what lists say of the time before means the former one. */
  const startedOverMs = new Map<AccountId, number>();

  function record(health: AccountHealth): void {
    const push = pushes.get(health.accountId);
    const next = { ...health, ...(push && { push }) };
    if (firstSyncs.get(health.accountId)) next.isFirstSync = true;
    else delete next.isFirstSync;
    statuses = new Map(statuses).set(health.accountId, next);
  }

  function forget(accountId: AccountId): void {
    held.delete(accountId);
    pushes.delete(accountId);
    firstSyncs.delete(accountId);
    if (!statuses.has(accountId)) return;
    const rest = new Map(statuses);
    rest.delete(accountId);
    statuses = rest;
  }

  return {
    statuses: () => statuses,

    observe(event: EngineEvent, heardMs: number): void {
      const now = (event.event === 'sync_status' && event.said_ms) || heardMs;
      if (event.event === 'push_status') {
        const { account_id: accountId, state, message } = event;
        pushes.set(accountId, { state, message });
        const known = statuses.get(accountId);
        if (known) record(known);
      } else if (event.event === 'sync_status') {
        const { account_id: accountId, state } = event;
        if (state.starts_over) {
          forget(accountId);
          startedOverMs.set(accountId, now);
        }
        const known = statuses.get(accountId);
        if (state.state === 'idle') firstSyncs.set(accountId, false);
        else if (!firstSyncs.has(accountId) && held.get(accountId)?.lastSyncedAt == null)
          firstSyncs.set(accountId, true);
        if (state.state === 'connecting' && known && isBrokenHealth(known)) {
          // Another attempt is no news yet: the fault would come and go with each of them.
          record({ ...known, retryHint: 'Trying again…', updatedAt: now });
          return;
        }
        const classified = classifySyncState(state, held.get(accountId) ?? EMPTY_STICKY, now);
        held.set(accountId, classified.sticky);
        record(toAccountHealth(accountId, classified, now));
      } else if (event.event === 'mail_erased') {
        // Each is read from its beginning again. What the list of accounts says next tells how far that is.
        firstSyncs.clear();
        for (const [accountId, sticky] of held) held.set(accountId, { ...sticky, lastSyncedAt: null });
        for (const health of statuses.values()) record({ ...health, lastSyncedAt: null });
      } else if (event.event === 'account_state' && event.state.state === 'removed') {
        forget(event.account_id);
      } else if (event.event === 'error' && isEngineGoneMessage(event.message)) {
        // Nobody synchronises any more. What was wrong before still is.
        for (const health of statuses.values()) {
          if (isBrokenHealth(health)) continue;
          const seed = healthSeededFromStore(health.accountId, health.lastSyncedAt, now);
          if (seed) record(seed.health);
          else forget(health.accountId);
        }
      }
    },

    /** Forgets accounts that are gone, and gives the others the time of their last synchronisation. */
    follow(accounts: readonly AccountSummary[], now: number): void {
      const listed = new Set(accounts.map(({ accountId }) => accountId));
      // An account that was never listed may only be waiting for the list: what is known of it stays.
      for (const accountId of connected) if (!listed.has(accountId)) forget(accountId);
      connected = listed;

      for (const { accountId, lastSyncedAtMs, isFirstSync, isInCloudAlone } of accounts) {
        if (isInCloudAlone) forget(accountId);
        if (lastSyncedAtMs !== undefined && lastSyncedAtMs <= (startedOverMs.get(accountId) ?? -1)) continue;
        // Until the list came, an account without a known time was taken for a new one.
        if (firstSyncs.get(accountId) !== false && (isFirstSync || lastSyncedAtMs !== undefined)) {
          firstSyncs.set(accountId, isFirstSync === true);
          const told = statuses.get(accountId);
          if (told && told.isFirstSync !== isFirstSync) record(told);
        }
        const seed = healthSeededFromStore(accountId, lastSyncedAtMs, now);
        if (!seed) continue;
        const { lastSyncedAt } = seed.sticky;
        const sticky = held.get(accountId);
        if (sticky?.lastSyncedAt == null) held.set(accountId, { ...seed.sticky, ...sticky, lastSyncedAt });
        const health = statuses.get(accountId);
        if (!health) record(seed.health);
        else if (health.lastSyncedAt === null) record({ ...health, lastSyncedAt });
      }
    },
  };
}
