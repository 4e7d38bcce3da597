import type { AccountId } from '../../engine/accounts.ts';
import { getBridge } from './bridge.ts';

/** Tells of each mailbox that is taken off this device, or goes on as another account. Returns what ends that. */
export const onMailboxRemoved = (listener: (accountId: AccountId, movedTo?: AccountId) => void): (() => void) =>
  getBridge().live.onEngineEvent((event) => {
    if (event.event !== 'account_state' || event.state.state !== 'removed') return;
    listener(event.account_id, event.state.moved_to);
  });
