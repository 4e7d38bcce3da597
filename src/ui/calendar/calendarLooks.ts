/** By which calendars are told apart: as the mail list does it, and in the colour of their mailbox where there is one. */
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import {
  ACCOUNT_ACCENT_PALETTE,
  accountAccentColor,
  accountInitials,
  calendarLabel,
} from '../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';

export interface CalendarLook {
  label: string;
  initials: string;
  color: string;
}

export type CalendarLooks = (account: string) => CalendarLook;

type Mailbox = Pick<AccountSummary, 'accountId' | 'email' | 'displayName'>;

/**
 * No calendar has the colour of another while one is free. A mailbox's keeps the colour that its mail has, wherever no other
 * calendar has that, and the rest leave it to them.
 */
function createColors(mailboxIds: readonly string[]): (accountId: string) => string {
  const ofMailboxes = new Map(mailboxIds.map((accountId) => [accountId, accountAccentColor(accountId)]));
  // What the user has chosen stays, also where it is the same for two.
  const given = new Map([...ofMailboxes].filter(([accountId, color]) => color !== accountAccentColor(accountId, null)));
  const palette = ACCOUNT_ACCENT_PALETTE.map(({ hex }) => hex);

  return (accountId) => {
    const known = given.get(accountId);
    if (known) return known;
    const own = accountAccentColor(accountId);
    const taken = new Set(given.values());
    const reserved = new Set(ofMailboxes.values());
    const free = [own, ...palette].filter((color) => !taken.has(color));
    const isKept = free[0] === own && ofMailboxes.has(accountId);
    const color = (isKept ? own : free.find((each) => !reserved.has(each))) ?? free[0] ?? own;
    given.set(accountId, color);
    return color;
  };
}

export function calendarLooks(
  calendars: readonly CalendarWriteAccount[],
  mailboxes: readonly Mailbox[],
): CalendarLooks {
  const colorOf = createColors(mailboxes.map(({ accountId }) => accountId));
  const lookOf = (label: string, accountId: string): CalendarLook => ({
    label,
    initials: accountInitials(label),
    color: colorOf(accountId),
  });
  const looks = new Map<string, CalendarLook>();
  const ofAddress = new Map(mailboxes.map((mailbox) => [mailbox.email.toLowerCase(), mailbox.accountId]));
  for (const calendar of calendars) {
    const address = calendar.email?.toLowerCase() ?? '';
    looks.set(calendar.accountId, lookOf(calendarLabel(calendar), ofAddress.get(address) ?? calendar.accountId));
    // Only one of several calendars with the same address: the others must differ from it.
    ofAddress.delete(address);
  }
  for (const { accountId, email, displayName } of mailboxes) {
    // The cloud names an account by its address.
    for (const name of [email, accountId]) looks.set(name, lookOf(displayName, accountId));
  }
  return (account) => {
    let look = looks.get(account);
    if (!look) looks.set(account, (look = lookOf(account, account)));
    return look;
  };
}
