/** What the user wants to be told of new mail, and where a click on a notification leads. */
import type { AccountId } from '../src/engine/accounts.ts';
import { fieldsOf, isNonEmptyText } from './values.ts';

export const NOTIFICATION_LEVELS = ['all', 'important', 'none'] as const;
export type NotificationLevel = (typeof NOTIFICATION_LEVELS)[number];

export interface NotificationPrefs {
  /** Off means no banner at all, whoever writes. */
  notificationsEnabled: boolean;
  soundEnabled: boolean;
  dndEnabled: boolean;
  /** Local hours from 0 to 23: the first quiet one and the first after it. Both 0: none is quiet. */
  quietStart: number;
  quietEnd: number;
  /** A mailbox without an entry is at "all". */
  accountLevels: Readonly<Record<AccountId, NotificationLevel>>;
}

export interface MailNavigatePayload {
  thread_id: string;
  account_id: AccountId;
}

export function asMailNavigatePayload(raw: unknown): MailNavigatePayload | null {
  const { thread_id, account_id } = fieldsOf(raw);
  return isNonEmptyText(thread_id) && isNonEmptyText(account_id) ? { thread_id, account_id } : null;
}
