/**
 * Decides for each mailbox who serves it: the engine from the local store, or the cloud service itself. Only Gmail and
 * Microsoft 365 mailboxes that are linked in the cloud have the choice.
 */
import type { AccountRoutes } from '../../../bridge/reader.ts';
import {
  type AccountConfig,
  type AccountId,
  type AccountSource,
  type AccountSummary,
  isPlatformShapedAccountId,
  type OAuthProvider,
  type ServerConfig,
} from '../../engine/accounts.ts';
import type { AccountsEnginePort } from '../engine/ports.ts';
import type { SupervisorStatus } from '../engine/supervisor.ts';

export const ENGINE_RAIL_PROVIDERS: ReadonlySet<string> = new Set<OAuthProvider>(['google', 'm365']);

export type OAuthRoute = 'engineRail' | 'platformReadThrough';

export interface RoutingPorts {
  env: NodeJS.ProcessEnv;
  /** The user's setting; absent means on. */
  isRailSettingOn?: () => boolean;
  engineStatus(): Pick<SupervisorStatus, 'phase'> | undefined;
  /** The ids that the cloud inventory has confirmed. */
  platformIds?: ReadonlySet<AccountId>;
}

export interface RoutedAccount {
  account_id?: AccountId;
  provider?: string | null;
  source?: AccountSource;
}

/** The environment decides before the setting does. */
export function engineOAuthRailEnabled({
  env,
  isRailSettingOn,
}: Pick<RoutingPorts, 'env' | 'isRailSettingOn'>): boolean {
  const forced = env['TAVREN_ENGINE_OAUTH_RAIL'];
  if (forced === '0' || forced === '1') return forced === '1';
  return isRailSettingOn?.() ?? true;
}

/** A list that mislabelled a confirmed cloud mailbox does not make it a local one. */
export function effectiveOAuthSource(
  { account_id: accountId = '', source }: RoutedAccount,
  platformIds?: ReadonlySet<AccountId>,
): AccountSource {
  const isConfirmed = isPlatformShapedAccountId(accountId) && platformIds?.has(accountId);
  return isConfirmed || source === 'platform' ? 'platform' : 'local';
}

export function routeOAuthAccount(account: RoutedAccount, ports: RoutingPorts): OAuthRoute {
  const isIdentified = account.source !== undefined || account.account_id !== undefined;
  const isServedByEngine =
    engineOAuthRailEnabled(ports) &&
    ports.engineStatus()?.phase === 'running' &&
    (!isIdentified || effectiveOAuthSource(account, ports.platformIds) === 'platform') &&
    ENGINE_RAIL_PROVIDERS.has(normalised(account.provider));
  return isServedByEngine ? 'engineRail' : 'platformReadThrough';
}

export interface AccountRoutePorts {
  providerFor(accountId: AccountId): string | null;
  engineHolds(accountId: AccountId): boolean;
  /** Whether the cloud service offers to send for the mailbox. */
  maySend(accountId: AccountId): boolean;
  isLocalAccount?(accountId: AccountId): boolean;
}

/** Where each account's mail is read, and whether the user may write there. */
export function buildAccountRoutes(
  accountIds: readonly unknown[],
  { providerFor, engineHolds, maySend, isLocalAccount }: AccountRoutePorts,
  routing: RoutingPorts,
): AccountRoutes {
  const routeOf = (accountId: AccountId): AccountRoutes[AccountId] => {
    const source = isPlatformShapedAccountId(accountId) ? { source: 'platform' as const } : {};
    const isServedByEngine =
      isLocalAccount?.(accountId) ||
      routeOAuthAccount({ account_id: accountId, provider: providerFor(accountId), ...source }, routing) ===
        'engineRail';
    return isServedByEngine
      ? { route: 'engine', writable: engineHolds(accountId) }
      : { route: 'platform', writable: maySend(accountId) };
  };
  const ids = accountIds.filter((id): id is AccountId => typeof id === 'string' && id !== '');
  return Object.fromEntries(ids.map((accountId) => [accountId, routeOf(accountId)]));
}

export function oauthProviderFor(provider: string | null | undefined): OAuthProvider | null {
  if (provider === 'google') return 'google';
  return provider?.toLowerCase() === 'm365' ? 'm365' : null;
}

/** The engine fetches this mailbox with tokens from the cloud service; no server or password is configured. */
export function buildOAuthAccountConfig(
  { account_id, email, display_name }: Pick<AccountSummary, 'account_id' | 'email' | 'display_name'>,
  provider: OAuthProvider,
  person?: string,
): AccountConfig {
  const blank: ServerConfig = { host: '', port: 0, security: 'none', username: '', password: '' };
  return {
    account_id,
    email,
    display_name,
    imap: blank,
    smtp: { ...blank },
    oauth: { mode: 'platform_brokered', provider, ...(person && { person }) },
  };
}

export interface RegistrationPorts {
  /** Who has linked them. */
  person?: string | undefined;
  providerOf(accountId: AccountId): string | null | undefined;
  engine: Pick<AccountsEnginePort, 'addAccount'>;
  onRegistered?(accountId: AccountId, provider: OAuthProvider): void;
}

/** Tells the engine of the mailboxes that are linked in the cloud. One that fails does not stop the others. */
export async function registerOAuthAccountsWithEngine(
  summaries: readonly AccountSummary[],
  { person, providerOf, engine, onRegistered }: RegistrationPorts,
): Promise<{ registered: AccountId[]; skipped: AccountId[] }> {
  const registered: AccountId[] = [];
  const skipped: AccountId[] = [];

  async function register(summary: AccountSummary): Promise<OAuthProvider | null> {
    const provider = oauthProviderFor(providerOf(summary.account_id));
    if (!provider) return null;
    const { ok } = await engine.addAccount(buildOAuthAccountConfig(summary, provider, person));
    return ok ? provider : null;
  }

  const seen = new Set<unknown>();
  for (const summary of summaries) {
    const accountId = summary.account_id;
    if (typeof accountId !== 'string' || seen.has(accountId)) continue;
    seen.add(accountId);
    const provider = await register(summary).catch(() => null);
    (provider ? registered : skipped).push(accountId);
    if (!provider) continue;
    try {
      onRegistered?.(accountId, provider);
    } catch {
      // The engine has the account; what could not be noted is learned again.
    }
  }
  return { registered, skipped };
}

const normalised = (provider: string | null | undefined) => provider?.trim().toLowerCase() ?? '';
