/** Says from which mailbox a letter leaves, to whoever has several. */
import type { AccountId } from '../../engine/accounts.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';

export function useMailboxName(accountId: AccountId): string | undefined {
  const { accounts } = useAccounts();
  return accounts.length > 1 ? accounts.find((one) => one.accountId === accountId)?.displayName : undefined;
}
