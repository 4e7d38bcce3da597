/** In three lines, whether mail, the cloud service and an assistant are connected, each with its one next step. */
import type { AccountHealthKind } from '../accountStatus/accountHealth.ts';
import { healthOf, knownHealth, type AccountStatusesInput } from '../accountStatus/bannerModel.ts';
import { classifyShellFreshness } from '../accountStatus/freshness.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';

/**
 * `off` means that nothing is set up or signed in, `attention` that something is there but in
 * trouble, and `unknown` that no answer can be given yet.
 */
export type ConnectionState = 'ok' | 'attention' | 'off' | 'unknown';
export type ConnectionAction = 'add-mail' | 'open-accounts' | 'sign-in-tavren' | 'open-ai-settings';

/**
 * `action` and `actionLabel` are set together or not at all. A line without them has no step to
 * offer, as while the cloud is being tried again.
 */
export interface ConnectionLine {
  state: ConnectionState;
  reason: string;
  action?: ConnectionAction;
  actionLabel?: string;
}

export interface ConnectionStatus {
  mail: ConnectionLine;
  tavren: ConnectionLine;
  ai: ConnectionLine;
}

export interface ConnectionStatusInputs {
  accounts: readonly AccountSummary[];
  statuses: AccountStatusesInput;
  /** The list has been read at least once. */
  accountsLoaded: boolean;
  /** False until the main process has said whether somebody is signed in, and the cloud has taken that. */
  isTavrenKnown?: boolean;
  tavrenSignedIn: boolean;
  platformSessionUsable: boolean;
  /** It can't be used only because the cloud does not answer. */
  isTavrenRetrying?: boolean;
  localClaudeAvailable: boolean;
  tavrenAiAvailable: boolean;
  now: number;
}

/**
 * The three lines don't influence one another: a lapsed session leaves the mail line as it is.
 */
export function deriveConnectionStatus(inputs: ConnectionStatusInputs): ConnectionStatus {
  return { mail: mailLine(inputs), tavren: tavrenLine(inputs), ai: aiLine(inputs) };
}

/**
 * Null is allowed in the type so that a health not yet heard of can be looked up without a check.
 * It is not in the set and is dealt with later, as unknown.
 */
const NEEDS_ATTENTION: ReadonlySet<AccountHealthKind | null> = new Set([
  'auth_expired',
  'tls_error',
  'config_error',
  'offline',
  'throttled',
  'folders_degraded',
  'stalled',
]);

const counted = (count: number) => `${count} ${count === 1 ? 'account' : 'accounts'}`;

/**
 * The order of the cases is the order of urgency: no account to judge, then trouble, then silence,
 * then the counts. The counts at the end rely on the earlier cases having returned.
 */
function mailLine({ accounts, statuses, accountsLoaded, now }: ConnectionStatusInputs): ConnectionLine {
  // The engine tells how those are that it brings here. The others are read in the cloud alone.
  const own = accounts.filter(({ source, accountId }) => source !== 'platform' || healthOf(statuses, accountId));
  // An empty list means little until the accounts were loaded, so that is asked first. Otherwise
  // “No mail accounts” would show at every start.
  if (own.length === 0) {
    if (!accountsLoaded) return { state: 'unknown', reason: 'Checking mail accounts' };
    if (accounts.length > 0) return { state: 'unknown', reason: 'Tavren-linked mail has no sync health' };
    return { state: 'off', reason: 'No mail accounts', action: 'add-mail', actionLabel: 'Add mail account' };
  }

  const known = own.map((account) => {
    const health = knownHealth(account, statuses, now);
    return { account, health, ...classifyShellFreshness(health, now) };
  });
  // Takes the first in the order of the accounts and names that one alone, even if several are
  // ailing. A stale account counts as ailing whatever its kind of health.
  const ailing = known.find(({ healthKind, freshness }) => NEEDS_ATTENTION.has(healthKind) || freshness === 'stale');
  if (ailing) {
    const { account, health, healthKind, freshness, label } = ailing;
    // `||` and not `??`, so that an empty name falls through to the address, and an empty address
    // to the id.
    const name = account.displayName || account.email || account.accountId;
    // With stale health its message may no longer hold, so the label of the freshness is told
    // instead.
    const trouble = freshness === 'stale' ? label : health?.message || label;
    return {
      state: 'attention',
      reason: healthKind === 'auth_expired' ? `${name} needs re-authorising` : `${name}: ${trouble}`,
      action: 'open-accounts',
      actionLabel: 'Open Accounts',
    };
  }

  // One such account is enough: with two connected and one not heard of, the whole line stays
  // unknown instead of claiming three.
  const isUnheard = known.some(
    ({ healthKind, freshness }) =>
      healthKind === null || healthKind === 'unconfirmed' || (healthKind === 'connected' && freshness === 'never'),
  );
  if (isUnheard) return { state: 'unknown', reason: 'Waiting for mail sync health' };

  // Whatever does not sync counts as connected, which holds because ailing and unheard accounts
  // have returned above. Three accounts of which one syncs give “1 syncing · 2 connected”; if all
  // three sync, it is “3 accounts syncing”.
  const syncing = known.filter(({ healthKind }) => healthKind === 'syncing').length;
  const connected = known.length - syncing;
  if (syncing === 0) return { state: 'ok', reason: `${counted(connected)} connected` };
  if (connected === 0) return { state: 'ok', reason: `${counted(syncing)} syncing` };
  return { state: 'ok', reason: `${syncing} syncing · ${connected} connected` };
}

function tavrenLine(inputs: ConnectionStatusInputs): ConnectionLine {
  // A caller that leaves out `isTavrenKnown` is taken to know the answer already.
  const { isTavrenKnown = true, tavrenSignedIn, platformSessionUsable, isTavrenRetrying } = inputs;
  if (!isTavrenKnown) return { state: 'unknown', reason: 'Checking your sign-in' };
  if (!tavrenSignedIn) {
    return { state: 'off', reason: 'Signed out', action: 'sign-in-tavren', actionLabel: 'Sign in to Tavren' };
  }
  // Asked before the session is judged, since an unanswering cloud would else read as “Session
  // expired” and send the user to sign in for nothing.
  if (isTavrenRetrying) return { state: 'attention', reason: 'Can’t be reached — retrying' };
  return platformSessionUsable
    ? { state: 'ok', reason: 'Connected' }
    : { state: 'attention', reason: 'Session expired', action: 'sign-in-tavren', actionLabel: 'Sign in again' };
}

/**
 * The local assistant is named first when both flags are set. Neither flag has an unknown state,
 * so until one is true the line says that there is no connection.
 */
function aiLine({ localClaudeAvailable, tavrenAiAvailable }: ConnectionStatusInputs): ConnectionLine {
  if (localClaudeAvailable) return { state: 'ok', reason: 'Local Claude' };
  if (tavrenAiAvailable) return { state: 'ok', reason: 'Tavren' };
  return {
    state: 'off',
    reason: 'No AI connection',
    action: 'open-ai-settings',
    actionLabel: 'Connect in Settings › AI',
  };
}
