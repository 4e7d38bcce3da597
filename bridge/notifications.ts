/** What the user wants to be told of new mail, and where a click on a notification leads. */
import type { AccountId } from '../src/engine/accounts.ts';
import { fieldsOf, isNonEmptyText } from './values.ts';

export type { NotificationLevel, NotificationPrefs } from '../src/shared/settings/notificationPrefs.ts';

/** Of a meeting that is about to begin. */
export interface EventReminder {
  title: string;
  body: string;
}

export interface MailNavigatePayload {
  thread_id: string;
  account_id: AccountId;
}

export function asMailNavigatePayload(raw: unknown): MailNavigatePayload | null {
  const { thread_id, account_id } = fieldsOf(raw);
  return isNonEmptyText(thread_id) && isNonEmptyText(account_id) ? { thread_id, account_id } : null;
}
