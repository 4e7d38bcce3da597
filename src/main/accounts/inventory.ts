/**
 * The one list of all mailboxes, whoever keeps them: the stores of this device, the engine, and the cloud service. A
 * source that fails takes no row of another with it, and is never read as one without accounts.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { AccountRow, AccountsListResult, ServerAddress } from '../../../bridge/accounts.ts';
import {
  type AccountConfig,
  type AccountId,
  type AccountSummary,
  isPlatformShapedAccountId,
  type ServerConfig,
} from '../../engine/accounts.ts';
import { plainWords } from '../../engine/failures.ts';
import { isEngineGoneMessage, isEngineRecoveredMessage } from '../../engine/notices.ts';
import { failureText } from '../../shared/failureText.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import type { SignInFiles } from '../secrets/signInFiles.ts';
import type { AccountCredentialStore } from './credentialStore.ts';
import { unionInventoryRows } from './inventoryUnion.ts';
import { createSyncTimes, type LastSyncedPort } from './lastSynced.ts';
import { type StandaloneAccountStore, standaloneAccountsAsSummaries } from './standaloneStore.ts';

/** Neither a silent engine nor a silent cloud may keep the list from the page. */
const LONGEST_READ_MS = 3000;

/** What the other account services need of the inventory. */
export interface AccountInventory {
  /** Rejects with `PlatformInventoryUnavailableError` when there is nothing to show because the cloud could not be read. */
  list(): Promise<AccountsListResult>;
  /** Every id that any source has named. */
  knownIds(): ReadonlySet<AccountId>;
  /** The address of a mailbox that is linked in the cloud; null when nobody knows it. */
  platformRowEmail(platformId: AccountId): Promise<string | null>;
  /** A later account of the same id must not inherit the age of this one. */
  forgetLastSynced(accountId: AccountId): void;
  /** After a mailbox has moved to another id. */
  carryLastSynced(fromAccountId: AccountId, toAccountId: AccountId): void;
  /** The cloud's mailboxes that may be moved onto this device. */
  listBrokered(isMigrating: (platformId: AccountId) => boolean): Promise<PlatformListResult>;
  /** Hides a mailbox of the cloud whose place an account on this device has taken. */
  recordExclusion(platformId: AccountId, replacedBy: AccountId): boolean;
}

export interface EngineInventoryPort extends EngineCommandPort {
  /** Whether the engine may know of mailboxes that this process does not. */
  available(): boolean;
}

export function buildEngineInventoryPort(
  supervisor: Pick<EngineSupervisor, 'nextRequestId' | 'onEvent' | 'sendCommand' | 'status'>,
): EngineInventoryPort & {
  /** Why there is no engine, where none will come by itself. */
  whyGone(): string | undefined;
} {
  // One that has just begun knows only what this process is telling it, and no page should wait for its first word.
  let hasSpoken = false;
  let whyGone: string | undefined;
  supervisor.onEvent((event) => {
    hasSpoken = true;
    if (event.event !== 'error') return;
    if (isEngineGoneMessage(event.message)) whyGone = event.message;
    else if (isEngineRecoveredMessage(event.message)) whyGone = undefined;
  });
  return {
    available: () => hasSpoken && supervisor.status().phase === 'running',
    whyGone: () => whyGone,
    nextRequestId: () => supervisor.nextRequestId(),
    onEvent: (listener) => supervisor.onEvent(listener),
    async sendCommand(command) {
      try {
        return await supervisor.sendCommand(command);
      } catch (cause) {
        // The supervisor's words are for its log. These stand in dialogs.
        throw new Error(whyGone ? plainWords(whyGone) : 'The mail engine did not answer', { cause });
      }
    },
  };
}

export type PlatformAccountsUnavailableReason = 'no_jwt' | 'network' | 'http' | 'bad_response';

export type PlatformListResult =
  | { ok: true; accounts: AccountRow[] }
  | { ok: false; reason: PlatformAccountsUnavailableReason; detail: string };

export interface PlatformInventoryPort {
  listResult(): Promise<PlatformListResult>;
  /** Those that may be listed, also while the cloud can't be read. */
  known(): AccountRow[];
}

/** Mailboxes of the cloud that stay hidden while an account on this device stands for them. */
export interface PlatformExclusions {
  list(): readonly { replacedBy: AccountId }[];
  has(platformId: AccountId): boolean;
  add(platformId: AccountId, replacedBy: AccountId): boolean;
  releaseReplacedBy(accountId: AccountId): unknown;
}

/** A page learns the cause from the message alone. */
export class PlatformInventoryUnavailableError extends Error {
  override readonly name = 'PlatformInventoryUnavailableError';
  readonly reason: PlatformAccountsUnavailableReason;
  readonly detail: string;

  constructor(reason: PlatformAccountsUnavailableReason, detail: string) {
    super(`platform inventory unavailable: ${detail}`);
    this.reason = reason;
    this.detail = detail;
  }
}

export interface AccountInventoryPorts {
  store: Pick<AccountCredentialStore, 'list' | 'get'>;
  signIns?: Pick<SignInFiles, 'unreadable'>;
  standalone: Pick<StandaloneAccountStore, 'list'>;
  /** Absent where no engine is asked at all. */
  engine?: EngineInventoryPort;
  lastSynced?: LastSyncedPort;
  firstSyncs?: LastSyncedPort;
  platform?: PlatformInventoryPort;
  /** Whether the user wants to see the cloud's mailboxes; asked at each list. */
  isPlatformVisible?(): unknown;
  exclusions?: PlatformExclusions;
  /** Whether the account was removed and only the engine may still hold it. */
  isBeingRemoved?(accountId: AccountId): boolean;
  /** Whether the mailbox is still listed under the account of the cloud that it is taken over from. */
  isArriving?(accountId: AccountId): boolean;
  /** Forgets what else is kept about a mailbox of the cloud once it is hidden. */
  onExcluded?(platformId: AccountId): void;
  longestReadMs?: number;
  now?(): number;
}

export function createAccountInventory(ports: AccountInventoryPorts): AccountInventory {
  const { store, standalone, engine, platform, exclusions, onExcluded, isBeingRemoved = () => false } = ports;
  const { lastSynced: stored, firstSyncs, now = Date.now, longestReadMs = LONGEST_READ_MS } = ports;
  const syncTimes = createSyncTimes({ stored, firstSyncs, now });
  let lastListedIds: AccountId[] = [];
  engine?.onEvent(syncTimes.observe);

  function nativeRow(summary: AccountSummary): AccountRow {
    const config = store.get(summary.account_id);
    return { ...summary, source: 'local', ...(config ? { server_config: serverAddresses(config) } : {}) };
  }

  /** Null when they cannot be read. */
  function standaloneRows(): AccountRow[] | null {
    try {
      const rows = standaloneAccountsAsSummaries(standalone.list());
      // Else a shared mailbox would have the name, and the sender, of whoever opens it.
      return rows.map((row) => (row.mailbox_address ? { ...row, email: row.mailbox_address } : row));
    } catch {
      return null;
    }
  }

  const isShown = () => {
    try {
      return !ports.isPlatformVisible || ports.isPlatformVisible() === true;
    } catch {
      return false;
    }
  };
  const isExcluded = ({ account_id: accountId }: AccountRow) => exclusions?.has(accountId) ?? false;

  /** Null when it did not answer, or with something else. */
  async function engineRows(port: EngineInventoryPort): Promise<AccountRow[] | null> {
    try {
      const asked = port.sendCommand({ command: 'list_accounts', request_id: port.nextRequestId() });
      const answer = await Promise.race([asked, wait(longestReadMs, null, { ref: false })]);
      return answer?.event === 'accounts' && Array.isArray(answer.accounts) ? answer.accounts : null;
    } catch {
      return null;
    }
  }

  async function readPlatform(source: PlatformInventoryPort): Promise<PlatformListResult> {
    try {
      return await source.listResult();
    } catch (error) {
      return { ok: false, reason: 'bad_response', detail: failureText(error, 'platform account read threw') };
    }
  }

  /** A mailbox of the cloud whose account on this device is gone comes back. */
  function releaseStranded(heldIds: ReadonlySet<AccountId>): void {
    try {
      const replacements = new Set(exclusions?.list().map(({ replacedBy }) => replacedBy));
      for (const accountId of replacements) if (!heldIds.has(accountId)) exclusions?.releaseReplacedBy(accountId);
    } catch {
      // They stay hidden until the next list.
    }
  }

  return {
    async list() {
      const native = store.list().map(nativeRow);
      const nativeIds = native.map((row) => row.account_id);
      const isVisible = isShown();
      const onDevice = standaloneRows();
      const asked = platform && isVisible ? readPlatform(platform) : undefined;
      const answer: Omit<AccountsListResult, 'accounts'> = {};
      const unreadable = ports.signIns?.unreadable();
      if (unreadable) answer.signIns = unreadable;

      let fromEngine: AccountRow[] = [];
      if (engine?.available()) {
        const rows = await engineRows(engine);
        answer.engineRead = rows ? 'ok' : 'failed';
        // What could not be read is no proof that an account is gone.
        if (rows && onDevice) {
          releaseStranded(new Set([...nativeIds, ...[...onDevice, ...rows].map((row) => row.account_id)]));
        }
        fromEngine = (rows ?? []).filter(({ account_id: accountId }) => !isBeingRemoved(accountId));
      }

      let fromPlatform: AccountRow[] = [];
      let failure: PlatformInventoryUnavailableError | undefined;
      if (asked) {
        const read = await Promise.race([asked, wait(longestReadMs, TOO_LATE, { ref: false })]);
        if (read.ok) {
          fromPlatform = read.accounts;
          answer.platformRead = 'ok';
        } else {
          fromPlatform = platform!.known().map((row) => ({ ...row, stale: true }));
          answer.platformRead = read.reason === 'no_jwt' ? 'signed_out' : 'failed';
          if (read.reason !== 'no_jwt') failure = new PlatformInventoryUnavailableError(read.reason, read.detail);
        }
      }

      // The engine may still hold one that is linked no more, or hidden.
      const isListed = ({ account_id: id }: AccountRow) =>
        !isPlatformShapedAccountId(id) || fromPlatform.some((row) => row.account_id === id);
      const accounts = unionInventoryRows([
        { source: 'native', rows: native },
        {
          source: 'standalone',
          rows: (onDevice ?? []).filter(({ account_id: id }) => !nativeIds.includes(id) && !ports.isArriving?.(id)),
        },
        { source: 'engine', rows: fromEngine.filter((row) => isListed(row) && !isExcluded(row)) },
        { source: 'platform', rows: fromPlatform.filter((row) => !isExcluded(row)) },
      ]).map(syncTimes.stamp);
      lastListedIds = accounts.map((row) => row.account_id);
      // Sign-ins that can't be read have a way on, which doesn't wait for the cloud.
      if (accounts.length === 0 && failure && !unreadable) throw failure;
      return { accounts, ...answer };
    },

    knownIds: () =>
      new Set([
        ...lastListedIds,
        ...[...store.list(), ...(standaloneRows() ?? []), ...(platform?.known() ?? [])].map((row) => row.account_id),
      ]),

    async platformRowEmail(platformId) {
      const addressIn = (rows: readonly AccountRow[]) =>
        rows.find((row) => row.account_id === platformId)?.email?.trim() || null;
      const read = platform && (await readPlatform(platform));
      return (read?.ok ? addressIn(read.accounts) : null) ?? addressIn(platform?.known() ?? []);
    },

    forgetLastSynced: syncTimes.forget,
    carryLastSynced: syncTimes.carry,

    async listBrokered(isMigrating) {
      if (!platform) return { ok: false, reason: 'bad_response', detail: 'platform_not_wired' };
      const read = await readPlatform(platform);
      if (!read.ok) return read;
      const isVisible = isShown();
      const accounts = read.accounts.filter((row) => isMigrating(row.account_id) || (isVisible && !isExcluded(row)));
      return { ok: true, accounts };
    },

    recordExclusion(platformId, replacedBy) {
      if (!exclusions?.add(platformId, replacedBy)) return false;
      onExcluded?.(platformId);
      return true;
    },
  };
}

const TOO_LATE: PlatformListResult = { ok: false, reason: 'network', detail: 'network:timeout' };

const serverAddresses = ({ imap, smtp }: AccountConfig) => ({ imap: addressOf(imap), smtp: addressOf(smtp) });

const addressOf = ({ host, port, security, username }: ServerConfig): ServerAddress => ({
  host,
  port,
  security,
  username,
});
