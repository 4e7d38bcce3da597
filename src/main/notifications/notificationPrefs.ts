/** What the user wants to be told of new mail, in the shared settings file. Each field is judged alone, also when it is read. */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { NOTIFICATION_PREFS, sanitizeLevel, type NotificationPrefs } from '../../shared/settings/notificationPrefs.ts';
import { namesIn, stateOf } from '../../shared/settings/setting.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

const KEY = 'notifications';

const FIELDS = namesIn(NOTIFICATION_PREFS);

export class NotificationPrefsStore {
  readonly #store: PersistentStore;

  constructor(store: PersistentStore) {
    this.#store = store;
  }

  getAll(): NotificationPrefs {
    const stored = fieldsOf(this.#store.get(KEY, {}));
    return stateOf(NOTIFICATION_PREFS, (field) => NOTIFICATION_PREFS[field].read(stored[field]));
  }

  /** Only the fields that the patch has are written. */
  set(patch: unknown): NotificationPrefs {
    const fields = fieldsOf(patch);
    const changed = FIELDS.filter((field) => Object.hasOwn(fields, field));
    if (changed.length > 0) {
      const cleaned = changed.map((field) => [field, NOTIFICATION_PREFS[field].read(fields[field])]);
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

  /** The mailbox goes on under another id. What is set for that one already stays. */
  moveAccount(from: AccountId, to: AccountId): void {
    const { accountLevels } = this.getAll();
    if (!Object.hasOwn(accountLevels, from)) return;
    const { [from]: level, ...others } = accountLevels;
    this.set({ accountLevels: { [to]: level, ...others } });
  }

  forgetAccount(accountId: AccountId): void {
    if (Object.hasOwn(this.getAll().accountLevels, accountId)) this.setAccountLevel(accountId, 'all');
  }
}
