/** The user's mail accounts: their stores, and the services over them, put together. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AccountRoutes } from '../../../bridge/reader.ts';
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { plainWords } from '../../engine/failures.ts';
import { isMailLostMessage } from '../../engine/notices.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { createPathNotice } from '../settings/pathNotice.ts';
import { failureText } from '../../shared/failureText.ts';
import { clearAttachmentCacheAccount } from '../attachments/attachmentCache.ts';
import type { Channels } from '../channels/channels.ts';
import { type AccountsEnginePort, buildAccountsEnginePort } from '../engine/ports.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { NotificationPrefsStore } from '../notifications/notificationPrefs.ts';
import { createSignInFiles, type SignInFile } from '../secrets/signInFiles.ts';
import { activeViewKey } from '../settings/appearanceStore.ts';
import type { SettingsFile } from '../settings/persistentStore.ts';
import { SettingsStore } from '../settings/settingsStore.ts';
import { AccountPrefsStore } from './accountPrefs.ts';
import { createAccounts } from './accounts.ts';
import { registerAccountsIpc } from './channels.ts';
import type { ProviderConnector } from './connect.ts';
import { installLiveContactsHandler } from './contacts.ts';
import { AccountCredentialStore } from './credentialStore.ts';
import {
  buildEngineInventoryPort,
  createAccountInventory,
  type PlatformExclusions,
  type PlatformInventoryPort,
} from './inventory.ts';
import { FIRST_SYNC_STORE_KEY, LastSyncedStore } from './lastSynced.ts';
import { createMoveOntoDevice, type MoveOntoDevicePorts } from './migration/moveOntoDevice.ts';
import { createMailboxSettingsHandler } from './mailboxSettings.ts';
import { buildImportEnginePort } from './mailImport.ts';
import { createProviderSignIns } from './oauth/providerSignIns.ts';
import { createPendingRemovals } from './pendingRemovals.ts';
import { purgeAccountArtifacts } from './purge.ts';
import { requestRevocation } from './revocation.ts';
import { RailMapStore } from './railMap.ts';
import { buildAccountRoutes } from './rails.ts';
import { createAccountRemoval, type RemovalPorts } from './removal.ts';
import { type AccountReplayPorts, createAccountReplay } from './replay.ts';
import { createSendAsAddresses } from './sendAsAddresses.ts';
import { standaloneAccountsAsSummaries, StandaloneAccountStore } from './standaloneStore.ts';
import { isWritableEngineAccount } from './writableAccounts.ts';

/** What the user's mailboxes in the cloud have to do with those on this device. */
export interface CloudMailboxes {
  exclusions: PlatformExclusions;
  source: PlatformInventoryPort;
  /** Whether the user wants them listed. */
  isWished(): boolean;
  isOwned(accountId: AccountId): boolean;
  /** Whether this computer has the mail. */
  isServedHere(accountId: AccountId): boolean;
  isSignInMissing(): boolean;
  maySend(accountId: AccountId): boolean;
  forget(accountId: AccountId): void;
  refresh(): void;
  /** Whose they are. */
  owner(): string;
}

/** Of all mailboxes; `none` where no mailbox is connected, `signed_out` where mail came through the Tavren cloud. */
export type StoredSignIns = 'readable' | 'unreadable' | 'signed_out' | 'none';

export interface MailAccountsPorts {
  desktop: Pick<Desktop, 'dialogs' | 'keychain' | 'paths' | 'shell' | 'windows'>;
  settings: SettingsFile;
  supervisor: EngineSupervisor;
  /** Shows an event of our own to the window. */
  publish(event: EngineEvent): void;
  /** Whether code that is not the program's own may press what a user could in the window. */
  isWindowOpenToCode?(): boolean;
  /** Removes the letters that were being written in the mailbox. */
  forgetDrafts(accountId: AccountId): Promise<void>;
  /** Removes the pictures that senders' servers gave. Nobody knows whose mail showed which of them. */
  forgetPictures(): Promise<unknown>;
  /** Removes the copies of its files that other programs got. */
  forgetCopies(accountId: AccountId): void;
  /** Gives the letters that were being written in one mailbox to another. */
  moveDrafts(from: AccountId, to: AccountId): Promise<void>;
  letters: RemovalPorts['letters'] & MoveOntoDevicePorts['letters'];
  /** Erases what the search by meaning has noted of the account's mail. */
  pruneEmbeddings?(accountId: AccountId): Promise<unknown>;
  replayCalendars?: AccountReplayPorts['replayCalendars'];
  /** Of the calendars, which are lost with the same key. */
  calendarSignIns?: SignInFile;
  /** Absent without a cloud service, as are the next two. */
  providerConnector?: ProviderConnector;
  cloudAccounts?: CloudMailboxes;
  /** Ends what the user had allowed the cloud at the provider. */
  revokeCloudAccess?: MoveOntoDevicePorts['cloud']['revoke'];
}

/** An engine that examines a damaged store first takes longer. */
const LONGEST_TELLING_MS = 10_000;

export type MailAccounts = ReturnType<typeof createMailAccounts>;

export function createMailAccounts(ports: MailAccountsPorts) {
  const { desktop, settings, supervisor, publish, forgetDrafts, forgetPictures, letters } = ports;
  const { providerConnector, cloudAccounts, revokeCloudAccess, pruneEmbeddings, replayCalendars, calendarSignIns } =
    ports;
  const isWindowOpenToCode = () => ports.isWindowOpenToCode?.() ?? false;
  const { userData } = desktop.paths;
  const warn = (line: string) => console.warn(line);

  const userSettings = new SettingsStore(settings);
  const notificationPrefs = new NotificationPrefsStore(settings);
  const native = new AccountCredentialStore(userData, desktop.keychain);
  const standalone = new StandaloneAccountStore(settings);
  const railMap = new RailMapStore(userData);
  const commands = buildEngineInventoryPort(supervisor);
  const enginePort = buildAccountsEnginePort(commands, commands.nextRequestId);
  const pending = createPendingRemovals(settings);
  const prefs = new AccountPrefsStore(settings);
  const sendAs = createSendAsAddresses(settings);
  commands.onEvent((event) => {
    try {
      sendAs.observe(event);
    } catch (error) {
      warn(`[tavren-mail] addresses of a mailbox were not noted: ${failureText(error, 'unknown error')}`);
    }
  });
  const unfinishedImports = createPathNotice(
    { dialogs: desktop.dialogs, settings },
    {
      setting: 'import.unfinished',
      title: 'Mail was not imported completely',
      message: 'Tavren Mail ended before all of this mail was here. Import it again to go on where it stopped:',
    },
  );
  const signInFiles = createSignInFiles(() => [
    native,
    ...signIns.files,
    ...(calendarSignIns ? [calendarSignIns] : []),
  ]);
  const exclusions = cloudAccounts && {
    list: () => cloudAccounts.exclusions.list(),
    has: (platformId: AccountId) => cloudAccounts.exclusions.has(platformId),
    add: (platformId: AccountId, replacedBy: AccountId) => cloudAccounts.exclusions.add(platformId, replacedBy),
    releaseReplacedBy(accountId: AccountId): void {
      move?.forgetReplacedBy(accountId);
      cloudAccounts.exclusions.releaseReplacedBy(accountId);
    },
  };
  const inventory = createAccountInventory({
    store: native,
    signIns: signInFiles,
    standalone,
    engine: commands,
    lastSynced: new LastSyncedStore(settings),
    firstSyncs: new LastSyncedStore(settings, FIRST_SYNC_STORE_KEY),
    isBeingRemoved: pending.has,
    ...(cloudAccounts && {
      platform: cloudAccounts.source,
      isPlatformVisible: cloudAccounts.isWished,
      exclusions: exclusions!,
      onExcluded: cloudAccounts.forget,
      isArriving: (accountId: AccountId) => move?.isArriving(accountId) ?? false,
    }),
  });
  const isWritable = (accountId: unknown) => isWritableEngineAccount(accountId, { native, standalone });

  const removal = createAccountRemoval({
    store: native,
    engine: enginePort,
    inventory,
    standalone,
    purger: {
      purge(accountId) {
        signIns.connector.cancel(accountId);
        return purgeAccountArtifacts(accountId, {
          tokens: { get: signIns.tokens.getVerified, remove: signIns.tokens.remove },
          identities: standalone,
          request: requestRevocation,
          log: warn,
        });
      },
    },
    ...(pruneEmbeddings && { pruner: { pruneAccount: pruneEmbeddings } }),
    ...(exclusions && { exclusions }),
    pending,
    letters,
    forgetChoices(accountId) {
      const others = ids().filter((id) => id !== accountId);
      userSettings.forgetAccount(accountId, sendAs.onlyOf(accountId, others));
      notificationPrefs.forgetAccount(accountId);
    },
    forgetSettings(accountId) {
      prefs.setDisplayName(accountId, '');
      sendAs.delete(accountId);
      settings.delete(activeViewKey(accountId));
      railMap.remove(accountId);
      forgetTraces(accountId);
      forgetDrafts(accountId).catch((error: unknown) => {
        warn(`[tavren-mail][accounts-remove] kept drafts stay on this device: ${failureText(error, 'unknown error')}`);
      });
    },
    reportRemoved: (accountId) =>
      publish({ event: 'account_state', account_id: accountId, state: { state: 'removed' } }),
    reportIssue: (message) => warn(`[tavren-mail][accounts-remove] ${message}`),
  });
  /** Of mail that the engine has held. */
  function forgetTraces(accountId: AccountId): void {
    clearAttachmentCacheAccount(userData, accountId);
    ports.forgetCopies(accountId);
    void forgetPictures();
  }
  /** The mailboxes that the present engine was told of. */
  const told = new Set<AccountId>();
  /** Ends once it was told of all. */
  let telling = Promise.withResolvers<void>();
  const engine: AccountsEnginePort = {
    ...enginePort,
    async addAccount(config) {
      told.add(config.account_id);
      const verdict = await enginePort.addAccount(config);
      if (verdict.ok) removal.keep(config.account_id);
      return verdict;
    },
  };
  const signIns = createProviderSignIns({
    desktop,
    settings,
    native,
    identities: standalone,
    commands,
    engine,
    removal,
    env: process.env,
    warn,
  });
  const move =
    cloudAccounts &&
    revokeCloudAccess &&
    createMoveOntoDevice({
      settings,
      inventory,
      identities: standalone,
      signIns,
      engine: commands,
      cloud: {
        isListed: cloudAccounts.isOwned,
        forget: cloudAccounts.forget,
        refresh: cloudAccounts.refresh,
        revoke: revokeCloudAccess,
      },
      letters,
      async moveChoices(from, to) {
        prefs.rekeyAccount(from, to);
        userSettings.moveAccount(from, to);
        notificationPrefs.moveAccount(from, to);
        const view = settings.get(activeViewKey(from), undefined);
        if (view !== undefined) settings.set(activeViewKey(to), view);
        await ports.moveDrafts(from, to);
      },
      onHidden(platformId, standaloneId) {
        sendAs.delete(platformId);
        settings.delete(activeViewKey(platformId));
        clearAttachmentCacheAccount(userData, platformId);
        const state = { state: 'removed', moved_to: standaloneId } as const;
        publish({ event: 'account_state', account_id: platformId, state });
      },
    });
  const accounts = createAccounts({ store: native, engine, commands, inventory });
  const ids = (): AccountId[] => [
    ...native.list().map(({ account_id }) => account_id),
    ...standalone.list().map(({ accountId }) => accountId),
  ];
  const replayAccounts = createAccountReplay({
    store: native,
    standalone,
    engine,
    standaloneConfig: signIns.configOf,
    ...(replayCalendars && { replayCalendars }),
    publish,
    warn,
  });

  /** The keychain may have been locked when the engine started, and nobody could read them. */
  function tellOfReturned(): void {
    if (!commands.available()) return;
    for (const { account_id: accountId } of native.list()) {
      const config = told.has(accountId) ? null : native.get(accountId);
      if (!config) continue;
      engine.addAccount(config).catch((error: unknown) => {
        told.delete(accountId);
        warn(`[tavren-mail] a mailbox that is back was not added: ${failureText(error, 'unknown error')}`);
      });
    }
  }

  const routes = (): AccountRoutes =>
    buildAccountRoutes(
      [...inventory.knownIds()],
      {
        providerFor: (accountId) => railMap.get(accountId)?.provider ?? null,
        engineHolds: isWritable,
        maySend: (accountId) => cloudAccounts?.maySend(accountId) ?? false,
        isLocalAccount: (accountId) => !isPlatformShapedAccountId(accountId),
      },
      {
        env: process.env,
        isRailSettingOn: () => userSettings.getAll().engineOAuthRail,
        engineStatus: () => supervisor.status(),
      },
    );

  return {
    native,
    standalone,
    inventory,
    /** Those on this computer that can be read now: none of those with a password while the keychain is locked. */
    ids,
    /** All on this computer: those that can't be read now are known to the engine. Rejects when nobody knows any. */
    async allIds(): Promise<AccountId[]> {
      const reason = native.unreadableReason();
      if (reason === null) return ids();
      const { accounts: known } = await inventory.list();
      if (known.length === 0) throw new Error(`The file with your mailboxes cannot be read: ${reason}.`);
      return known.map(({ account_id }) => account_id);
    },
    isWritable,
    /** All that are set up on this computer. Throws where a file of theirs can't be read: nobody knows how many there are. */
    nativeAccounts() {
      const reason = native.unreadableReason();
      if (reason !== null) throw new Error(`the file with the mailboxes cannot be read: ${reason}`);
      const state = settings.state();
      if (state.kind === 'unreadable') throw new Error(`the settings cannot be read: ${state.reason}`);
      return [...native.list(), ...standaloneAccountsAsSummaries(standalone.list())];
    },
    hasCategories: (accountId: AccountId) =>
      [standalone.get(accountId), railMap.get(accountId)].some((record) => record?.provider === 'm365'),
    /** By which the user knows the mailbox. */
    addressOf(accountId: AccountId): string {
      const record = standalone.get(accountId);
      return native.get(accountId)?.email ?? record?.mailboxAddress ?? record?.email ?? accountId;
    },
    tellOfUnfinishedImports: unfinishedImports.tell,
    storedSignIns(): StoredSignIns {
      if (signInFiles.unreadable()) return 'unreadable';
      if (cloudAccounts?.isSignInMissing()) return 'signed_out';
      return inventory.knownIds().size > 0 ? 'readable' : 'none';
    },
    prefs,
    signIns,
    /** Whether the mail of a mailbox in the cloud is just going over to an account on this device. */
    isBeingMoved: (accountId: AccountId): boolean => move?.isBeingMoved(accountId) ?? false,
    /** The cloud can be asked from now on. */
    signedIn: (): void => move?.signedIn(),
    stop: (): void => move?.stop(),
    /** For a mailbox of the cloud whose mail is not on this computer any more. */
    forgetTraces(accountId: AccountId): void {
      inventory.forgetLastSynced(accountId);
      forgetTraces(accountId);
    },
    /** Once their mail is erased here: each is then read from its beginning again. */
    forgetSyncTimes(): void {
      [...inventory.knownIds()].filter(isWritable).forEach(inventory.forgetLastSynced);
    },
    /** Whether the engine knows the mailboxes. While it is just being told of them, the answer waits for that. */
    async areKnownToEngine(): Promise<boolean> {
      if (supervisor.status().phase === 'failed') return false;
      const isTold = telling.promise.then(() => true);
      if (!(await Promise.race([isTold, wait(LONGEST_TELLING_MS, false, { ref: false })]))) return false;
      return told.size > 0 || native.unreadableReason() === null;
    },
    /** Runs after each start of the engine, which knows nothing then. */
    replay(): void {
      told.clear();
      for (const { account_id: accountId } of native.list()) told.add(accountId);
      void removal.finishPending();
      const before = telling;
      telling = Promise.withResolvers();
      before.resolve(telling.promise);
      void replayAccounts().then(telling.resolve);
      move?.engineStarted();
    },
    registerChannels(channels: Channels): void {
      registerAccountsIpc(channels, {
        accounts,
        removeAccount: removal.remove,
        ...(providerConnector && { providerConnector }),
        connectStandalone: signIns.connect,
        isStandaloneConfigured: async (provider) => signIns.isConfigured(provider),
        inventory: {
          async list() {
            const answer = await inventory.list();
            tellOfReturned();
            const isServedHere = (id: AccountId) => cloudAccounts?.isServedHere(id) === true;
            const accounts = answer.accounts.map((row) =>
              isServedHere(row.account_id) ? { ...row, is_served_here: true as const } : row,
            );
            return { ...answer, accounts };
          },
        },
        signInObstacle() {
          if (isWindowOpenToCode()) return 'open_window';
          return desktop.keychain.isEncryptionAvailable() ? null : 'no_keychain';
        },
        isWindowOpenToCode,
        setSignInsAside() {
          const whyGone = commands.whyGone();
          if (whyGone && isMailLostMessage(whyGone)) {
            return { ok: false, reason: 'mail_locked', error: plainWords(whyGone) };
          }
          const answer = signInFiles.setAsideLost();
          // Those that sign in with their provider learn at once that they have to do it again.
          for (const { accountId } of answer.ok ? standalone.list() : []) {
            commands.sendCommand({ command: 'reconnect', account_id: accountId }).catch(() => {});
          }
          return answer;
        },
        prefs,
        routes,
        ...(move && { migration: move.controller }),
        changeMailboxSettings: createMailboxSettingsHandler({
          port: commands,
          hasAccount: isWritable,
          isWindowOpenToCode,
        }),
        mailImport: {
          canMoveHere: (accountId) =>
            cloudAccounts?.source.known().some((row) => row.account_id === accountId && row.oauth_provider) === true,
          cloudUser: () => cloudAccounts?.owner() ?? '',
          engine: buildImportEnginePort(
            { ...commands, ended: () => supervisor.ended() },
            { publish, logError: (line) => console.error(line), unfinished: unfinishedImports },
          ),
          showOpenDialog: (options) => desktop.dialogs.showOpenDialog(options, desktop.windows()[0]),
        },
      });
      installLiveContactsHandler(channels, commands);
    },
  };
}
