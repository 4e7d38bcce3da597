/**
 * Removes an account completely. Its secrets go first, so that no later failure can leave one behind, and the password
 * before all others, since its file may refuse that. What hangs on the engine having dropped the account waits for its
 * word. A removal that the engine did not hear of is remembered, and ends with the next engine.
 */
import type { RemoveAccountResult } from '../../../bridge/accounts.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { saysItIsGone } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import { table } from '../channels/schemas.ts';
import type { AccountsEnginePort } from '../engine/ports.ts';
import type { AccountCredentialStore } from './credentialStore.ts';
import type { AccountInventory } from './inventory.ts';
import type { PendingRemovals } from './pendingRemovals.ts';
import { type AccountArtifactPurger, purgeLeftArtifactsBehind } from './purge.ts';
import { type StandaloneAccountStore, standaloneAccountsAsSummaries } from './standaloneStore.ts';

export interface RemovalPorts {
  store: Pick<AccountCredentialStore, 'remove' | 'retentionOf'>;
  engine: Pick<AccountsEnginePort, 'removeAccount'>;
  inventory: Pick<AccountInventory, 'platformRowEmail' | 'forgetLastSynced'>;
  standalone: Pick<StandaloneAccountStore, 'list'>;
  purger?: AccountArtifactPurger;
  /** The account's part of the local search index. */
  pruner?: { pruneAccount(accountId: AccountId): unknown };
  /** Mailboxes of the cloud service that stay hidden while an account on this device stands for them. */
  exclusions?: {
    add(platformId: AccountId, replacedBy: AccountId): boolean;
    releaseReplacedBy(accountId: AccountId): unknown;
  };
  pending: PendingRemovals;
  /** Confirmed letters that have not left. */
  letters: {
    /** Whether one may be leaving at this moment, or can still be taken back. */
    isAnyLeaving(accountId: AccountId): boolean;
    /** Those in the outbox. The engine drops what it holds for later. */
    forgetWaiting(accountId: AccountId): void;
  };
  /** Deletes what the user set for the mailbox, such as its signature. Pages read it anew when it goes off the screen. */
  forgetChoices(accountId: AccountId): void;
  /** Deletes what else is kept under the account's id. */
  forgetSettings(accountId: AccountId): void;
  /** Takes the mailbox off the screen. */
  reportRemoved(accountId: AccountId): void;
  reportIssue(message: string): void;
}

const MAIL_LEFT =
  'The mailbox was removed. Its mail is still on this device, and is deleted as soon as the mail engine can do it';

const LETTER_IS_LEAVING =
  'The mailbox was not removed, because a message is just leaving it. Undo that or wait until it is sent, then try again.';

const refuse = (error: string) => ({ ok: false, error });

export function createAccountRemoval(ports: RemovalPorts) {
  const { store, engine, inventory, standalone, purger, pruner, exclusions } = ports;
  const { pending, letters, forgetChoices, forgetSettings, reportRemoved, reportIssue } = ports;
  /** Removals under way. Where their engine dies, the next one ends them, and no answer comes from the first. */
  const endedLater = new Map<AccountId, () => void>();

  /** Hides the mailbox in the cloud whose place an account on this device takes. */
  async function switchToDevice(platformId: AccountId, onDeviceId: unknown): Promise<string | null> {
    const replacement = standaloneAccountsAsSummaries(standalone.list()).find((row) => row.account_id === onDeviceId);
    if (!replacement) return 'The mailbox was not switched: no account on this device takes its place.';
    const address = await inventory.platformRowEmail(platformId);
    if (address === null) return 'The mailbox was not switched: its address in the cloud could not be read.';
    const { oauth_login_email: login, mailbox_address: mailbox } = replacement;
    const isSameMailbox = [login, mailbox].some((own) => own?.toLowerCase() === address.toLowerCase());
    if (!isSameMailbox)
      return `The mailbox was not switched: ${address} and ${mailbox ?? login} are different mailboxes.`;
    const isHidden = exclusions?.add(platformId, replacement.account_id) ?? false;
    return isHidden ? null : `The mailbox was not switched: ${address} could not be hidden.`;
  }

  /** Answers what may be left on this device. */
  async function purgeSignIn(accountId: AccountId): Promise<string | null> {
    if (!purger) return null;
    const hadSignIn = standalone.list().some((record) => record.accountId === accountId);
    try {
      const purged = await purger.purge(accountId);
      const { revoke, localErrors } = purged;
      if (revoke.attempted && !revoke.ok) reportIssue(`${accountId}: grant NOT revoked — ${revoke.error}`);
      if (!purgeLeftArtifactsBehind(purged)) return null;
      const left = localErrors.join('; ');
      reportIssue(`${accountId}: at-rest artifacts may remain — ${left}`);
      return hadSignIn ? left : null;
    } catch (error) {
      reportIssue(`${accountId}: purge threw — ${failureText(error, 'unknown error')}`);
      return null;
    }
  }

  /** Answers why the password may still be on this device. */
  function removePassword(accountId: AccountId): string | null {
    try {
      return store.remove(accountId) ? null : store.retentionOf(accountId);
    } catch (error) {
      return failureText(error, 'the file could not be written');
    }
  }

  async function removeFromEngine(accountId: AccountId): Promise<string | null> {
    try {
      const { ok, error } = await engine.removeAccount(accountId);
      // The answer to an earlier removal got lost.
      const isGone = ok || saysItIsGone(error, accountId);
      return isGone ? null : failureText(error, 'engine refused to remove the account');
    } catch (error) {
      return failureText(error, 'engine remove_account dispatch failed');
    }
  }

  async function pruneSearchIndex(accountId: AccountId): Promise<string | null> {
    try {
      await pruner?.pruneAccount(accountId);
      return null;
    } catch (error) {
      const message = `The mailbox was removed, but its local search index was not erased: ${failureText(error, 'unknown error')}`;
      reportIssue(message);
      return message;
    }
  }

  /** The engine has dropped the account. Answers what could not be erased. */
  async function forgetRest(accountId: AccountId): Promise<string | null> {
    inventory.forgetLastSynced(accountId);
    exclusions?.releaseReplacedBy(accountId);
    const indexLeft = await pruneSearchIndex(accountId);
    // Where this fails the account stays noted, and the next engine's start tries again.
    changeSettings(accountId, () => {
      forgetSettings(accountId);
      pending.delete(accountId);
    });
    return indexLeft;
  }

  function changeSettings(accountId: AccountId, change: () => void): void {
    try {
      change();
    } catch (error) {
      reportIssue(`${accountId}: the settings could not be written — ${failureText(error, 'unknown error')}`);
    }
  }

  /** Whether the account may have been set up again since then, also where its file cannot be read. */
  const isPerhapsBack = (accountId: AccountId) =>
    store.retentionOf(accountId) !== null || standalone.list().some((record) => record.accountId === accountId);

  async function discard(accountId: AccountId): Promise<void> {
    const refusal = await removeFromEngine(accountId);
    if (refusal === null) {
      await forgetRest(accountId);
      endedLater.get(accountId)?.();
    } else reportIssue(`${accountId}: its mail is still on this device — ${refusal}`);
  }

  const finish = async (accountId: AccountId) => {
    if (!isPerhapsBack(accountId)) await discard(accountId);
  };

  return {
    async remove(accountId: unknown, options?: unknown): Promise<RemoveAccountResult> {
      if (!isFilledText(accountId)) return refuse('accountId is required');
      if (letters.isAnyLeaving(accountId)) return refuse(LETTER_IS_LEAVING);
      const { switchedToOnDevice } = table.parse(options);
      if (switchedToOnDevice != null) {
        const refusal = await switchToDevice(accountId, switchedToOnDevice);
        if (refusal !== null) return refuse(refusal);
      } else {
        const passwordLeft = removePassword(accountId);
        if (passwordLeft !== null) {
          const reason = `its password may still be on this device: ${passwordLeft}`;
          return refuse(`The mailbox was not removed, because ${reason}`);
        }
      }

      // What is on this device goes at once. The provider may take its time, and the program may end meanwhile.
      const signingOff = purgeSignIn(accountId);
      // Nobody may be asked to send them from a mailbox that is gone. Whoever only switches was not told of them.
      if (switchedToOnDevice == null) letters.forgetWaiting(accountId);
      changeSettings(accountId, () => {
        pending.add(accountId);
        forgetChoices(accountId);
      });
      const later = new Promise<null>((resolve) => endedLater.set(accountId, () => resolve(null)));
      const refusal = await Promise.race([removeFromEngine(accountId), later]);
      endedLater.delete(accountId);
      // The engine says so only of an account that it held, and only once it has done its work.
      if (!isPerhapsBack(accountId)) reportRemoved(accountId);
      if (refusal !== null) return refuse(`${MAIL_LEFT} (${refusal}).`);

      const indexLeft = await forgetRest(accountId);
      const signInLeft = await signingOff;
      if (signInLeft !== null) {
        return refuse(`The mailbox was removed, but its sign-in may still be on this device: ${signInLeft}`);
      }
      return indexLeft === null ? { ok: true } : refuse(indexLeft);
    },

    /** Takes back a mailbox that the engine has begun, but that never became the user's. */
    async discard(accountId: AccountId): Promise<void> {
      changeSettings(accountId, () => pending.add(accountId));
      await discard(accountId);
      reportRemoved(accountId);
    },

    /** The engine has taken the account: if it was removed before, its mail stays now. */
    keep(accountId: AccountId): void {
      if (pending.has(accountId) && isPerhapsBack(accountId)) {
        changeSettings(accountId, () => pending.delete(accountId));
      }
    },

    /** Ends what earlier removals had to leave, now that an engine runs. */
    async finishPending(): Promise<void> {
      for (const accountId of pending.list()) {
        await finish(accountId).catch((error) => reportIssue(`${accountId}: ${failureText(error, 'unknown error')}`));
      }
    },
  };
}
