/** Names that the user gives accounts on this device. They never leave it. */
import type { DisplayNameOverrides } from '../../../bridge/accounts.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { table } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

const SETTINGS_KEY = 'accounts.displayNameOverrides';
export const MAX_DISPLAY_NAME_LEN = 80;

/** An empty answer means: no name of the user's own. */
export function sanitizeDisplayName(value: unknown): string {
  if (typeof value !== 'string') return '';
  const line = value
    .replace(/\p{Cc}/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return line.slice(0, MAX_DISPLAY_NAME_LEN);
}

const cleanId = (accountId: unknown) => (typeof accountId === 'string' ? accountId.trim() : '');

export class AccountPrefsStore {
  readonly #settings: PersistentStore;

  constructor(settings: PersistentStore) {
    this.#settings = settings;
  }

  getOverrides(): Readonly<DisplayNameOverrides> {
    const names = Object.entries(table.parse(this.#settings.get(SETTINGS_KEY, {})))
      .map(([accountId, name]) => [accountId, sanitizeDisplayName(name)] as const)
      .filter(([accountId, name]) => accountId.trim() && name);
    return Object.freeze(Object.fromEntries(names));
  }

  getOverride(accountId: AccountId): string | null {
    const names = this.getOverrides();
    return Object.hasOwn(names, accountId) ? (names[accountId] ?? null) : null;
  }

  /** Answers the names as they then are. An empty name gives the account its own back. */
  setDisplayName(accountId: unknown, name: unknown): Readonly<DisplayNameOverrides> {
    const id = cleanId(accountId);
    const names = this.getOverrides();
    if (!id) return names;
    const { [id]: _, ...others } = names;
    const label = sanitizeDisplayName(name);
    return this.#save(label ? { ...others, [id]: label } : others);
  }

  /** The mailbox goes on under another id. */
  rekeyAccount(fromId: unknown, toId: unknown): Readonly<DisplayNameOverrides> {
    const [from, to] = [cleanId(fromId), cleanId(toId)];
    const name = this.getOverride(from);
    if (!from || !to || from === to || name === null) return this.getOverrides();
    const { [from]: _, ...others } = this.getOverrides();
    return this.#save({ ...others, [to]: name });
  }

  clear(): void {
    this.#save({});
  }

  #save(names: DisplayNameOverrides): Readonly<DisplayNameOverrides> {
    this.#settings.set(SETTINGS_KEY, names);
    return Object.freeze(names);
  }
}
