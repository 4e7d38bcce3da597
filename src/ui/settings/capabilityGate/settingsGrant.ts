/**
 * Gets the permission to manage what a provider keeps for a mailbox. Signing in is no proof: the provider may have left
 * the permission out, so only a fresh answer of the provider counts.
 */
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { resolveReconsentProvider } from '../../accounts/reconsent.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { probeCapability } from './capability.ts';
import { askForCapability } from './consentRound.ts';
import { sendMailboxQuestion } from './mailboxQuestions.ts';

export type GrantFailureReason =
  | 'not_supported'
  | 'gmail_pending_verification'
  | 'grant_not_effective'
  | 'no_engine'
  | 'oauth_failed'
  | 'unknown';

export interface GrantFailure {
  ok: false;
  reason: GrantFailureReason;
  detail?: string;
}

export type GrantResult = { ok: true } | GrantFailure;

/**
 * The optional fields help to find the provider; an account with only its id, email and name is
 * accepted too.
 */
export type GrantAccount = Pick<AccountSummary, 'accountId' | 'email' | 'displayName'> &
  Partial<Pick<AccountSummary, 'oauthProvider' | 'oauthLoginEmail' | 'mailboxAddress'>>;

/**
 * Complete for every reason of the type. ScopeGate still falls back to the 'unknown' sentence for
 * a key that is not in here.
 */
export const GRANT_FAILURES: Record<GrantFailureReason, string> = {
  not_supported: "This mailbox's provider doesn't offer this, so there's nothing to switch on.",
  gmail_pending_verification: 'Google is still reviewing Tavren Mail for this permission. It can’t be switched on yet.',
  grant_not_effective: 'Your provider didn’t grant the extra permission, so nothing changed.',
  no_engine: 'Tavren Mail isn’t connected to its sync engine right now, so nothing changed.',
  oauth_failed: 'The permission request didn’t complete, so nothing changed.',
  unknown: 'We couldn’t work out how to ask your provider for this permission, so nothing changed.',
};

/**
 * The order matters: find the provider, run the consent round, switch the engine's flag on, probe,
 * and switch the flag off again if the probe fails. Each return before the flag is switched on
 * leaves the settings untouched.
 */
export async function grantMailboxSettingsScope(account: GrantAccount): Promise<GrantResult> {
  const { accountId } = account;
  const provider = resolveReconsentProvider(account);
  if (!provider) return { ok: false, reason: 'unknown' };
  // Checked before the round, so no browser sign-in is opened that could not lead anywhere. Other
  // providers skip this question.
  if (provider === 'google' && !(await isGoogleConfigured())) {
    return { ok: false, reason: 'gmail_pending_verification' };
  }

  const round = await askForCapability(accountId, 'mailbox_settings');
  if (!round.ok) {
    const { reason, detail } = round;
    // This result type has no 'not_configured', so that reason is folded into 'oauth_failed'; a
    // detail is kept if there is one.
    return { ok: false, reason: reason === 'no_engine' ? reason : 'oauth_failed', ...(detail && { detail }) };
  }

  // Comes before the probe because the engine itself refuses the rules while its flag is off, and
  // the probe would then say nothing about the provider.
  const switchedOn = await setRulesScopeGranted(accountId, true);
  if (!switchedOn.ok) return switchedOn.failure;
  // Only 'ready' counts. Every other kind, an engine that is gone included, leads to the rollback
  // below.
  if ((await probeCapability(accountId)).kind === 'ready') return { ok: true };

  const switchedOff = await setRulesScopeGranted(accountId, false);
  // With the flag off again the plain reason is enough. If that write failed, the reason stays the
  // same, and the detail tells that the flag could not be reset, for example with "disk full".
  if (switchedOff.ok) return { ok: false, reason: 'grant_not_effective' };
  const { detail, reason } = switchedOff.failure;
  return {
    ok: false,
    reason: 'grant_not_effective',
    detail: `Tavren Mail could not switch its own permission flag back off: ${detail ?? reason}`,
  };
}

/** Whoever cannot say so has no sign-in to offer either. */
const isGoogleConfigured = () =>
  getBridge()
    .accounts.standaloneConfigured()
    .then(
      ({ google }) => google,
      () => false,
    );

/**
 * Wraps the failure instead of returning it bare, so the caller can pass it on after the first
 * write and rephrase it after the rollback.
 */
export async function setRulesScopeGranted(
  accountId: AccountId,
  granted: boolean,
): Promise<{ ok: true } | { ok: false; failure: GrantFailure }> {
  const failed = (reason: GrantFailureReason, detail: string) =>
    ({ ok: false, failure: { ok: false, reason, detail } }) as const;
  const answer = await sendMailboxQuestion({
    command: 'set_settings',
    account_id: accountId,
    patch: { rules_scope_granted: granted },
  });
  if (!answer.ok) {
    const { code, message } = answer.rejection;
    // 'no_engine' is the one rejection code with a reason of its own here; the others become
    // 'unknown' and keep their message.
    return failed(code === 'no_engine' ? code : 'unknown', message);
  }
  const { event } = answer;
  // Only a failed task_result is a refusal. Any other event, such as 'settings', counts as
  // written.
  if (event.event === 'task_result' && !event.ok) return failed('unknown', event.error || 'set_settings refused');
  return { ok: true };
}
