/**
 * The one object through which a page reaches the main process. Each member stands for one fixed channel, so a page
 * can ask for nothing else, and nothing in the object can be replaced.
 */
import type { BridgeTransport } from '../src/runtime/transport.ts';
import { MAX_ATTACHMENT_BYTES } from '../src/shared/compose/stagedFiles.ts';
import type { ConnectableProvider, ConnectProviderOptions } from './accounts.ts';
import { buildAuthBridge } from './authBridge.ts';
import { createCalls } from './calls.ts';
import {
  CALENDAR_IPC,
  COMPOSE_OPEN_POPOUT_CHANNEL,
  IPC,
  MAILTO_CHANNELS,
  MAILTO_IPC,
  MENU_ACTION_CHANNEL,
  MESSAGE_EXPORT_IPC,
  MESSAGE_EXPORT_RAW_IPC,
  PLATFORM_READ_IPC,
  type MessageContract,
  type SnapshotContract,
} from './channels.ts';
import { buildClaudeBridge } from './claudeBridge.ts';
import {
  asMailtoDefaultClientState,
  ComposeOpenRelay,
  coercePopoutOpenResult,
  type ChosenFile,
  type ComposerPopoutOpenResult,
  type MailtoComposeSeed,
  type PickAttachmentResult,
} from './compose.ts';
import {
  gateExecuteTask,
  gateMailboxSettings,
  preloadSendGate,
  type ExecuteTaskAck,
  type ExecuteTaskCommand,
  type MailboxSettingsCommand,
  type MailboxSettingsResult,
} from './gates.ts';
import { MenuActionRelay, type MenuActionPayload } from './menu.ts';
import { asMailNavigatePayload, type MailNavigatePayload } from './notifications.ts';
import { Relay } from './relay.ts';
import type { SendDraftRequest, SendDraftResult } from './sending.ts';
import type { UiOverlayPost, UiStateSnapshot } from './diagnostics.ts';
import type { CrashReportingState } from './settings.ts';
import { isNonEmptyText, textsOf } from './values.ts';

/**
 * Taken from what `createBridge` returns, so the type follows the object and needs no upkeep of
 * its own.
 */
export type TavrenBridge = ReturnType<typeof createBridge>;
/**
 * The list of root keys below is checked against this type, which catches a name that is no key. A
 * key that the list lacks shows up only when the test compares the two.
 */
export type TavrenBridgeRootKey = keyof TavrenBridge;
export type TavrenComposeBridge = TavrenBridge['compose'];
/** A page that finds one of these missing says that this build cannot do it. */
export type TavrenMailtoDefaultClientSurface = Partial<
  Pick<TavrenComposeBridge, 'getDefaultMailClient' | 'setDefaultMailClient'>
>;

/** In code-unit order. What is new goes into one of the groups. */
export const TAVREN_BRIDGE_ROOT_KEYS = [
  'accounts',
  'auth',
  'calendar',
  'claude',
  'compose',
  'confirmIntent',
  'diag',
  'export',
  'getActiveView',
  'getAppearanceSync',
  'live',
  'mail',
  'notifications',
  'onAppearanceChanged',
  'openExternal',
  'platform',
  'sendDraft',
  'setActiveView',
  'setDensity',
  'setThemePreference',
  'settings',
] as const satisfies TavrenBridgeRootKey[];

/**
 * Wires the lasting listeners first, then binds each member to its channel and freezes group after
 * group. The relays and the chosen files live in this closure, so a page can use them only through
 * the members. Each nested group needs a freeze of its own, because `Object.freeze` does not reach
 * into the objects that it holds.
 */
export function createBridge(transport: BridgeTransport) {
  // The relays listen from the moment the bridge is made. A mail link or menu click that comes
  // before the page subscribes waits here for the first listener; if the channels were opened only
  // on subscription, it would be lost.
  const composeOpen = new ComposeOpenRelay();
  const menuAction = new MenuActionRelay();
  transport.on(MAILTO_CHANNELS.openCompose, (payload) => composeOpen.push(payload));
  transport.on(MENU_ACTION_CHANNEL, (payload) => menuAction.push(payload));
  // `asMailNavigatePayload` stands between the raw push and the listeners. As above, the channel
  // is opened here and not in `onMailNavigate`, so an early push reaches the relay.
  const mailNavigate = new Relay(asMailNavigatePayload);
  transport.on(IPC.mailNavigate, (payload) => mailNavigate.push(payload));

  // `ask` binds a channel and gives back the function that sends; nothing crosses until that
  // function is called. `listen` does the same for pushes, and its function returns the one that
  // ends the listening. Neither is handed to the page, which could otherwise name channels itself.
  const { ask, listen } = createCalls(transport);

  // One way: the caller gets nothing to wait for. The channel decides the type of the message.
  const tell = <Channel extends keyof MessageContract>(channel: Channel, message: MessageContract[Channel]) =>
    transport.send(channel, message);

  // Answers at once instead of with a promise. The cast is a promise to the compiler alone;
  // nothing checks the value at run time.
  const read = <Channel extends keyof SnapshotContract>(channel: Channel) =>
    transport.readSnapshot(channel) as SnapshotContract[Channel];

  const accounts = Object.freeze({
    list: ask(IPC.accountsList),
    add: ask(IPC.accountsAdd),
    update: ask(IPC.accountsUpdate),
    test: ask(IPC.accountsTest),
    remove: ask(IPC.accountsRemove),
    // Only `mailboxAddress` is taken from the options; whatever else a page puts there stays
    // behind.
    connectProvider(provider: ConnectableProvider, options?: ConnectProviderOptions) {
      const connect = ask(IPC.accountsConnectProvider);
      const mailboxAddress = options?.mailboxAddress;
      return mailboxAddress?.trim() ? connect(provider, { mailboxAddress }) : connect(provider);
    },
    connectStandalone: ask(IPC.accountsConnectStandalone),
    standaloneConfigured: ask(IPC.accountsStandaloneConfigured),
    migrationList: ask(IPC.accountsMigrationList),
    migrationRun: ask(IPC.accountsMigrationRun),
    migrationDecline: ask(IPC.accountsMigrationDecline),
    /** Whether the system's keychain is there. */
    signInObstacle: ask(IPC.accountsSignInObstacle),
    setSignInsAside: ask(IPC.accountsSetSignInsAside),
    syncNow: ask(IPC.accountsSyncNow),
    pickImportSource: ask(IPC.accountsPickImportSource),
    startImport: ask(IPC.accountsStartImport),
    cancelImport: ask(IPC.accountsCancelImport),
    /** How many imported messages are hidden with the mailboxes of the Tavren cloud; null where the engine can't say. */
    importedIntoCloud: ask(IPC.accountsImportedIntoCloud),
    getDisplayNameOverrides: ask(IPC.accountsGetDisplayNameOverrides),
    setDisplayName: ask(IPC.accountsSetDisplayName),
    /** The path of a file that the user dropped or chose. */
    getPathForFile: (file: File) => transport.pathForFile(file),
  });

  const calendar = Object.freeze({
    listAccounts: ask(CALENDAR_IPC.listAccounts),
    setWriteEnabled: ask(CALENDAR_IPC.setWriteEnabled),
    createEvent: ask(CALENDAR_IPC.createEvent),
    updateEvent: ask(CALENDAR_IPC.updateEvent),
    deleteEvent: ask(CALENDAR_IPC.deleteEvent),
    rsvp: ask(CALENDAR_IPC.rsvp),
    addAccount: ask(CALENDAR_IPC.addAccount),
    removeAccount: ask(CALENDAR_IPC.removeAccount),
    listLocalEvents: ask(CALENDAR_IPC.listLocalEvents),
    askServers: ask(CALENDAR_IPC.askServers),
  });

  // Files from the dialog, by an id made here. The page holds only the id and the name, while the
  // path waits on this side. `pickAttachment` adds entries, and `stageChosenFile` takes each out.
  const chosenFiles = new Map<string, { name: string; mime: string; path: string }>();
  // The shape of an answer in which one file was dropped and none was picked, so a failure reads
  // like any other result of staging.
  const unreadable = (name: string): PickAttachmentResult => ({
    picked: [],
    dropped: [{ name, reason: 'unreadable' }],
  });

  // Files from the dialog take two steps, `pickAttachment` and then `stageChosenFile` for each id.
  // Dropped or pasted files take one, `stageFile`.
  const compose = Object.freeze({
    /** Answers with the dialog, however long it takes to read what was chosen there. */
    async pickAttachment(): Promise<ChosenFile[] | null> {
      // No answer is passed on as null. An empty list stays an empty list.
      const chosen = await ask(IPC.composePickAttachment)();
      if (!chosen) return null;
      return chosen.map((file) => {
        // A new id for every choice, so the same file chosen twice can be staged twice.
        const id = crypto.randomUUID();
        chosenFiles.set(id, file);
        return { id, name: file.name };
      });
    },
    // An id works once. An unknown or used one is answered as unreadable with an empty name, since
    // no file is known for it.
    async stageChosenFile(id: string): Promise<PickAttachmentResult> {
      const file = chosenFiles.get(id);
      // Taken out before the request starts, so a second call with the same id can't stage the
      // file again while the first is under way. It is gone after a failure too.
      chosenFiles.delete(id);
      // A failed request becomes an answer that names the file, so the caller need not handle a
      // rejection for it.
      return file ? ask(IPC.composeStageFile)(file).catch(() => unreadable(file.name)) : unreadable('');
    },
    /** For a file that was dropped or pasted. Only this side learns where it lies. */
    async stageFile(file: File): Promise<PickAttachmentResult> {
      // Read one by one because these are accessors on the prototype of `File`; spreading the file
      // would copy none of them.
      const { name, type: mime, size } = file;
      // Checked before anything is read, so an oversize file is neither loaded into memory nor
      // sent. A file of exactly the limit passes.
      if (size > MAX_ATTACHMENT_BYTES) return { picked: [], dropped: [{ name, reason: 'oversize' }] };
      const path = transport.pathForFile(file);
      try {
        // With a path, the path alone crosses. Without one, as for a picture pasted from the
        // clipboard, the whole content is read here and sent. The `await` after `return` matters:
        // without it a rejected request would slip past the `catch`.
        return await ask(IPC.composeStageFile)(
          path ? { name, mime, path } : { name, mime, bytes: await file.arrayBuffer() },
        );
      } catch {
        // Reached when the bytes can't be read and when the request fails; the page can't tell
        // these apart.
        return unreadable(name);
      }
    },
    stageMessageFiles: ask(IPC.composeStageMessageFiles),
    stagedPicture: ask(IPC.composeStagedPicture),
    keepDraft: ask(IPC.composeKeepDraft),
    keptDrafts: ask(IPC.composeKeptDrafts),
    forgetDraft: ask(IPC.composeForgetDraft),
    readSavedDraft: ask(IPC.composeReadSavedDraft),
    onDraftNews: listen(IPC.composeDraftNews),
    keepPendingSend: ask(IPC.composeKeepPendingSend),
    pendingSends: ask(IPC.composePendingSends),
    forgetPendingSend: ask(IPC.composeForgetPendingSend),
    /** Never rejects, so the composer can keep the draft where it is. */
    async openPopout(draftId: string): Promise<ComposerPopoutOpenResult> {
      try {
        // The `await` keeps a rejection inside this `try`. The answer is then narrowed: `{ ok:
        // true, id: 7 }` becomes `{ ok: true }`, and `{ ok: 'true' }` a failure with an empty
        // reason.
        return coercePopoutOpenResult(await ask(COMPOSE_OPEN_POPOUT_CHANNEL)(draftId));
      } catch {
        // The same empty reason as for an answer that makes no sense, so callers have one case for
        // both.
        return { ok: false, reason: '' };
      }
    },
    // Subscribes to the relay and not to the channel. The first subscriber also gets the seeds
    // that have waited, and gets them before later ones.
    onComposeOpen: (callback: (seed: MailtoComposeSeed) => void) => composeOpen.subscribe(callback),
    // Waits in the same way. The relay lets through only actions that it knows and strips other
    // fields, so `{ action: 'reply', thread: 't' }` arrives as `{ action: 'reply' }`.
    onMenuAction: (callback: (payload: MenuActionPayload) => void) => menuAction.subscribe(callback),
    getDefaultMailClient: async () => asMailtoDefaultClientState(await ask(MAILTO_IPC.getDefaultClient)()),
    // Anything but true crosses as false, so a truthy 1 does not make this the default client.
    setDefaultMailClient: async (preferred: boolean) =>
      asMailtoDefaultClientState(await ask(MAILTO_IPC.setDefaultClient)(preferred === true)),
  });

  // Mostly plain requests; the two that take a command pass a gate first. Whether attachments can
  // be dragged is read once, while this object is built. Unless the answer is exactly true, the
  // spread adds nothing and both drag members are absent, not merely idle.
  const live = Object.freeze({
    getInitialPage: ask(IPC.getInitialPage),
    getInitialPageForAccount: ask(IPC.getInitialPageForAccount),
    listThreads: ask(IPC.listThreads),
    getThreadMessages: ask(IPC.getThreadMessages),
    search: ask(IPC.search),
    folderCounts: ask(IPC.folderCounts),
    folderCountsForAccount: ask(IPC.folderCountsForAccount),
    foldersForAccount: ask(IPC.foldersForAccount),
    countThreads: ask(IPC.countThreads),
    getThread: ask(IPC.getThread),
    folderDiscoveryForAccount: ask(IPC.folderDiscoveryForAccount),
    viewCountsForAccount: ask(IPC.viewCountsForAccount),
    threadIdsMatching: ask(IPC.threadIdsMatching),
    threadRefs: ask(IPC.threadRefs),
    listUnfiledSends: ask(IPC.listUnfiledSends),
    listSnoozed: ask(IPC.listSnoozed),
    listLabelCatalog: ask(IPC.listLabelCatalog),
    ensureThreadBodies: ask(IPC.ensureThreadBodies),
    contacts: ask(IPC.contacts),
    recipients: ask(IPC.recipients),

    // What crosses is the command that the gate hands back, not the caller's own. A refused one,
    // such as a task with the op 'send_draft', is answered here with the gate's `ack`, and the
    // main process never hears of it.
    async executeTask(command: ExecuteTaskCommand): Promise<ExecuteTaskAck> {
      const decision = gateExecuteTask(command);
      return decision.forward ? ask(IPC.executeTask)(decision.command) : decision.ack;
    },
    // Gated like `executeTask`, so that this channel can't serve for other commands:
    // 'list_threads' is answered here with the gate's result.
    async mailboxSettings(command: MailboxSettingsCommand): Promise<MailboxSettingsResult> {
      const decision = gateMailboxSettings(command);
      return decision.forward ? ask(IPC.mailboxSettings)(decision.command) : decision.result;
    },
    onEngineEvent: listen(IPC.engineEvent),
    engineRestart: ask(IPC.engineRestart),
    listOfflineOps: ask(IPC.offlineOpsList),
    dismissOfflineOp: ask(IPC.offlineOpsDismiss),
    accountRoutes: ask(IPC.accountRoutes),
    // The callback is wrapped so that it gets no argument. It learns only that something changed
    // and has to ask `accountRoutes` for the new state.
    onAccountRoutesChanged: (callback: () => void) => listen(IPC.accountRoutesChanged)(() => callback()),

    platformListThreads: ask(PLATFORM_READ_IPC.platformListThreads),
    platformGetThreadMessages: ask(PLATFORM_READ_IPC.platformGetThreadMessages),
    platformTriage: ask(PLATFORM_READ_IPC.platformTriage),
    platformCalendar: ask(PLATFORM_READ_IPC.platformCalendar),
    platformDownloadAttachment: ask(PLATFORM_READ_IPC.platformDownloadAttachment),
    platformRequestSend: ask(PLATFORM_READ_IPC.platformRequestSend),
    platformOpenAttachment: ask(PLATFORM_READ_IPC.platformOpenAttachment),
    platformSend: ask(IPC.platformSend),

    outboxEnqueue: ask(IPC.outboxEnqueue),
    outboxList: ask(IPC.outboxList),
    outboxUnreadable: ask(IPC.outboxUnreadable),
    outboxUpdateStatus: ask(IPC.outboxUpdateStatus),
    outboxRemove: ask(IPC.outboxRemove),
    scheduleSend: ask(IPC.scheduleSend),
    rescheduleSend: ask(IPC.scheduledSendReschedule),
    listScheduledSends: ask(IPC.scheduledSendsList),
    cancelScheduledSend: ask(IPC.scheduledSendCancel),
    confirmResendSend: ask(IPC.resolveSendConfirm),
    resolveSend: ask(IPC.resolveSend),

    getConnectorConfig: ask(IPC.getConnectorConfig),
    connectorFetch: ask(IPC.connectorFetch),
    confirmConnectedAction: ask(IPC.confirmConnectedAction),
    commitConnectedAction: ask(IPC.commitConnectedAction),
    documentOpened: ask(IPC.documentOpened),
    keepConversation: ask(IPC.keepConversation),
    keptConversation: ask(IPC.keptConversation),

    printMessage: ask(MESSAGE_EXPORT_IPC.print),
    printMessageToPdf: ask(MESSAGE_EXPORT_IPC.printToPdf),
    saveMessageAsEml: ask(MESSAGE_EXPORT_IPC.saveAsEml),
    saveMessageAttachment: ask(MESSAGE_EXPORT_IPC.saveAttachment),
    saveAllMessageAttachments: ask(MESSAGE_EXPORT_IPC.saveAllAttachments),
    fetchRawMessage: ask(MESSAGE_EXPORT_RAW_IPC),
    listAttachments: ask(IPC.exportListAttachments),
    engineDownloadAttachment: ask(IPC.engineDownloadAttachment),
    fetchAttachmentContent: ask(IPC.fetchAttachmentContent),
    // Without these no row offers to be dragged out of the window.
    ...(read(IPC.canDragAttachments) === true && {
      startAttachmentDrag: ask(IPC.startAttachmentDrag),
      endAttachmentDrag: ask(IPC.endAttachmentDrag),
    }),
    fetchRemoteImage: ask(IPC.fetchRemoteImage),
    unsubscribePostOneClick: ask(IPC.unsubscribeOneClickPost),
  });

  const settings = Object.freeze({
    getAll: ask(IPC.settingsGetAll),
    set: ask(IPC.settingsSet),
    // Carries no values; a listener reads them again with `getAll`.
    onChanged: (callback: () => void) => listen(IPC.settingsChanged)(() => callback()),
    getAppInfo: ask(IPC.settingsGetAppInfo),
    pruneIdentities: ask(IPC.settingsPruneIdentities),
    clearCrashReports: ask(IPC.clearCrashReports),
    eraseLocalMailData: ask(IPC.eraseLocalMailData),
    appearance: Object.freeze({
      setMotionPreference: ask(IPC.setMotionPreference),
      setDirection: ask(IPC.setDirection),
    }),
    semanticSearch: Object.freeze({
      getStatus: ask(IPC.semanticSearchStatus),
      enable: ask(IPC.semanticSearchEnable),
      disable: ask(IPC.semanticSearchDisable),
    }),
    crashReporting: Object.freeze({
      getState: ask(IPC.crashReportingGetState),
      // Being async, it reports a wrong value as a rejection and not as an exception at the call.
      async setOptIn(optIn: boolean): Promise<CrashReportingState> {
        // Refuses instead of reading the value as false, as `setDefaultMailClient` does. Otherwise
        // 'yes' would cross as a choice against reporting that nobody made.
        if (typeof optIn !== 'boolean') throw new TypeError('setOptIn takes true or false');
        return ask(IPC.crashReportingSetOptIn)(optIn);
      },
    }),
    domainSend: Object.freeze({
      getStatus: ask(IPC.domainSendStatus),
      setKey: ask(IPC.domainSendSetKey),
      removeKey: ask(IPC.domainSendRemoveKey),
      send: ask(IPC.domainSendCompose),
    }),
    agentAccess: Object.freeze({
      isEncryptionAvailable: ask(IPC.agentAccessEncryptionAvailable),
      getStatus: ask(IPC.agentAccessStatus),
      enable: ask(IPC.agentAccessEnable),
      disable: ask(IPC.agentAccessDisable),
      regenerateToken: ask(IPC.agentAccessRegenerate),
      setPort: ask(IPC.agentAccessSetPort),
      getAuditLog: ask(IPC.agentAccessAuditLog),
      beginNewLog: ask(IPC.agentAccessNewLog),
    }),
  });

  // A key added or removed at this level must change in `TAVREN_BRIDGE_ROOT_KEYS` as well, and the
  // test also holds the count at 21.
  return Object.freeze({
    platform: transport.platform,

    // Wrapped in a function so that every call reads anew; a value read here once would go stale
    // with the next change of theme.
    getAppearanceSync: () => read(IPC.getAppearanceSync),
    setThemePreference: ask(IPC.setThemePreference),
    setDensity: ask(IPC.setDensity),
    onAppearanceChanged: listen(IPC.appearanceChanged),
    getActiveView: ask(IPC.getActiveView),
    setActiveView: ask(IPC.setActiveView),
    openExternal: ask(IPC.openExternal),

    confirmIntent: ask(IPC.confirmIntent),
    // The gate only decides: an allowed request crosses as it came. One with an empty
    // `intentToken` gets its result here and sends nothing.
    async sendDraft(request: SendDraftRequest): Promise<SendDraftResult> {
      const decision = preloadSendGate(request);
      return decision.forward ? ask(IPC.sendDraft)(request) : decision.result;
    },

    accounts,
    auth: buildAuthBridge(transport),
    calendar,
    claude: buildClaudeBridge(transport),
    compose,
    live,
    settings,
    export: Object.freeze({
      startMbox: ask(IPC.exportMbox),
      onProgress: listen(IPC.exportProgress),
      getFilesBeingSaved: ask(IPC.getFilesBeingSaved),
      onFilesBeingSaved: listen(IPC.filesBeingSaved),
    }),
    notifications: Object.freeze({
      getAll: ask(IPC.notificationsGetAll),
      set: ask(IPC.notificationsSet),
      setAccountLevel: ask(IPC.notificationsSetAccountLevel),
      remind: ask(IPC.notificationsRemind),
      // Served by the relay made at the top, so subscribing opens no further channel.
      onMailNavigate: (callback: (payload: MailNavigatePayload) => void) => mailNavigate.subscribe(callback),
    }),
    mail: Object.freeze({
      /** Tells the main process which threads are muted and which senders matter, as this device's page keeps them. */
      syncViewPrefs(accountId: string, mutedThreadIds: string[], vipSenders: string[]): void {
        // Without an account the preferences would belong to nobody, so nothing is sent.
        if (!isNonEmptyText(accountId)) return;
        // The lists are cleaned before they cross. `['t', 7, null]` becomes `['t']`, and a plain
        // 'v' in place of a list becomes an empty one.
        tell(IPC.mailViewPrefsSync, {
          accountId,
          mutedThreadIds: textsOf(mutedThreadIds),
          vipSenders: textsOf(vipSenders),
        });
      },
    }),
    diag: Object.freeze({
      // Snapshots and overlay posts share one channel, and the page does not wait for either to
      // arrive.
      uiState: (post: UiStateSnapshot | UiOverlayPost): void => tell(IPC.diagUiState, post),
    }),
  });
}
