/** Reading the mail on this computer, put together: the store's reader, the search at the provider, and their channels. */
import { existsSync } from 'node:fs';
import { IPC } from '../../../bridge/channels.ts';
import { firstRowsOf } from '../../data/readerPort.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import type { MailAccounts } from '../accounts/mailAccounts.ts';
import type { Channels } from '../channels/channels.ts';
import { registerThreadBodiesChannel } from '../engine/channels.ts';
import { createEnsureThreadBodiesHandler } from '../engine/threadBodies.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import type { MailSearchResult, MailSearchSources } from '../search/mailSearch.ts';
import { createProviderServerSearch } from '../search/providerSearch.ts';
import { listScheduledSends } from '../sending/scheduledSends.ts';
import { registerEngineReadChannels, registerReaderChannels } from './channels.ts';
import { engineListSnoozed } from './engineReads.ts';
import { LiveReaderHost } from './liveReaderHost.ts';
import { requireLiveSource, resolveEngineDataConfig, resolveReaderConfig } from './readerConfig.ts';

export interface MailReaderPorts {
  /** Names another store in development. */
  env: NodeJS.ProcessEnv;
  engine: Pick<MailEngine, 'storeKey' | 'storePath' | 'supervisor'>;
  accounts: Pick<MailAccounts, 'allIds' | 'ids' | 'isWritable'>;
  /** Whose messages the engine may be asked for: also of accounts that can only be read. */
  isReadable(accountId: AccountId): boolean;
  /** Of a mailbox in the cloud: whether the engine has read it. */
  isServedHere(accountId: AccountId): boolean;
  /** Whether this process is sending the draft at this moment. */
  isSendInFlight(accountId: AccountId, draftId: string): boolean;
  wasSent(accountId: AccountId, draftId: string): boolean;
  /** What was heard of its latest send since the start. */
  answerOf(accountId: AccountId, draftId: string): 'sent' | 'unsent' | undefined;
  /** For searches by meaning. */
  meaning: MailSearchSources['meaning'];
}

export type MailReader = ReturnType<typeof createMailReader>;

export function createMailReader({
  env,
  engine,
  accounts,
  isReadable,
  isServedHere,
  isSendInFlight,
  wasSent,
  answerOf,
  meaning,
}: MailReaderPorts) {
  const { supervisor, storeKey, storePath } = engine;
  const runningEngine = () => (supervisor.status().phase === 'running' ? supervisor : undefined);
  const serverSearch = createProviderServerSearch(runningEngine);
  let host: LiveReaderHost | undefined;
  const serverSearchDialect = (accountId: AccountId) => (host?.isAtGoogle(accountId) ? 'gmail' : 'imap');

  function createHost(): LiveReaderHost {
    const envConfig = resolveEngineDataConfig(env, existsSync);
    const created = new LiveReaderHost({
      env,
      // A store that nobody named is opened at the first read, when the engine has made it, unless it must be there now.
      config: requireLiveSource(env)
        ? resolveReaderConfig({
            envConfig,
            accountIds: accounts.ids(),
            daemonDbPath: storePath,
            fileExists: existsSync,
          })
        : envConfig,
      daemonDbPath: storePath,
      serverSearchDialect,
      firstAccountId: () => accounts.ids()[0],
      readerOptions: { keyring: storeKey },
      isEngineKnownAccount: (accountId) => accounts.isWritable(accountId) || isServedHere(accountId),
      listSnoozed: (accountId) => engineListSnoozed(supervisor, accountId),
      isSendInFlight,
      answerOf,
      async sentBySchedule() {
        const answer = await listScheduledSends(runningEngine() ?? null);
        const sending = answer.ok ? answer.sends.filter(({ state }) => state === 'sending') : [];
        return new Set(sending.map(({ account_id, draft_id }) => draftLockKey(account_id, draft_id)));
      },
    });
    created.setServerSearch({ serverSearch });
    return created;
  }

  return {
    store: (): LiveReaderHost => (host ??= createHost()),
    /** The engine has begun a new store. */
    reopen: () => host?.reopen(),
    close: () => host?.close(),
    isInTrash: (accountId: AccountId, messageIdHeader: string) => host?.isInTrash(accountId, messageIdHeader) === true,
    wasHandedOver: (accountId: AccountId, draftId: string) => host?.wasHandedOver(accountId, draftId),
    wasTaken: (accountId: AccountId, draftId: string) => host?.wasTaken(accountId, draftId) === true,
    listUnfiledSends: async (): Promise<ListUnfiledSendsResult> =>
      host?.listUnfiledSends() ?? { ok: false, reason: 'read_failed', error: 'the mail store is not open yet' },
    /** Answers the assistant and other agents, who give the arguments of their mail tools. */
    async searchMail(toolArgs: unknown, listAccountIds = accounts.allIds): Promise<MailSearchResult> {
      // No start has to wait for it.
      const { createMailSearch } = await import('../search/mailSearch.ts');
      const search = createMailSearch({
        reader: (host ??= createHost()),
        listAccountIds,
        defaultAccountId: () => accounts.ids()[0],
        serverSearch,
        serverSearchDialect,
        meaning,
      });
      return search(toolArgs);
    },
    /** Reads what the window is going to ask for first. What fails here is told to the window when it asks. */
    async prepare(): Promise<void> {
      const ids = accounts.ids();
      if (ids.length > 0) await host?.listThreads(firstRowsOf(ids)).catch(() => {});
    },
    /** Comes after the store's key. */
    registerChannels(channels: Channels): void {
      const reader = (host ??= createHost());
      registerReaderChannels(channels, reader, wasSent);
      registerEngineReadChannels(channels, runningEngine);
      const ensureThreadBodies = createEnsureThreadBodiesHandler({
        readThread: (threadId) => reader.getThreadMessages(threadId),
        isReadable,
        port: runningEngine,
        nextId: () => supervisor.nextRequestId(),
      });
      registerThreadBodiesChannel(channels, ensureThreadBodies);
      // As the mail window does.
      channels.askAhead(async (ask) => {
        const [{ accounts: listed }] = await Promise.all([
          ask(IPC.accountsList),
          ask(IPC.accountsGetDisplayNameOverrides),
        ]);
        // The page reads those that lie in the cloud by themselves.
        const ids = listed
          .map(({ account_id }) => account_id)
          .filter((id) => !isPlatformShapedAccountId(id) || isServedHere(id));
        if (ids.length > 0) await ask(IPC.listThreads, firstRowsOf(ids));
      });
    },
  };
}
