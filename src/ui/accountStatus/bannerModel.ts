/** What one notice says of all accounts that are not well. */
import type { AccountId } from '../../engine/accounts.ts';
import { plainWords } from '../../engine/failures.ts';
import { deviceNoun } from '../deviceNoun.ts';
import type { ReconsentAccount } from '../accounts/reconsent.ts';
import { accountLabel, healthSeededFromStore, type AccountHealth, type AccountHealthKind } from './accountHealth.ts';

export type AccountHealthBannerAccount = ReconsentAccount & {
  /** It signs in with a password that its user can mend. */
  hasOwnServers?: boolean;
};

export type AccountStatusesInput = ReadonlyMap<AccountId, AccountHealth> | Readonly<Record<AccountId, AccountHealth>>;

export interface BannerModel {
  kind: AccountHealthKind;
  label: string;
  hint: string;
  role: 'status' | 'alert';
  /** The first of the accounts that it speaks of. */
  accountId: AccountId;
  /** The one account that its button signs in again. */
  signInAccount: AccountHealthBannerAccount | null;
  showOpenAccounts: boolean;
  showTryNow?: boolean;
  tryNowAccountIds?: AccountId[];
}

/** The first that any account has decides what the banner says. */
const PRIORITY: readonly AccountHealthKind[] = [
  'tls_error',
  'auth_expired',
  'config_error',
  'throttled',
  'folders_degraded',
  'offline',
];

export function healthOf(statuses: AccountStatusesInput, accountId: AccountId): AccountHealth | undefined {
  return statuses instanceof Map
    ? statuses.get(accountId)
    : (statuses as Readonly<Record<AccountId, AccountHealth>>)[accountId];
}

/** What this run has heard of the account, or else what is stored from the last one. */
export function knownHealth(
  { accountId, lastSyncedAtMs }: { accountId: AccountId; lastSyncedAtMs?: number },
  statuses: AccountStatusesInput,
  now: number,
): AccountHealth | undefined {
  return healthOf(statuses, accountId) ?? healthSeededFromStore(accountId, lastSyncedAtMs, now)?.health;
}

const LONGEST_LIST = 3;

/** Of many only the first are named, so that the notice stays one. */
function listOf(names: readonly string[]): string {
  const isLong = names.length > LONGEST_LIST;
  const shown = isLong ? [...names.slice(0, LONGEST_LIST - 1), `${names.length - LONGEST_LIST + 1} others`] : names;
  // Made only when it is needed: it takes its time, and the page's start has none to spare.
  return new Intl.ListFormat('en', { type: 'conjunction' }).format(shown);
}

/** Null while there is nothing to say. */
export function buildBannerModel(
  accounts: readonly AccountHealthBannerAccount[],
  statuses: AccountStatusesInput,
): BannerModel | null {
  const reported = accounts.flatMap((account) => {
    const health = healthOf(statuses, account.accountId);
    return health ? [{ account, health }] : [];
  });
  const kind = PRIORITY.find((candidate) => reported.some(({ health }) => health.kind === candidate));
  if (!kind) return null;

  const affected = reported.filter(({ health }) => health.kind === kind);
  const [{ account, health }] = affected as [(typeof affected)[number]];
  const names = listOf(affected.map((entry) => accountLabel(entry.account)));
  const base = {
    kind,
    role: 'status' as const,
    accountId: account.accountId,
    signInAccount: null,
    showOpenAccounts: true,
  };

  switch (kind) {
    case 'tls_error':
      return {
        ...base,
        role: 'alert',
        label: 'Connection not secure',
        hint: `${names}: ${plainWords(health.rawReason ?? health.message)}`,
      };
    case 'auth_expired':
      return affected.length === 1
        ? {
            ...base,
            label: 'Session expired',
            hint: `New mail for ${names} waits until you sign in again.`,
            signInAccount: account,
            showOpenAccounts: false,
          }
        : { ...base, label: 'Sessions expired', hint: `${affected.length} accounts need sign-in` };
    case 'throttled':
      return { ...base, label: 'Sync limited', hint: `${names}: ${health.message}` };
    case 'folders_degraded':
      return { ...base, label: 'Some folders skipped', hint: `Some folders of ${names} could not be read.` };
    case 'offline': {
      const shownNames = affected.map((entry) => entry.account.displayName || accountLabel(entry.account)).join(', ');
      const tryNow = { showTryNow: true, tryNowAccountIds: affected.map((entry) => entry.account.accountId) };
      if (affected.length === reported.length) {
        return {
          ...base,
          ...tryNow,
          label: 'Working offline',
          hint: `Showing mail on ${deviceNoun()}: ${shownNames}`,
        };
      }
      // The others are well, so it is not the user's connection that is down.
      return {
        ...base,
        ...tryNow,
        kind: 'stalled',
        label: 'Mail server not reached',
        hint: `New mail for ${names} waits until it answers.`,
      };
    }
    default:
      return {
        ...base,
        label: 'Mail needs attention',
        hint: `${names}: ${plainWords(health.rawReason ?? health.message)}`,
      };
  }
}
