/** How the reading of mailboxes goes: of each alone, and of several at once without hiding that one has failed. */
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { knownAccount } from '../accountsHub/accountsHub.ts';

/** "idle": there is none to read. A failed read is never "empty". */
export type AccountLoadStatus = 'idle' | 'loading' | 'loaded' | 'empty' | 'error';
export type AccountLoadStatuses = Readonly<Record<AccountId, AccountLoadStatus>>;

export type ReadFailureKind =
  | 'signed_out'
  | 'network'
  /** The cloud may not read the mailbox any more. */
  | 'access_ended'
  /** The cloud was reached, and could not give the mail. */
  | 'cloud_fault'
  /** The copy on this computer can't be read. */
  | 'unavailable'
  | 'unknown';

export const CLASSIC_PAGE_SIZE = 200;

/** Whether a mailbox is linked in the cloud, which alone may change its mail. */
export const isPlatformAccountId = (accountId: unknown): accountId is AccountId =>
  typeof accountId === 'string' && isPlatformShapedAccountId(accountId);

/** Whether its Inbox lies there alone, as that of one that nobody has listed yet may. */
export const isReadInCloud = (accountId: unknown): accountId is AccountId =>
  isPlatformAccountId(accountId) && knownAccount(accountId)?.isServedHere !== true;

export function aggregateLoadStatus(
  accountIds: readonly AccountId[],
  statuses: AccountLoadStatuses,
): AccountLoadStatus {
  const all = accountIds.map((accountId) => statuses[accountId] ?? 'loading');
  if (all.length === 0) return 'idle';
  if (all.includes('loading')) return 'loading';
  if (all.every((status) => status === 'error')) return 'error';
  return all.every((status) => status === 'error' || status === 'empty') ? 'empty' : 'loaded';
}
