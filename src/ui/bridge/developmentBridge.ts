/**
 * The bridge of a page that runs without the main process: in a plain browser, or in a test. It is the real bridge
 * over answers kept in the page. It never claims what would need the main process, an engine or a cloud account, a
 * picker behaves as if the user had cancelled, and what nobody answers here is rejected.
 */
import type { AccountConfig, AccountRow, AddAccountResult } from '../../../bridge/accounts.ts';
import {
  DEFAULT_DENSITY,
  DEFAULT_DIRECTION,
  DEFAULT_MOTION,
  DEFAULT_THEME,
  DENSITIES,
  MOTION_PREFERENCES,
  TEXT_DIRECTIONS,
  THEME_MODES,
  VIEW_KINDS,
  type ResolvedAppearance,
  type ThemeMode,
  type ViewKind,
} from '../../../bridge/appearance.ts';
import { createBridge, type TavrenBridge } from '../../../bridge/bridge.ts';
import {
  AUTH_IPC,
  CLAUDE_IPC,
  IPC,
  MAILTO_IPC,
  MESSAGE_EXPORT_IPC,
  MESSAGE_EXPORT_RAW_IPC,
  PLATFORM_READ_IPC,
  type AnswerOf,
  type ArgumentsOf,
  type RequestChannel,
} from '../../../bridge/channels.ts';
import type { SemanticSearchState } from '../../../bridge/settings.ts';
import { isOneOf } from '../../../bridge/values.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';

/**
 * Ties each channel to its own arguments and answer, so a wrong shape fails to compile. Each entry
 * is optional; a channel without one is rejected when it is called.
 */
type Answers = { [Channel in RequestChannel]?: (...args: ArgumentsOf<Channel>) => AnswerOf<Channel> };

const PLATFORM = 'darwin';
/**
 * One object shared by all channels that return it, so it must not be changed by whoever receives
 * it. The const assertion keeps the reason a literal, as the answer types need.
 */
const NOT_LIVE = { ok: false, reason: 'not_live' } as const;

export function createFakeBridge(): TavrenBridge {
  const appearance = createAppearance();
  const answers: Answers = {
    ...appearance.answers,
    ...accountAnswers(),
    ...settingsAnswers(),
    ...ANSWERS_WITHOUT_STATE,
  };
  return createBridge({
    platform: PLATFORM,
    // Being async, it turns plain answers into promises and anything thrown, also by a check
    // within an answer, into a rejection. The answers themselves can therefore be written as
    // ordinary functions.
    async invoke(channel, ...args) {
      // The cast drops the link between a channel and its arguments, which the compiler can't
      // follow for a channel known only at run time. The undefined in the type keeps the check on
      // the next line necessary.
      const answer = (answers as Record<string, ((...args: unknown[]) => unknown) | undefined>)[channel];
      if (!answer) throw new Error(`no live source: '${channel}' needs the app process`);
      return answer(...args);
    },
    send() {},
    // Nothing is ever sent to a listener, so there is none to keep, and the function for
    // unsubscribing has nothing to do.
    on: () => () => {},
    // The appearance is the one value that pages read this way.
    readSnapshot: () => appearance.resolve(),
    pathForFile: () => '',
  });
}

const ANSWERS_WITHOUT_STATE: Answers = {
  [IPC.getInitialPage]: () => null,
  [IPC.getInitialPageForAccount]: () => null,
  [IPC.listUnfiledSends]: () => ({
    ok: false,
    reason: 'no_local_store',
    error: 'no local mail engine store on this install',
  }),
  [IPC.executeTask]: () => ({
    accepted: false,
    rejection: { code: 'malformed_task', message: 'no live engine running' },
  }),
  [IPC.mailboxSettings]: () => ({
    ok: false,
    rejection: { code: 'no_engine', message: 'no live engine running' },
  }),
  [IPC.offlineOpsList]: () => ({ ok: false, reason: 'no_engine', error: 'no local mail engine' }),
  [IPC.offlineOpsDismiss]: () => ({ ok: false, error: 'engine unavailable' }),
  [IPC.openExternal]: () => false,

  [IPC.confirmIntent]: () => NOT_LIVE,
  [IPC.sendDraft]: () => ({ ok: false, rejectedReason: 'engine_unavailable' }),
  [IPC.composePickAttachment]: () => null,
  // The name comes back among the dropped files, so the caller can say which one was not taken.
  [IPC.composeStageFile]: ({ name }) => ({ picked: [], dropped: [{ name, reason: 'unreadable' }] }),
  [IPC.composeStageMessageFiles]: () => [],
  [IPC.composeStagedPicture]: () => null,
  [IPC.composeKeepDraft]: () => ({ ok: false, reason: 'not_written' }),
  // An empty list is a true answer here, since composeKeepDraft refuses each draft and none can
  // have been kept.
  [IPC.composeKeptDrafts]: () => ({ ok: true, drafts: [], unreadable: 0 }),
  [IPC.composeForgetDraft]: () => {},
  [IPC.composeReadSavedDraft]: () => ({ ok: false, reason: 'unreadable', error: 'no local mail engine' }),
  [IPC.recipients]: () => ({ ok: false, reason: 'local_unavailable' }),
  [MAILTO_IPC.getDefaultClient]: () => ({ preferred: false, isDefault: false }),

  [MESSAGE_EXPORT_IPC.print]: () => NOT_LIVE,
  [MESSAGE_EXPORT_IPC.printToPdf]: () => NOT_LIVE,
  [MESSAGE_EXPORT_IPC.saveAsEml]: () => NOT_LIVE,
  [MESSAGE_EXPORT_IPC.saveAttachment]: () => NOT_LIVE,
  // Each attachment is listed as failed, so none goes unmentioned: a request for plan.pdf gives
  // one failure with that name and the reason 'not_live'.
  [MESSAGE_EXPORT_IPC.saveAllAttachments]: ({ attachments }) => ({
    ok: false,
    saved: [],
    failed: attachments.map(({ filename = '' }) => ({ filename, reason: NOT_LIVE.reason })),
  }),
  [MESSAGE_EXPORT_RAW_IPC]: () => NOT_LIVE,
  [IPC.exportMbox]: () => NOT_LIVE,
  [PLATFORM_READ_IPC.platformCalendar]: () => NOT_LIVE,

  [AUTH_IPC.tavrenAuthState]: () => ({ signedIn: false, platformSessionUsable: false }),
  [AUTH_IPC.tavrenSessionLapse]: () => null,
  [AUTH_IPC.tavrenRememberState]: () => ({ available: false, remembered: false, email: null }),
  [CLAUDE_IPC.claudeGetStatus]: () => ({ state: 'absent', hasRefreshToken: false, scopeCount: 0 }),
  [CLAUDE_IPC.claudeAiComplete]: () => ({
    ok: false,
    reason: 'not_connected',
    message: 'No Claude account is connected.',
  }),
};

/**
 * Holds the choices in closures and gives out the handlers that change them together with resolve,
 * which createFakeBridge also uses for the synchronous reading. Both ways therefore see the same
 * state.
 */
function createAppearance() {
  let theme: ThemeMode = DEFAULT_THEME;
  let chosen = { density: DEFAULT_DENSITY, motion: DEFAULT_MOTION, direction: DEFAULT_DIRECTION };
  // Kept for each account apart, by its id.
  const activeViews = new Map<string, ViewKind>();

  // Test pages have no media queries.
  const prefers = (query: string) => globalThis.matchMedia?.(`(prefers-${query})`).matches ?? false;

  // Worked out anew at each call, so under 'system' the theme follows what the media query says at
  // that moment. With a dark system, themePreference stays 'system' while theme is 'dark'; without
  // media queries it is 'light'.
  const resolve = (): ResolvedAppearance => ({
    ...chosen,
    themePreference: theme,
    theme: theme === 'system' ? (prefers('color-scheme: dark') ? 'dark' : 'light') : theme,
    platform: PLATFORM,
    reducedMotion: prefers('reduced-motion: reduce'),
  });

  const answers: Answers = {
    // Like the setters below, it checks before it assigns, so a refused value changes nothing, and
    // it answers with the whole appearance and not just the changed part.
    [IPC.setThemePreference](mode) {
      theme = checked('theme', THEME_MODES, mode);
      return resolve();
    },
    [IPC.setDensity](density) {
      chosen = { ...chosen, density: checked('density', DENSITIES, density) };
      return resolve();
    },
    [IPC.setMotionPreference](motion) {
      chosen = { ...chosen, motion: checked('motion', MOTION_PREFERENCES, motion) };
      return resolve();
    },
    [IPC.setDirection](direction) {
      chosen = { ...chosen, direction: checked('direction', TEXT_DIRECTIONS, direction) };
      return resolve();
    },
    // An account whose view was never set gets the fallback of the caller, which is not stored.
    [IPC.getActiveView]: (accountId, fallback) => activeViews.get(accountId) ?? fallback,
    [IPC.setActiveView](accountId, view) {
      activeViews.set(accountId, checked('view', VIEW_KINDS, view));
    },
  };
  return { answers, resolve };
}

/**
 * Returns the value with the narrower type, so a setter can check and assign in one step. The name
 * only serves the message, as in 'invalid direction'.
 */
function checked<Choice>(name: string, choices: readonly Choice[], value: unknown): Choice {
  if (!isOneOf(choices, value)) throw new Error(`invalid ${name}`);
  return value;
}

function accountAnswers(): Answers {
  const accounts = new Map<string, AccountRow>();

  const refusalOf = ({ imap, smtp }: AccountConfig) => {
    // Imap is looked at first, so where both servers lack encryption only imap is named. Undefined
    // means that there is nothing to refuse, and the line below passes it on.
    const unencrypted = imap.security === 'none' ? 'imap' : smtp.security === 'none' ? 'smtp' : undefined;
    return unencrypted && `${unencrypted} security 'none' is rejected — plaintext credentials are not configurable`;
  };

  // Serves both adding and updating. A known id has its row replaced and keeps its place in the
  // list, since a Map remembers where a key first entered.
  const keep = (config: AccountConfig): AddAccountResult => {
    const error = refusalOf(config);
    if (error) return { ok: false, error };
    const { account_id, email, display_name } = config;
    // Built from three named fields and not by copying the config, so the servers and their
    // passwords never get into the map.
    const summary = { account_id, email, display_name };
    accounts.set(account_id, summary);
    return { ok: true, summary };
  };

  return {
    [IPC.accountsList]: () => ({ accounts: [...accounts.values()] }),
    [IPC.accountsAdd]: keep,
    // An unknown id is refused here, as keep would otherwise add it. A refusal by keep leaves the
    // old row standing.
    [IPC.accountsUpdate]: (config) =>
      accounts.has(config.account_id)
        ? keep(config)
        : { ok: false, error: 'No mailbox with that id is connected — nothing was changed.' },
    // Map.delete tells whether the id was there, so removing and checking are one step; a second
    // removal gets the error.
    [IPC.accountsRemove]: (accountId) =>
      accounts.delete(accountId) ? { ok: true } : { ok: false, error: 'unknown account' },
    // Never succeeds, as no server can be asked. Settings that would be refused anyway get that
    // reason first.
    [IPC.accountsTest]: (config) => ({ ok: false, error: refusalOf(config) ?? 'engine unavailable' }),
    [IPC.accountsConnectProvider]: (provider) => ({ ok: false, provider, reason: 'not_signed_in' }),
    [IPC.accountsSyncNow]: () => ({ ok: false, error: 'engine unavailable' }),
    [IPC.accountsPickImportSource]: () => null,
    [IPC.accountsStartImport]: () => ({ accepted: false, error: 'engine unavailable: there is no live engine' }),
    [IPC.accountsCancelImport]: () => ({ ok: false, error: 'engine unavailable' }),
    [IPC.accountsImportedIntoCloud]: () => null,
    [IPC.accountsMigrationList]: () => ({ ok: false, reason: 'unavailable', detail: 'migration_not_wired' }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
  };
}

function settingsAnswers(): Answers {
  let semanticSearch = false;
  // Derived from the one switch at each call, so the parts can't contradict each other. While it
  // is off, lastError is missing altogether, not undefined.
  const searchState = (): SemanticSearchState => ({
    enabled: semanticSearch,
    modelStatus: semanticSearch ? 'model_unavailable' : 'unloaded',
    ...(semanticSearch && { lastError: 'the search model needs the app process' }),
    indexing: { active: false, indexed: 0, attempted: 0 },
  });
  // Makes a handler: the switch changes when the channel is called, not when the table is built,
  // and the answer already shows the new state.
  const turnSearch = (isOn: boolean) => () => {
    semanticSearch = isOn;
    return searchState();
  };

  return {
    // The current switch comes after the defaults and so replaces the one of the same name.
    [IPC.settingsGetAll]: () => ({ ...SETTINGS_DEFAULTS, semanticSearch }),
    [IPC.semanticSearchStatus]: searchState,
    [IPC.semanticSearchEnable]: turnSearch(true),
    [IPC.semanticSearchDisable]: turnSearch(false),
    // Can be constant, since opting in has no entry here and is rejected.
    [IPC.crashReportingGetState]: () => ({ optIn: false, uploadAvailable: false, uploading: false, disclosure: '' }),
  };
}
