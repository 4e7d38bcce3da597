/**
 * The mailboxes that are linked in the Tavren cloud: which of them are listed here, which the engine brings to this
 * computer, and what becomes of both when the user signs out, changes a setting, or the cloud can't be reached. Nobody waits
 * for any of it.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { AccountRow } from '../../../bridge/accounts.ts';
import { type AccountConfig, type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { failureKind } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import { createTurns } from '../../shared/turns.ts';
import type { PlatformInventoryPort, PlatformListResult } from '../accounts/inventory.ts';
import { RailMapStore } from '../accounts/railMap.ts';
import {
  buildOAuthAccountConfig,
  engineOAuthRailEnabled,
  oauthProviderFor,
  registerOAuthAccountsWithEngine,
} from '../accounts/rails.ts';
import { AWAITS_SESSION, type PlatformApiClient } from '../auth/platformApiClient.ts';
import { buildAccountsEnginePort } from '../engine/ports.ts';
import { subjectOf } from '../auth/sessionFromJwt.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import type { SettingsFile } from '../settings/persistentStore.ts';
import { SettingsStore } from '../settings/settingsStore.ts';
import { PlatformAccountExclusionStore } from './exclusions.ts';
import { formatPlatformRefreshRefusal, planPlatformRefresh } from './refreshPlans.ts';
import type { PlatformRowGate } from '../window/platformRows.ts';
import { BrokeredTokenBridge, fetchBrokeredToken } from './tokenBridge.ts';
import {
  platformEngineIdsToUnregister,
  PlatformUnregisterIssueTracker,
  unregisterPlatformAccount,
} from './unregister.ts';

/** After a list that could not be read. Each further pause is half as long again, up to the longest. */
const LOOK_AGAIN_MS = 2000;
const LONGEST_PAUSE_MS = 30_000;
/** Then whoever asks for the list has the cloud asked anew. */
const ANSWER_DUE_MS = 5000;
/** After a start, the engine asks for tokens before the sign-in of the last run is taken up. */
const SIGN_IN_MS = 10_000;
/** How long whoever lists all mailboxes waits for the cloud's first list, and for a cloud that has just failed. */
const FIRST_LIST_MS = 2000;
const BACK_AGAIN_MS = 200;
/** How often, and for how long, access is looked for that the user gives in a browser. */
const ACCESS_LOOK_MS = 4000;
const LONGEST_CONSENT_MS = 10 * 60_000;

/**
 * Whose mailboxes are here: nobody's once the user has signed out. Also for the next start, for the engine may have had no
 * time to give everything up.
 */
const OWNER_KEY = 'accounts.cloudOwner';
/** Who signed in last, until they sign out: somebody else, as long as the cloud has not listed their own mailboxes. */
const USER_KEY = 'accounts.cloudUser';
const NOBODY = '';
const UNNAMED = 'unnamed';

const NO_SIGN_IN = { ok: false, reason: 'no_jwt', detail: 'no_jwt' } as const;
const NOT_RENEWED = { ok: false, reason: 'network', detail: AWAITS_SESSION } as const;
const UNANSWERED = { ok: false, reason: 'network', detail: 'network:no answer yet' } as const;

export interface CloudAccountsPorts {
  userData: string;
  settings: SettingsFile;
  env: NodeJS.ProcessEnv;
  source: Pick<PlatformInventoryPort, 'listResult'>;
  api: Pick<PlatformApiClient, 'get'>;
  session: {
    getCurrentJwt(): string | null;
    onJwtChange(listener: (jwt: string | null) => void): () => void;
    /** For good. An outage is none. */
    isSignedOut(): boolean;
  };
  supervisor: Pick<EngineSupervisor, 'nextRequestId' | 'onEvent' | 'sendCommand' | 'status'>;
  /** Calls back when the user comes back to the program. */
  onReturn(listener: () => void): () => void;
  /** Shows an event of our own to the windows. */
  publish(event: EngineEvent): void;
  /** Deletes what else is kept here of its mail. */
  forgetTraces(accountId: AccountId): void;
  /** Hears when the user signs out, or somebody else signs in: nobody may read the letters of the one before. */
  onOwnerLeft?(): void;
  /** Tells windows that a mailbox may be served by somebody else now. */
  broadcastAccountRoutesChanged(): void;
  /** Whether it is just moved onto this computer, and the engine must not begin it anew. */
  isBeingMoved?(accountId: AccountId): boolean;
  lookAgainMs?: number;
  accessLookMs?: number;
}

export type CloudAccounts = ReturnType<typeof createCloudAccounts>;

export function createCloudAccounts(ports: CloudAccountsPorts) {
  const { userData, settings, env, source, api, session, supervisor } = ports;
  const { onReturn, broadcastAccountRoutesChanged, isBeingMoved = () => false } = ports;
  const { lookAgainMs = LOOK_AGAIN_MS, accessLookMs = ACCESS_LOOK_MS } = ports;
  const userSettings = new SettingsStore(settings);
  const exclusions = new PlatformAccountExclusionStore(settings);
  const railMap = new RailMapStore(userData);
  const engine = buildAccountsEnginePort(supervisor, () => supervisor.nextRequestId());
  const tracker = new PlatformUnregisterIssueTracker();
  const inTurn = createTurns();
  const warn = (line: string) => console.warn(line);

  /** As the cloud last listed them, without those that are excluded. */
  let listed: readonly AccountRow[] | undefined;
  let latestRead: PlatformListResult | undefined;
  let lookedAtMs = 0;
  let failedLooks = 0;
  /** Whoever asked for the list last did not get it. */
  let isListOwed = false;
  /** What the present engine was told of. */
  const told = new Map<AccountId, AccountConfig>();
  /** Their providers let the cloud in no more. */
  const shutOut = new Set<AccountId>();
  /** Counts refreshes, and what was decided for the engine: only the latest of each has a say. */
  let refreshes = 0;
  let decisions = 0;
  let reading: Promise<void> | undefined;
  let nextLook: NodeJS.Timeout | undefined;
  let accessExpectedUntilMs = 0;
  let bridge: BrokeredTokenBridge | undefined;
  let stopFollowing: (() => void)[] = [];
  const listeners: ((event: EngineEvent) => void)[] = [];

  function publish(event: EngineEvent): void {
    for (const listener of listeners) listener(event);
    ports.publish(event);
  }

  // Settings that can't be read are no wish: all that is here stays.
  const isWishKnown = () => settings.state().kind === 'ready' || userSettings.isChosen('ingestionAutoPopulate');
  const isWished = () => !isWishKnown() || userSettings.getAll().ingestionAutoPopulate;
  const isRailOn = () => engineOAuthRailEnabled({ env, isRailSettingOn: () => userSettings.getAll().engineOAuthRail });
  const isExcluded = (accountId: AccountId) => exclusions.has(accountId);
  const people = new Map<string, string>();
  function personAt(key: string, otherwise: string): string {
    const person = people.get(key) ?? String(settings.get(key, otherwise));
    people.set(key, person);
    return person;
  }
  function notePerson(key: string, person: string): void {
    if (person === personAt(key, UNNAMED)) return;
    people.set(key, person);
    try {
      settings.set(key, person);
    } catch (error) {
      report('the note of whose mailboxes are here')(error);
    }
  }
  const ownerOfMail = () => personAt(OWNER_KEY, UNNAMED);
  /** By the user. A session that ends by itself, or that the cloud refuses, takes no mail from this computer. */
  const hasSignedOut = () => session.getCurrentJwt() === null && ownerOfMail() === NOBODY;
  const gate: PlatformRowGate = {
    get platformVisible() {
      return isWished() && !hasSignedOut();
    },
    isExcluded: (accountId) => isExcluded(accountId) || areOfOthers(),
  };

  const engineEntries = () =>
    Object.entries(railMap.getAll()).flatMap(([id, entry]) =>
      entry.rail === 'engine' && isPlatformShapedAccountId(id) ? [{ id, ...entry }] : [],
    );
  /** The mailboxes whose mail is here. */
  const remembered = (): AccountRow[] =>
    engineEntries().flatMap(({ id, provider, row }) =>
      row ? [{ account_id: id, ...row, source: 'platform', oauth_provider: oauthProviderFor(provider) }] : [],
    );
  const rows = () => listed ?? remembered();
  const owner = (): string => {
    const jwt = session.getCurrentJwt();
    return jwt === null ? personAt(USER_KEY, NOBODY) || ownerOfMail() : (subjectOf(jwt) ?? UNNAMED);
  };
  /** Somebody has signed in whose own mailboxes nobody knows yet, also once that session has ended by itself. */
  const areOfOthers = () => ownerOfMail() !== UNNAMED && ownerOfMail() !== owner();
  const shown = () =>
    gate.platformVisible && !areOfOthers() ? rows().filter((row) => !isExcluded(row.account_id)) : [];
  const rowOf = (accountId: AccountId) => shown().find((row) => row.account_id === accountId);
  /** The cloud may be long in listing the mailboxes of whoever has just signed in, or fail to. */
  function hideThoseOfOthers(): void {
    latestRead = undefined;
    for (const { account_id } of rows()) {
      publish({ event: 'account_state', account_id, state: { state: 'removed' } });
    }
    // Windows then ask for the list, and tell why it is not there.
    broadcastAccountRoutesChanged();
    void giveUpThoseOfOthers();
  }
  /**
   * Nor may their agents read that mail. But another way to sign in may name the same person otherwise, whose mail need not
   * come anew: the list tells, where it can be read.
   */
  async function giveUpThoseOfOthers(): Promise<void> {
    await Promise.race([reading, wait(FIRST_LIST_MS, undefined, { ref: false })]);
    if (areOfOthers()) bringEngineInLine();
  }

  async function refresh({ isForNews = false }: RefreshOptions = {}): Promise<void> {
    const mine = ++refreshes;
    lookedAtMs = performance.now();
    const jwt = session.getCurrentJwt();
    const ingestionAutoPopulate = isWished();
    const inventory = jwt !== null && ingestionAutoPopulate ? await source.listResult() : null;
    // Another token, or another wish, has come meanwhile and looks for itself.
    if (mine !== refreshes) return;
    latestRead = inventory ?? undefined;
    const decision = planPlatformRefresh({
      jwt,
      ingestionAutoPopulate,
      inventory,
      lastImportedIds: rows().map((row) => row.account_id),
      isExcluded,
      sessionRetrying: !hasSignedOut(),
    });
    if (decision.kind === 'inventory_unreadable') {
      // Nobody tells when the cloud is back, and the next token may be far.
      clearTimeout(nextLook);
      const pauseMs = Math.min(lookAgainMs * 1.5 ** failedLooks++, LONGEST_PAUSE_MS);
      if (inventory) nextLook = setTimeout(() => void refreshSoon(), pauseMs).unref();
      return warn(formatPlatformRefreshRefusal(decision));
    }
    failedLooks = 0;
    const { summaries, excludedIds, plan, platformRowsVisible } = decision;
    const visible = summaries.filter((row) => !excludedIds.includes(row.account_id));
    // No event tells that there are none.
    if (isListOwed && visible.length === 0) broadcastAccountRoutesChanged();
    isListOwed = false;
    const wereOfOthers = areOfOthers();
    const known = new Set([...engineEntries().map(({ id }) => id), ...rows().map((row) => row.account_id)]);
    if (isForNews && !wereOfOthers && isDeepStrictEqual(visible, listed)) return;
    if (jwt !== null) notePerson(OWNER_KEY, owner());
    // Whoever does not want to see them now may want to before the next sign-in, and until then nobody lists them again.
    listed = jwt === null && !hasSignedOut() ? rows() : visible;
    for (const event of plan.events) publish(event);

    const isListed = (id: AccountId) => summaries.some((row) => row.account_id === id);
    const missing = platformRowsVisible ? [...known].filter((id) => !isListed(id) && !isExcluded(id)) : [];
    bringEngineInLine(wereOfOthers ? missing : []);
    if (wereOfOthers || missing.length === 0) return;
    const gone = await unlinkedAmong(missing);
    for (const id of gone) {
      userSettings.forgetAccount(id);
      publish({ event: 'account_state', account_id: id, state: { state: 'removed', is_unlinked: true } });
    }
    if (mine === refreshes && gone.length > 0) bringEngineInLine(gone);
  }

  /** A list may lack a mailbox by a fault of the cloud's, which then still gives access to it, or says something else. */
  async function unlinkedAmong(missing: readonly AccountId[]): Promise<AccountId[]> {
    const answers = await Promise.all(missing.map((id) => fetchBrokeredToken(id, api)));
    return missing.filter((_, index) => {
      const answer = answers[index]!;
      return !answer.ok && answer.reason === 'http_404';
    });
  }

  const report = (what: string) => (error: unknown) =>
    warn(`[platform-import] ${what} failed: ${failureText(error, 'unknown error')}`);

  function refreshSoon(options?: RefreshOptions): Promise<void> {
    const run = refresh(options)
      .catch(report('refresh'))
      .finally(() => {
        if (reading === run) reading = undefined;
      });
    return (reading = run);
  }

  const isOverdue = () => reading !== undefined && performance.now() - lookedAtMs > ANSWER_DUE_MS;
  /** The cloud may be back. */
  function lookAnew(): void {
    failedLooks = 0;
    void refreshSoon();
  }

  /** `gone` are linked no more. */
  function bringEngineInLine(gone: readonly AccountId[] = []): void {
    const mine = ++decisions;
    const isLatest = () => mine === decisions;
    const work = async () => {
      // Each start of the engine does it anew.
      if (!isLatest() || supervisor.status().phase !== 'running') return;
      const isOn = isRailOn() && gate.platformVisible;
      const retired = platformEngineIdsToUnregister(engineEntries(), {
        platformVisible: isOn,
        isExcluded: (id) => gate.isExcluded(id) || gone.includes(id),
      });
      const given = isOn ? register(isLatest) : undefined;
      await Promise.all([given, ...retired.filter((id) => !isBeingMoved(id)).map(unregister)]);
    };
    inTurn('engine', work).catch(report('registration'));
  }

  async function register(isLatest: () => boolean): Promise<void> {
    const wanted = shown().filter(
      ({ account_id: id }) => !isBeingMoved(id) && (isWishKnown() || railMap.get(id)?.rail === 'engine'),
    );
    const wantedRow = (id: AccountId) => wanted.find((row) => row.account_id === id);
    await registerOAuthAccountsWithEngine(wanted, {
      person: owner() === UNNAMED ? undefined : owner(),
      providerOf: (id) => wantedRow(id)?.oauth_provider ?? railMap.get(id)?.provider,
      engine: {
        async addAccount(config) {
          if (!isLatest()) return { ok: false, error: 'overtaken' };
          // To the engine it would be a new sign-in.
          if (isDeepStrictEqual(told.get(config.account_id), config)) return { ok: true, error: null };
          const verdict = await engine.addAccount(config);
          if (verdict.ok) told.set(config.account_id, config);
          return verdict;
        },
      },
      onRegistered(id, provider) {
        const isNew = railMap.get(id)?.rail !== 'engine';
        if (isNew) railMap.rememberEngineRail(id, provider);
        const { email, display_name, capabilities } = wantedRow(id)!;
        railMap.note(id, { row: { email, display_name, capabilities: capabilities as Record<string, boolean> } });
        if (isNew) broadcastAccountRoutesChanged();
      },
    });
  }

  async function unregister(accountId: AccountId): Promise<void> {
    await unregisterPlatformAccount(accountId, {
      removeAccount: engine.removeAccount,
      async resolveAddress(id) {
        const known = railMap.get(id)?.row?.email;
        const read = known ? null : await source.listResult();
        return known ?? (read?.ok ? read.accounts.find((row) => row.account_id === id)?.email : null) ?? null;
      },
      tracker,
      push: publish,
      onConfirmed(id) {
        forget(id);
        ports.forgetTraces(id);
        broadcastAccountRoutesChanged();
      },
      log: warn,
    });
  }

  /** The engine does not hold it any more. */
  function forget(accountId: AccountId): void {
    told.delete(accountId);
    shutOut.delete(accountId);
    railMap.remove(accountId);
  }

  /** Or not for now. */
  async function signedIn(): Promise<void> {
    if (session.getCurrentJwt() !== null || session.isSignedOut()) return;
    const change = Promise.withResolvers<unknown>();
    const stopListening = session.onJwtChange(change.resolve);
    await Promise.race([change.promise, wait(SIGN_IN_MS, undefined, { ref: false })]);
    stopListening();
  }

  function armBrokeredTokenBridge(): void {
    const isOn = isRailOn();
    if (isOn && !bridge) {
      bridge = new BrokeredTokenBridge(supervisor, { get: (path) => signedIn().then(() => api.get(path)) });
      bridge.start();
      console.log('[tavren-mail][engine-oauth-rail] brokered-token bridge ARMED');
    } else if (!isOn && bridge) {
      bridge.stop();
      bridge = undefined;
      console.log('[tavren-mail][engine-oauth-rail] brokered-token bridge DISARMED (toggle off)');
    }
  }

  async function latestList(): Promise<PlatformListResult> {
    if (session.getCurrentJwt() === null) return session.isSignedOut() ? NO_SIGN_IN : NOT_RENEWED;
    const looked = reading && !isOverdue() ? reading : refreshSoon({ isForNews: true });
    const patienceMs = latestRead ? BACK_AGAIN_MS : FIRST_LIST_MS;
    if (!latestRead?.ok) await Promise.race([looked, wait(patienceMs, undefined, { ref: false })]);
    return latestRead ?? UNANSWERED;
  }

  /** Notes up to where the engine has come with a mailbox. */
  function observe(event: EngineEvent): void {
    if (event.event !== 'sync_status' || !isPlatformShapedAccountId(event.account_id)) return;
    const { state, starts_over: startsOver, message } = event.state;
    if (state !== 'error') shutOut.delete(event.account_id);
    else if (failureKind(message) === 'auth_required') shutOut.add(event.account_id);
    if (state !== 'idle' && !startsOver) return;
    const entry = railMap.get(event.account_id);
    const isRead = state === 'idle';
    if (!entry || Boolean(entry.isRead) === isRead) return;
    railMap.note(event.account_id, { isRead: isRead || undefined });
    broadcastAccountRoutesChanged();
  }

  /** Without a token the engine tries ever more rarely. */
  function wake(accountIds: Iterable<AccountId>): void {
    for (const account_id of accountIds) {
      supervisor.sendCommand({ command: 'wake_account', account_id }).catch(() => {});
    }
  }

  /** The browser does not say when the user has given access anew. */
  async function expectAccess(): Promise<void> {
    const isLooking = accessExpectedUntilMs > 0;
    accessExpectedUntilMs = performance.now() + LONGEST_CONSENT_MS;
    if (isLooking) return;
    while (shutOut.size > 0 && performance.now() < accessExpectedUntilMs) {
      await wait(accessLookMs, undefined, { ref: false });
      for (const id of shutOut) if ((await fetchBrokeredToken(id, api)).ok) wake([id]);
    }
    accessExpectedUntilMs = 0;
  }

  return {
    /** Which rows windows may hear of. */
    gate,
    exclusions,
    /** Calls back with each event of our own, before the windows get it. */
    onEvent: (listener: (event: EngineEvent) => void): void => void listeners.push(listener),
    refresh: (): void => void refreshSoon(),
    /** What the user has chosen holds at once, also while the cloud can't list anything. */
    applySettings(): void {
      listed ??= remembered();
      bringEngineInLine();
      void refreshSoon();
    },
    /** The user signs out. What follows from it happens once the token has gone. */
    signOut(): void {
      notePerson(USER_KEY, NOBODY);
      notePerson(OWNER_KEY, NOBODY);
    },
    armBrokeredTokenBridge,
    /** A browser has opened in which the user lets the cloud into a mailbox. */
    expectAccess: (): void => void expectAccess(),

    /** For the list of all mailboxes. It gets what was heard last; what has changed since is told as news. */
    source: {
      async listResult(): Promise<PlatformListResult> {
        const answer = await latestList();
        isListOwed = !answer.ok;
        return answer;
      },
      known: shown,
    } satisfies PlatformInventoryPort,
    isWished,
    /** Who is signed in, or was until the session ended by itself. Empty after a sign-out. */
    owner,
    /** Whether somebody has signed in, and not out since. A session that is over then has ended by itself. */
    hasUser: (): boolean => personAt(USER_KEY, NOBODY) !== NOBODY || shown().length > 0,
    /** Whether the engine brings such mailboxes to this computer. */
    isRailOn,

    /** What was asked over the former network is answered by nobody. */
    networkChanged(): void {
      if (latestRead?.ok === false || reading) lookAnew();
    },
    /** Whether it is linked and listed here. Nobody asks the cloud for anything of another one. */
    isOwned: (accountId: AccountId): boolean => rowOf(accountId) !== undefined,
    addressOf: (accountId: AccountId): string | undefined => rowOf(accountId)?.email,
    mailboxAt: (address: string): AccountId | undefined =>
      shown().find(({ email }) => email.toLowerCase() === address.toLowerCase())?.account_id,
    /** Whether its mail is read from the store of this computer, where all of it has been once. */
    isServedHere(accountId: AccountId): boolean {
      const entry = railMap.get(accountId);
      return entry?.rail === 'engine' && entry.isRead === true && isRailOn() && rowOf(accountId) !== undefined;
    },
    /** Whether mail comes here only once the user has signed in to Tavren. */
    isSignInMissing: (): boolean => session.isSignedOut() && shown().length > 0,
    /** Whether the cloud said that it sends for the mailbox. */
    maySend: (accountId: AccountId): boolean =>
      (rowOf(accountId)?.capabilities as Record<string, unknown> | undefined)?.['send'] === true,
    /** As the engine knows it; null for one that it can't hold. */
    configOf(accountId: AccountId): AccountConfig | null {
      const row = rowOf(accountId);
      const provider = oauthProviderFor(row?.oauth_provider ?? railMap.get(accountId)?.provider);
      return row && provider ? buildOAuthAccountConfig(row, provider) : null;
    },

    /** An account on this device has taken the mailbox over, and its mail. */
    forget,
    /** The mail on this computer is gone, and comes anew. */
    forgetMail(): void {
      for (const { id } of engineEntries()) {
        railMap.note(id, { isRead: undefined });
        ports.forgetTraces(id);
      }
    },

    /** Runs after each start of the engine, which knows nothing then. */
    engineStarted(): void {
      told.clear();
      bringEngineInLine();
      if (session.getCurrentJwt() !== null) void refreshSoon();
    },

    start(): void {
      armBrokeredTokenBridge();
      let hadToken = session.getCurrentJwt() !== null;
      stopFollowing = [
        supervisor.onEvent(observe),
        // Perhaps from the browser, where the access was given anew.
        onReturn(() => {
          wake(shutOut);
          if (latestRead?.ok === false || isOverdue()) lookAnew();
        }),
        session.onJwtChange((jwt) => {
          if (jwt !== null) notePerson(USER_KEY, owner());
          // A session that has ended by itself is still its user's, until somebody else signs in.
          if (hasSignedOut() || areOfOthers()) ports.onOwnerLeft?.();
          lookAnew();
          if (areOfOthers()) hideThoseOfOthers();
          else if (jwt !== null && !hadToken && rows().length === 0) broadcastAccountRoutesChanged();
          if (jwt !== null) wake(hadToken ? shutOut : told.keys());
          hadToken = jwt !== null;
        }),
      ];
    },
    stop(): void {
      for (const end of stopFollowing) end();
      clearTimeout(nextLook);
      accessExpectedUntilMs = 0;
      bridge?.stop();
      bridge = undefined;
    },
  };
}

interface RefreshOptions {
  /** Only what has changed is told. */
  isForNews?: boolean;
}
