/** The mailboxes that a read is for. A new list with the same members is no reason to read again. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { EngineEvent } from '../../../engine/events.ts';

export const keyOfAccountIds = (accountIds: readonly AccountId[]): string =>
  accountIds.filter((accountId) => accountId.trim() !== '').join('\0');

export const accountIdsOf = (key: string): AccountId[] => (key === '' ? [] : key.split('\0'));

/** Whether the engine has worked on one of them. An event may leave out whose it is. */
export function isAboutOneOf(accountIds: readonly AccountId[], event: EngineEvent): boolean {
  if (event.event === 'mail_erased') return true;
  if (event.event !== 'delta' && event.event !== 'sync_status') return false;
  const accountId = (event as { account_id?: AccountId }).account_id;
  return !accountId || accountIds.includes(accountId);
}
