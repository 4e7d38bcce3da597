/** Tells in a list of several mailboxes whose mail each row is. */
import { useMemo, useState } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { accountAccentColor, accountInitials } from '../../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';

export function useAccountChips(accounts: readonly AccountSummary[]) {
  // Under a pointer, the rows of a mailbox that has gone stay a moment longer.
  const [chips] = useState(() => new Map<AccountId, { initials: string; color: string; label: string }>());
  return useMemo(() => {
    for (const { accountId, displayName } of accounts) {
      const initials = accountInitials(displayName);
      chips.set(accountId, { initials, color: accountAccentColor(accountId), label: displayName });
    }
    return (accountId: AccountId) => chips.get(accountId) ?? { initials: '?', color: 'currentColor', label: accountId };
  }, [accounts, chips]);
}
