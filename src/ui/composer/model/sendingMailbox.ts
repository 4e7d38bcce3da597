/** Says which mailbox a letter leaves from, and whether it can. An answer never leaves from whichever one happens to be open. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountHealthKind } from '../../accountStatus/accountHealth.ts';
import type { ComposeMode } from '../draft.ts';

/** Stands in a draft until its mailbox is known. It is never shown and can never send. */
export const DEFAULT_FROM_ADDRESS = 'sender-not-known-yet@localhost';

export type ComposeAccountProblem = 'unresolved_source_account' | 'no_active_account';

export type ComposeAccountResolution =
  | { ok: true; accountId: AccountId; origin: 'source' | 'active' }
  | { ok: false; reason: ComposeAccountProblem };

export const composeSourceAccount = (mode: ComposeMode): AccountId | null =>
  mode.kind === 'new' || mode.kind === 'mailto' ? null : mode.accountId;

export function resolveComposeAccount(
  mode: ComposeMode,
  activeAccountId: AccountId | null | undefined,
): ComposeAccountResolution {
  const sourceId = composeSourceAccount(mode);
  if (sourceId !== null) {
    return sourceId.trim()
      ? { ok: true, accountId: sourceId, origin: 'source' }
      : { ok: false, reason: 'unresolved_source_account' };
  }
  return activeAccountId?.trim()
    ? { ok: true, accountId: activeAccountId, origin: 'active' }
    : { ok: false, reason: 'no_active_account' };
}

const ACCOUNT_PROBLEMS: Record<ComposeAccountProblem, string> = {
  unresolved_source_account:
    'Couldn’t tell which mailbox this message belongs to, so nothing was opened. Open the message again and try once more.',
  no_active_account: 'There is no mailbox to write from yet. Add one in Settings → Accounts.',
};

export const composeAccountProblemMessage = (reason: ComposeAccountProblem): string => ACCOUNT_PROBLEMS[reason];

export interface SelfAddressSource {
  accountId: AccountId;
  email: string;
  addresses?: readonly string[];
}

/** All addresses under which the user gets mail, so that nobody answers himself. */
export function selfExclusionAddresses(accounts: readonly SelfAddressSource[]): string[] {
  const all = accounts.flatMap(({ email, addresses = [] }) => [email, ...addresses]);
  return [...new Set(all.map((address) => address.trim().toLowerCase()).filter(Boolean))];
}

export type FromProblem = 'read_only_account' | 'no_send_identity';

export interface FromSendabilityInput {
  /** Held by the mail engine, or read through the cloud. */
  route: 'engine' | 'platform';
  writable: boolean;
  sendIdentityCount: number;
  effectiveFrom: string;
}

const isKnownAddress = (address: string) => address.trim() !== '' && address !== DEFAULT_FROM_ADDRESS;

export function fromSendability(input: FromSendabilityInput): { ok: true } | { ok: false; reason: FromProblem } {
  const { route, writable, sendIdentityCount, effectiveFrom } = input;
  if (route === 'platform') return writable ? { ok: true } : { ok: false, reason: 'read_only_account' };
  return sendIdentityCount > 0 && isKnownAddress(effectiveFrom)
    ? { ok: true }
    : { ok: false, reason: 'no_send_identity' };
}

export interface FromContext {
  /** False when the account is not among the connected ones at all. */
  accountKnown?: boolean;
  healthKind?: AccountHealthKind | undefined;
  /** Of a mailbox in the cloud that can't be switched to this device. */
  staysInCloud?: boolean | undefined;
}

const CAUSES: Partial<Record<AccountHealthKind, string>> = {
  auth_expired: 'This account is signed out — open Settings → Accounts and sign in again to restore its send identity.',
  tls_error:
    'This account’s secure connection could not be verified — open Settings → Accounts for the details. It has no send identity until it connects.',
  offline:
    'This account hasn’t connected yet — open Settings → Accounts to check it. It has no send identity until it connects.',
  config_error:
    'This account’s settings are incomplete — open Settings → Accounts to fix them. It has no send identity until it connects.',
};

/** Names the cause where it is known, and never guesses one. */
export function fromSendabilityHint(
  reason: string,
  { accountKnown, healthKind, staysInCloud }: FromContext = {},
): string {
  if (reason === 'read_only_account') {
    const why = 'This mailbox is read-only (connected via Tavren) — it is read through the Tavren cloud.';
    return staysInCloud ? why : `${why} Switch it to on-device in Settings › Accounts to send.`;
  }
  if (reason !== 'no_send_identity') return 'This mailbox can’t send.';
  if (accountKnown === false) {
    return 'This account isn’t connected — open Settings → Accounts and finish signing in. Until it connects it has no send identity.';
  }
  return (
    (healthKind && CAUSES[healthKind]) ??
    'This mailbox has no send identity yet — open Settings → Accounts and check the account is connected.'
  );
}

/** For a mailbox in the cloud that is not listed any more. */
export const unlinkedMailboxHint = (isSignedOut: boolean): string =>
  isSignedOut
    ? 'This mailbox sends via Tavren, where you’re signed out.'
    : 'This mailbox is no longer connected via Tavren. Connect it again, or choose another one to send from.';

export type FromDisplay = { kind: 'identity'; address: string } | { kind: 'unresolved'; message: string };

export interface FromDisplayInput extends FromContext {
  fromAddress: string;
  identityCount: number;
  accountKnown: boolean;
}

export function fromDisplayState({ fromAddress, accountKnown, healthKind }: FromDisplayInput): FromDisplay {
  if (isKnownAddress(fromAddress)) return { kind: 'identity', address: fromAddress };
  if (!accountKnown) return { kind: 'unresolved', message: 'Not connected — see Settings → Accounts' };
  if (healthKind === 'auth_expired') {
    return { kind: 'unresolved', message: 'Signed out — sign in again in Settings → Accounts' };
  }
  return { kind: 'unresolved', message: 'No address to send from yet — see Settings → Accounts' };
}
