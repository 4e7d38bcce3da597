/** Reads the list of accounts as the main process answers it. An answer that cannot be read is never "no accounts". */
import type { AccountsListResult } from '../../../bridge/accounts.ts';
import { isOneOf } from '../../../bridge/values.ts';

export function parseAccountsList(answer: unknown): AccountsListResult {
  if (Array.isArray(answer)) return { accounts: answer };
  const { accounts, engineRead, platformRead, signIns } = (answer ?? {}) as Partial<
    Record<keyof AccountsListResult, unknown>
  >;
  if (!Array.isArray(accounts)) throw new Error('account inventory unavailable: unrecognised list shape');
  return {
    accounts,
    ...(isOneOf(['ok', 'failed'] as const, engineRead) && { engineRead }),
    ...(isOneOf(['ok', 'failed', 'signed_out'] as const, platformRead) && { platformRead }),
    ...(isOneOf(['locked', 'lost'] as const, signIns) && { signIns }),
  };
}
