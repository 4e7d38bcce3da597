/** What the user reads when signing in with a provider did not work. */
import type { ConnectProviderResult, ConnectStandaloneResult } from '../../../bridge/accounts.ts';
import { type CloudFailureKind, cloudFailureKind, isSentence } from '../../engine/failures.ts';
import { inferOAuthProvider, partsOf, type ReconsentResult } from './reconsent.ts';

type CloudReason = Extract<ConnectProviderResult, { ok: false }>['reason'];
type StandaloneReason = Extract<ConnectStandaloneResult, { ok: false }>['reason'] | 'cancelled';

const UNREACHABLE = 'Could not reach Tavren to start the sign-in. Check your connection and try again.';
const NOT_OPENED = 'Could not open the provider sign-in. Please try again.';

const CLOUD_FAILURES: Record<CloudFailureKind, string> = {
  offline: UNREACHABLE,
  broken: 'Tavren is having trouble on our side right now — this is not your connection. Try again in a few minutes.',
  not_admitted: 'Tavren refused the sign-in request. Sign out of Tavren and back in, then try again.',
  refused: 'Tavren refused the sign-in request. If this keeps happening, contact support.',
};

/** A connection through the cloud. Of what the network or the service said, nothing is shown as it came. */
export function reasonCopy(reason: CloudReason, detail = ''): string {
  switch (detail) {
    case 'shared_mailbox_not_supported_on_this_path':
      return 'Connecting through Tavren can’t open a shared or delegated mailbox yet. Go back and choose “Connect directly” to add it.';
    case 'invalid_mailbox_address':
      return 'That shared mailbox address doesn’t look like an email address.';
    case 'connector_unavailable':
      return 'This sign-in path isn’t available right now. Try again, or use “Connect directly”.';
  }
  const kind = cloudFailureKind(detail);
  if (kind) return CLOUD_FAILURES[kind];
  switch (reason) {
    case 'not_signed_in':
      return 'Sign in to Tavren first, then add this account.';
    case 'bad_authorize_url':
      return NOT_OPENED;
    case 'unknown_provider':
      return 'That provider is not available.';
    default:
      return UNREACHABLE;
  }
}

/** Whether an address belongs to a person rather than to a company; without one, a person is assumed. */
export function isConsumerMailAddress(email?: string | null): boolean {
  return !email?.trim() || inferOAuthProvider(email) !== null;
}

/** Why "Connect directly" is not there, and what to do instead. */
export function notConfiguredCopy(email?: string | null): string {
  return isConsumerMailAddress(email)
    ? 'This build can’t sign in with your provider yet. Use IMAP below with an app password. Check that you allowed Tavren Mail access in your provider’s settings.'
    : 'This build can’t sign in with your organisation yet. Ask your admin, or use IMAP below.';
}

/** A connection made directly on this device. */
export function standaloneReasonCopy(reason: StandaloneReason, detail?: string, email?: string): string {
  switch (reason) {
    case 'not_configured':
      return notConfiguredCopy(email);
    case 'engine_unavailable':
      return 'The mail engine isn’t ready. Please try again in a moment.';
    case 'bad_authorize_url':
      return NOT_OPENED;
    case 'auth_failed':
      return detail?.trim()
        ? `Sign-in didn’t complete: ${detail.trim()}`
        : 'Sign-in didn’t complete. Please try again.';
    case 'consent_timeout':
      return 'Sign-in wasn’t finished in time, so this account isn’t connected. Nothing was changed — try again when you’re ready.';
    case 'invalid_request':
      return 'Enter a valid email address to connect this account.';
    default:
      return 'Could not start the sign-in. Please try again.';
  }
}

/** A mailbox that was to be signed in again. Null when a later press has taken the sign-in over. */
export function reconsentCopy({ reason, detail }: Extract<ReconsentResult, { ok: false }>): string | null {
  const { code, words } = partsOf(detail);
  if (code === 'cancelled') return null;
  // A whole sentence was written for the user and needs no code before it.
  if (words !== undefined) return isSentence(words) ? words : detail!;
  if (code === undefined) return detail || 'Could not open sign-in. Try again.';
  return reason === 'platform_failed'
    ? reasonCopy(code as CloudReason)
    : standaloneReasonCopy(code as StandaloneReason);
}
