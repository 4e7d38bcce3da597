/** Tells a newly started engine of every mailbox: it keeps them in memory only. */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import {
  ACCOUNTS_REPLAYING_NOTICE_KEY,
  engineNotice,
  keyedNoticeMessage,
  keyedRetractionMessage,
} from '../../engine/notices.ts';
import { failureText } from '../../shared/failureText.ts';
import type { AccountsEnginePort, AccountsTaskResult } from '../engine/ports.ts';
import type { AccountCredentialStore } from './credentialStore.ts';
import type { StandaloneAccountRecord, StandaloneAccountStore } from './standaloneStore.ts';

export interface ReplayPersistedResult {
  added: AccountId[];
  /** Listed, but without a configuration to send. */
  skipped: AccountId[];
  failed: AccountId[];
}

export interface ReplayPersistedPorts {
  list(): AccountId[];
  get(accountId: AccountId): AccountConfig | null;
  add(config: AccountConfig): Promise<AccountsTaskResult>;
}

export async function replayPersistedAccounts({
  list,
  get,
  add,
}: ReplayPersistedPorts): Promise<ReplayPersistedResult> {
  const result: ReplayPersistedResult = { added: [], skipped: [], failed: [] };
  for (const accountId of list()) {
    try {
      const config = get(accountId);
      const outcome = config ? ((await add(config)).ok ? 'added' : 'failed') : 'skipped';
      result[outcome].push(accountId);
    } catch {
      result.failed.push(accountId);
    }
  }
  return result;
}

export interface CalendarReplayFailure {
  accountId: AccountId;
  reason?: string | null;
}

export interface AccountReplayPorts {
  store: Pick<AccountCredentialStore, 'list' | 'get' | 'has'>;
  standalone: Pick<StandaloneAccountStore, 'list'>;
  engine: Pick<AccountsEnginePort, 'addAccount'>;
  /** What the engine needs to open a mailbox that signs in with its provider; null without a client for that provider. */
  standaloneConfig(record: StandaloneAccountRecord): AccountConfig | null;
  /** Sends the stored calendar accounts and tells which were not accepted. */
  replayCalendars?(): Promise<CalendarReplayFailure[]>;
  /** Shows an event of our own to the window. */
  publish(event: EngineEvent): void;
  warn(line: string): void;
}

/** Runs after every start of the engine's process, and ends once that was told of all mail accounts. It never rejects. */
export function createAccountReplay(ports: AccountReplayPorts): () => Promise<void> {
  const { store, standalone, engine, standaloneConfig, replayCalendars, publish, warn } = ports;

  async function replayCalendarAccounts(): Promise<void> {
    for (const { accountId, reason } of (await replayCalendars?.()) ?? []) {
      const why = reason || 'refused';
      warn(`[tavren-mail][calendar] stored calendar account ${accountId} was not re-accepted by the engine: ${why}`);
    }
  }

  async function replayNative(): Promise<void> {
    const { failed } = await replayPersistedAccounts({
      list: () => store.list().map(({ account_id }) => account_id),
      get: (accountId) => store.get(accountId),
      add: (config) => engine.addAccount(config),
    });
    for (const accountId of failed) {
      warn(`[tavren-mail] persisted account ${accountId} was not re-added after the engine started`);
    }
  }

  /** Said once: the next engine changes nothing about it. */
  const withoutClient = new Set<AccountId>();

  async function replayStandalone(record: StandaloneAccountRecord): Promise<void> {
    // The password is newer, and the list shows it too.
    if (store.has(record.accountId)) return;
    const notReAdded = `[tavren-mail] standalone account ${record.email} was not re-added`;
    try {
      const config = standaloneConfig(record);
      if (!config) {
        if (!withoutClient.has(record.accountId)) warn(`${notReAdded}: provider is not configured`);
        withoutClient.add(record.accountId);
        return;
      }
      const { ok, error } = await engine.addAccount(config);
      if (!ok) warn(`${notReAdded}: ${failureText(error, 'refused')}`);
    } catch (error) {
      warn(`${notReAdded}: ${failureText(error, 'unknown error')}`);
    }
  }

  async function replayMail(): Promise<void> {
    publish(
      engineNotice(
        keyedNoticeMessage(ACCOUNTS_REPLAYING_NOTICE_KEY, 'Restoring your mailboxes after the engine restarted.'),
      ),
    );
    try {
      await replayNative();
      for (const record of standalone.list()) await replayStandalone(record);
    } finally {
      publish(engineNotice(keyedRetractionMessage(ACCOUNTS_REPLAYING_NOTICE_KEY)));
    }
  }

  return async () => {
    // Side by side: a broken calendar store must not hold up the mail.
    const report = (what: string) => (error: unknown) => warn(`${what} failed: ${failureText(error, 'unknown error')}`);
    replayCalendarAccounts().catch(report('[tavren-mail][calendar] replay'));
    await replayMail().catch(report('[tavren-mail] replay of the accounts'));
  };
}
