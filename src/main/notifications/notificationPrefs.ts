/** What the user wants to be told of new mail, in the shared settings file. Each field is judged alone, also when it is read. */
import type { NotificationPrefs } from '../../../bridge/notifications.ts';
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import { sanitizeLevel, sanitizeLevels } from './notificationRules.ts';

const KEY = 'notifications';

type Field = keyof NotificationPrefs;

const yesUnlessNo = (raw: unknown) => raw !== false;
const hour = (raw: unknown) => (Number.isFinite(raw) ? Math.min(23, Math.max(0, Math.floor(raw as number))) : 0);

const RULES: { [Name in Field]: (raw: unknown) => NotificationPrefs[Name] } = {
  notificationsEnabled: yesUnlessNo,
  soundEnabled: yesUnlessNo,
  dndEnabled: (raw) => raw === true,
  quietStart: hour,
  quietEnd: hour,
  accountLevels: sanitizeLevels,
};
const FIELDS = Object.keys(RULES) as Field[];

export class NotificationPrefsStore {
  readonly #store: PersistentStore;

  constructor(store: PersistentStore) {
    this.#store = store;
  }

  getAll(): NotificationPrefs {
    const stored = fieldsOf(this.#store.get(KEY, {}));
    return Object.fromEntries(
      FIELDS.map((field) => [field, RULES[field](stored[field])]),
    ) as unknown as NotificationPrefs;
  }

  /** Only the fields that the patch has are written. */
  set(patch: unknown): NotificationPrefs {
    const fields = fieldsOf(patch);
    const changed = FIELDS.filter((field) => Object.hasOwn(fields, field));
    if (changed.length > 0) {
      const cleaned = changed.map((field) => [field, RULES[field](fields[field])]);
      this.#store.set(KEY, { ...fieldsOf(this.#store.get(KEY, {})), ...Object.fromEntries(cleaned) });
    }
    return this.getAll();
  }

  setAccountLevel(accountId: unknown, level: unknown): NotificationPrefs {
    if (!isFilledText(accountId)) return this.getAll();
    const { [accountId]: _, ...others } = this.getAll().accountLevels;
    const wanted = sanitizeLevel(level);
    return this.set({ accountLevels: wanted === 'all' ? others : { ...others, [accountId]: wanted } });
  }

  forgetAccount(accountId: AccountId): void {
    if (Object.hasOwn(this.getAll().accountLevels, accountId)) this.setAccountLevel(accountId, 'all');
  }
}
