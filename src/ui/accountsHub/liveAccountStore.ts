/**
 * Keeps the page's list of mailboxes: read once from the main process, kept current by the engine's events. A list that
 * could not be read is never taken for one without mailboxes.
 */
import type { AccountsListResult, DisplayNameOverrides } from '../../../bridge/accounts.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { shownFailure } from '../shownFailure.ts';
import { parseAccountsList } from '../accounts/accountsList.ts';
import { createStore } from '../createStore.ts';
import { wireSummaryToUi, type AccountSummary, type WireAccountSummary } from './accountRecord.ts';
import { calendarSyncs } from './calendarSyncs.ts';
import { providerCapabilityStore } from './providerCapabilities.ts';

export interface LiveAccountStoreBridge {
  list(): Promise<unknown>;
  onEngineEvent(listener: (event: EngineEvent) => void): () => void;
  /** Somebody else serves a mailbox now. */
  onAccountRoutesChanged?(listener: () => void): () => void;
}

type ReadStatuses = Pick<AccountsListResult, 'engineRead' | 'platformRead' | 'signIns'>;

export type AccountsLoadState =
  | { kind: 'loading'; attempts: number }
  /** With `refreshError` the list is known to be out of date. */
  | ({ kind: 'ready'; refreshError?: string } & ReadStatuses)
  | ({ kind: 'failed'; attempts: number; message: string } & Pick<AccountsListResult, 'signIns'>);

export interface AccountStore {
  getAccounts(): readonly AccountSummary[];
  subscribe(listener: () => void): () => void;
}

export interface LiveAccountStoreOptions {
  overrides?(): DisplayNameOverrides;
  /** Waits between attempts at the first list, which may meet a main process that is still starting. */
  retryDelays?: readonly number[];
  /** Returns what cancels the call. */
  schedule?(callback: () => void, delayMs: number): () => void;
}

interface ReadFault extends Pick<AccountsListResult, 'signIns'> {
  message: string;
  /** Whether another attempt may go better. */
  isPassing: boolean;
}

/** Why mailboxes are missing. */
export const SIGN_INS = {
  locked: 'Your system’s keychain is locked or missing, and the sign-ins of your mailboxes can’t be read without it.',
  lost: 'The stored sign-ins can’t be read any more, as happens when the system’s keychain was reset.',
};

/** How the main process begins, before a code. */
const NOT_FROM_CLOUD = 'platform inventory unavailable';
const CLOUD_AWAY = 'The Tavren cloud, which lists them, can’t be reached at the moment.';

const RETRY_DELAYS_MS = [250, 500, 1000, 2000, 4000];
/** Most lists are there sooner, and the window changes once. */
const UNNOTICED_MS = 100;

/** The main process adds these to its list alone, so that an event of the engine must not take them away. */
const LISTED_FIELDS = [
  'oauth_provider',
  'oauth_login_email',
  'mailbox_address',
  'server_config',
  'is_served_here',
  'provenance',
] as const;

function afterTimeout(callback: () => void, delayMs: number): () => void {
  const timer = setTimeout(callback, delayMs);
  return () => clearTimeout(timer);
}

/** Records are built field by field in one order, and hold nothing but plain values. */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

const failureOf = ({ message, signIns }: ReadFault, attempts: number): AccountsLoadState => ({
  kind: 'failed',
  attempts,
  message,
  ...(signIns && { signIns }),
});

export function createLiveAccountStore(
  bridge: LiveAccountStoreBridge,
  { overrides = () => ({}), retryDelays = RETRY_DELAYS_MS, schedule = afterTimeout }: LiveAccountStoreOptions = {},
) {
  interface Known {
    accounts: readonly AccountSummary[];
    loadState: AccountsLoadState;
  }
  const { snapshot, subscribe, set } = createStore<Known>({
    accounts: [],
    loadState: { kind: 'loading', attempts: 0 },
  });
  let rows = new Map<AccountId, WireAccountSummary>();
  /** For each list that is under way, what the engine has said since it was asked. */
  const pending = new Set<Map<AccountId, WireAccountSummary | null>>();
  let lastAsked = 0;
  let lastTaken = 0;
  let cancelRetry = () => {};
  let isDisposed = false;

  function publish(nextState: AccountsLoadState): void {
    const known = snapshot();
    const listed = [...rows.values()].map((row) => wireSummaryToUi(row, overrides()));
    const accounts = isSame(listed, known.accounts) ? known.accounts : listed;
    const loadState = isSame(nextState, known.loadState) ? known.loadState : nextState;
    if (accounts !== known.accounts || loadState !== known.loadState) set({ accounts, loadState });
  }

  function upsert(row: WireAccountSummary): void {
    const prior = rows.get(row.account_id);
    const kept = LISTED_FIELDS.filter((field) => (row[field] ?? null) === null && prior?.[field]);
    rows.set(row.account_id, { ...row, ...Object.fromEntries(kept.map((field) => [field, prior?.[field]])) });
  }

  /** Takes over the main process's list. Answers why that was not possible, or null. */
  async function readList(): Promise<ReadFault | null> {
    const number = ++lastAsked;
    const meanwhile = new Map<AccountId, WireAccountSummary | null>();
    pending.add(meanwhile);
    let answer: unknown;
    try {
      answer = await bridge.list();
    } catch (error) {
      const words = shownFailure(error, 'the list of accounts did not arrive');
      return { message: words.startsWith(NOT_FROM_CLOUD) ? CLOUD_AWAY : words, isPassing: true };
    } finally {
      pending.delete(meanwhile);
    }
    if (isDisposed || number < lastTaken) return null;

    let inventory: AccountsListResult;
    try {
      inventory = parseAccountsList(answer);
    } catch (error) {
      return { message: shownFailure(error, 'the list of accounts cannot be read'), isPassing: false };
    }
    const { accounts, ...statuses } = inventory;
    const { signIns } = statuses;
    if (accounts.length === 0 && signIns)
      return { message: SIGN_INS[signIns], isPassing: signIns === 'locked', signIns };
    if (accounts.length === 0 && statuses.engineRead === 'failed') {
      return { message: 'engine list_accounts failed', isPassing: false };
    }
    lastTaken = number;
    rows = new Map();
    // The list may be older than what the engine has said since.
    for (const row of accounts) if (meanwhile.get(row.account_id) !== null) upsert(row);
    for (const row of meanwhile.values()) if (row) upsert(row);
    cancelRetry();
    publish({ kind: 'ready', ...statuses });
    return null;
  }

  async function loadFirst(attempt: number): Promise<void> {
    const fault = await readList();
    // An event of the engine, or a refresh, may have brought accounts meanwhile.
    if (!fault || isDisposed || snapshot().loadState.kind === 'ready') return;
    if (rows.size > 0) return publish({ kind: 'ready' });
    const attempts = attempt + 1;
    const delayMs = fault.isPassing ? retryDelays[attempt] : undefined;
    if (delayMs === undefined) {
      publish(failureOf(fault, attempts));
    } else {
      publish({ kind: 'loading', attempts });
      cancelRetry = schedule(() => void loadFirst(attempts), delayMs);
    }
  }

  const unsubscribe = bridge.onEngineEvent((event) => {
    providerCapabilityStore().push(event);
    calendarSyncs.push(event);
    if (event.event !== 'account_state') return;
    const { account_id: accountId, state } = event;
    const { loadState } = snapshot();
    if (state.state === 'removed') {
      rows.delete(accountId);
      for (const meanwhile of pending) meanwhile.set(accountId, null);
      publish(loadState);
    } else if (state.summary) {
      const isNew = !rows.has(accountId);
      upsert(state.summary);
      for (const meanwhile of pending) meanwhile.set(accountId, state.summary);
      // Before the whole list has come, which is a moment away, each account would have the window drawn anew.
      if (loadState.kind === 'ready') publish(loadState);
      else if (pending.size === 0) publish({ kind: 'ready' });
      // Another window has added it, and only the list says how it signs in.
      if (isNew && loadState.kind === 'ready' && pending.size === 0) void readList();
    }
  });
  const firstAttempt = loadFirst(0);

  return {
    /** Settles with the first list, or when the first attempt to read it has failed. */
    firstAttempt,
    getAccounts: () => snapshot().accounts,
    loadState: () => snapshot().loadState,
    subscribe,
    /** Never rejects. A list that can't be read leaves the accounts as they are. */
    async refresh(): Promise<void> {
      let isAwaited = false;
      // Whoever has just signed in is not told meanwhile that there are no mailboxes.
      const cancelNotice = schedule(() => {
        isAwaited = !isDisposed && rows.size === 0 && snapshot().loadState.kind === 'ready';
        if (isAwaited) publish({ kind: 'loading', attempts: 0 });
      }, UNNOTICED_MS);
      const fault = await readList();
      cancelNotice();
      const { loadState } = snapshot();
      if (!fault || isDisposed) return;
      if (loadState.kind === 'failed') publish(failureOf(fault, loadState.attempts));
      else if (loadState.kind === 'loading' && !isAwaited) return;
      // Nobody knows whether there are none.
      else if (rows.size === 0) publish(failureOf(fault, 1));
      else publish({ ...(loadState.kind === 'ready' && loadState), kind: 'ready', refreshError: fault.message });
    },
    /** After the overrides have changed. */
    relabel: () => publish(snapshot().loadState),
    dispose(): void {
      isDisposed = true;
      cancelRetry();
      unsubscribe();
    },
  };
}
