/** What the user wants to be told of new mail. Each preference stands in the table `NOTIFICATION_PREFS`, and nowhere else. */
import { fieldsOf, isFilledText, isOneOf } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { defaultsOf, settingsTable, yesOrNo, type StateOf } from './setting.ts';

const NOTIFICATION_LEVELS = ['all', 'important', 'none'] as const;
export type NotificationLevel = (typeof NOTIFICATION_LEVELS)[number];

/** They are looked at with every new mail, and a page can ask for any number. */
const MOST_LEVELS = 1000;
const LONGEST_ACCOUNT_ID = 512;

export const sanitizeLevel = (raw: unknown): NotificationLevel => (isOneOf(NOTIFICATION_LEVELS, raw) ? raw : 'all');

export const sanitizeLevels = (raw: unknown): Readonly<Record<AccountId, NotificationLevel>> =>
  Object.freeze(
    Object.fromEntries(
      Object.entries(fieldsOf(raw))
        .filter(([accountId]) => isFilledText(accountId) && accountId.length <= LONGEST_ACCOUNT_ID)
        .slice(0, MOST_LEVELS)
        .map(([accountId, level]) => [accountId, sanitizeLevel(level)]),
    ),
  );

const hour = (raw: unknown) => (Number.isFinite(raw) ? Math.min(23, Math.max(0, Math.floor(raw as number))) : 0);

export const NOTIFICATION_PREFS = settingsTable({
  /** Off means no banner at all, whoever writes. */
  notificationsEnabled: yesOrNo(true),
  soundEnabled: yesOrNo(true),
  dndEnabled: yesOrNo(false),
  /** Local hours: the first quiet one and the first after it. Both 0: none is quiet. */
  quietStart: { read: hour },
  quietEnd: { read: hour },
  /** A mailbox without an entry is at "all". */
  accountLevels: { read: sanitizeLevels },
});

export type NotificationPrefs = StateOf<typeof NOTIFICATION_PREFS>;

export const NOTIFICATION_PREFS_DEFAULTS = defaultsOf(NOTIFICATION_PREFS);
