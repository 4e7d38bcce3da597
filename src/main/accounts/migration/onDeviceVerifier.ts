/** Proves that a mailbox works by the sign-in of this device alone, before the one in the cloud is given up. */
import type { AccountConfig, AccountId, OAuthProvider } from '../../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../../engine/commands.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { EngineCommandPort } from '../../engine/ports.ts';
import type { StandaloneAccountRecord } from '../standaloneStore.ts';
import type { StepResult } from './engineRekey.ts';

export interface OnDeviceAccount {
  accountId: AccountId;
  provider: OAuthProvider;
  email: string;
  /** A shared or delegated mailbox, opened with that sign-in. */
  mailboxAddress?: string;
}

export interface OnDeviceVerifierPorts {
  /** Throws when they can't be read. */
  readTokens(accountId: AccountId): OAuthTokensWire | null;
  identityOf(accountId: AccountId): StandaloneAccountRecord | null;
  /** Null without a client for the provider. */
  configOf(account: Omit<OnDeviceAccount, 'accountId'>): AccountConfig | null;
  engine: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>;
}

const refuse = (reason: string): StepResult => ({ ok: false, reason });

export function createOnDeviceVerifier({ readTokens, identityOf, configOf, engine }: OnDeviceVerifierPorts) {
  /** Answers why what is kept here would not open the mailbox after the next start. */
  function whyNotKept({ accountId, provider }: OnDeviceAccount): string | null {
    let tokens: OAuthTokensWire | null;
    try {
      tokens = readTokens(accountId);
    } catch {
      return 'token_vault_unreadable';
    }
    if (!tokens) return 'no_verified_token_bundle';
    const isBound = tokens.subject_tenant_id?.trim() && tokens.subject_object_id?.trim();
    if (provider === 'm365' && !isBound) return 'm365_subject_binding_missing';
    return identityOf(accountId) ? null : 'identity_record_missing';
  }

  return async (account: OnDeviceAccount): Promise<StepResult> => {
    const fault = whyNotKept(account);
    if (fault !== null) return refuse(fault);
    const config = configOf(account);
    if (!config) return refuse('not_configured');
    if (config.account_id !== account.accountId) return refuse('probe_account_mismatch');
    try {
      const answer = await engine.sendCommand({
        command: 'test_account',
        request_id: engine.nextRequestId(),
        config,
      });
      if (answer.event !== 'account_probe_result') return refuse(`probe_unexpected_${answer.event}`);
      if (answer.ok) return { ok: true };
      return refuse(answer.error ? `probe_refused: ${answer.error}` : 'probe_refused');
    } catch (error) {
      return refuse(`probe_failed: ${failureText(error, 'unknown error')}`);
    }
  };
}
