/**
 * The main process, put together: `bootstrap` says what starts in which order and what stops in which order, `assemble`
 * hands the services to each other. A step without work keeps the place of a service that is still to come.
 */
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { AccountId } from '../engine/accounts.ts';
import type { Desktop, PageContents } from '../runtime/desktop.ts';
import { createMailAccounts } from './accounts/mailAccounts.ts';
import { createProviderConnector } from './accounts/oauth/cloudConnect.ts';
import { createChangedCopies } from './attachments/changedCopies.ts';
import { createMessageFiles } from './attachments/messageFiles.ts';
import { AgentAccessRuntime } from './agents/agentAccessRuntime.ts';
import { createAgentJournals } from './agents/agentJournals.ts';
import { AgentTokenStore } from './agents/agentTokenStore.ts';
import { createAssistantRecord } from './agents/assistantRecord.ts';
import { registerAgentAccessChannels } from './agents/channels.ts';
import { createBookedActions } from './assistant/bookedActions.ts';
import { registerAssistantChannels } from './assistant/channels.ts';
import { createKeptConversation } from './assistant/keptConversation.ts';
import { createAppActivityTracker, reportAppActivity } from './activity/appActivity.ts';
import { findClientPackageJson, readAppVersion, readBuildSha } from './build/buildConfig.ts';
import { createCloudSignIn } from './auth/cloudSignIn.ts';
import { AWAITS_SESSION } from './auth/platformApiClient.ts';
import { createCalendars } from './calendar/calendars.ts';
import { PlatformCalendarSource } from './calendar/platformCalendar.ts';
import type { Channels } from './channels/channels.ts';
import { registerClaudeChannels } from './claude/claude.ts';
import { PlatformAccountSource } from './cloudAccounts/accountSource.ts';
import { createCloudAccounts } from './cloudAccounts/cloudAccounts.ts';
import { createCloudFiles } from './cloudMail/cloudFiles.ts';
import { createCloudMail } from './cloudMail/cloudMail.ts';
import { createPlatformMailClient } from './cloudMail/platformMailClient.ts';
import { fetchBrokeredToken, revokeBrokeredAccess } from './cloudAccounts/tokenBridge.ts';
import { decideRendererPermission } from './channels/permissions.ts';
import { installIpcSenderGuard, isTrustedIpcSender } from './channels/senderGuard.ts';
import { registerCrashReportingChannels } from './crashReporting/channels.ts';
import { clearCrashDumps, resolveCrashDumpsDir } from './crashReporting/crashDumps.ts';
import { createCrashReporting } from './crashReporting/crashReporting.ts';
import { registerDiagnosticsChannels } from './diag/channels.ts';
import { createDiagnosticsActions } from './diag/diagnosticsActions.ts';
import { AutomationHealth } from './diag/automationHealth.ts';
import { createDiagnostics } from './diag/diagnostics.ts';
import { createUiStateStore } from './diag/uiStateSnapshot.ts';
import { createDomainSending } from './domainSend/domainSending.ts';
import { createAttachmentDrag } from './drag/attachmentDrag.ts';
import { createDrafts } from './drafts/drafts.ts';
import { createFarewell } from './drafts/farewell.ts';
import { createPendingSends } from './drafts/pendingSends.ts';
import { createStagedFiles } from './drafts/stagedFiles.ts';
import { createSemanticSearch } from './embedding/semanticSearch.ts';
import { attachLocalRuleErrorLog } from './engine/ports.ts';
import { eraseSendBarrierHeld, isErasedMailInSight } from './erase/eraseSendBarrier.ts';
import { createMailErase } from './erase/mailErase.ts';
import { createMailExport } from './export/mailExport.ts';
import { createLetters } from './letters/letters.ts';
import { createMailEngine } from './mailEngine.ts';
import { registerMailChangesChannel } from './mailChanges/mailChanges.ts';
import { installMainLog, installMainLogTee } from './mainLog.ts';
import { createMailTools } from './mailTools/mailTools.ts';
import { registerMailtoChannels } from './mailto/channels.ts';
import { createDefaultMailClient } from './mailto/defaultMailClient.ts';
import { createMailtoHandOff, mailtoUrlsIn } from './mailto/mailtoHandOff.ts';
import { installAppMenu } from './menu/installMenu.ts';
import { createMailNotifications } from './notifications/mailNotifications.ts';
import { createNetworkWatch, readNetworkFingerprint } from './network/networkWatch.ts';
import { createTavrenFetch } from './network/pinnedFetch.ts';
import { createOutbox } from './outbox/outbox.ts';
import { createPushRelay } from './pushRelay/pushRelay.ts';
import { registerPictureChannels, REMOTE_IMAGE_CACHE_FOLDER } from './pictures/channels.ts';
import { createDiskRemoteImageCache } from './pictures/imageCache.ts';
import { createMessagePrinting } from './print/messagePrinting.ts';
import { requireLiveSource } from './reader/readerConfig.ts';
import { createMailReader, type MailReader } from './reader/mailReader.ts';
import { recipientsFromCloud } from './recipients/cloudRecipients.ts';
import {
  localContactsFromEngine,
  PlatformRecipientSource,
  registerRecipientsChannel,
} from './recipients/recipients.ts';
import { SETTINGS_DEFAULTS } from '../shared/settings/settingsFields.ts';
import { NOT_LINKED } from '../shared/sending/sendOutcome.ts';
import { ConfirmedSendLedger } from './sending/confirmedSendLedger.ts';
import { createSending } from './sending/sending.ts';
import { AppearanceStore } from './settings/appearanceStore.ts';
import {
  createAppearanceBroadcast,
  createRoutesBroadcast,
  createSettingsBroadcast,
  registerAppearanceChannels,
  registerSettingsChannels,
} from './settings/channels.ts';
import { buildPersistentStore } from './settings/persistentStore.ts';
import { SettingsStore } from './settings/settingsStore.ts';
import { createSyncFrequencyPush } from './settings/syncFrequency.ts';
import { createViewPrefs, registerViewPrefsChannel } from './settings/viewPrefs.ts';
import { registerUnsubscribeIpc } from './unsubscribe/oneClick.ts';
import { initAutoUpdater, type AutoUpdater } from './updates/autoUpdater.ts';
import { findInstallation } from './updates/installation.ts';
import { formatLastUpdateCheckLine, getLastUpdateCheck } from './updates/lastUpdateCheck.ts';
import { createAbortableBox } from './window/abortableBox.ts';
import { appPageUrl } from './window/appPage.ts';
import { createComposerWindows, registerComposerPopoutIpc } from './window/composerWindow.ts';
import { createEnginePushes } from './window/enginePushes.ts';
import { createExternalLinks, registerExternalLinkChannels } from './window/externalLinks.ts';
import { createMainWindow } from './window/mainWindow.ts';
import { isAppDocumentUrl, resolveRendererEntry } from './window/rendererEntry.ts';
import type { RendererEntry, RendererEntryFacts } from './window/rendererEntry.ts';

/** What the entry knows of this start. */
export interface Launch {
  /** The folder of the main program; the application's manifest lies in it or above. */
  programFolder: string;
  /** What decides which page the windows load. */
  page: RendererEntryFacts;
  argv: readonly string[];
}

/** Until a page that begins has its files: less than it needs to read them, so the engine is there when it is asked. */
const PAGE_FILES_MS = 25;
/** A page that does not begin keeps no mail waiting. */
const LONGEST_BEGIN_MS = 1000;

interface Step {
  name: string;
  run?: () => unknown;
}

/** What the running program does for others than its windows. */
export interface Program {
  searchMail: MailReader['searchMail'];
}

/** Answers with nothing where another program runs already. */
export async function bootstrap(desktop: Desktop, launch: Launch): Promise<Program | void> {
  // A second start ends here and touches nothing that the first may have open.
  if (!(await desktop.requestSingleInstanceLock())) return desktop.quit();
  // It may have waited for one that was quitting, and installed an update as it went.
  if (desktop.isPackaged && findInstallation(launch.programFolder).isReplaced()) {
    await desktop.relaunch(mailtoUrlsIn(launch.argv));
    return desktop.quit();
  }

  const app = assemble(desktop, launch);
  const quitting = new AbortController();

  const startLiveRuntime: Step[] = [
    { name: 'secrets that the environment still carries', run: app.signIns.keepClientSecrets },
    { name: "the store's key", run: () => void app.engine.storeKey.load() },
    { name: 'engine channels', run: app.registerEngineIpc },
    { name: 'account channels', run: app.registerAccountsIpc },
    { name: 'reader channels', run: app.registerReaderIpc },
    { name: 'files of messages', run: app.registerFilesIpc },
    { name: 'channels of mailboxes in the cloud', run: app.registerCloudMailIpc },
    { name: 'letters, and the sweep of what they left behind', run: app.registerDraftsIpc },
    { name: 'export, sending and erase channels', run: app.registerSendingIpc },
    { name: 'letters from own domains', run: () => app.domainSending.start() },
    { name: 'channels of the search by meaning', run: app.registerSemanticSearchIpc },
    { name: 'assistant and calendar channels', run: app.registerCalendarIpc },
    { name: 'sign-in', run: app.registerSignInIpc },
    { name: 'token bridges', run: app.startTokenBridges },
    { name: 'push relay', run: () => app.pushRelay.start() },
    { name: 'notifications', run: () => app.notifications.start() },
    { name: 'new mail for the search by meaning', run: () => app.semanticSearch.followSynchronisations() },
    { name: 'log of failed rules', run: app.logLocalRuleErrors },
    { name: 'agent access', run: app.startAgentAccess },
    { name: 'a keychain that opens late', run: app.followKeychain },
    { name: 'control plane', run: () => app.diagnostics.start() },
  ];
  const start: Step[] = [
    { name: 'main log', run: app.startLogs },
    { name: 'sweep of opened attachments', run: () => app.files.sweep('start') },
    { name: 'sweep of dragged files', run: () => app.attachmentDrag.sweep() },
    { name: 'crash reporter and pruning', run: () => app.crashReporting.start() },
    { name: 'quit', run: () => desktop.on('before-quit', quit) },
    { name: 'second starts and mail links', run: app.listenToSystem },
    { name: 'keychain', run: () => desktop.whenUnlocked() },
    // Nothing may be registered before the guard: it protects only what comes after it.
    { name: 'sender guard and permissions', run: app.guardPages },
    { name: 'page channels', run: app.registerIpc },
    { name: 'question whether others may look in', run: () => app.diagnostics.askForConsent() },
    { name: 'live runtime', run: () => startInOrder(startLiveRuntime, quitting.signal) },
    { name: 'menu', run: app.installMenu },
    { name: 'first mail', run: () => app.reader.prepare() },
    // The browser takes longest, so all that needs no window comes before this.
    { name: 'desktop', run: () => desktop.whenReady() },
    { name: 'main window', run: () => app.mainWindow.open() },
    { name: 'word of settings that cannot be read', run: app.tellOfUnreadableSettings },
    { name: 'word of files that the last end concerned', run: app.tellOfFiles },
    { name: 'return to the application', run: app.reopenOnReturn },
    { name: 'updates', run: app.startUpdates },
    { name: 'network watch', run: () => app.networkWatch.start() },
    // A page that begins needs this process for its files, and the processor for itself.
    {
      name: 'files of the page',
      run: () => Promise.race([app.pageBegins.then(() => wait(PAGE_FILES_MS)), wait(LONGEST_BEGIN_MS)]),
    },
    { name: 'mail engine', run: () => app.engine.start() },
    { name: 'sign-in of the last run', run: () => app.cloud.resumeSoon() },
    { name: 'search by meaning', run: () => app.semanticSearch.startSoon() },
  ];

  const stopLiveRuntime: Step[] = [
    { name: 'app activity', run: () => app.appActivity.stop() },
    { name: 'updates', run: () => app.updates()?.stop() },
    { name: 'search by meaning', run: () => app.semanticSearch.stop() },
    { name: 'notifications and badge', run: () => app.notifications.stop() },
    { name: 'engine events for the window', run: () => app.enginePushes.stopPublishing() },
    { name: 'erase of local mail', run: () => app.mailErase.settled() },
    { name: 'letters that are leaving', run: () => app.sending.settled() },
    { name: 'letters that are written', run: () => app.drafts.settled() },
    { name: 'token bridges', run: app.stopTokenBridges },
    { name: 'control plane', run: () => app.diagnostics.stop() },
    { name: 'agent access', run: () => app.agentAccess.stop() },
    { name: 'push relay', run: () => app.pushRelay.stop() },
    { name: 'mail engine', run: () => app.engine.stop() },
    // Until its end the engine may renew a sign-in, and the one before is worth nothing then.
    { name: 'tokens of sign-ins with providers', run: app.signIns.stop },
    { name: 'reader', run: () => app.reader.close() },
    { name: 'cloud tool stream and sign-in', run: () => app.cloud.dispose() },
  ];
  const stop: Step[] = [
    { name: 'letters that can still be taken back', run: () => app.pendingSends.stop() },
    { name: 'letters that are written, into their mailboxes', run: () => app.drafts.saveWritten() },
    { name: 'network watch', run: () => app.networkWatch.stop() },
    { name: 'crash reporter and pruning', run: () => app.crashReporting.stop() },
    { name: 'sweep of opened attachments', run: () => app.files.sweep('quit') },
    { name: 'copies of dragged files', run: () => app.attachmentDrag.stop() },
    { name: 'last pruning of crash dumps', run: () => app.crashReporting.pruneAtQuit() },
    { name: 'live runtime', run: () => stopInOrder(stopLiveRuntime) },
    { name: 'update that is ready', run: () => app.updates()?.install() },
    { name: 'main log', run: () => app.stopLogs() },
  ];

  const quit = () => {
    quitting.abort();
    return stopInOrder(stop);
  };

  await startInOrder(start, quitting.signal);
  return { searchMail: app.reader.searchMail };
}

/** Each step begins when the one before has ended. Once the user quits, none begins any more. */
async function startInOrder(steps: readonly Step[], quitting: AbortSignal): Promise<void> {
  for (const { run } of steps) {
    if (quitting.aborted) return;
    await run?.();
  }
}

/** A step that fails does not keep the rest from running. */
async function stopInOrder(steps: readonly Step[]): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await run?.();
    } catch (error) {
      console.error(`[tavren-mail][quit] ${name}: failed`, error);
    }
  }
}

/** Builds every service. Nothing runs yet. */
function assemble(desktop: Desktop, { programFolder, page, argv }: Launch) {
  const manifest = findClientPackageJson(programFolder);
  const version = readAppVersion(manifest);
  const warn = (line: string) => console.warn(line);
  const channels: Channels = desktop.channels;

  let entry: RendererEntry | undefined;
  const rendererEntry = () => (entry ??= resolveRendererEntry({ ...page, warn }));
  const isAppDocument = (url: string) => isAppDocumentUrl(url, rendererEntry(), desktop.platform);

  const settings = buildPersistentStore(desktop.paths.userData);
  const userSettings = new SettingsStore(settings);
  const viewPrefs = createViewPrefs();
  const appearance = new AppearanceStore(
    settings,
    () => desktop.appearance.isDarkMode(),
    () => desktop.appearance.prefersReducedMotion(),
    desktop.platform,
  );
  const broadcastAppearance = createAppearanceBroadcast(channels, appearance, () => desktop.windows());

  const engine = createMailEngine({
    desktop,
    developmentRoot: desktop.isPackaged || !manifest ? undefined : dirname(manifest),
    replayAccounts() {
      pushSyncFrequency(userSettings.getAll().syncFrequencySec);
      accounts.replay();
      cloudAccounts.engineStarted();
    },
    onStoreReplaced() {
      cloudAccounts.forgetMail();
      reader.reopen();
      void semanticSearch.reopen();
    },
  });
  const pushSyncFrequency = createSyncFrequencyPush(engine.supervisor, warn);
  const enginePushes = createEnginePushes({
    engine: engine.supervisor,
    mainWindow: () => mainWindow.current(),
    platformRowGate: () => cloudAccounts.gate,
  });
  const letters = createLetters({
    windows: () => desktop.windows(),
    wasHandedOver: (accountId, draftId) => reader.wasHandedOver(accountId, draftId),
  });
  const pictures = createDiskRemoteImageCache({ dir: join(desktop.paths.userData, REMOTE_IMAGE_CACHE_FOLDER) });
  const tavrenFetch = createTavrenFetch(fetch);
  const cloud = createCloudSignIn({
    desktop,
    version,
    env: process.env,
    fetch: tavrenFetch,
    beforeLogout(jwt) {
      // Whose session had ended before only wants to sign in anew.
      if (!cloud.isSignedOut()) {
        cloudAccounts.signOut();
        conversation.sessionEnded(true);
      }
      return pushRelay.signOut(jwt);
    },
    isMissed: () => cloudAccounts.source.known().length > 0,
    tools: {
      chat: { execute: (request) => mailTools.chat.execute(request) },
      runner: { execute: (request) => mailTools.assistant.execute(request) },
    },
  });
  const conversation = createKeptConversation({
    userData: desktop.paths.userData,
    seal: engine.storeKey.sealFor('assistant chat'),
    signIn: cloud,
    onEnd: () => mailTools.endChatGrants(),
  });
  const calendars = createCalendars({
    desktop,
    supervisor: engine.supervisor,
    publish: enginePushes.pushEngineEventToRenderer,
  });
  const broadcastAccountRoutesChanged = createRoutesBroadcast(() => desktop.windows());
  const cloudAccounts = createCloudAccounts({
    userData: desktop.paths.userData,
    settings,
    env: process.env,
    source: new PlatformAccountSource(cloud.api),
    api: cloud.api,
    session: { ...cloud.runtime, isSignedOut: cloud.isSignedOut },
    supervisor: engine.supervisor,
    onReturn: (listener) => desktop.on('focus', listener),
    publish(event) {
      cloudMail.observe(event);
      enginePushes.pushEngineEventToRenderer(event);
    },
    forgetTraces: (accountId) => accounts.forgetTraces(accountId),
    onOwnerLeft: () => letters.tell({ kind: 'cloud_left' }),
    broadcastAccountRoutesChanged,
    isBeingMoved: (accountId) => accounts.isBeingMoved(accountId),
  });
  const accounts = createMailAccounts({
    cloudAccounts,
    revokeCloudAccess: (accountId) => revokeBrokeredAccess(accountId, cloud.api),
    providerConnector: createProviderConnector({
      platformApi: cloud.api,
      async openExternal(url) {
        const isOpen = await links.open(url);
        if (isOpen) cloudAccounts.expectAccess();
        return isOpen;
      },
    }),
    desktop,
    settings,
    supervisor: engine.supervisor,
    publish: enginePushes.pushEngineEventToRenderer,
    isWindowOpenToCode: () => diagnostics.isWindowOpenToCode(),
    forgetDrafts: (accountId) => drafts.forgetAccount(accountId),
    moveDrafts: (from, to) => drafts.moveAccount(from, to),
    forgetPictures: pictures.clear,
    forgetCopies(accountId) {
      attachmentDrag.forget(accountId);
      try {
        files.forget(accountId);
      } catch (error) {
        console.error('[tavren-mail][attachments] a copy stays until the end', error);
      }
    },
    replayCalendars: calendars.replay,
    calendarSignIns: calendars.signInFile,
    pruneEmbeddings: (accountId) => semanticSearch.pruneAccountEmbeddings(accountId),
    letters: {
      isAnyLeaving: letters.isAnyConfirmed,
      isAnyWaiting: (accountId) => outbox.isAnyWaiting(accountId),
      forgetWaiting: (accountId) => outbox.forgetAccount(accountId),
    },
  });
  /** Whether the user has the mailbox here, be it to read alone. */
  const isReadable = (accountId: AccountId) => accounts.isWritable(accountId) || cloudAccounts.isOwned(accountId);
  const platformMail = createPlatformMailClient({
    api: cloud.api,
    isOwned: cloudAccounts.isOwned,
    mayLeave: (accountId) => cloud.runtime.getCurrentJwt() === null || cloudAccounts.isOwned(accountId),
  });
  const cloudFiles = createCloudFiles({ cloud: platformMail });
  const pushRelay = createPushRelay({
    env: process.env,
    isPackaged: desktop.isPackaged,
    fetch: tavrenFetch,
    cloud,
    engine: engine.supervisor,
    accounts: {
      native: accounts.native,
      standalone: accounts.standalone,
      standaloneConfig: accounts.signIns.configOf,
      cloudConfig: cloudAccounts.configOf,
    },
    brokered: (accountId) => fetchBrokeredToken(accountId, cloud.api),
    storedTokens: accounts.signIns.tokens.getVerified,
  });
  const reader = createMailReader({
    env: process.env,
    engine,
    accounts,
    isReadable,
    isServedHere: cloudAccounts.isServedHere,
    isSendInFlight: letters.isLeaving,
    wasSent: (accountId, draftId) => letters.stateOf(accountId, draftId) === 'sent',
    meaning: () => semanticSearch.lane(),
  });

  const mailto = createMailtoHandOff({
    page: () => mainWindow.current()?.contents ?? null,
    focusWindow: () => void mainWindow.show(),
  });
  const links = createExternalLinks({
    openExternal: (url) => desktop.shell.openExternal(url),
    composeTo: mailto.handleMailtoUrl,
  });
  const appActivity = createAppActivityTracker({ appEvents: desktop, powerEvents: desktop });
  const semanticSearch = createSemanticSearch({
    userData: desktop.paths.userData,
    // A checkout has them beside its manifest.
    resources: desktop.paths.resources ?? join(dirname(manifest ?? programFolder), 'resources'),
    storePath: engine.storePath,
    storeKey: engine.storeKey,
    engine: engine.supervisor,
    settings: userSettings,
    areSettingsKnown: () => settings.state().kind === 'ready',
    accountIds: accounts.allIds,
    isAway: () => appActivity.getState() === 'idle',
  });
  const pendingSends = createPendingSends({
    userData: desktop.paths.userData,
    seal: engine.storeKey.sealFor('pending sends'),
    letters,
  });
  const windowOf = (page: PageContents) => desktop.windows().find(({ contents }) => contents === page);
  const farewell = createFarewell({
    pendingSends,
    saves: {
      names: () => mailExport.saves.names(),
      ended: () => mailExport.saves.ended(),
    },
    quitsWithWindow: () => desktop.platform !== 'darwin' && desktop.windows().length === 1,
    showBox: (question, page) => desktop.dialogs.showMessageBox(question, windowOf(page)),
  });
  const mayClose = async (page: PageContents) => {
    const isAllowed = await farewell.mayClose(page);
    if (isAllowed) await drafts.saveWritten([page]);
    return isAllowed;
  };
  const mainWindow = createMainWindow({
    desktop,
    rendererEntry,
    isAppDocument,
    settings,
    theme: () => appearance.resolve().theme,
    routeLink: links.route,
    mayClose,
    companions: [
      enginePushes.publishTo,
      reportAppActivity(appActivity, engine.supervisor),
      (window) => notifications.followWindow(window),
      (window) => diagnostics.followWindow(window),
    ],
    onPageReady: mailto.windowReady,
    onPageGone: mailto.windowGone,
  });

  const notifications = createMailNotifications({
    desktop,
    engine: engine.supervisor,
    settings,
    viewPrefs,
    mainWindow,
  });

  // A letter may have a window of its own, and the main one may be closed.
  const showBox = createAbortableBox(
    desktop.dialogs,
    () => desktop.windows().find((window) => window.isFocused()) ?? mainWindow.current(),
  );
  const changedCopies = createChangedCopies({ desktop, settings });
  const files = createMessageFiles({ desktop, engine, isReadable, cloudFiles, changedCopies, showBox });
  const cloudMail = createCloudMail({
    cloud: platformMail,
    isServedHere: cloudAccounts.isServedHere,
    store: reader.store,
    engine: engine.supervisor,
    notifications,
    files,
    openPage: links.open,
    env: process.env,
  });
  const mailExport = createMailExport({
    desktop,
    engine,
    mainWindow: () => mainWindow.current(),
    printing: createMessagePrinting(desktop.printing, programFolder),
    cloudFiles,
  });
  const attachmentDrag = createAttachmentDrag({
    desktop,
    isReadable,
    fetchBytes: mailExport.fetchBytes,
    changedCopies,
  });
  const stagedFiles = createStagedFiles({
    userData: desktop.paths.userData,
    seal: engine.storeKey.sealFor('composer files'),
  });
  const ledger = new ConfirmedSendLedger();
  const outbox = createOutbox({
    userData: desktop.paths.userData,
    settings,
    seal: engine.storeKey.sealFor('outbox letters'),
    letters,
    isInTrash: reader.isInTrash,
    fillStagedFiles: stagedFiles.fill,
    cloudObstacle(accountId) {
      // Somebody else may have signed in since.
      if (cloud.runtime.getCurrentJwt() !== null) return cloudAccounts.isOwned(accountId) ? undefined : NOT_LINKED;
      return cloud.isSignedOut() ? 'no_jwt' : AWAITS_SESSION;
    },
    cloudOwner: cloudAccounts.owner,
    isOfCloudOwner: cloudAccounts.isOwned,
    forgetDraft: (draftId) => void drafts.forget(draftId),
    dropConsent: (id) => ledger.dropHeldForOperation(id),
  });
  const drafts = createDrafts({
    desktop,
    engine,
    files: stagedFiles,
    hasAccount: accounts.isWritable,
    isReadable,
    cloudOwner: cloudAccounts.owner,
    isOfCloudOwner: cloudAccounts.isOwned,
    cloudFiles,
    letters,
    isShownElsewhere: (draftId, page) => composerWindows.isShownElsewhere(draftId, page),
    outbox,
  });
  const describeAccount = (accountId: AccountId) =>
    calendars.nameOf(accountId) ?? cloudAccounts.addressOf(accountId) ?? accounts.addressOf(accountId);
  const sending = createSending({
    supervisor: engine.supervisor,
    hasAccount: accounts.isWritable,
    describeAccount,
    invitesGuests: calendars.invitesGuests,
    countUnlistedGuests: calendars.countUnlistedGuests,
    showBox,
    fillStagedFiles: stagedFiles.fill,
    stagedFiles,
    findSession: cloud.findSession,
    sendThroughCloud: platformMail.send,
    outbox,
    letters,
    ledger,
    async beforeHandOver(accountId, draftId, source) {
      outbox.markSending(accountId, draftId, source === 'outbox');
      await drafts.markSending(accountId, draftId);
    },
    readJournal: reader.listUnfiledSends,
    completeRequest: outbox.completeRequest,
  });
  const domainSending = createDomainSending({
    desktop,
    env: process.env,
    version,
    letters,
    outbox,
    gate: sending.gate,
    ledger,
    isWindowOpenToCode: () => diagnostics.isWindowOpenToCode(),
    untilSettled: sending.untilSettled,
  });
  const cloudCalendars = new PlatformCalendarSource(cloud.api);
  const logAgentAccess = (line: string) => console.info(`[tavren-mail][agent-access] ${line}`);
  const agentTokens = new AgentTokenStore(desktop.paths.userData, desktop.keychain);
  const agentJournals = createAgentJournals({ path: agentTokens.sendJournalPath(), log: logAgentAccess });
  const mailTools = createMailTools({
    env: process.env,
    userData: desktop.paths.userData,
    engine: engine.supervisor,
    reader,
    letters,
    sending: sending.forAgents,
    domainSend: domainSending.seam,
    settings: userSettings,
    broadcastSettingsChanged: createSettingsBroadcast(() => desktop.windows()),
    storedAutonomy: () =>
      userSettings.stored(
        'autonomyDefault',
        settings.state().kind === 'ready' ? SETTINGS_DEFAULTS.autonomyDefault : null,
      ),
    cloudFiles,
    cloudCalendars,
    defaultAccountId: () => accounts.ids()[0],
    hasCategories: accounts.hasCategories,
    describeAccount,
    showBox,
    recordAssistant: createAssistantRecord(agentJournals, logAgentAccess),
    untilPause: desktop.dialogs.untilPause,
  });
  const composerWindows = createComposerWindows({
    desktop,
    appEntryHref: () => appPageUrl(rendererEntry()),
    isAppDocument,
    theme: () => appearance.resolve().theme,
    routeLink: links.route,
    mayClose,
    findDraft: drafts.kept.find,
    hasAccount: (accountId) => accounts.isWritable(accountId) || cloudAccounts.isOwned(accountId),
    onClosed: (draftId) => letters.tell({ kind: 'moved_back', draftId }),
    publishTo: enginePushes.publishToComposer,
  });

  const mailErase = createMailErase({
    desktop,
    engine,
    reader,
    semanticSearch,
    letters,
    pendingSends,
    outbox,
    drafts,
    forgetConversation: conversation.forget,
    clearPictures: pictures.clear,
    clearCopies() {
      attachmentDrag.forget();
      files.forget();
    },
    clearCrashReports: () => clearCrashDumps(resolveCrashDumpsDir(desktop.paths.userData)),
    forgetSyncTimes() {
      accounts.forgetSyncTimes();
      cloudAccounts.forgetMail();
    },
    storedSignIns: accounts.storedSignIns,
    publish: enginePushes.pushEngineEventToRenderer,
  });

  const automationHealth = new AutomationHealth({
    engine: () => (engine.supervisor.status().phase === 'running' ? engine.supervisor : null),
    outbox: () => ({ list: outbox.everyLetter }),
    mailboxes: accounts.nativeAccounts,
  });
  automationHealth.attach(engine.supervisor);
  const agentAccess = new AgentAccessRuntime({
    readSettings: () => userSettings.getAll().agentAccess,
    writeSettings: (next) => userSettings.setAgentAccess(next).agentAccess,
    tokens: agentTokens,
    isWindowWatched: () => diagnostics.isWindowWatched(),
    journals: agentJournals,
    mail: () => mailTools.localAgents,
    health: (auditStore) => automationHealth.report(auditStore),
    appVersion: version,
    log: logAgentAccess,
  });

  const syncAgentAccess = () =>
    void agentAccess.syncFromSettings().catch((error: unknown) => {
      console.error('[tavren-mail][agent-access] not started', error);
    });

  const networkWatch = createNetworkWatch({
    fingerprint: readNetworkFingerprint,
    onChanged: () => {
      cloud.runtime.wake();
      engine.supervisor.sendCommand({ command: 'network_changed' }).catch(() => {
        // Without an engine there is nothing to tell; the next change is told again.
      });
    },
  });
  const build = desktop.isPackaged && desktop.platform === 'darwin' ? readBuildSha() : undefined;
  const appInfo = () => ({
    name: 'Tavren Mail',
    version,
    platform: desktop.platform,
    arch: process.arch,
    isPackaged: desktop.isPackaged,
    ...(build && { build }),
    host: desktop.host,
    nodeVersion: process.versions.node,
  });
  const uiState = createUiStateStore();
  const diagnostics = createDiagnostics({
    desktop,
    env: process.env,
    argv,
    version,
    engine,
    reader,
    cloud,
    cloudAccounts,
    nativeAccounts: accounts.nativeAccounts,
    flags: () => ({
      engineOAuthRail: cloudAccounts.isRailOn(),
      requireLiveSource: requireLiveSource(process.env),
      debugEngineRail: process.env['TAVREN_DEBUG_ENGINE_RAIL'] === '1',
      debugPlatformApi: process.env['TAVREN_DEBUG_PLATFORM_API'] === '1',
    }),
    calendars: cloudCalendars,
    intentCount: sending.intentCount,
    isErasing: eraseSendBarrierHeld,
    isErasedMailInSight,
    tools: mailTools.assistant,
    mainWindow: () => mainWindow.current(),
    uiState,
  });
  const mayQuit = () => farewell.mayQuit(desktop.windows().map(({ contents }) => contents));
  let updates: AutoUpdater | null = null;
  const crashReporting = createCrashReporting({
    userData: desktop.paths.userData,
    version,
    platform: desktop.platform,
    env: process.env,
    showBox,
  });
  const installMenu = () =>
    installAppMenu({
      desktop,
      version,
      mainWindow,
      openPage: links.open,
      diagnostics: createDiagnosticsActions({ desktop, version, lastUpdateCheck: getLastUpdateCheck }),
      checkForUpdates: updates && updates.checkNow,
      lastUpdateCheckLine: () => formatLastUpdateCheckLine(getLastUpdateCheck()),
    });
  let stopLogs = () => {};
  const pageBegins = new Promise<void>((begins) => channels.askAhead(async () => begins()));

  return {
    pageBegins,
    agentAccess,
    appActivity,
    attachmentDrag,
    cloud,
    cloudAccounts,
    crashReporting,
    diagnostics,
    domainSending,
    drafts,
    engine,
    enginePushes,
    files,
    mailErase,
    mainWindow,
    networkWatch,
    notifications,
    pendingSends,
    pushRelay,
    reader,
    semanticSearch,
    sending,
    signIns: accounts.signIns,
    startTokenBridges(): void {
      accounts.signIns.start();
      cloudAccounts.start();
      cloud.runtime.onJwtChange((jwt) => {
        if (jwt !== null) accounts.signedIn();
      });
    },
    stopTokenBridges(): void {
      accounts.stop();
      cloudAccounts.stop();
    },
    stopLogs: () => stopLogs(),

    startLogs(): void {
      installMainLogTee();
      stopLogs = installMainLog(desktop.paths.logs);
      const state = settings.state();
      if (state.kind === 'unreadable') {
        console.error(`[tavren-mail][settings] unreadable, this start keeps nothing: ${state.reason}`);
      }
    },

    listenToSystem(): void {
      const takeLinks = (from: readonly string[]) => mailtoUrlsIn(from).forEach(mailto.handleMailtoUrl);
      takeLinks(argv);
      desktop.on('open-url', mailto.handleMailtoUrl);
      desktop.on('second-instance', (otherArgv) => {
        void mainWindow.show();
        takeLinks(otherArgv);
      });
      desktop.setQuitPolicy(mayQuit);
      desktop.on('window-all-closed', () => {
        if (desktop.platform !== 'darwin') void desktop.quit();
      });
    },

    /** Once: until the next start everything that is changed looks as if it had been kept. */
    tellOfUnreadableSettings(): void {
      if (settings.state().kind === 'ready') return;
      const question = {
        type: 'warning' as const,
        title: 'Settings can’t be read',
        message: 'Tavren Mail can’t read its settings. What you change now is gone when you quit.',
        detail: `The file was left as it is, and may hold messages that wait to be sent. Mailboxes that sign in with Google or Microsoft on this computer are missing without it; their mail stays. Restore it from a backup, or move it away to begin with new settings:\n${settings.path}`,
        buttons: ['OK'],
        defaultId: 0,
        cancelId: 0,
      };
      desktop.dialogs
        .showMessageBox(question, mainWindow.current() ?? undefined)
        .catch((error: unknown) => console.warn('[tavren-mail][settings] nobody could be told', error));
    },

    /** Once the page is there, whose look the box takes over. */
    tellOfFiles(): void {
      mainWindow.current()?.contents.once('load-finished', () => {
        for (const tell of [changedCopies.tell, accounts.tellOfUnfinishedImports]) {
          tell().catch((error: unknown) => console.warn('[tavren-mail][files] nobody was told', error));
        }
      });
    },

    /** macOS keeps the application running without a window. */
    reopenOnReturn: () => void desktop.on('activate', mainWindow.show),
    /** Whatever needs the keychain has begun without it. */
    followKeychain(): void {
      desktop.on('unlocked', () => {
        engine.startUnlocked();
        cloud.runtime.wake();
        syncAgentAccess();
      });
    },

    guardPages(): void {
      installIpcSenderGuard(
        desktop.channels,
        (event) => isTrustedIpcSender(event, isAppDocument),
        (channel) => console.warn(`[tavren-mail][security] a foreign frame called ${channel}`),
      );
      desktop.session.setPermissionPolicy((request) => decideRendererPermission(request, isAppDocument));
    },

    registerIpc(): void {
      registerAppearanceChannels(channels, appearance, broadcastAppearance);
      desktop.appearance.onChanged(broadcastAppearance);
      registerSettingsChannels(channels, userSettings, appInfo, {
        pushSyncFrequency,
        reapplyPlatformImport: cloudAccounts.refresh,
        armBrokeredTokenBridge: cloudAccounts.armBrokeredTokenBridge,
        broadcastAccountRoutesChanged,
        switchSemanticSearch: semanticSearch.choose,
        agentAccess: () => agentAccess.syncFromSettings(),
      });
      registerViewPrefsChannel(channels, viewPrefs);
      notifications.registerChannels(channels);
      registerExternalLinkChannels(channels, links);
      registerPictureChannels(channels, pictures);
      registerUnsubscribeIpc(channels);
      registerMailtoChannels(channels, createDefaultMailClient(settings, desktop.protocolClients));
      registerDiagnosticsChannels(channels, uiState);
      registerCrashReportingChannels(channels, crashReporting);
      domainSending.registerChannels(channels);
    },

    registerEngineIpc(): void {
      engine.registerChannels(channels);
      registerMailChangesChannel(channels, {
        port: engine.supervisor,
        isEngineRunning: () => engine.supervisor.status().phase === 'running',
        hasAccount: accounts.isWritable,
        isWindowOpenToCode: () => diagnostics.isWindowOpenToCode(),
        letters,
        fillStagedFiles: stagedFiles.fill,
        publishOutcome: enginePushes.pushEngineEventToRenderer,
      });
    },
    registerAccountsIpc: () => accounts.registerChannels(channels),
    registerReaderIpc: () => reader.registerChannels(channels),
    registerFilesIpc: () => files.registerChannels(channels),
    registerCloudMailIpc: () => cloudMail.registerChannels(channels),
    registerDraftsIpc(): void {
      void drafts.sweep();
      drafts.registerChannels(channels);
      registerComposerPopoutIpc(channels, composerWindows);
      const local = localContactsFromEngine(engine.supervisor, () => engine.supervisor.nextRequestId());
      registerRecipientsChannel(
        channels,
        new PlatformRecipientSource({ local, readCloud: recipientsFromCloud(cloud.api) }),
      );
    },
    registerSendingIpc(): void {
      mailExport.registerChannels(channels);
      attachmentDrag.registerChannels(channels);
      sending.registerChannels(channels);
      outbox.registerChannels(channels);
      pendingSends.registerChannels(channels);
      mailErase.registerChannels(channels);
    },
    registerCalendarIpc(): void {
      calendars.registerChannels(channels, { gate: sending.gate, ledger, cloudCalendars });
    },
    registerSemanticSearchIpc: () => semanticSearch.registerChannels(channels),
    registerSignInIpc(): void {
      cloud.registerChannels(channels);
      const seal = engine.storeKey.sealFor('booked actions');
      const booked = createBookedActions(desktop.paths.userData, seal);
      registerAssistantChannels(channels, { cloud, questions: sending.questions, booked, showBox });
      conversation.registerChannels(channels);
      cloud.runtime.onJwtChange(() => {
        if (cloud.isSignedOut()) conversation.sessionEnded(false);
      });
      registerClaudeChannels(channels, desktop, process.env);
    },
    startAgentAccess(): void {
      registerAgentAccessChannels(channels, agentAccess);
      syncAgentAccess();
    },
    logLocalRuleErrors: () => void attachLocalRuleErrorLog(engine.supervisor, warn),

    updates: () => updates,
    startUpdates(): void {
      updates = initAutoUpdater({ desktop, programFolder, version, env: process.env, mayQuit });
      // From now on it can look for updates.
      if (updates) installMenu();
    },
    installMenu,
  };
}
