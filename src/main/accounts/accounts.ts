/**
 * Adds, changes and tests mailboxes with a password. None is kept before its servers have accepted it, however the
 * program ends meanwhile; what fails after that leaves the store as it was.
 */
import { isDeepStrictEqual } from 'node:util';
import type { AddAccountResult, SyncNowResult, TestAccountResult } from '../../../bridge/accounts.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import { tellRefusals } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import type { AccountsEnginePort, AccountsTaskResult } from '../engine/ports.ts';
import { customCaRefusal } from './accountConfig.ts';
import type { AccountCredentialStore, ParsedAccount } from './credentialStore.ts';
import type { AccountInventory, EngineInventoryPort } from './inventory.ts';

export interface AccountsPorts {
  store: Pick<AccountCredentialStore, 'add' | 'get' | 'remove' | 'parseForProbe' | 'retentionOf' | 'writeRefusal'>;
  engine: Pick<AccountsEnginePort, 'addAccount' | 'testAccount'>;
  commands: Pick<EngineInventoryPort, 'available' | 'sendCommand'>;
  inventory: Pick<AccountInventory, 'knownIds'>;
}

export type Accounts = ReturnType<typeof createAccounts>;

const NOT_CONNECTED = 'No mailbox with that id is connected — nothing was changed.';

const PASSWORD_NEEDED =
  'Enter the password again. The stored one is only used with the servers, sign-in, certificates and proxy that it was given for.';

const refuse = (error: string) => ({ ok: false as const, error });

export function createAccounts({ store, engine, commands, inventory }: AccountsPorts) {
  function judge(input: unknown): ParsedAccount {
    const parsed = store.parseForProbe(input);
    const refusal = parsed.ok ? customCaRefusal(parsed.config) : null;
    return refusal === null ? parsed : refuse(refusal);
  }

  /**
   * Judges a change that brings no password: it may give the user another name, and nothing else. Whatever else a page
   * changed could lead the stored password to a server that it was never meant for. Null where a password came along.
   */
  function judgeNewName(input: unknown): ParsedAccount | null {
    const { account_id: accountId, imap, smtp } = fieldsOf(input);
    const isWithoutPassword = [imap, smtp].every((server) => fieldsOf(server).password === '');
    const stored = isWithoutPassword && typeof accountId === 'string' ? store.get(accountId) : null;
    if (!stored) return null;
    const parsed = store.parseForProbe({
      ...fieldsOf(input),
      imap: { ...fieldsOf(imap), password: stored.imap.password },
      smtp: { ...fieldsOf(smtp), password: stored.smtp.password },
    });
    if (!parsed.ok) return parsed;
    const isSame = isDeepStrictEqual({ ...parsed.config, display_name: null }, { ...stored, display_name: null });
    return isSame ? parsed : refuse(PASSWORD_NEEDED);
  }

  const probe = (config: AccountConfig) =>
    verdictOf(() => engine.testAccount(config), 'engine test_account dispatch failed');

  async function tellEngine(config: AccountConfig) {
    const { ok, error } = await verdictOf(() => engine.addAccount(config), 'engine add_account dispatch failed');
    return ok ? null : failureText(error, 'engine rejected the account');
  }

  /** Puts back what the store held before; answers why it could not. */
  function takeBack(accountId: AccountId, prior: AccountConfig | null): string | null {
    try {
      if (!prior) return store.remove(accountId) ? null : store.retentionOf(accountId);
      const restored = store.add(prior);
      return restored.ok ? null : restored.error;
    } catch (error) {
      return failureText(error, 'its file could not be written');
    }
  }

  function rollBack({ account_id: accountId }: AccountConfig, prior: AccountConfig | null, error: string) {
    const remains = takeBack(accountId, prior);
    return refuse(remains === null ? error : `${error} (The refused sign-in is still on this device: ${remains})`);
  }

  async function save(input: unknown, { isNew }: { isNew: boolean }): Promise<AddAccountResult> {
    const renamed = isNew ? null : judgeNewName(input);
    const judged = renamed ?? judge(input);
    if (!judged.ok) return judged;
    const { config } = judged;
    const unwritable = store.writeRefusal();
    if (unwritable !== null) return refuse(unwritable);
    if (!isNew && !store.get(config.account_id)) return refuse(NOT_CONNECTED);

    if (!renamed) {
      const probed = await probe(config);
      if (!probed.ok) return refuse(probeRejectMessage(probed));
    }
    // Also somebody who adds a mailbox may have it already, and one that is edited may have been removed meanwhile.
    const prior = store.get(config.account_id);
    if (!isNew && !prior) return refuse(NOT_CONNECTED);
    const stored = store.add(config);
    if (!stored.ok) return stored;
    const refusal = await tellEngine(config);
    return refusal === null ? { ok: true, summary: summaryOf(config) } : rollBack(config, prior, refusal);
  }

  return {
    add: (input: unknown) => save(input, { isNew: true }),
    update: (input: unknown) => save(input, { isNew: false }),

    /** Asks the servers and keeps nothing. */
    async test(input: unknown): Promise<TestAccountResult> {
      const judged = judgeNewName(input) ?? judge(input);
      if (!judged.ok) return judged;
      const { ok, error, legs } = await probe(judged.config);
      const verdict = ok ? { ok } : refuse(failureText(error, 'account probe failed'));
      // Without legs nobody may believe that a server was asked.
      return legs ? { ...verdict, legs } : verdict;
    },

    async syncNow(input: unknown): Promise<SyncNowResult> {
      const accountId = typeof input === 'string' ? input.trim() : '';
      if (!accountId) return refuse('accountId is required');
      if (!inventory.knownIds().has(accountId)) return refuse('unknown account');
      if (!commands.available()) return refuse('engine unavailable');
      try {
        const answer = await commands.sendCommand({ command: 'wake_account', account_id: accountId });
        if (answer.event === 'error') return refuse(answer.message);
        if (answer.event === 'task_result' && !answer.ok)
          return refuse(failureText(answer.error, 'wake_account failed'));
        return { ok: true };
      } catch (error) {
        return refuse(failureText(error, 'engine wake_account dispatch failed'));
      }
    },
  };
}

/** An engine that could not be asked counts as one that refused. */
async function verdictOf(ask: () => Promise<AccountsTaskResult>, fallback: string): Promise<AccountsTaskResult> {
  try {
    return await ask();
  } catch (error) {
    return refuse(failureText(error, fallback));
  }
}

export const probeRejectMessage = ({ error, legs = [] }: AccountsTaskResult): string =>
  tellRefusals(legs) || failureText(error, 'account probe failed');

const summaryOf = ({ account_id, email, display_name }: AccountConfig) => ({ account_id, email, display_name });
