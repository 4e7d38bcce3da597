import { isPlatformShapedAccountId, type AccountId } from '../engine/accounts.ts';
import { cloudAccountsIn, pageStorage } from './storedList.ts';
import { getBridge } from './bridge/bridge.ts';

/**
 * Tells of each mailbox that is taken off this device, or goes on as another account. One in the cloud may only not be listed for
 * now: it is gone once it is unlinked, or its user has left. Returns what ends that.
 */
export function onMailboxRemoved(listener: (accountId: AccountId, movedTo?: AccountId) => void): () => void {
  const { live } = getBridge();
  const endings = [
    live.onEngineEvent((event) => {
      if (event.event !== 'account_state' || event.state.state !== 'removed') return;
      const { moved_to: movedTo, is_unlinked: isUnlinked } = event.state;
      if (isPlatformShapedAccountId(event.account_id) && movedTo === undefined && !isUnlinked) return;
      listener(event.account_id, movedTo);
    }),
    onCloudLeft(() => {
      // Also those that were not listed then.
      for (const accountId of cloudAccountsIn(pageStorage())) listener(accountId);
    }),
  ];
  return () => endings.forEach((end) => end());
}

/** Tells when the user of the cloud's mailboxes has signed out, or somebody else has come: nothing of them may be seen then. */
export const onCloudLeft = (listener: () => void): (() => void) =>
  getBridge().compose.onDraftNews(({ kind }) => {
    if (kind === 'cloud_left') listener();
  });
