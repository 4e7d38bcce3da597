/** By which calendars are told apart: as the mail list does it, and in the colour of their mailbox where there is one. */
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { accountAccentColor, accountInitials, calendarLabel } from '../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';

export interface CalendarLook {
  label: string;
  initials: string;
  color: string;
}

export type CalendarLooks = (account: string) => CalendarLook;

type Mailbox = Pick<AccountSummary, 'accountId' | 'email' | 'displayName'>;

const lookOf = (label: string, accountId: string): CalendarLook => ({
  label,
  initials: accountInitials(label),
  color: accountAccentColor(accountId),
});

export function calendarLooks(
  calendars: readonly CalendarWriteAccount[],
  mailboxes: readonly Mailbox[],
): CalendarLooks {
  const looks = new Map<string, CalendarLook>();
  const ofAddress = new Map(mailboxes.map((mailbox) => [mailbox.email.toLowerCase(), mailbox.accountId]));
  for (const { accountId, email, displayName } of mailboxes) {
    // The cloud names an account by its address.
    for (const name of [email, accountId]) looks.set(name, lookOf(displayName, accountId));
  }
  for (const calendar of calendars) {
    const address = calendar.email?.toLowerCase() ?? '';
    looks.set(calendar.accountId, lookOf(calendarLabel(calendar), ofAddress.get(address) ?? calendar.accountId));
    // Only one of several calendars with the same address: the others must differ from it.
    ofAddress.delete(address);
  }
  return (account) => {
    let look = looks.get(account);
    if (!look) looks.set(account, (look = lookOf(account, account)));
    return look;
  };
}
