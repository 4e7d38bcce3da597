/** Signs an account in again that signs in with its provider. Where it is unclear with which one, nothing is started. */
import type { ConnectStandaloneResult, StandaloneCapability } from '../../../bridge/accounts.ts';
import type { AccountSource, OAuthProvider } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { emailDomain } from '../../shared/providerPresets.ts';
import { getBridge, type TavrenBridge } from '../bridge/bridge.ts';

export interface ReconsentAccount {
  accountId: string;
  /** Of a shared or delegated mailbox it is the mailbox's own. */
  email?: string;
  displayName?: string;
  source: AccountSource;
  /** As the main process recorded it. It wins over any guess. */
  oauthProvider?: OAuthProvider | null;
  oauthLoginEmail?: string | null;
  mailboxAddress?: string | null;
  /** Permissions to ask for in this round; absent leaves the grant as it is. Only an account on this device takes them. */
  grantCapabilities?: StandaloneCapability[];
}

export type ReconsentResult =
  | { ok: true; path: 'standalone' | 'platform'; provider: OAuthProvider }
  | {
      ok: false;
      reason: 'unknown_provider' | 'missing_email' | 'standalone_failed' | 'platform_failed';
      detail?: string;
    };

export type ReconsentBridge = Pick<TavrenBridge['accounts'], 'connectStandalone' | 'connectProvider'>;

/** Where people have a mailbox of their own. A company's domain never tells who runs its mail. */
const CONSUMER_DOMAINS = new Map<string, OAuthProvider>([
  ['gmail.com', 'google'],
  ['googlemail.com', 'google'],
  ['google.com', 'google'],
  ['outlook.com', 'm365'],
  ['hotmail.com', 'm365'],
  ['live.com', 'm365'],
  ['msn.com', 'm365'],
  ['office365.com', 'm365'],
  ['outlook.co.uk', 'm365'],
  ['hotmail.co.uk', 'm365'],
]);

const isOAuthProvider = (value: unknown): value is OAuthProvider => value === 'google' || value === 'm365';

export function inferOAuthProvider(email: string | undefined): OAuthProvider | null {
  return CONSUMER_DOMAINS.get(emailDomain(email ?? '') ?? '') ?? null;
}

export function resolveReconsentProvider({
  email,
  oauthProvider,
}: Pick<ReconsentAccount, 'email' | 'oauthProvider'>): OAuthProvider | null {
  if (oauthProvider === undefined || oauthProvider === null) return inferOAuthProvider(email);
  // A record that is damaged is not replaced by a guess: the wrong sign-in page might open.
  return isOAuthProvider(oauthProvider) ? oauthProvider : null;
}

/** Whether a mailbox in the cloud can be moved onto this device, which has to sign in there by itself. */
export const canMoveHere = (account: Pick<ReconsentAccount, 'email' | 'oauthProvider'>): boolean =>
  resolveReconsentProvider(account) !== null;

export async function beginAccountReconsent(
  account: ReconsentAccount,
  bridge: ReconsentBridge = getBridge().accounts,
): Promise<ReconsentResult> {
  const email = account.email?.trim() ?? '';
  if (!email.includes('@')) return { ok: false, reason: 'missing_email' };
  const provider = resolveReconsentProvider(account);
  if (!provider) return { ok: false, reason: 'unknown_provider', detail: email };

  if (account.source === 'platform') {
    try {
      const answer = await bridge.connectProvider(provider);
      if (answer.ok) return { ok: true, path: 'platform', provider };
      return { ok: false, reason: 'platform_failed', detail: answer.reason || 'connect_failed' };
    } catch (error) {
      return { ok: false, reason: 'platform_failed', detail: failureText(error, 'connect_failed') };
    }
  }

  try {
    // The id alone: who signs in, and where, is read from the main process's own record of it.
    const answer = await bridge.connectStandalone({
      reconsentAccountId: account.accountId,
      ...(account.grantCapabilities && { capabilities: account.grantCapabilities }),
    });
    if (!answer.ok) return { ok: false, reason: 'standalone_failed', detail: refusalOf(answer) };
    return { ok: true, path: 'standalone', provider: isOAuthProvider(answer.provider) ? answer.provider : provider };
  } catch (error) {
    return { ok: false, reason: 'standalone_failed', detail: failureText(error, 'connect_failed') };
  }
}

const refusalOf = ({ reason, detail }: Extract<ConnectStandaloneResult, { ok: false }>) =>
  detail ? `${reason}: ${detail}` : reason;

/** The code and the words of such a refusal. None of them for the words of an error. */
export function partsOf(detail = ''): { code?: string; words?: string } {
  return /^(?<code>[a-z_]+)(?:: (?<words>.+))?$/s.exec(detail)?.groups ?? {};
}
