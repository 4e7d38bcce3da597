import type { AccountId } from '../../engine/accounts.ts';
import { getBridge } from './bridge.ts';

/** Tells of each mailbox that is taken off this device. Returns what ends that. */
export const onMailboxRemoved = (listener: (accountId: AccountId) => void): (() => void) =>
  getBridge().live.onEngineEvent((event) => {
    if (event.event === 'account_state' && event.state.state === 'removed') listener(event.account_id);
  });
