/** Says for which accounts the engine may write. Whatever writes through the engine for a page asks here first. */
import { isFilledText } from '../../../bridge/values.ts';

export interface WritableAccountStores {
  native?: { has(accountId: string): boolean } | undefined;
  standalone?: { get(accountId: string): unknown } | undefined;
}

/** A store that cannot be read counts as not holding the account. */
export function isWritableEngineAccount(accountId: unknown, { native, standalone }: WritableAccountStores): boolean {
  if (!isFilledText(accountId) || accountId.startsWith('platform:')) return false;
  return succeeds(() => native?.has(accountId)) || succeeds(() => standalone?.get(accountId));
}

function succeeds(look: () => unknown): boolean {
  try {
    return Boolean(look());
  } catch {
    return false;
  }
}
