/**
 * The one place from which the page reads its mailboxes, whichever of them is active, and how each is doing. It is built
 * by the first view that asks and lives until the last one is gone, so that all of them see the same.
 */
import { useEffect, useSyncExternalStore } from 'react';
import type { DisplayNameOverrides } from '../../../bridge/accounts.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { getBridge, getRealBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { settingsStore } from '../settingsStore.ts';
import { colorsWithNew, publishAccountColorOverrides } from './accountLooks.ts';
import { labelOf, type AccountSummary, type SendAsIdentity } from './accountRecord.ts';
import { createHealthLedger, type AccountStatuses } from './healthLedger.ts';
import {
  createLiveAccountStore,
  type AccountsLoadState,
  type AccountStore,
  type LiveAccountStoreBridge,
} from './liveAccountStore.ts';

export interface AccountsHubSnapshot {
  accounts: readonly AccountSummary[];
  /** Always one of the accounts, once there are any. */
  activeAccountId: AccountId | null;
  /** An account without an entry has reported nothing. */
  accountStatuses: AccountStatuses;
  accountsLoadState: AccountsLoadState;
  overrides: DisplayNameOverrides;
}

export interface AccountPrefsBridge {
  getDisplayNameOverrides(): Promise<DisplayNameOverrides>;
  setDisplayName(accountId: AccountId, name: string): Promise<DisplayNameOverrides>;
}

export interface DemonstrationAccount {
  accountId: AccountId;
  label: string;
}

export interface UseAccountsOptions {
  store?: AccountStore;
  initialActiveAccountId?: AccountId;
  /** Null leaves the main process out. */
  liveBridge?: LiveAccountStoreBridge | null;
  /** Null where accounts can't be renamed. */
  prefsBridge?: AccountPrefsBridge | null;
  /** Shown where no main process stands behind the page. Without them the list counts as unreadable. */
  demonstration?: readonly DemonstrationAccount[];
}

export interface UseAccounts extends Omit<AccountsHubSnapshot, 'overrides'> {
  /** Any id but that of a connected account is ignored. */
  setActiveAccount(accountId: AccountId): void;
  /** A blank name brings the imported one back. Rejects when the name was not kept. */
  renameAccount(accountId: AccountId, name: string): Promise<void>;
  refreshAccounts(): Promise<void>;
}

const BRIDGE_UNAVAILABLE: AccountsLoadState = { kind: 'failed', attempts: 0, message: 'bridge unavailable' };
const READY: AccountsLoadState = { kind: 'ready' };

function pageBridge(): LiveAccountStoreBridge | null {
  const bridge = getRealBridge();
  if (!bridge) return null;
  const { onEngineEvent, onAccountRoutesChanged } = bridge.live;
  return { list: bridge.accounts.list, onEngineEvent, onAccountRoutesChanged };
}

function createAccountsHub(options: UseAccountsOptions) {
  const { demonstration, prefsBridge = getBridge().accounts } = options;
  const liveBridge = options.store ? null : options.liveBridge === undefined ? pageBridge() : options.liveBridge;
  const ledger = createHealthLedger();
  const { snapshot, subscribe, set } = createStore<AccountsHubSnapshot>({
    accounts: [],
    activeAccountId: options.initialActiveAccountId ?? null,
    accountStatuses: ledger.statuses(),
    accountsLoadState: { kind: 'loading', attempts: 0 },
    overrides: {},
  });
  let overrides: DisplayNameOverrides = {};
  let isChosen = options.initialActiveAccountId !== undefined;

  function setActive(accountId: AccountId): void {
    const known = snapshot();
    if (accountId === known.activeAccountId || !known.accounts.some((account) => account.accountId === accountId)) {
      return;
    }
    isChosen = true;
    set({ ...known, activeAccountId: accountId });
  }

  // Before the list below loses the account.
  const stopFollowing = liveBridge?.onEngineEvent((event) => {
    if (event.event !== 'account_state' || event.state.moved_to === undefined) return;
    if (event.account_id === snapshot().activeAccountId) setActive(event.state.moved_to);
    void readOverrides();
  });
  const live = liveBridge && createLiveAccountStore(liveBridge, { overrides: () => overrides });
  const store = live ?? options.store ?? (demonstration ? demonstrationStore(demonstration) : null);

  function republishAccounts(): void {
    const { activeAccountId, accountsLoadState } = snapshot();
    const listed = store?.getAccounts() ?? [];
    const accounts = live
      ? listed
      : listed.map((account) => ({ ...account, displayName: labelOf(account, overrides) }));
    const isActiveListed = accounts.some(({ accountId }) => accountId === activeAccountId);
    // The engine may speak of any of them before they are listed, and the first one heard of is nobody's choice.
    const isKept = isActiveListed && (isChosen || accountsLoadState.kind === 'ready');
    ledger.follow(accounts, Date.now());
    const known = new Set(snapshot().accounts.map(({ accountId }) => accountId));
    const ids = accounts.map(({ accountId }) => accountId);
    if (accountsLoadState.kind === 'ready')
      void colorNew(
        ids.filter((id) => !known.has(id)),
        ids,
      );
    set({
      accounts,
      activeAccountId: isKept ? activeAccountId : (accounts[0]?.accountId ?? activeAccountId),
      accountStatuses: ledger.statuses(),
      accountsLoadState: live ? live.loadState() : store ? READY : BRIDGE_UNAVAILABLE,
      overrides,
    });
  }

  function label(next: DisplayNameOverrides): void {
    overrides = next;
    live?.relabel();
    republishAccounts();
  }

  const readOverrides = async () =>
    prefsBridge?.getDisplayNameOverrides().then(label, () => {
      // The names that are shown stay.
    });

  async function colorNew(newIds: readonly AccountId[], ids: readonly AccountId[]): Promise<void> {
    if (newIds.length === 0 || ids.length === 1) return;
    // The main process may just have given it the colour of the mailbox that it takes over from.
    await settingsStore.readAgain();
    const { accountColors } = settingsStore.snapshot().settings;
    const next = colorsWithNew(newIds, ids, accountColors);
    if (Object.keys(next).length > Object.keys(accountColors).length)
      await settingsStore.update(() => ({ accountColors: next }));
  }

  let colors = '';
  /** Everyone who draws an account takes its colour anew from a new list. */
  function recolor(): void {
    const { accountColors } = settingsStore.snapshot().settings;
    const chosen = JSON.stringify(accountColors);
    if (chosen === colors) return;
    colors = chosen;
    publishAccountColorOverrides(accountColors);
    set({ ...snapshot(), accounts: [...snapshot().accounts] });
  }
  recolor();

  const endings = [
    stopFollowing,
    settingsStore.subscribe(recolor),
    store?.subscribe(republishAccounts),
    live?.dispose,
    liveBridge?.onAccountRoutesChanged?.(() => void live?.refresh()),
    liveBridge?.onEngineEvent((event) => {
      ledger.observe(event, Date.now());
      const accountStatuses = ledger.statuses();
      if (accountStatuses !== snapshot().accountStatuses) set({ ...snapshot(), accountStatuses });
      if (event.event === 'mail_erased') void live?.refresh().then(republishAccounts);
    }),
  ];
  republishAccounts();
  const labelled = readOverrides();

  return {
    firstAttempt: Promise.all([live?.firstAttempt, labelled, settingsStore.load()]),
    snapshot,
    subscribe,
    dispose: () => endings.forEach((end) => end?.()),
    refresh: async () => live?.refresh(),

    setActive,

    async rename(accountId: AccountId, name: string): Promise<void> {
      if (!prefsBridge) throw new Error('Renaming isn’t available here.');
      label(await prefsBridge.setDisplayName(accountId, name));
    },
  };
}

function demonstrationStore(demonstration: readonly DemonstrationAccount[]): AccountStore {
  const accounts = demonstration.map(({ accountId, label }, index): AccountSummary => {
    const importedDisplayName = label.trim() || null;
    const displayName = importedDisplayName ?? accountId;
    return {
      accountId,
      displayName,
      importedDisplayName,
      email: displayName.includes('@') ? displayName : '',
      kind: index === 0 ? 'Primary' : 'Shared',
      source: 'local',
      sendAsIdentities: [],
      identitiesEnumerated: false,
    };
  });
  return { getAccounts: () => accounts, subscribe: () => () => {} };
}

type AccountsHub = ReturnType<typeof createAccountsHub>;

let openHub: AccountsHub | null = null;
let holders = 0;

const hubFor = (options: UseAccountsOptions): AccountsHub => (openHub ??= createAccountsHub(options));

function holdHub(hub: AccountsHub): () => void {
  holders++;
  return () => {
    holders--;
    // A view that is taken out and put back at once keeps the hub, and its one list, open.
    queueMicrotask(() => {
      if (holders > 0 || openHub !== hub) return;
      openHub = null;
      hub.dispose();
    });
  };
}

/** Reads the mailboxes for the views to come. Settles when they are there, or when the first attempt has failed. */
export async function readAccountsAhead(): Promise<void> {
  await hubFor({}).firstAttempt;
}

/** For code outside of views. Without an open hub there is nothing to act on. */
export const accountsHub = {
  setActiveAccount: (accountId: AccountId): void => openHub?.setActive(accountId),
  refreshAccounts: async (): Promise<void> => openHub?.refresh(),
  async renameAccount(accountId: AccountId, name: string): Promise<void> {
    if (!openHub) throw new Error('Renaming isn’t available here.');
    await openHub.rename(accountId, name);
  },
};

export const knownAccount = (accountId: AccountId): AccountSummary | undefined =>
  openHub?.snapshot().accounts.find((account) => account.accountId === accountId);

export const knownStatuses = (): AccountStatuses => openHub?.snapshot().accountStatuses ?? new Map();

export const addressOf = (accountId: AccountId): string | undefined => knownAccount(accountId)?.email;

/** A mailbox that was just added, which the list does not have yet. */
export async function selectAddedAccount(accountId: AccountId): Promise<void> {
  await accountsHub.refreshAccounts();
  accountsHub.setActiveAccount(accountId);
}

/** Only the first view's options count: it builds the hub. */
export function useAccounts(options: UseAccountsOptions = {}): UseAccounts {
  const hub = hubFor(options);
  const { overrides: _, ...known } = useSyncExternalStore(hub.subscribe, hub.snapshot);
  useEffect(() => holdHub(hub), [hub]);
  return { ...known, ...accountsHub };
}

export function identitiesForAccount(accounts: readonly AccountSummary[], accountId: AccountId): SendAsIdentity[] {
  return accounts.find((account) => account.accountId === accountId)?.sendAsIdentities ?? [];
}
