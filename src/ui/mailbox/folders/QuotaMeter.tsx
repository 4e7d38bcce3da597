/** How full a mailbox is. Without a reading there is nothing to see. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { quotaLine, type QuotaStore } from './quotaStore.ts';

export interface QuotaMeterProps {
  store: QuotaStore;
  accountId?: AccountId | undefined;
  /** Without an account, the first one that has a reading. */
  showUnscoped?: boolean;
}

export function QuotaMeter({ store, accountId, showUnscoped = false }: QuotaMeterProps) {
  const rows = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const isShown = (row: (typeof rows)[number]) =>
    accountId === undefined ? showUnscoped : row.accountId === accountId;
  const reading = rows.find((row) => isShown(row) && row.quota.status === 'reported');
  return reading ? (
    <p className="quota" role="status">
      {quotaLine(reading.quota)}
    </p>
  ) : null;
}
