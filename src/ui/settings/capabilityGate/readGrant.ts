/** Lets Tavren Mail read a provider's calendars or address book. The engine's report decides whether it may. */
import type { AccountId } from '../../../engine/accounts.ts';
import {
  providerCapabilityStore,
  type CapabilityStatus,
  type CapabilityStore,
  type ProviderCapability,
} from '../../accountsHub/providerCapabilities.ts';
import { askForCapability, type ConnectStandalone } from './consentRound.ts';

export type CapabilityGrantFailureReason =
  | 'not_configured'
  | 'not_granted'
  | 'no_engine'
  | 'oauth_failed'
  | 'sync_failed'
  | 'no_answer';

export type CapabilityGrantResult = { ok: true } | { ok: false; reason: CapabilityGrantFailureReason; detail?: string };

/**
 * What a caller may replace. Anything left out falls back to the shared store, the bridge and the
 * default waiting time.
 */
export interface GrantPorts {
  store?: CapabilityStore;
  connect?: ConnectStandalone;
  verifyWithinMs?: number;
}

/** The engine signs the mailbox in anew before it can say anything. */
const VERIFY_WITHIN_MS = 45_000;

/**
 * Starts the watch, runs the consent round, then lets the watched status decide. A successful
 * round alone is not reported as a grant.
 */
export async function grantProviderCapability(
  { accountId }: { accountId: AccountId },
  capability: ProviderCapability,
  { store = providerCapabilityStore(), connect, verifyWithinMs = VERIFY_WITHIN_MS }: GrantPorts = {},
): Promise<CapabilityGrantResult> {
  // The engine may report before the round's own answer is here.
  const watch = store.watchGranted(accountId, capability);
  // An undefined connect is passed on as it is, and askForCapability then applies its own default.
  const round = await askForCapability(accountId, capability, connect);
  if (!round.ok) {
    // After a failed round no report is awaited, so the watch is given up and the caller gets the
    // failure without the waiting time.
    watch.cancel();
    return round;
  }
  return outcomeOf(await watch.settle(verifyWithinMs));
}

/**
 * A null status means that no fitting report came in time, which is told apart from a refusal: the
 * permission may still turn out to be there.
 */
function outcomeOf(status: CapabilityStatus | null): CapabilityGrantResult {
  if (!status) return { ok: false, reason: 'no_answer', detail: 'Tavren Mail’s engine did not report back' };
  const { state, errorClass } = status;
  // 'syncing' is enough, because the engine is then already reading; the first full pass need not
  // be over.
  if (state === 'syncing' || state === 'ok') return { ok: true };
  // An error of another class than 'auth' speaks of the reading and not of the permission:
  // 'network' becomes 'sync_failed'. An 'auth' error and 'not_connected' both fall through to
  // 'not_granted'.
  if (state === 'error' && errorClass !== 'auth') {
    return { ok: false, reason: 'sync_failed', detail: errorClassCopy(errorClass) };
  }
  return { ok: false, reason: 'not_granted', detail: 'your provider did not grant the permission' };
}

const NOUNS: Record<ProviderCapability, string> = { calendar: 'calendar', contacts: 'contacts' };

/**
 * Only 'sync_failed' shows the detail; the other reasons have fixed sentences. With the class
 * 'network' the contacts end in "failed: Your provider can’t be reached right now."
 */
export function grantFailureCopy(
  { reason, detail }: Extract<CapabilityGrantResult, { ok: false }>,
  capability: ProviderCapability,
): string {
  const noun = NOUNS[capability];
  switch (reason) {
    case 'not_configured':
      return 'Sign-in for this provider isn’t set up on this copy of Tavren Mail yet, so nothing changed.';
    case 'not_granted':
      return `Your provider didn’t grant permission to read your ${noun}, so nothing changed.`;
    case 'no_engine':
      return 'Tavren Mail isn’t connected to its sync engine right now, so nothing changed.';
    case 'oauth_failed':
      return 'The permission request didn’t complete, so nothing changed.';
    case 'sync_failed':
      return `Permission was granted, but reading your ${noun} failed: ${detail || 'unknown error'}`;
    case 'no_answer':
      return 'The permission request finished but Tavren Mail couldn’t confirm it. Check back in a moment.';
    // All six reasons of the type are handled above, so this serves only a value that does not
    // keep to the type at run time.
    default:
      return 'We couldn’t work out how to ask your provider for this permission, so nothing changed.';
  }
}

export function errorClassCopy(errorClass: string | null | undefined): string {
  switch (errorClass) {
    case 'auth':
      return 'Your provider refused the permission.';
    case 'network':
      return 'Your provider can’t be reached right now.';
    case 'busy':
      return 'Your provider has too much to do right now.';
    case 'strange':
      return 'What came back was no answer of your provider.';
    default:
      // A class without a sentence is shown by its name: 'quota' gives "Your provider reported a
      // problem (quota)." Null, undefined and an empty string give no name to show.
      return errorClass ? `Your provider reported a problem (${errorClass}).` : 'Your provider gave no reason.';
  }
}

export interface CapabilityView {
  kind: CapabilityStatus['state'];
  headline: string;
  detail?: string;
  /**
   * True only where a new consent round can help, which is what the rows use to decide on a
   * button.
   */
  canConnect: boolean;
}

/**
 * Has no default, so with strict return checks a new state needs a case of its own here.
 */
export function capabilityView(
  { state, errorClass }: CapabilityStatus,
  capability: ProviderCapability,
): CapabilityView {
  const noun = NOUNS[capability];
  const title = capability === 'calendar' ? 'Calendar' : 'Contacts';
  switch (state) {
    case 'not_connected':
      return {
        kind: state,
        headline: `Connect ${noun}`,
        detail: `Tavren Mail may not read your ${noun} at this provider yet.`,
        canConnect: true,
      };
    case 'syncing':
      return { kind: state, headline: `Reading your ${noun}…`, canConnect: false };
    case 'ok':
      return { kind: state, headline: `${title} connected`, canConnect: false };
    case 'error': {
      // Starts with a space because it is appended directly to the sentence of errorClassCopy.
      const retries = errorClass === 'network' ? ' Tavren Mail will retry by itself.' : '';
      return {
        kind: state,
        headline: `Your ${noun} couldn’t be read`,
        detail: `${errorClassCopy(errorClass)}${retries}`,
        canConnect: errorClass === 'auth',
      };
    }
  }
}

/** Before the mailboxes are listed, the id alone tells whose it is. */
export const defaultAccountLabel = (accountId: AccountId): string =>
  accountId.startsWith('acc:') ? accountId.slice('acc:'.length) : accountId;
