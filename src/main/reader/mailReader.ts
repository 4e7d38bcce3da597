/** Reading the mail on this computer, put together: the store's reader, the search at the provider, and their channels. */
import { existsSync } from 'node:fs';
import type { MailAccounts } from '../accounts/mailAccounts.ts';
import type { Channels } from '../channels/channels.ts';
import { registerThreadBodiesChannel } from '../engine/channels.ts';
import { createEnsureThreadBodiesHandler } from '../engine/threadBodies.ts';
import type { MailEngine } from '../mailEngine.ts';
import { createProviderServerSearch } from '../search/providerSearch.ts';
import { registerEngineReadChannels, registerReaderChannels } from './channels.ts';
import { engineListSnoozed } from './engineReads.ts';
import { LiveReaderHost } from './liveReaderHost.ts';
import { resolveEngineDataConfig } from './readerConfig.ts';

export interface MailReaderPorts {
  /** Names another store in development. */
  env: NodeJS.ProcessEnv;
  engine: Pick<MailEngine, 'storeKey' | 'storePath' | 'supervisor'>;
  accounts: Pick<MailAccounts, 'isWritable' | 'native' | 'standalone'>;
}

export type MailReader = ReturnType<typeof createMailReader>;

export function createMailReader({ env, engine, accounts }: MailReaderPorts) {
  const { supervisor, storeKey, storePath } = engine;
  const runningEngine = () => (supervisor.status().phase === 'running' ? supervisor : undefined);
  // A store that nobody named is opened at the first read, when the engine has made it.
  const host = new LiveReaderHost({
    env,
    config: resolveEngineDataConfig(env, existsSync),
    daemonDbPath: storePath,
    firstAccountId: () => accounts.native.list()[0]?.account_id ?? accounts.standalone.list()[0]?.accountId,
    readerOptions: { keyring: storeKey },
    isEngineKnownAccount: accounts.isWritable,
    listSnoozed: (accountId) => engineListSnoozed(supervisor, accountId),
  });
  host.setServerSearch({ serverSearch: createProviderServerSearch(runningEngine) });
  const ensureThreadBodies = createEnsureThreadBodiesHandler({
    readThread: (threadId) => host.getThreadMessages(threadId),
    isEngineAccount: accounts.isWritable,
    port: runningEngine,
    nextId: () => supervisor.nextRequestId(),
  });

  return {
    /** The engine has begun a new store. */
    reopen: () => host.reopen(),
    close: () => host.close(),
    registerChannels(channels: Channels): void {
      registerReaderChannels(channels, host);
      registerEngineReadChannels(channels, runningEngine);
      registerThreadBodiesChannel(channels, ensureThreadBodies);
    },
  };
}
