/** Does again what had no connection, once there is one: the network is back, or the engine has reached the mailbox. */
import { useEffect } from 'react';
import type { AccountId } from '../engine/accounts.ts';
import type { EngineEvent } from '../engine/events.ts';
import { getBridge } from './bridge/bridge.ts';

const isReached = (event: EngineEvent, accountId: AccountId | undefined) =>
  event.event === 'sync_status' && event.account_id === accountId && ['syncing', 'idle'].includes(event.state.state);

/** `failure` is another one after each try, and undefined while nothing has failed for want of a connection. */
export function useOnceConnected(
  accountId: AccountId | undefined,
  failure: object | undefined,
  again: () => Promise<void> | void,
) {
  useEffect(() => {
    if (!failure) return undefined;
    const retry = () => {
      stop();
      void again();
    };
    const stopHearing = getBridge().live.onEngineEvent((event) => isReached(event, accountId) && retry());
    const stop = () => {
      stopHearing();
      window.removeEventListener('online', retry);
    };
    window.addEventListener('online', retry);
    return stop;
  }, [accountId, failure, again]);
}
