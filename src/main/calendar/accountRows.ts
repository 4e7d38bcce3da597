/** Reads from the engine which calendar accounts there are, and which of them may be changed. */
import * as z from 'zod';
import type { CalendarAccountAnswer, CalendarAccountsAnswer, CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { isOwnAddress } from '../../shared/calendarOwner.ts';
import { lenientObject, perhaps, present } from '../channels/schemas.ts';

export type CalendarEngine = Pick<EngineCommandPort, 'sendCommand'>;

const textOrNull = z.string().nullable().catch(null);

const ROW = lenientObject({
  account_id: z.string().catch(''),
  provider: z.string().catch(''),
  write_enabled: z.unknown().optional(),
  email: textOrNull,
  display_name: textOrNull,
  sends_invitations: perhaps(z.boolean()),
  addresses: perhaps(z.array(z.string())),
});

/** Only a CalDAV server takes changes; the others hand out a file. */
const isReadOnlyProvider = (provider: string) => provider !== 'caldav';

export function toWriteAccount(row: unknown): CalendarWriteAccount {
  const { account_id, provider, write_enabled, email, display_name, sends_invitations, addresses } = ROW.parse(row);
  return present({
    accountId: account_id,
    provider,
    writeEnabled: write_enabled === true,
    email,
    displayName: display_name,
    readOnlyProvider: isReadOnlyProvider(provider),
    sendsInvitations: sends_invitations,
    addresses,
  });
}

async function askForAccounts(port: CalendarEngine, nextId: () => number) {
  const refuse = (reason: string) => ({ ok: false, reason }) as const;
  const answer = await port.sendCommand({ command: 'list_calendar_accounts', request_id: nextId() }).catch(() => null);
  if (!answer) return refuse('engine_unavailable');
  if (answer.event !== 'calendar_accounts') return refuse(`unexpected_event:${answer.event}`);
  return Array.isArray(answer.accounts) ? ({ ok: true, ...answer } as const) : refuse('bad_response');
}

export async function listAccountsFromEngine(
  port: CalendarEngine,
  nextId: () => number,
): Promise<CalendarAccountsAnswer> {
  const answer = await askForAccounts(port, nextId);
  return answer.ok ? { ok: true, accounts: answer.accounts.map(toWriteAccount) } : answer;
}

export type CalendarOwnersAnswer = { ok: true; accountIds: AccountId[] } | { ok: false; reason: string };

/** Whose calendars are kept on this computer: also mailboxes that bring theirs along. */
export async function listCalendarOwners(port: CalendarEngine, nextId: () => number): Promise<CalendarOwnersAnswer> {
  const answer = await askForAccounts(port, nextId);
  if (!answer.ok) return answer;
  const { accounts, mailboxes = [] } = answer;
  return { ok: true, accountIds: [...accounts.map(({ account_id }) => account_id), ...mailboxes] };
}

/** What the engine says to a change of an account. */
export type Verdict = { ok: true } | { ok: false; reason: string };

/** `usualReason` stands for a refusal without one. */
export function verdictOf(answer: EngineEvent, usualReason: string): Verdict {
  if (answer.event !== 'task_result') return { ok: false, reason: `unexpected_event:${answer.event}` };
  return answer.ok ? { ok: true } : { ok: false, reason: answer.error || usualReason };
}

export async function findAccount(
  port: CalendarEngine,
  nextId: () => number,
  accountId: AccountId,
): Promise<CalendarAccountAnswer> {
  const listed = await askForAccounts(port, nextId);
  if (!listed.ok) return listed;
  const account = listed.accounts.map(toWriteAccount).find((one) => one.accountId === accountId);
  if (account) return { ok: true, account };
  // Calendars that a mailbox brings along have no account of their own.
  return { ok: false, reason: listed.mailboxes?.includes(accountId) ? 'provider_read_only' : 'unknown_account' };
}

/**
 * Whether the guests of an event that is saved there are invited. Only who calls it invites: its owner, where nobody else
 * does. Undefined while nobody knows.
 */
export function invitesGuests(account: CalendarWriteAccount, organizer: string | null): boolean | undefined {
  if (organizer && !isOwnAddress(account, organizer)) return false;
  return account.sendsInvitations;
}

/** Why its events may not be changed. */
export function writeRefusal({ readOnlyProvider, writeEnabled }: CalendarWriteAccount): string | null {
  if (readOnlyProvider) return 'provider_read_only';
  return writeEnabled ? null : 'write_disabled';
}
