/** Mailboxes that sign in with Google or Microsoft on this device: their stores, and the services over them, put together. */
import type { AccountConfig, OAuthProvider } from '../../../engine/accounts.ts';
import type { Desktop } from '../../../runtime/desktop.ts';
import { isSafeExternalUrl } from '../../../shared/externalUrl.ts';
import type { AccountsEnginePort, EngineCommandPort } from '../../engine/ports.ts';
import type { SettingsFile } from '../../settings/persistentStore.ts';
import type { AccountCredentialStore } from '../credentialStore.ts';
import type { createAccountRemoval } from '../removal.ts';
import type { StandaloneAccountRecord, StandaloneAccountStore } from '../standaloneStore.ts';
import { isStandaloneConfigured, defaultPackedClientsGet, readStandaloneConfig } from './clientConfig.ts';
import { migrateOAuthSecretsFromEnv, OAuthSecretStore, secretMigrationLine } from './clientSecrets.ts';
import { createConnectStandaloneIpcHandler } from './connectRequests.ts';
import { buildStandaloneAccountConfig, isSharedMailbox } from './standaloneConfig.ts';
import { createStandaloneConnector } from './standaloneConnector.ts';
import { StandaloneTokenStoreBridge } from './tokenBridge.ts';
import { createTokenKeeper } from './tokenKeeper.ts';
import { StandaloneTokenStore } from './tokenStore.ts';

export interface ProviderSignInPorts {
  desktop: Pick<Desktop, 'keychain' | 'paths' | 'shell'>;
  settings: SettingsFile;
  native: AccountCredentialStore;
  identities: StandaloneAccountStore;
  commands: EngineCommandPort;
  engine: AccountsEnginePort;
  removal: Pick<ReturnType<typeof createAccountRemoval>, 'discard' | 'keep'>;
  env: Readonly<Record<string, string | undefined>>;
  warn(line: string): void;
}

export function createProviderSignIns(ports: ProviderSignInPorts) {
  const { desktop, settings, native, identities, commands, engine, removal, env, warn } = ports;
  const { keychain, paths, shell } = desktop;
  const secrets = new OAuthSecretStore(paths.userData, keychain);
  const store = new StandaloneTokenStore(paths.userData, keychain);
  // Shared by the consent round, isConfigured and configOf, so all three look for a client in the
  // same places. The two getters run at each lookup that needs them, not here.
  const sources = {
    env,
    keychainGet: (key: string) => secrets.get(key),
    packedGet: () => defaultPackedClientsGet(paths.resources),
  };
  const tokens = createTokenKeeper({
    store,
    // connector is declared further down, so this may be called only once it exists; an earlier
    // call would throw. The tokens of a new mailbox arrive before it is among the identities, so a
    // sign-in that is still running has to count as expected.
    isExpected: (accountId) => identities.ids().includes(accountId) || connector.isSigningIn(accountId),
    warn,
  });
  const bridge = new StandaloneTokenStoreBridge(commands, tokens);

  // Null means a sign-in can be kept; otherwise the text says why not, and the first reason found
  // wins. Settings and token store both matter, because a mailbox needs its record as well as its
  // tokens.
  function keepRefusal(): string | null {
    if (settings.state().kind === 'unreadable') return 'Tavren Mail can’t read its settings, so it could not keep it.';
    if (!keychain.isEncryptionAvailable()) return 'Your system’s keychain is unavailable, so it could not be kept.';
    return store.writeRefusal();
  }

  const connector = createStandaloneConnector({
    consent: {
      engine: commands,
      async openExternal(url) {
        // False here and a rejection from the shell end alike: the consent round answers that no
        // browser could be opened.
        if (!isSafeExternalUrl(url)) return false;
        await shell.openExternal(url);
        return true;
      },
      readConfig: (provider, options) => readStandaloneConfig(provider, sources, options),
    },
    native,
    identities,
    tokens,
    keepRefusal,
    engine,
    onConnected: removal.keep,
    discard: removal.discard,
    warn,
  });

  return {
    files: [store, secrets],
    tokens,
    connector,
    connect: createConnectStandaloneIpcHandler({ connect: connector.connect, stored: () => identities.list() }),
    isConfigured: (provider: OAuthProvider) => isStandaloneConfigured(provider, sources),

    /** For an engine that has just started; null without a client for the provider. */
    configOf(record: StandaloneAccountRecord): AccountConfig | null {
      // No capabilities are passed, unlike in a consent round, where the request may bring them.
      // The record alone says whether the mailbox is shared.
      const client = readStandaloneConfig(record.provider, sources, { sharedMailbox: isSharedMailbox(record) });
      return client && buildStandaloneAccountConfig(record.provider, client, record);
    },

    keepClientSecrets(): void {
      for (const result of migrateOAuthSecretsFromEnv(secrets, env)) {
        const line = secretMigrationLine(result);
        // A refused secret is a warning, other results are plain log lines, and a null line means
        // there is nothing to say.
        if (line !== null) (result.status === 'refused' ? warn : console.log)(line);
      }
    },

    start(): void {
      // Without its settings the program knows no mailbox, and each sign-in would look like a forgotten one.
      if (settings.state().kind === 'ready') tokens.sweep();
      // Runs whatever state the settings are in; just the sweep is skipped when they are not
      // ready. The sweep comes first, so it works on what the last run left behind.
      bridge.start();
    },
    stop(): void {
      bridge.stop();
      tokens.stop();
    },
  };
}
