/** The push relay of the running program: its address, and the mailboxes and sign-ins that it works with. */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import type { StandaloneAccountRecord } from '../accounts/standaloneStore.ts';
import type { CloudSignIn } from '../auth/cloudSignIn.ts';
import type { Fetch } from '../auth/cloudRequests.ts';
import { readBuildConfig } from '../build/buildConfig.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { providerAccessTokenFor, type ProviderTokenPorts } from './providerToken.ts';
import { PushRelayHost } from './pushRelayHost.ts';
import { resolvePushRelayOrigin } from './relayOrigin.ts';

export interface PushAccountSources {
  native: { get(accountId: AccountId): AccountConfig | null };
  standalone: { get(accountId: AccountId): StandaloneAccountRecord | null };
  /** Null without a client for the provider. */
  standaloneConfig(record: StandaloneAccountRecord): AccountConfig | null;
  /** Of a mailbox that is linked in the cloud and that the engine synchronises. */
  cloudConfig(accountId: AccountId): AccountConfig | null;
}

/**
 * The places are tried in order: native, then cloud, then standalone, and the first that knows the
 * mailbox decides. A standalone record still has to yield a config, so a mailbox whose provider
 * has no client here ends as null, just like an unknown one.
 */
export function resolvePushAccountConfig(accountId: AccountId, sources: PushAccountSources): AccountConfig | null {
  const known = sources.native.get(accountId) ?? sources.cloudConfig(accountId);
  if (known) return known;
  const record = sources.standalone.get(accountId);
  const config = record && sources.standaloneConfig(record);
  // A standalone config counts only if it carries the very id that was asked for. A record for one
  // mailbox that yields the config of another gives null, so no token is fetched for the wrong
  // mailbox.
  return config?.account_id === accountId ? config : null;
}

export interface PushRelayOptions extends Pick<ProviderTokenPorts, 'brokered'> {
  env: Record<string, unknown>;
  isPackaged: boolean;
  fetch: Fetch;
  cloud: Pick<CloudSignIn, 'apiUrl' | 'isSignedOut' | 'runtime'>;
  engine: EngineCommandPort;
  accounts: PushAccountSources;
  /** Throws when nobody can read them now. */
  storedTokens: ProviderTokenPorts['storedStandalone'];
}

/**
 * Nothing is built until `start`, which is when the cloud address and the build config are read.
 * `stop` and `signOut` may come before it, and then have nothing to do.
 */
export function createPushRelay(options: PushRelayOptions) {
  const { env, isPackaged, fetch, cloud, engine, accounts, brokered, storedTokens } = options;
  let host: PushRelayHost | undefined;
  let unfollow = () => {};

  // Turns the throw of `storedTokens` into null, so that unreadable tokens look like absent ones
  // to `providerAccessTokenFor` and do not break off a pass over the mailboxes.
  function storedStandalone(accountId: AccountId) {
    try {
      return storedTokens(accountId);
    } catch {
      return null;
    }
  }

  return {
    start(): void {
      const buildConfigUrl = readBuildConfig().pushRelayUrl ?? null;
      host = new PushRelayHost({
        relay: resolvePushRelayOrigin({ env, isPackaged, tavrenApiUrl: cloud.apiUrl(), buildConfigUrl }),
        fetch,
        getJwt: cloud.runtime.getCurrentJwt,
        isSignedOut: cloud.isSignedOut,
        engine,
        resolveConfig: (accountId) => resolvePushAccountConfig(accountId, accounts),
        providerAccessToken: (config) => providerAccessTokenFor(config, { brokered, storedStandalone, now: Date.now }),
        log: (line) => console.warn(`[tavren-mail]${line}`),
      });
      host.start();
      // A new session token makes the host schedule a pass, while null is ignored there. Sign-out
      // has its own way in, through `signOut`.
      unfollow = cloud.runtime.onJwtChange((jwt) => host?.onJwtChange(jwt));
    },
    stop(): void {
      // The host stops following the session before it is stopped itself, so no later token change
      // reaches it.
      unfollow();
      host?.stop();
    },
    // The ending token is handed over because the host tells the relay of the sign-out with it.
    // With null the mailboxes are still stopped, but that request is left out.
    signOut: async (endingJwt: string | null): Promise<void> => host?.signOut(endingJwt),
  };
}
