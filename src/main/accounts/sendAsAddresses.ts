/**
 * Remembers from which addresses each mailbox may write beside its own. What the user set for one of them goes with the
 * mailbox, also where its provider can't be asked any more.
 */
import * as z from 'zod';
import { accountIdForEmail, type AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { listOf } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

const SETTINGS_KEY = 'accounts.sendAsAddresses';
const ADDRESSES = z.record(z.string(), listOf(z.string())).catch({});

export function createSendAsAddresses(settings: PersistentStore) {
  const read = () => ADDRESSES.parse(settings.get(SETTINGS_KEY, {}));
  return {
    observe(event: EngineEvent): void {
      if (event.event !== 'account_state' || event.state.state === 'removed') return;
      const identities = event.state.summary?.send_as_identities;
      if (!identities) return;
      const addresses = identities.map(({ address }) => address.email.trim().toLowerCase());
      settings.set(SETTINGS_KEY, { ...read(), [event.account_id]: addresses });
    },
    /** Those that none of the other mailboxes has. */
    onlyOf(accountId: AccountId, others: readonly AccountId[]): string[] {
      const { [accountId]: own = [], ...rest } = read();
      // The last part of the id of a shared mailbox is its address.
      const [, shared] = accountId.split('::');
      const taken = new Set(others.flatMap((id) => rest[id] ?? []));
      return [...own, ...(shared ? [shared] : [])].filter(
        (address) => !taken.has(address) && !others.includes(accountIdForEmail(address)),
      );
    },
    delete(accountId: AccountId): void {
      const { [accountId]: own, ...rest } = read();
      if (own) settings.set(SETTINGS_KEY, rest);
    },
  };
}
