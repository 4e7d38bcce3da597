/**
 * Every channel between pages and the main process, with what it carries. Bridge members and the handlers that
 * answer them compile against the same line here; `unknown` stands where a feature has not brought its records yet.
 */
import type { AccountConfig, AccountId } from '../src/engine/accounts.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import type { MessageModel, ThreadHeader } from '../src/engine/mail.ts';
import type { AgentAccessLiveStatus, AgentAuditLogResult, AgentAuditQuery, AgentTokenResult } from './agentAccess.ts';
import type {
  AccountsListResult,
  AddAccountResult,
  BrokeredMigrationListResult,
  BrokeredMigrationRunResult,
  CancelImportResult,
  ConnectableProvider,
  ConnectProviderOptions,
  ConnectProviderResult,
  ConnectStandaloneResult,
  DisplayNameOverrides,
  ImportSourceSelection,
  RemoveAccountResult,
  SetSignInsAsideResult,
  SignInObstacle,
  StandaloneConnectInput,
  StandaloneReconsentInput,
  StartImportResult,
  SyncNowResult,
  TestAccountResult,
  OAuthProvider,
} from './accounts.ts';
import type {
  Density,
  MotionPreference,
  ResolvedAppearance,
  TextDirection,
  ThemeMode,
  ViewKind,
} from './appearance.ts';
import type {
  AttachmentContentRequest,
  AttachmentContentResult,
  OpenAttachmentRequest,
  OpenAttachmentResult,
} from './attachments.ts';
import type {
  AuthState,
  ChatHandshake,
  ChatMailContext,
  LinkAwaitResult,
  LinkBeginResult,
  RememberState,
  TavrenLoginResult,
  TavrenSessionLapse,
} from './auth.ts';
import type { DocumentOpenedPayload, KeptConversation, KeptConversationResult } from './assistant.ts';
import type {
  CommitConnectedActionRequest,
  CommitConnectedActionResult,
  ConfirmConnectedActionRequest,
  ConfirmConnectedActionResponse,
} from '../src/connector/actions.ts';
import type { ConnectorProxyResult, ConnectorRuntimeConfig } from '../src/connector/runtimeConfig.ts';
import type {
  ClaudeAccountStatus,
  ClaudeAiRequest,
  ClaudeAiResult,
  ClaudeSetTokenRequest,
  ClaudeSetTokenResult,
} from './claude.ts';
import type { ComposerDraftSnapshot } from '../src/shared/compose/draftSnapshot.ts';
import type {
  ComposerPopoutOpenResult,
  DraftNews,
  KeepDraftResult,
  KeptDraftsResult,
  MailtoComposeSeed,
  MailtoDefaultClientState,
  PickAttachmentResult,
  SavedDraftRequest,
  SavedDraftResult,
  StagedMessageFile,
  StageMessageFilesRequest,
} from './compose.ts';
import type {
  ContactsListResult,
  ContactsRequest,
  RecipientSuggestRequest,
  RecipientSuggestResult,
} from './contacts.ts';
import type {
  AttachmentIndexResult,
  ExportConversation,
  ExportMessage,
  FetchRawMessageRequest,
  FetchRawResult,
  ListAttachmentsRequest,
  FilesBeingSaved,
  MboxExportProgress,
  MboxExportResult,
  PrintMessageResult,
  SaveAllAttachmentsResult,
  SaveAllMessageAttachmentsRequest,
  SaveAsEmlResult,
  SaveAttachmentResult,
  SaveMessageAttachmentRequest,
  StartAttachmentDragRequest,
  StartAttachmentDragResult,
} from './export.ts';
import type { ExecuteTaskAck, ExecuteTaskCommand, MailboxSettingsCommand, MailboxSettingsResult } from './gates.ts';
import type { UiOverlayPost, UiStateSnapshot } from './diagnostics.ts';
import type { MenuActionPayload } from './menu.ts';
import type { EventReminder, MailNavigatePayload, NotificationLevel, NotificationPrefs } from './notifications.ts';
import type {
  AccountFolderCounts,
  AccountRoutes,
  CountThreadsRequest,
  DismissOfflineOpResult,
  EnsureThreadBodiesResult,
  FolderCounts,
  FolderDiscoveryMeta,
  FolderTreeNode,
  InitialThreadPage,
  LabelCatalogResult,
  ListOfflineOpsResult,
  ListThreadsRequest,
  ListUnfiledSendsResult,
  LiveHybridSearchResult,
  SearchRequest,
  SnoozedEntry,
  ThreadIdsMatchingRequest,
  ThreadIdsMatchingResult,
  ThreadRefs,
  ThreadRefsRequest,
  ViewCounts,
} from './reader.ts';
import type {
  CancelScheduledSendResult,
  EnqueueOutboxInput,
  KeepPendingSendResult,
  ListScheduledSendsResult,
  OutboxEnqueueResult,
  OutboxItem,
  PendingSendRecord,
  PendingSendsResult,
  RescheduleSendRequest,
  RescheduleSendResult,
  ResendConfirmResult,
  ResolveSendRequest,
  ResolveSendResult,
  ScheduleSendRequest,
  ScheduleSendResult,
  UpdateOutboxStatusInput,
} from './outbox.ts';
import type {
  AddCalendarAccountRequest,
  CalendarAccountAnswer,
  CalendarAccountsAnswer,
  CalendarChangeAnswer,
  CalendarPeriod,
  CreateEventRequest,
  DeleteEventRequest,
  LocalEventsAnswer,
  PlatformCalendarAnswer,
  RemoveCalendarAnswer,
  RsvpRequest,
  UpdateEventRequest,
} from './calendar.ts';
import type {
  PlatformFileRequest,
  PlatformListThreadsRequest,
  PlatformRequestPermissionsRequest,
  PlatformRequestPermissionsResult,
  PlatformSendResult,
  PlatformThreadMessagesRequest,
  PlatformThreadPage,
  PlatformTriageRequest,
  PlatformTriageResult,
} from './cloud.ts';
import type {
  DomainSendComposeRequest,
  DomainSendComposeResult,
  DomainSendKeyAnswer,
  DomainSendRemovalAnswer,
  DomainSendStatus,
} from './domainSend.ts';
import type { FetchRemoteImageResult, UnsubscribeOneClickResult } from './remote.ts';
import type { ConfirmIntentRequest, ConfirmIntentResponse, SendDraftRequest, SendDraftResult } from './sending.ts';
import type {
  AppInfo,
  CrashReportingState,
  SemanticSearchState,
  SettingsPatch,
  EraseAnswer,
  SettingsSetResult,
  SettingsState,
} from './settings.ts';

/**
 * `as const` keeps each value as its literal string instead of plain `string`. The contracts below
 * need that, because an interface takes a computed key only when its type is a literal. The two
 * lapse entries differ in direction: `tavrenSessionLapse` is asked by a page and sits in
 * `AuthCalls`, while `tavrenSessionLapseEvent` is pushed and sits in `PushContract`.
 */
export const AUTH_IPC = {
  tavrenAuthState: 'tavren:authState',
  tavrenLogin: 'tavren:login',
  tavrenLogout: 'tavren:logout',
  tavrenChat: 'tavren:chat',
  tavrenChatEnd: 'tavren:chat:end',
  tavrenLinkBegin: 'tavren:link:begin',
  tavrenLinkAwait: 'tavren:link:await',
  tavrenLinkCancel: 'tavren:link:cancel',
  tavrenRememberState: 'tavren:remember:state',
  tavrenRememberForget: 'tavren:remember:forget',
  tavrenSessionLapse: 'tavren:session:lapse',
  tavrenSessionLapseEvent: 'tavren:session:lapse:event',
} as const;

/**
 * All four are requests and are typed in `AssistantCalls`, next to the connector's channels.
 */
export const CLAUDE_IPC = {
  claudeSetToken: 'tavren:claude:set-token',
  claudeClearToken: 'tavren:claude:clear-token',
  claudeGetStatus: 'tavren:claude:get-status',
  claudeAiComplete: 'tavren:claude:ai-complete',
} as const;

/**
 * Holds only what a page may ask, both typed in `ComposeCalls`. The push that opens a composer is
 * left out here and added in `MAILTO_CHANNELS`, which spreads this object so that the shared
 * strings are written once.
 */
export const MAILTO_IPC = {
  getDefaultClient: 'tavren:mailto:get-default-client',
  setDefaultClient: 'tavren:mailto:set-default-client',
} as const;

/** The same for the main process, which also opens composers. */
export const MAILTO_CHANNELS = { openCompose: 'tavren:compose:open', ...MAILTO_IPC } as const;

/**
 * A `const` with a plain string already has that literal as its type, so this one can serve as a
 * key in `ComposeCalls` without `as const`.
 */
export const COMPOSE_OPEN_POPOUT_CHANNEL = 'tavren:compose:open-popout';
/**
 * A push: it is a key of `PushContract` only, so a page can listen for it but `ask` does not
 * accept it.
 */
export const MENU_ACTION_CHANNEL = 'tavren:menu:action';

/**
 * Not all of these only read: triage and the permission request are here too. The key
 * `platformRequestSend` stands for the channel `platform-request-permissions`, and its records are
 * those of a permission request. The send itself is `IPC.platformSend`, typed in `SendingCalls`.
 */
export const PLATFORM_READ_IPC = {
  platformListThreads: 'tavren:live:platformListThreads',
  platformGetThreadMessages: 'tavren:live:platformGetThreadMessages',
  platformTriage: 'tavren:live:platform-triage',
  platformDownloadAttachment: 'tavren:live:platform-download-attachment',
  platformRequestSend: 'tavren:live:platform-request-permissions',
  platformOpenAttachment: 'tavren:live:platform-open-attachment',
  platformCalendar: 'tavren:live:platform-calendar',
} as const;

/**
 * These work on what the page hands over, a message, a conversation or a request for attachments.
 * The export to mbox and its progress have their channels in `IPC`.
 */
export const MESSAGE_EXPORT_IPC = {
  print: 'tavren:message:print',
  printToPdf: 'tavren:message:print-to-pdf',
  saveAsEml: 'tavren:message:save-as-eml',
  saveAttachment: 'tavren:message:save-attachment',
  saveAllAttachments: 'tavren:message:save-all-attachments',
} as const;

/**
 * It lacks the `tavren:` prefix that most channels carry. Both ends meet by the exact string, so
 * use the constant and do not build names from a prefix.
 */
export const MESSAGE_EXPORT_RAW_IPC = 'message-export:raw';

/** On these, calendars are changed. */
export const CALENDAR_WRITE_CHANNELS = {
  listAccounts: 'tavren:calendar:list-accounts',
  setWriteEnabled: 'tavren:calendar:set-write-enabled',
  createEvent: 'tavren:calendar:create-event',
  updateEvent: 'tavren:calendar:update-event',
  deleteEvent: 'tavren:calendar:delete-event',
  rsvp: 'tavren:calendar:rsvp',
} as const;

/**
 * Spreading the write channels gives them the same literal types under both constants, so
 * `CalendarCalls` can be keyed through this object and still type a call made with
 * `CALENDAR_WRITE_CHANNELS`. An entry added below the spread with a key that is already in it
 * would silently replace that one.
 */
export const CALENDAR_IPC = {
  ...CALENDAR_WRITE_CHANNELS,
  addAccount: 'tavren:calendar:add-account',
  removeAccount: 'tavren:calendar:remove-account',
  listLocalEvents: 'tavren:calendar:list-local-events',
  askServers: 'tavren:calendar:ask-servers',
} as const;

/**
 * Requests, pushes, one-way messages and snapshots stand here side by side, and the object does
 * not tell them apart. What decides is the contract that lists the channel: `setDensity` is in
 * `ChannelContract`, `appearanceChanged` in `PushContract`, `mailViewPrefsSync` in
 * `MessageContract` and `getAppearanceSync` in `SnapshotContract`. A new entry cannot be used
 * through the typed calls until it has a line in one of them, and its string must differ from
 * every other channel's.
 */
export const IPC = {
  domainSendStatus: 'tavren:settings:domain-send:status',
  domainSendSetKey: 'tavren:settings:domain-send:set-key',
  domainSendRemoveKey: 'tavren:settings:domain-send:remove-key',
  domainSendCompose: 'tavren:settings:domain-send:compose',

  agentAccessStatus: 'tavren:settings:agent-access:status',
  agentAccessEncryptionAvailable: 'tavren:settings:agent-access:encryption-available',
  agentAccessEnable: 'tavren:settings:agent-access:enable',
  agentAccessDisable: 'tavren:settings:agent-access:disable',
  agentAccessRegenerate: 'tavren:settings:agent-access:regenerate',
  agentAccessSetPort: 'tavren:settings:agent-access:set-port',
  agentAccessAuditLog: 'tavren:settings:agent-access:audit-log',
  agentAccessNewLog: 'tavren:settings:agent-access:new-log',

  getAppearanceSync: 'tavren:get-theme-sync',
  setThemePreference: 'tavren:set-theme-preference',
  setDensity: 'tavren:set-density',
  appearanceChanged: 'tavren:appearance-changed',
  getActiveView: 'tavren:get-active-view',
  setActiveView: 'tavren:set-active-view',
  getConnectorConfig: 'tavren:live:get-connector-config',
  connectorFetch: 'tavren:live:connector-fetch',
  documentOpened: 'tavren:live:document-opened',
  keepConversation: 'tavren:chat:keep-conversation',
  keptConversation: 'tavren:chat:kept-conversation',
  confirmConnectedAction: 'tavren:live:confirm-connected-action',
  commitConnectedAction: 'tavren:live:commit-connected-action',
  confirmIntent: 'tavren:confirm-intent',
  sendDraft: 'tavren:send-draft',
  platformSend: 'tavren:live:platform-send',
  openExternal: 'tavren:open-external',
  exportMbox: 'tavren:export:mbox',
  exportProgress: 'tavren:export:progress',
  filesBeingSaved: 'tavren:export:files-being-saved',
  getFilesBeingSaved: 'tavren:export:get-files-being-saved',
  exportListAttachments: 'tavren:export:list-attachments',

  getInitialPage: 'tavren:live:get-initial-page',
  getInitialPageForAccount: 'tavren:live:get-initial-page-for-account',
  listThreads: 'tavren:live:list-threads',
  getThreadMessages: 'tavren:live:get-thread-messages',
  search: 'tavren:live:search',
  folderCounts: 'tavren:live:folder-counts',
  folderCountsForAccount: 'tavren:live:folder-counts-for-account',
  foldersForAccount: 'tavren:live:folders-for-account',
  countThreads: 'tavren:live:count-threads',
  getThread: 'tavren:live:get-thread',
  folderDiscoveryForAccount: 'tavren:live:folder-discovery-for-account',
  viewCountsForAccount: 'tavren:live:view-counts-for-account',
  threadIdsMatching: 'tavren:live:thread-ids-matching',
  threadRefs: 'tavren:live:thread-refs',
  listUnfiledSends: 'tavren:live:list-unfiled-sends',
  listSnoozed: 'tavren:live:list-snoozed',
  listLabelCatalog: 'tavren:live:list-label-catalog',
  ensureThreadBodies: 'tavren:live:ensure-thread-bodies',
  contacts: 'tavren:live:contacts',
  recipients: 'tavren:live:recipients',

  executeTask: 'tavren:live:execute-task',
  mailboxSettings: 'tavren:live:mailbox-settings',
  engineEvent: 'tavren:engine-event',
  engineRestart: 'tavren:live:engine-restart',
  offlineOpsList: 'tavren:live:offline-ops-list',
  offlineOpsDismiss: 'tavren:live:offline-ops-dismiss',
  accountRoutes: 'tavren:live:account-routes',
  accountRoutesChanged: 'tavren:live:account-routes-changed',

  outboxEnqueue: 'tavren:live:outbox-enqueue',
  outboxList: 'tavren:live:outbox-list',
  outboxUnreadable: 'tavren:live:outbox-unreadable',
  outboxUpdateStatus: 'tavren:live:outbox-update-status',
  outboxRemove: 'tavren:live:outbox-remove',
  scheduleSend: 'tavren:live:schedule-send',
  scheduledSendReschedule: 'tavren:live:scheduled-send-reschedule',
  scheduledSendsList: 'tavren:live:scheduled-sends-list',
  scheduledSendCancel: 'tavren:live:scheduled-send-cancel',
  resolveSendConfirm: 'tavren:live:resolve-send-confirm',
  resolveSend: 'tavren:live:resolve-send',

  engineDownloadAttachment: 'tavren:live:engine-download-attachment',
  fetchAttachmentContent: 'tavren:live:fetch-attachment-content',
  canDragAttachments: 'tavren:live:can-drag-attachments',
  startAttachmentDrag: 'tavren:live:start-attachment-drag',
  endAttachmentDrag: 'tavren:live:end-attachment-drag',
  fetchRemoteImage: 'tavren:live:fetch-remote-image',
  unsubscribeOneClickPost: 'tavren:unsubscribe:one-click-post',

  accountsList: 'tavren:accounts:list',
  accountsAdd: 'tavren:accounts:add',
  accountsUpdate: 'tavren:accounts:update',
  accountsTest: 'tavren:accounts:test',
  accountsRemove: 'tavren:accounts:remove',
  accountsConnectProvider: 'tavren:accounts:connect-provider',
  accountsConnectStandalone: 'tavren:accounts:connect-standalone',
  accountsStandaloneConfigured: 'tavren:accounts:standalone-configured',
  accountsMigrationList: 'tavren:accounts:migration-list',
  accountsMigrationRun: 'tavren:accounts:migration-run',
  accountsMigrationDecline: 'tavren:accounts:migration-decline',
  accountsSignInObstacle: 'tavren:accounts:sign-in-obstacle',
  accountsSetSignInsAside: 'tavren:accounts:set-sign-ins-aside',
  accountsSyncNow: 'tavren:accounts:sync-now',
  accountsPickImportSource: 'tavren:accounts:pick-import-source',
  accountsStartImport: 'tavren:accounts:start-import',
  accountsCancelImport: 'tavren:accounts:cancel-import',
  accountsImportedIntoCloud: 'tavren:accounts:imported-into-cloud',
  accountsGetDisplayNameOverrides: 'tavren:accounts:get-display-name-overrides',
  accountsSetDisplayName: 'tavren:accounts:set-display-name',

  composePickAttachment: 'tavren:compose:pick-attachment',
  composeStageFile: 'tavren:compose:stage-file',
  composeStageMessageFiles: 'tavren:compose:stage-message-files',
  composeStagedPicture: 'tavren:compose:staged-picture',
  composeKeepDraft: 'tavren:compose:keep-draft',
  composeKeptDrafts: 'tavren:compose:kept-drafts',
  composeForgetDraft: 'tavren:compose:forget-draft',
  composeReadSavedDraft: 'tavren:compose:read-saved-draft',
  composeDraftNews: 'tavren:compose:draft-news',
  composeKeepPendingSend: 'tavren:compose:keep-pending-send',
  composePendingSends: 'tavren:compose:pending-sends',
  composeForgetPendingSend: 'tavren:compose:forget-pending-send',

  settingsGetAll: 'tavren:settings:get-all',
  settingsSet: 'tavren:settings:set',
  settingsChanged: 'tavren:settings:changed',
  settingsGetAppInfo: 'tavren:settings:get-app-info',
  settingsPruneIdentities: 'tavren:settings:prune-identities',
  eraseLocalMailData: 'tavren:settings:erase-local-mail',
  semanticSearchStatus: 'tavren:settings:semantic-search:status',
  semanticSearchEnable: 'tavren:settings:semantic-search:enable',
  semanticSearchDisable: 'tavren:settings:semantic-search:disable',
  clearCrashReports: 'tavren:diagnostics:clear-crashes',
  crashReportingGetState: 'crashReporting:getState',
  crashReportingSetOptIn: 'crashReporting:setOptIn',
  setMotionPreference: 'tavren:settings:set-motion-preference',
  setDirection: 'tavren:settings:set-direction',

  notificationsGetAll: 'tavren:notifications:get-all',
  notificationsSet: 'tavren:notifications:set',
  notificationsSetAccountLevel: 'tavren:notifications:set-account-level',
  notificationsRemind: 'tavren:notifications:remind',
  mailNavigate: 'tavren:mail:navigate',
  mailViewPrefsSync: 'tavren:mail:viewPrefsSync',
  diagUiState: 'tavren:diag:ui-state',
} as const;

/**
 * Exists for the compiler alone; no such object is ever built. `ArgumentsOf` and `AnswerOf` take
 * the two members out again, one for the caller's parameters and one for what the promise brings.
 */
interface Call<Arguments extends unknown[], Answer> {
  /**
   * A tuple, so that it can be spread into rest parameters. Its labels only name the parameters
   * for the reader; order, number and types are what the compiler checks.
   */
  arguments: Arguments;
  /**
   * The settled value without its promise. `ask` wraps it in one, and a handler may return it
   * either way.
   */
  answer: Answer;
}

/**
 * The four setters answer with the whole `ResolvedAppearance`, the same record that
 * `appearanceChanged` pushes and `getAppearanceSync` gives, so a page can apply all three in one
 * way.
 */
interface AppearanceCalls {
  [IPC.setThemePreference]: Call<[mode: ThemeMode], ResolvedAppearance>;
  [IPC.setDensity]: Call<[density: Density], ResolvedAppearance>;
  [IPC.setMotionPreference]: Call<[motion: MotionPreference], ResolvedAppearance>;
  [IPC.setDirection]: Call<[direction: TextDirection], ResolvedAppearance>;
  /**
   * The answer has no null for an account without a stored view, and the caller brings the view to
   * fall back on.
   */
  [IPC.getActiveView]: Call<[accountId: AccountId, fallback: ViewKind], ViewKind>;
  [IPC.setActiveView]: Call<[accountId: AccountId, view: ViewKind], void>;
}

/**
 * Sending now, sending later and the outbox. The calls that change the outbox do not all answer
 * alike: adding gives a result of its own, while updating and removing give a list of items.
 */
interface SendingCalls {
  [IPC.confirmIntent]: Call<[request: ConfirmIntentRequest], ConfirmIntentResponse>;
  [IPC.sendDraft]: Call<[request: SendDraftRequest], SendDraftResult>;
  /**
   * `object` accepts any record and refuses only primitives such as a string or a number, so the
   * compiler does not check the fields here. The handler learns them only by parsing.
   */
  [IPC.platformSend]: Call<[request: object], PlatformSendResult>;
  [IPC.outboxEnqueue]: Call<[item: EnqueueOutboxInput], OutboxEnqueueResult>;
  /** The newest first, as in the answers below. Rejects when the outbox cannot be read. */
  [IPC.outboxList]: Call<[], OutboxItem[]>;
  /** How many records there nobody can read. They are kept. */
  [IPC.outboxUnreadable]: Call<[], number>;
  /**
   * Answers with a list and not just the changed item, so a page can replace what it shows instead
   * of patching it.
   */
  [IPC.outboxUpdateStatus]: Call<[input: UpdateOutboxStatusInput], OutboxItem[]>;
  [IPC.outboxRemove]: Call<[id: string], OutboxItem[]>;
  [IPC.scheduleSend]: Call<[request: ScheduleSendRequest], ScheduleSendResult>;
  [IPC.scheduledSendReschedule]: Call<[request: RescheduleSendRequest], RescheduleSendResult>;
  [IPC.scheduledSendsList]: Call<[], ListScheduledSendsResult>;
  /**
   * Account and draft are two separate arguments here, the account first. `resolveSendConfirm`
   * takes the same pair as one object, so the two calls are not written alike.
   */
  [IPC.scheduledSendCancel]: Call<[accountId: AccountId, draftId: string], CancelScheduledSendResult>;
  [IPC.resolveSendConfirm]: Call<[request: { accountId: AccountId; draftId: string }], ResendConfirmResult>;
  [IPC.resolveSend]: Call<[request: ResolveSendRequest], ResolveSendResult>;
}

/**
 * Where an answer is a plain list, a number or a record or null, it has no field for a failure. An
 * empty list or null is then an ordinary answer, and a failure can be told only by rejecting the
 * promise.
 */
interface ReaderCalls {
  /**
   * Null is a different answer from a page without threads, so test for it before reading any
   * field.
   */
  [IPC.getInitialPage]: Call<[], InitialThreadPage | null>;
  [IPC.getInitialPageForAccount]: Call<[accountId: AccountId], InitialThreadPage | null>;
  [IPC.listThreads]: Call<[request: ListThreadsRequest], ThreadHeader[]>;
  /**
   * Takes the bare thread id with no account. The platform's counterpart in `CloudCalls` takes a
   * request object but answers with the same `MessageModel` list, so both can be shown by the same
   * code.
   */
  [IPC.getThreadMessages]: Call<[threadId: string], MessageModel[]>;
  [IPC.search]: Call<[request: SearchRequest], LiveHybridSearchResult>;
  /**
   * Asks without naming an account and answers in `FolderCounts`. The call for one account answers
   * in `AccountFolderCounts`, which is another type, so their results are not interchangeable.
   */
  [IPC.folderCounts]: Call<[], FolderCounts[]>;
  [IPC.folderCountsForAccount]: Call<[accountId: AccountId], AccountFolderCounts[]>;
  [IPC.foldersForAccount]: Call<[accountId: AccountId], FolderTreeNode[]>;
  [IPC.countThreads]: Call<[request: CountThreadsRequest], number>;
  /**
   * The account may be left out, which leaves the thread id alone to find the header. Null stands
   * for no header.
   */
  [IPC.getThread]: Call<[request: { threadId: string; accountId?: AccountId }], ThreadHeader | null>;
  [IPC.folderDiscoveryForAccount]: Call<[accountId: AccountId], FolderDiscoveryMeta | null>;
  [IPC.viewCountsForAccount]: Call<[accountId: AccountId], ViewCounts[]>;
  [IPC.threadIdsMatching]: Call<[request: ThreadIdsMatchingRequest], ThreadIdsMatchingResult>;
  [IPC.threadRefs]: Call<[request: ThreadRefsRequest], ThreadRefs[]>;
  [IPC.listUnfiledSends]: Call<[], ListUnfiledSendsResult>;
  [IPC.listSnoozed]: Call<[accountId: AccountId], SnoozedEntry[]>;
  [IPC.listLabelCatalog]: Call<[accountId: AccountId], LabelCatalogResult>;
  [IPC.ensureThreadBodies]: Call<[threadId: string], EnsureThreadBodiesResult>;
  [IPC.contacts]: Call<[request: ContactsRequest], ContactsListResult>;
  [IPC.recipients]: Call<[request: RecipientSuggestRequest], RecipientSuggestResult>;
}

/**
 * Work given to the engine, with its upkeep. `engineRestart` answers with nothing, so the caller
 * learns only that the promise settled and whether it was rejected.
 */
interface EngineCalls {
  [IPC.executeTask]: Call<[command: ExecuteTaskCommand], ExecuteTaskAck>;
  [IPC.mailboxSettings]: Call<[command: MailboxSettingsCommand], MailboxSettingsResult>;
  [IPC.engineRestart]: Call<[], void>;
  [IPC.offlineOpsList]: Call<[], ListOfflineOpsResult>;
  /**
   * An operation is named by its account and a number, in this order.
   */
  [IPC.offlineOpsDismiss]: Call<[accountId: AccountId, opId: number], DismissOfflineOpResult>;
  /**
   * The push `accountRoutesChanged` carries no value, so a page that hears it has to ask here
   * again to learn the new routes.
   */
  [IPC.accountRoutes]: Call<[], AccountRoutes>;
}

/**
 * The channels of `PLATFORM_READ_IPC`. Their answers partly reuse the types of the local calls,
 * such as `MessageModel` and `OpenAttachmentResult`, while thread pages and calendar events have
 * shapes of their own.
 */
interface CloudCalls {
  [PLATFORM_READ_IPC.platformListThreads]: Call<[request: PlatformListThreadsRequest], PlatformThreadPage>;
  [PLATFORM_READ_IPC.platformGetThreadMessages]: Call<[request: PlatformThreadMessagesRequest], MessageModel[]>;
  [PLATFORM_READ_IPC.platformTriage]: Call<[request: PlatformTriageRequest], PlatformTriageResult>;
  /**
   * Every field of the period is optional, but the period itself is not: a call without limits
   * passes `{}`. `listLocalEvents` takes the same period yet answers with `CalendarEventWire`, so
   * events from the two need separate handling. A refusal here may also carry `isMissed`.
   */
  [PLATFORM_READ_IPC.platformCalendar]: Call<[request: CalendarPeriod], PlatformCalendarAnswer>;
  /**
   * Downloading and opening take the same request and give the same answer. The compiler therefore
   * cannot notice when one channel is used in place of the other.
   */
  [PLATFORM_READ_IPC.platformDownloadAttachment]: Call<[request: PlatformFileRequest], OpenAttachmentResult>;
  [PLATFORM_READ_IPC.platformRequestSend]: Call<
    [request: PlatformRequestPermissionsRequest],
    PlatformRequestPermissionsResult
  >;
  [PLATFORM_READ_IPC.platformOpenAttachment]: Call<[request: PlatformFileRequest], OpenAttachmentResult>;
}

/**
 * The connector, the kept conversation and the Claude account. The conversation is written with
 * `keepConversation` and read back with `keptConversation`; the two names differ by one letter,
 * but only the first takes an argument.
 */
interface AssistantCalls {
  [IPC.getConnectorConfig]: Call<[], ConnectorRuntimeConfig>;
  /**
   * Both arguments are text, the path first. A caller with a record has to serialise it before the
   * call, since an object does not compile as the body.
   */
  [IPC.connectorFetch]: Call<[path: string, body: string], ConnectorProxyResult>;
  [IPC.confirmConnectedAction]: Call<[request: ConfirmConnectedActionRequest], ConfirmConnectedActionResponse>;
  [IPC.commitConnectedAction]: Call<[request: CommitConnectedActionRequest], CommitConnectedActionResult>;
  [IPC.documentOpened]: Call<[document: DocumentOpenedPayload], void>;
  /** Null forgets it. */
  [IPC.keepConversation]: Call<[conversation: KeptConversation | null], { ok: boolean }>;
  [IPC.keptConversation]: Call<[], KeptConversationResult>;
  [CLAUDE_IPC.claudeSetToken]: Call<[request: ClaudeSetTokenRequest], ClaudeSetTokenResult>;
  /**
   * Answers with the same status as `claudeGetStatus`, so a page need not ask again after
   * clearing.
   */
  [CLAUDE_IPC.claudeClearToken]: Call<[], ClaudeAccountStatus>;
  [CLAUDE_IPC.claudeGetStatus]: Call<[], ClaudeAccountStatus>;
  [CLAUDE_IPC.claudeAiComplete]: Call<[request: ClaudeAiRequest], ClaudeAiResult>;
}

interface MessageCalls {
  /**
   * Printing and printing to PDF accept a whole conversation as well as one message. `saveAsEml`
   * is typed for a single message only.
   */
  [MESSAGE_EXPORT_IPC.print]: Call<[message: ExportMessage | ExportConversation], PrintMessageResult>;
  [MESSAGE_EXPORT_IPC.printToPdf]: Call<[message: ExportMessage | ExportConversation], PrintMessageResult>;
  [MESSAGE_EXPORT_IPC.saveAsEml]: Call<[message: ExportMessage], SaveAsEmlResult>;
  [MESSAGE_EXPORT_IPC.saveAttachment]: Call<[request: SaveMessageAttachmentRequest], SaveAttachmentResult>;
  [MESSAGE_EXPORT_IPC.saveAllAttachments]: Call<[request: SaveAllMessageAttachmentsRequest], SaveAllAttachmentsResult>;
  /**
   * The key is the constant itself and not a member of an object, as this channel stands outside
   * `MESSAGE_EXPORT_IPC`.
   */
  [MESSAGE_EXPORT_RAW_IPC]: Call<[request: FetchRawMessageRequest], FetchRawResult>;
  /**
   * The promise brings only the final result. `MboxExportProgress` comes as a push on
   * `exportProgress`, so a page that wants to show it has to listen before it asks.
   */
  [IPC.exportMbox]: Call<[request: { accountId: AccountId; folder?: string }], MboxExportResult>;
  /**
   * Gives at once what the push `filesBeingSaved` tells later, in the same type. A page should
   * start to listen first and ask afterwards; the other way round, a change between the two steps
   * would go unheard.
   */
  [IPC.getFilesBeingSaved]: Call<[], FilesBeingSaved>;
  [IPC.exportListAttachments]: Call<[request: ListAttachmentsRequest], AttachmentIndexResult>;
  [IPC.engineDownloadAttachment]: Call<[request: OpenAttachmentRequest], OpenAttachmentResult>;
  [IPC.fetchAttachmentContent]: Call<[request: AttachmentContentRequest], AttachmentContentResult>;
  /**
   * Whether a drag can be offered at all is the snapshot `canDragAttachments`, which a page reads
   * without waiting. `endAttachmentDrag` then names the drag by a token and brings no answer.
   */
  [IPC.startAttachmentDrag]: Call<[request: StartAttachmentDragRequest], StartAttachmentDragResult>;
  [IPC.endAttachmentDrag]: Call<[token: string], void>;
  [IPC.fetchRemoteImage]: Call<[url: string], FetchRemoteImageResult>;
  [IPC.unsubscribeOneClickPost]: Call<[url: string], UnsubscribeOneClickResult>;
  /** False for an address that may not leave the application; nothing was opened then. */
  [IPC.openExternal]: Call<[url: string], boolean>;
}

/**
 * Setting up, signing in, moving and importing accounts. Most calls answer with a result type of
 * their own, so look at each answer's type before sharing code between them.
 */
interface AccountsCalls {
  [IPC.accountsList]: Call<[], AccountsListResult>;
  [IPC.accountsAdd]: Call<[config: AccountConfig], AddAccountResult>;
  /**
   * Takes a whole `AccountConfig`, just as adding does, and not a patch: required fields that stay
   * as they were have to be sent too.
   */
  [IPC.accountsUpdate]: Call<[config: AccountConfig], AddAccountResult>;
  [IPC.accountsTest]: Call<[config: AccountConfig], TestAccountResult>;
  [IPC.accountsRemove]: Call<[accountId: AccountId], RemoveAccountResult>;
  /**
   * The options may be left out altogether, since the second element of the tuple is optional.
   */
  [IPC.accountsConnectProvider]: Call<
    [provider: ConnectableProvider, options?: ConnectProviderOptions],
    ConnectProviderResult
  >;
  /** For which providers this build can sign in on this device. */
  [IPC.accountsStandaloneConfigured]: Call<[], Record<OAuthProvider, boolean>>;
  /**
   * One channel serves two inputs, a first connection and a renewed consent. The handler has to
   * tell them apart by their fields.
   */
  [IPC.accountsConnectStandalone]: Call<
    [input: StandaloneConnectInput | StandaloneReconsentInput],
    ConnectStandaloneResult
  >;
  [IPC.accountsMigrationList]: Call<[], BrokeredMigrationListResult>;
  /**
   * The id is the platform's plain string and not an `AccountId`. Declining takes the same id and
   * answers in the same type.
   */
  [IPC.accountsMigrationRun]: Call<[platformId: string], BrokeredMigrationRunResult>;
  [IPC.accountsMigrationDecline]: Call<[platformId: string], BrokeredMigrationRunResult>;
  /**
   * Null means that nothing stands in the way, so it is the good case here and not a failure.
   */
  [IPC.accountsSignInObstacle]: Call<[], SignInObstacle | null>;
  [IPC.accountsSetSignInsAside]: Call<[], SetSignInsAsideResult>;
  [IPC.accountsSyncNow]: Call<[accountId: AccountId], SyncNowResult>;
  /**
   * The argument is either the word `'folder'` or absent; no other kind compiles. The selection
   * can be null, and then there is no source to import from.
   */
  [IPC.accountsPickImportSource]: Call<[kind?: 'folder'], ImportSourceSelection | null>;
  [IPC.accountsStartImport]: Call<[accountId: AccountId, sourcePath: string], StartImportResult>;
  /**
   * The account alone names the import that is to stop.
   */
  [IPC.accountsCancelImport]: Call<[accountId: AccountId], CancelImportResult>;
  /**
   * Null and zero are different answers. Compare with `=== null`, because a plain truth test would
   * treat 0 like null.
   */
  [IPC.accountsImportedIntoCloud]: Call<[], number | null>;
  [IPC.accountsGetDisplayNameOverrides]: Call<[], DisplayNameOverrides>;
  /**
   * Answers with the overrides as a whole, in the same type as the getter, so the page can replace
   * its copy.
   */
  [IPC.accountsSetDisplayName]: Call<[accountId: AccountId, name: string], DisplayNameOverrides>;
}

/**
 * Attachments, kept drafts, pending sends and the mailto setting. Kept drafts and pending sends
 * are separate records, each with its own calls to keep, list and forget, and both are forgotten
 * by draft id: forgetting the one does not ask to forget the other.
 */
interface ComposeCalls {
  /** As they are to be taken in. Null when the user cancelled; a dialog that could not open rejects. */
  [IPC.composePickAttachment]: Call<[], { name: string; mime: string; path: string }[] | null>;
  /** Takes a file by its path where the user chose or dropped it, else by its bytes, once. */
  [IPC.composeStageFile]: Call<
    [file: { name: string; mime: string; path: string } | { name: string; mime: string; bytes: ArrayBuffer }],
    PickAttachmentResult
  >;
  [IPC.composeStageMessageFiles]: Call<[request: StageMessageFilesRequest], StagedMessageFile[]>;
  /** A `data:` address, or null for anything but a plain picture. */
  [IPC.composeStagedPicture]: Call<[sha256: string], string | null>;
  /**
   * Carries the complete snapshot each time, not just what changed since the last call.
   */
  [IPC.composeKeepDraft]: Call<[draft: ComposerDraftSnapshot], KeepDraftResult>;
  [IPC.composeKeptDrafts]: Call<[], KeptDraftsResult>;
  /** `isKept` for one that has no mailbox to lie in: it only goes out of sight. */
  [IPC.composeForgetDraft]: Call<[draftId: string, isKept?: boolean], void>;
  [IPC.composeReadSavedDraft]: Call<[request: SavedDraftRequest], SavedDraftResult>;
  /** Marks a send that begins or goes on in the asking page. */
  [IPC.composeKeepPendingSend]: Call<[record: PendingSendRecord], KeepPendingSendResult>;
  /** Those whose page or program died. */
  [IPC.composePendingSends]: Call<[], PendingSendsResult>;
  [IPC.composeForgetPendingSend]: Call<[draftId: string], void>;
  /**
   * Only the draft's id crosses here, not its contents.
   */
  [COMPOSE_OPEN_POPOUT_CHANNEL]: Call<[draftId: string], ComposerPopoutOpenResult>;
  [MAILTO_IPC.getDefaultClient]: Call<[], MailtoDefaultClientState>;
  [MAILTO_IPC.setDefaultClient]: Call<[preferred: boolean], MailtoDefaultClientState>;
}

/**
 * Sign-in, chat, linking and the lapse of a session. Several answers are just `{ ok: true }`: they
 * have no form for a failure, so one can reach the page only as a rejected promise.
 */
interface AuthCalls {
  [AUTH_IPC.tavrenAuthState]: Call<[], AuthState>;
  /**
   * Address and password are both plain strings, told apart by position alone, so a swap would
   * still compile.
   */
  [AUTH_IPC.tavrenLogin]: Call<[email: string, password: string, remember: boolean], TavrenLoginResult>;
  [AUTH_IPC.tavrenLogout]: Call<[forget: boolean], { ok: true }>;
  /**
   * The mail context may be null but may not be left out: a chat without mail passes `null` as its
   * third argument.
   */
  [AUTH_IPC.tavrenChat]: Call<
    [conversationId: string, text: string, mailContext: ChatMailContext | null],
    ChatHandshake
  >;
  [AUTH_IPC.tavrenChatEnd]: Call<[], { ok: true }>;
  /**
   * Begin, await and cancel take no argument and pass no id between them, so what connects the
   * three calls has to be held by the main process.
   */
  [AUTH_IPC.tavrenLinkBegin]: Call<[], LinkBeginResult>;
  [AUTH_IPC.tavrenLinkAwait]: Call<[], LinkAwaitResult>;
  [AUTH_IPC.tavrenLinkCancel]: Call<[], { ok: true }>;
  [AUTH_IPC.tavrenRememberState]: Call<[], RememberState>;
  [AUTH_IPC.tavrenRememberForget]: Call<[], { ok: true }>;
  /**
   * Gives the lapse that stands at the moment of asking, or null for none. Later changes come as
   * the push `tavrenSessionLapseEvent`, so a page that has just loaded needs both.
   */
  [AUTH_IPC.tavrenSessionLapse]: Call<[], TavrenSessionLapse | null>;
}

/**
 * Settings, crash reports, semantic search, domain sending and agent access. The push
 * `settingsChanged` carries no value; on hearing it, a page reads the new state with
 * `settingsGetAll`.
 */
interface SettingsCalls {
  [IPC.settingsGetAll]: Call<[], SettingsState>;
  /**
   * Takes a patch and answers with a result, unlike `settingsPruneIdentities`, which gives the
   * settings state itself.
   */
  [IPC.settingsSet]: Call<[patch: SettingsPatch], SettingsSetResult>;
  [IPC.settingsGetAppInfo]: Call<[], AppInfo>;
  [IPC.settingsPruneIdentities]: Call<[accountIds: AccountId[], identityAddresses: string[]], SettingsState>;
  /**
   * The two fields keep apart what the count alone cannot say: `{ removed: 0, canceled: false }`
   * went through and found nothing to remove, whereas `canceled: true` means that it was called
   * off.
   */
  [IPC.clearCrashReports]: Call<[], { removed: number; canceled: boolean }>;
  [IPC.eraseLocalMailData]: Call<[], EraseAnswer>;
  [IPC.semanticSearchStatus]: Call<[], SemanticSearchState>;
  [IPC.semanticSearchEnable]: Call<[], SemanticSearchState>;
  [IPC.semanticSearchDisable]: Call<[], SemanticSearchState>;
  [IPC.crashReportingGetState]: Call<[], CrashReportingState>;
  [IPC.crashReportingSetOptIn]: Call<[optIn: boolean], CrashReportingState>;
  [IPC.domainSendStatus]: Call<[], DomainSendStatus>;
  [IPC.domainSendSetKey]: Call<[key: string], DomainSendKeyAnswer>;
  [IPC.domainSendRemoveKey]: Call<[], DomainSendRemovalAnswer>;
  [IPC.domainSendCompose]: Call<[request: DomainSendComposeRequest], DomainSendComposeResult>;
  [IPC.agentAccessStatus]: Call<[], AgentAccessLiveStatus>;
  [IPC.agentAccessEncryptionAvailable]: Call<[], boolean>;
  /**
   * The port may be left out. Enabling and regenerating both answer with `AgentTokenResult`, while
   * disabling answers with the live status.
   */
  [IPC.agentAccessEnable]: Call<[port?: number], AgentTokenResult>;
  [IPC.agentAccessDisable]: Call<[], AgentAccessLiveStatus>;
  [IPC.agentAccessRegenerate]: Call<[], AgentTokenResult>;
  /**
   * A refusal comes as a value and not as a rejection, so the caller has to rule out `ok: false`
   * before it reads the answer as a status.
   */
  [IPC.agentAccessSetPort]: Call<[port: number], AgentAccessLiveStatus | { ok: false; error: string }>;
  [IPC.agentAccessAuditLog]: Call<[query: AgentAuditQuery], AgentAuditLogResult>;
  [IPC.agentAccessNewLog]: Call<[], AgentAccessLiveStatus>;
}

/**
 * Answers here are told apart by `ok`, and `event`, `account` or `reason` can be read only after
 * that test. The four calls that change events also carry `operationId` and `intentToken` from
 * `ConfirmedCalendarChange`; the calls about accounts do not.
 */
interface CalendarCalls {
  [CALENDAR_IPC.listAccounts]: Call<[], CalendarAccountsAnswer>;
  [CALENDAR_IPC.setWriteEnabled]: Call<
    [request: { accountId: AccountId; writeEnabled: boolean }],
    CalendarAccountAnswer
  >;
  [CALENDAR_IPC.createEvent]: Call<[request: CreateEventRequest], CalendarChangeAnswer>;
  /**
   * The `eventId` beside the event is required, though the one inside `event` is optional. The
   * etag of an update lies inside `event`.
   */
  [CALENDAR_IPC.updateEvent]: Call<[request: UpdateEventRequest], CalendarChangeAnswer>;
  /**
   * There is no event in this request, so the etag lies on the request itself. A successful answer
   * may hold `event: null`, which is no failure: check `ok` and not the event.
   */
  [CALENDAR_IPC.deleteEvent]: Call<[request: DeleteEventRequest], CalendarChangeAnswer>;
  [CALENDAR_IPC.rsvp]: Call<[request: RsvpRequest], CalendarChangeAnswer>;
  /** Its credential crosses once, on its way to the vault and the engine. */
  [CALENDAR_IPC.addAccount]: Call<[request: AddCalendarAccountRequest], CalendarAccountAnswer>;
  [CALENDAR_IPC.removeAccount]: Call<[request: { accountId: AccountId }], RemoveCalendarAnswer>;
  /**
   * The period's moments may be numbers, and 0 is a real one, the start of 1970 in UTC. Test for
   * `undefined` rather than for truth, or that bound is lost.
   */
  [CALENDAR_IPC.listLocalEvents]: Call<[request: CalendarPeriod], LocalEventsAnswer>;
  /** What others have changed comes into the store, and is told by the engine's own events. */
  [CALENDAR_IPC.askServers]: Call<[], void>;
}

interface NotificationCalls {
  [IPC.notificationsGetAll]: Call<[], NotificationPrefs>;
  /**
   * `Partial` loosens only the top level: a nested record in the patch has to be complete. The
   * answer is the full set of preferences.
   */
  [IPC.notificationsSet]: Call<[patch: Partial<NotificationPrefs>], NotificationPrefs>;
  [IPC.notificationsSetAccountLevel]: Call<[accountId: AccountId, level: NotificationLevel], NotificationPrefs>;
  /** False where the window is in front or no banner is wanted. Else it answers only when the user has clicked on that. */
  [IPC.notificationsRemind]: Call<[reminder: EventReminder], boolean>;
}

/** Requests: a page asks, the main process answers. */
export interface ChannelContract
  extends
    AppearanceCalls,
    SendingCalls,
    ReaderCalls,
    EngineCalls,
    CloudCalls,
    AssistantCalls,
    MessageCalls,
    AccountsCalls,
    ComposeCalls,
    AuthCalls,
    SettingsCalls,
    CalendarCalls,
    NotificationCalls {}

/** One-way messages from a page. */
export interface MessageContract {
  /**
   * Nobody answers on this channel, so the page does not learn whether the message was taken in.
   */
  [IPC.mailViewPrefsSync]: MailViewPrefsSync;
  /**
   * Two shapes share this channel, and the listener gets them as `unknown`, so it has to find out
   * which one arrived.
   */
  [IPC.diagUiState]: UiStateSnapshot | UiOverlayPost;
}

/**
 * Speaks of one account per message. Both lists are required, so having no muted threads or no
 * such senders is told by an empty list and not by leaving the field out.
 */
export interface MailViewPrefsSync {
  accountId: AccountId;
  mutedThreadIds: string[];
  vipSenders: string[];
}

/** Pushes from the main process, with the one value that each carries. */
export interface PushContract {
  /**
   * The same record that the appearance setters answer with, so a page that made the change itself
   * can treat both alike.
   */
  [IPC.appearanceChanged]: ResolvedAppearance;
  [IPC.exportProgress]: MboxExportProgress;
  [IPC.filesBeingSaved]: FilesBeingSaved;
  [IPC.engineEvent]: EngineEvent;
  /**
   * `undefined` marks a push without a value: through the conditional in `ContractPushes.send` it
   * becomes a call with the channel alone.
   */
  [IPC.accountRoutesChanged]: undefined;
  /** By somebody else than a page. */
  [IPC.settingsChanged]: undefined;
  [IPC.mailNavigate]: MailNavigatePayload;
  /**
   * Keyed through `MAILTO_CHANNELS`, because `MAILTO_IPC` has no `openCompose`.
   */
  [MAILTO_CHANNELS.openCompose]: MailtoComposeSeed;
  [IPC.composeDraftNews]: DraftNews;
  [MENU_ACTION_CHANNEL]: MenuActionPayload;
  /** Null when it is over. */
  [AUTH_IPC.tavrenSessionLapseEvent]: TavrenSessionLapse | null;
}

/** Values that a page reads without waiting. */
export interface SnapshotContract {
  /**
   * Gives a page its starting appearance; later ones arrive in the same type on
   * `appearanceChanged`.
   */
  [IPC.getAppearanceSync]: ResolvedAppearance;
  /** Whether this desktop lets files be dragged out of a window. */
  [IPC.canDragAttachments]: boolean;
}

/**
 * The keys are the channel strings themselves. Pushes, one-way messages and snapshots are not
 * among them, so asking on `IPC.engineEvent`, for example, does not compile.
 */
export type RequestChannel = keyof ChannelContract;
/**
 * For `IPC.offlineOpsDismiss` this gives `[accountId: AccountId, opId: number]`, and `ask` turns
 * it into a function with these two parameters. For a channel with `[]` the function takes none.
 */
export type ArgumentsOf<Channel extends RequestChannel> = ChannelContract[Channel]['arguments'];
/**
 * For `IPC.countThreads` this is `number`, and a caller of `ask` gets `Promise<number>`.
 */
export type AnswerOf<Channel extends RequestChannel> = ChannelContract[Channel]['answer'];

/**
 * The runtime's registrar as the contract sees it: what arrives is unknown until parsed, and an answer of the wrong
 * shape does not compile. Assign `desktop.channels` to it.
 */
export interface ContractChannels<Event> {
  /**
   * The channel passed first fixes `Channel`, and through it the answer that the handler must
   * give. The input stays `unknown[]` although `ArgumentsOf` could name it, because types are gone
   * at run time and nothing here checks what a page sent. The answer may be returned directly or
   * as a promise.
   */
  handle<Channel extends RequestChannel>(
    channel: Channel,
    handler: (event: Event, ...input: unknown[]) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>,
  ): void;
  /**
   * Takes only the channels of `MessageContract`. The listener gets one message, and what it
   * returns goes nowhere. There is no type parameter, since the message is unknown on each of
   * them.
   */
  on(channel: keyof MessageContract, listener: (event: Event, message: unknown) => void): void;
  /**
   * `read` has to give the value itself: one that returns a promise does not compile, as the page
   * does not wait for a snapshot.
   */
  provideSnapshot<Channel extends keyof SnapshotContract>(
    channel: Channel,
    read: () => SnapshotContract[Channel],
  ): void;
  /**
   * Only the channel is named and no value is passed, so the new one has to come from the `read`
   * given to `provideSnapshot`.
   */
  refreshSnapshot(channel: keyof SnapshotContract): void;
  /**
   * The callback receives a typed `ask` and may await one answer to form the next question. What
   * its promise brings is `unknown`; the questions matter here, not a result.
   */
  askAhead(questions: (ask: ContractQuestions) => Promise<unknown>): void;
}

/** Asks for a page that still loads. */
export type ContractQuestions = <Channel extends RequestChannel>(
  channel: Channel,
  ...args: ArgumentsOf<Channel>
) => Promise<AnswerOf<Channel>>;

/** A page's contents as the contract sees them: a push of the wrong shape does not compile. */
export interface ContractPushes {
  /**
   * The rest tuple depends on the payload. For `settingsChanged` it is `[]`, so the call is
   * `send(channel)` and a second argument does not compile; for `filesBeingSaved` exactly one
   * value is required. A payload that may be null, as on `tavrenSessionLapseEvent`, does not count
   * as `undefined` under strict null checks, so its null has to be passed outright.
   */
  send<Channel extends keyof PushContract>(
    channel: Channel,
    ...payload: PushContract[Channel] extends undefined ? [] : [payload: PushContract[Channel]]
  ): void;
}
