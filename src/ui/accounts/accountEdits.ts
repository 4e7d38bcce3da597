/** Changes to connected mailboxes: saving an edited one, and moving one from the cloud onto this device. */
import type { AddAccountResult, BrokeredMigrationRunResult } from '../../../bridge/accounts.ts';
import { accountIdForEmail, type AccountConfig, type AccountId, type OAuthProvider } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { getBridge } from '../bridge/bridge.ts';

export const ACCOUNTS_UPDATE_UNAVAILABLE =
  'Editing a mailbox is not available in this build (tavren:accounts:update is not registered).';

/**
 * The method is optional, so a bridge without it still fits and the lack is found only when
 * saving.
 */
export interface UpdatePort {
  update?(config: AccountConfig): Promise<AddAccountResult>;
}

/**
 * The bridge is looked up only when no port is passed, so a caller with its own port needs none.
 */
export async function invokeAccountsUpdate(
  config: AccountConfig,
  accounts: UpdatePort = getBridge().accounts,
): Promise<AddAccountResult> {
  // Without update the optional call yields undefined and the fixed failure is returned. A
  // rejection from update itself is not caught here and reaches the caller.
  return accounts.update?.(config) ?? { ok: false, error: ACCOUNTS_UPDATE_UNAVAILABLE };
}

export type RekeyResult = { ok: true } | { ok: false; reason: string; detail?: string };
/**
 * On success this carries the new id, which callers need from then on in place of the old one.
 */
export type SwitchResult = { ok: true; accountId: AccountId } | { ok: false; reason: string; detail?: string };

export interface SwitchInput {
  platformId: AccountId;
  provider: OAuthProvider;
  email: string;
  displayName?: string | null;
}

export interface SwitchPorts {
  rekey(fromId: AccountId, toId: AccountId): Promise<RekeyResult>;
}

/** The mailbox keeps its local mail and changes only its id. Nothing is connected anew and nothing is removed. */
export async function switchPlatformAccountToOnDevice(
  input: SwitchInput,
  { rekey }: SwitchPorts,
): Promise<SwitchResult> {
  const platformId = input.platformId.trim();
  const email = input.email.trim();
  // Checked after trimming and before rekey, so blank input changes nothing.
  if (!platformId || !email) return { ok: false, reason: 'invalid_request' };
  const accountId = accountIdForEmail(email);
  // A rejection becomes an ordinary failure result, so callers have one shape to handle.
  const rekeyed = await rekey(platformId, accountId).catch(rekeyFault);
  return rekeyed.ok ? { ok: true, accountId } : rekeyed;
}

const rekeyFault = (error: unknown): RekeyResult => ({
  ok: false,
  reason: 'rekey_failed',
  detail: failureText(error, 'unknown error'),
});

export interface MigrationPort {
  migrationRun?(platformId: AccountId): Promise<BrokeredMigrationRunResult>;
}

/** What comes after the re-keying, checking it and ending the cloud's access, doesn't undo it when it fails. */
const REKEYED_OUTCOMES = new Set(['migrated', 'already_migrated', 'verified_pending_revoke']);

/**
 * Makes a rekey function for SwitchPorts out of the migration. The target id goes unused, because
 * migrationRun is told only the old one; the id that switchPlatformAccountToOnDevice reports is
 * worked out separately.
 */
export function rekeyThroughMigration(accounts: MigrationPort) {
  return async (fromId: AccountId, _toId?: AccountId): Promise<RekeyResult> => {
    if (!fromId.trim()) return { ok: false, reason: 'invalid_request' };
    if (!accounts.migrationRun) return { ok: false, reason: 'rekey_unavailable', detail: 'migration_not_wired' };
    try {
      const { ok, outcome, detail } = await accounts.migrationRun(fromId);
      // A run that isn't ok can still have re-keyed the mailbox: 'verified_pending_revoke' counts
      // as success, and so does a detail starting with 'verify_failed', whatever the outcome.
      // Reporting failure there would leave the caller with the old id.
      if (ok || REKEYED_OUTCOMES.has(outcome) || detail?.startsWith('verify_failed')) return { ok: true };
      // The detail key is left out rather than set to undefined.
      return { ok: false, reason: outcome, ...(detail !== undefined && { detail }) };
    } catch (error) {
      return rekeyFault(error);
    }
  };
}
