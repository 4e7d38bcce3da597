/** The move of mailboxes from the cloud onto this device, with all that it needs of the running program. */
import { setTimeout as wait } from 'node:timers/promises';
import { type AccountId, accountIdForEmail } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { EngineCommandPort } from '../../engine/ports.ts';
import type { PersistentStore } from '../../settings/persistentStore.ts';
import type { AccountInventory } from '../inventory.ts';
import type { createProviderSignIns } from '../oauth/providerSignIns.ts';
import type { StandaloneAccountStore } from '../standaloneStore.ts';
import { createEngineRekey, type StepResult } from './engineRekey.ts';
import { BrokeredMigrationController } from './migrationController.ts';
import { AccountMigrationStore, isInterrupted } from './migrationStore.ts';
import { createOnDeviceVerifier } from './onDeviceVerifier.ts';

/** A letter that can still be taken back leaves soon. */
const LETTER_LEAVES_WITHIN_MS = 60_000;
const LETTER_CHECK_MS = 500;
const RESUME_LATER_MS = 5000;

const LETTERS_STAY =
  'a message in its outbox has yet to leave, and can do so only through Tavren. Send it or take it out first.';

export interface MoveOntoDevicePorts {
  settings: PersistentStore;
  inventory: Pick<AccountInventory, 'carryLastSynced' | 'listBrokered' | 'recordExclusion'>;
  identities: Pick<StandaloneAccountStore, 'get'>;
  signIns: Pick<ReturnType<typeof createProviderSignIns>, 'configOf' | 'connector' | 'tokens'>;
  engine: EngineCommandPort;
  cloud: {
    /** From now on the cloud alone serves the mailbox. */
    forget(platformId: AccountId): void;
    isListed(platformId: AccountId): boolean;
    /** Looks again who is to be served by whom. */
    refresh(): void;
    revoke(platformId: AccountId): Promise<StepResult>;
  };
  letters: {
    isAnyLeaving(accountId: AccountId): boolean;
    isAnyWaiting(accountId: AccountId): boolean;
  };
  /** Gives the new account what was set for the old one, and the letters that were being written there. */
  moveChoices(from: AccountId, to: AccountId): Promise<void>;
  /** The old one is hidden. Deletes what is left of it, and tells windows where it went. */
  onHidden(platformId: AccountId, standaloneId: AccountId): void;
}

export function createMoveOntoDevice(ports: MoveOntoDevicePorts) {
  const { settings, inventory, identities, signIns, engine, cloud, letters, moveChoices, onHidden } = ports;
  const store = new AccountMigrationStore(settings);
  const rekey = createEngineRekey(engine);
  /** The mailbox whose mail is on its way. */
  let moving: AccountId | undefined;
  let isDue = false;
  let hasBegun = false;
  let later: NodeJS.Timeout | undefined;

  const doLettersStay = (accountId: AccountId) => letters.isAnyLeaving(accountId) || letters.isAnyWaiting(accountId);

  async function whyLettersStay(accountId: AccountId): Promise<string | null> {
    const endMs = Date.now() + LETTER_LEAVES_WITHIN_MS;
    while (letters.isAnyLeaving(accountId) && Date.now() < endMs) await wait(LETTER_CHECK_MS);
    if (!doLettersStay(accountId)) return null;
    resumeLater();
    return LETTERS_STAY;
  }

  const controller = new BrokeredMigrationController({
    async listBrokered() {
      const read = await inventory.listBrokered((platformId) => isInterrupted(store.get(platformId)));
      if (!read.ok) return read;
      // The cloud lists it no more once its access has ended, also where nobody heard of that.
      const unlisted = store
        .list()
        .filter(
          (record) => isInterrupted(record) && !read.accounts.some((row) => row.account_id === record.platformId),
        );
      const rows = unlisted.map(({ platformId, email, provider }) => ({
        account_id: platformId,
        email,
        display_name: null,
        oauth_provider: provider,
      }));
      return { ok: true, accounts: [...read.accounts, ...rows] };
    },
    connect: signIns.connector.connect,
    accountIdForEmail,
    async rekeyLocalMailbox(from, to) {
      moving = from;
      try {
        const moved = await rekey(from, to);
        if (!moved.ok) return moved;
        cloud.forget(from);
        await moveChoices(from, to);
        return moved;
      } finally {
        moving = undefined;
        cloud.refresh();
      }
    },
    verifyOnDevice: createOnDeviceVerifier({
      readTokens: signIns.tokens.getVerified,
      identityOf: (accountId) => identities.get(accountId),
      configOf: (account) =>
        signIns.configOf({ accountId: accountIdForEmail(account.email), displayName: null, ...account }),
      engine,
    }),
    carryLastSynced: inventory.carryLastSynced,
    recordExclusion(platformId, standaloneId) {
      const isHidden = inventory.recordExclusion(platformId, standaloneId);
      if (isHidden) onHidden(platformId, standaloneId);
      return isHidden;
    },
    async revokeBrokered(platformId) {
      const revoked = await cloud.revoke(platformId);
      // The answer to an earlier try got lost.
      return !revoked.ok && revoked.reason === 'http_404' ? { ok: true } : revoked;
    },
    store,
    whyLettersStay,
  });

  /** The program may have died between a sign-in and the word that it was one. */
  function noteFinishedSignIns(): void {
    for (const { platformId, email, provider, state } of store.list()) {
      const accountId = accountIdForEmail(email);
      if (state !== 'prompted' || identities.get(accountId)?.provider !== provider) continue;
      if (signIns.tokens.isSaved(accountId)) {
        store.put({ platformId, email, provider, state: 'connected', standaloneAccountId: accountId });
      }
    }
  }

  /** Once for each engine, as soon as the cloud can be read. */
  async function resume(): Promise<void> {
    if (!hasBegun) noteFinishedSignIns();
    hasBegun = true;
    if (!isDue || !store.list().some(isInterrupted)) return;
    const resumed = await controller.resumeInterrupted();
    if (!resumed.ok) return;
    isDue = false;
    // Another move was under way, and may have broken off with the last engine.
    if (resumed.outcomes.length === 0) resumeLater();
  }

  function resumeLater(): void {
    clearTimeout(later);
    later = setTimeout(() => {
      const proven = store.list().filter(({ state }) => state === 'verified');
      if (proven.some(({ platformId }) => doLettersStay(platformId))) return resumeLater();
      isDue = true;
      goOn();
    }, RESUME_LATER_MS).unref();
  }

  function goOn(): void {
    resume().catch((error: unknown) => {
      console.warn(`[tavren-mail][migration] a switch was not resumed: ${failureText(error, 'unknown error')}`);
    });
  }

  return {
    controller,
    /** Its mail is just going over to another account, and nobody may begin or remove it. */
    isBeingMoved: (platformId: AccountId): boolean => platformId === moving,
    /** Whether the account on this device has yet to get its mail. Until then the one of the cloud stands for both. */
    isArriving: (accountId: AccountId): boolean =>
      store
        .list()
        .some(
          ({ platformId, state, standaloneAccountId }) =>
            state === 'connected' && standaloneAccountId === accountId && cloud.isListed(platformId),
        ),
    /** The account on this device is gone. */
    forgetReplacedBy: (accountId: AccountId): void => store.forgetReplacedBy(accountId),
    /** An engine has begun. */
    engineStarted(): void {
      isDue = true;
      goOn();
    },
    signedIn: goOn,
    stop: (): void => clearTimeout(later),
  };
}
