/**
 * Moves a mailbox that is linked in the cloud onto this device, one step after the other: its owner signs in here, the mail
 * that is here goes over, the new account proves itself, the one of the cloud is hidden, and only then the cloud loses its
 * access. Each step is written down, so whatever ends the program, the next run goes on there and asks nobody again.
 */
import type { AccountRow, BrokeredMigrationItem, ConnectStandaloneResult } from '../../../../bridge/accounts.ts';
import type { AccountId, OAuthProvider } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import { scrubSecrets } from '../../logs/scrubDiagnosticText.ts';
import type { PlatformListResult } from '../inventory.ts';
import type { EngineRekey, StepResult } from './engineRekey.ts';
import {
  type AccountMigrationStore,
  hasReached,
  isInterrupted,
  type MigrationState,
  type MigrationWrite,
} from './migrationStore.ts';
import type { OnDeviceAccount } from './onDeviceVerifier.ts';

const MAX_REASON_CHARS = 300;

export type MigrationView = BrokeredMigrationItem;

export interface AccountMigrationOutcome {
  platformId: AccountId;
  email: string;
  outcome: 'migrated' | 'already_migrated' | 'declined' | 'failed' | 'verified_pending_revoke' | 'refused';
  detail?: string;
}

export interface BrokeredMigrationDeps {
  /** The mailboxes of the cloud that the user has here, and those that are just moved. */
  listBrokered(): Promise<PlatformListResult>;
  /** Opens the provider's page. The new account reads nothing before it has the mail of `takesOver`. */
  connect(request: {
    provider: OAuthProvider;
    email: string;
    displayName: string | null;
    loginHint: string;
    takesOver: AccountId;
  }): Promise<ConnectStandaloneResult>;
  accountIdForEmail(email: string): AccountId;
  rekeyLocalMailbox: EngineRekey;
  verifyOnDevice(account: OnDeviceAccount): Promise<StepResult>;
  carryLastSynced(from: AccountId, to: AccountId): void;
  /** False when it could not be recorded. */
  recordExclusion(platformId: AccountId, standaloneId: AccountId): boolean;
  revokeBrokered(platformId: AccountId): Promise<StepResult>;
  store: AccountMigrationStore;
  /**
   * Answers why confirmed letters keep the mailbox in the cloud, through which they leave. It waits for one that is
   * leaving just now.
   */
  whyLettersStay?(platformId: AccountId): Promise<string | null>;
}

type ListFailure = Extract<PlatformListResult, { ok: false }>;
type Ending = Omit<AccountMigrationOutcome, 'platformId' | 'email'>;
type Mailbox = Pick<OnDeviceAccount, 'email' | 'provider'> & { platformId: AccountId };

const NOT_BROKERED = 'not_a_brokered_account';

const safe = (reason: string) => scrubSecrets(reason).slice(0, MAX_REASON_CHARS);

/** A step that throws has failed, like one that says so. */
async function attempt<Result extends { ok: boolean }>(
  step: string,
  work: () => Promise<Result> | Result,
): Promise<Result | { ok: false; reason: string }> {
  try {
    return await work();
  } catch (error) {
    return { ok: false, reason: `${step}_threw: ${failureText(error, 'unknown error')}` };
  }
}

export class BrokeredMigrationController {
  readonly #deps: BrokeredMigrationDeps;
  #isRunning = false;

  constructor(deps: BrokeredMigrationDeps) {
    this.#deps = deps;
  }

  async list(): Promise<{ ok: true; items: MigrationView[] } | ListFailure> {
    const read = await this.#read();
    if (!read.ok) return read;
    const items = read.accounts.map((row): MigrationView => {
      const { state = 'pending', reason } = this.#deps.store.get(row.account_id) ?? {};
      return {
        platformId: row.account_id,
        email: row.email,
        provider: row.oauth_provider ?? null,
        state,
        ...(reason !== undefined && { reason }),
      };
    });
    return { ok: true, items: items.filter(({ state }) => state !== 'migrated') };
  }

  async run(platformId: AccountId): Promise<AccountMigrationOutcome> {
    const refused = (detail: string) => ({ platformId, email: '', outcome: 'refused' as const, detail });
    if (this.#isRunning) return refused('migration_in_progress');
    this.#isRunning = true;
    try {
      const read = await this.#read();
      if (!read.ok) return refused(`inventory_unreadable: ${read.reason}`);
      const row = read.accounts.find((one) => one.account_id === platformId);
      return row ? await this.#move(row) : refused(NOT_BROKERED);
    } finally {
      this.#isRunning = false;
    }
  }

  async decline(platformId: AccountId): Promise<{ ok: boolean; detail?: string }> {
    const read = await this.#read();
    if (!read.ok) return { ok: false, detail: `inventory_unreadable: ${read.reason}` };
    const row = read.accounts.find((one) => one.account_id === platformId);
    if (!row) return { ok: false, detail: NOT_BROKERED };
    // It would be begun anew, with a mailbox that is half here.
    if (isInterrupted(this.#deps.store.get(platformId))) return { ok: false, detail: 'migration_in_progress' };
    const declined = await attempt('decline', () => {
      const { email, oauth_provider: provider = null } = row;
      this.#write({ platformId, email, provider, state: 'declined' }, 'user_declined');
      return { ok: true };
    });
    return declined.ok ? { ok: true } : { ok: false, detail: safe(declined.reason) };
  }

  /** Goes on with what its owner has agreed to, and never opens a browser. */
  async resumeInterrupted(): Promise<{ ok: true; outcomes: AccountMigrationOutcome[] } | ListFailure> {
    const outcomes: AccountMigrationOutcome[] = [];
    // Whoever runs it now goes on by themselves.
    if (this.#isRunning) return { ok: true, outcomes };
    this.#isRunning = true;
    try {
      const read = await this.#read();
      if (!read.ok) return read;
      for (const row of read.accounts) {
        if (isInterrupted(this.#deps.store.get(row.account_id))) outcomes.push(await this.#move(row));
      }
      return { ok: true, outcomes };
    } finally {
      this.#isRunning = false;
    }
  }

  async #read(): Promise<PlatformListResult> {
    try {
      return await this.#deps.listBrokered();
    } catch (error) {
      return { ok: false, reason: 'bad_response', detail: safe(failureText(error, 'the list could not be read')) };
    }
  }

  async #move(row: AccountRow): Promise<AccountMigrationOutcome> {
    const ended = await attempt('migration', async () => ({ ok: true as const, ...(await this.#steps(row)) }));
    const { outcome, detail } = ended.ok ? ended : { outcome: 'failed' as const, detail: ended.reason };
    return {
      platformId: row.account_id,
      email: row.email,
      outcome,
      ...(detail !== undefined && { detail: safe(detail) }),
    };
  }

  async #steps(row: AccountRow): Promise<Ending> {
    const { store, accountIdForEmail, rekeyLocalMailbox, verifyOnDevice, carryLastSynced } = this.#deps;
    const { recordExclusion, revokeBrokered, whyLettersStay = async () => null } = this.#deps;
    const platformId = row.account_id;
    const record = store.get(platformId);
    if (hasReached(record, 'migrated')) return { outcome: 'already_migrated' };
    const connected = record && hasReached(record, 'connected') ? record : null;
    const { email, provider } = connected ?? { email: row.email, provider: row.oauth_provider ?? null };
    const standaloneId = accountIdForEmail(email);
    if (connected && connected.standaloneAccountId !== standaloneId) {
      return { outcome: 'failed', detail: 'identity_mismatch_recorded_account' };
    }
    if (!provider) return { outcome: 'refused', detail: 'provider_not_supported' };
    const mailbox = { platformId, email, provider };

    const reach = (state: MigrationState, reason?: string) =>
      this.#write({ ...mailbox, state, standaloneAccountId: standaloneId }, reason);
    const stop = (state: MigrationState, detail: string, outcome: Ending['outcome'] = 'failed'): Ending => {
      reach(state, detail);
      return { outcome, detail };
    };

    if (!connected) {
      const whyNow = await whyLettersStay(platformId);
      if (whyNow !== null) return { outcome: 'refused', detail: whyNow };
      // The cloud lists a mailbox without a name under its address.
      const displayName = row.display_name === email ? null : row.display_name;
      const ending = await this.#connect(mailbox, displayName, standaloneId);
      if (ending) return ending;
      reach('connected');
    }

    if (!hasReached(record, 'rekeyed')) {
      const moved = await attempt('rekey', () => rekeyLocalMailbox(platformId, standaloneId));
      if (!moved.ok) return stop('connected', `rekey_failed: ${moved.reason}`);
      reach('rekeyed');
      await attempt('carry', () => {
        carryLastSynced(platformId, standaloneId);
        return { ok: true };
      });
    }

    if (!hasReached(record, 'verified')) {
      const proven = await attempt('verify', () => verifyOnDevice({ accountId: standaloneId, provider, email }));
      if (!proven.ok) return stop('rekeyed', `verify_failed: ${proven.reason}`);
      reach('verified');
    }

    const whyStill = await whyLettersStay(platformId);
    if (whyStill !== null) return stop('verified', whyStill, 'verified_pending_revoke');
    const hidden = await attempt('exclusion', () => ({ ok: recordExclusion(platformId, standaloneId) }));
    if (!hidden.ok) return stop('verified', 'exclusion_failed');
    const revoked = await attempt('revoke', () => revokeBrokered(platformId));
    if (!revoked.ok) return stop('verified', `revoke_failed: ${revoked.reason}`, 'verified_pending_revoke');
    reach('migrated');
    return { outcome: 'migrated' };
  }

  /** The one step with a browser. Answers how the move ended there; null when it goes on. */
  async #connect(mailbox: Mailbox, displayName: string | null, standaloneId: AccountId): Promise<Ending | null> {
    const { platformId, email, provider } = mailbox;
    const stop = (state: MigrationState, reason: string, ending: Ending): Ending => {
      this.#write({ ...mailbox, state }, reason);
      return ending;
    };
    this.#write({ ...mailbox, state: 'prompted' });
    const answer = await attempt('connect', () =>
      this.#deps.connect({ provider, email, displayName, loginHint: email, takesOver: platformId }),
    );
    if (answer.ok) {
      if (answer.accountId === standaloneId) return null;
      return stop('failed', 'identity_mismatch', { outcome: 'failed', detail: 'identity_mismatch' });
    }
    if (answer.reason === 'cancelled') return stop('declined', 'cancelled', { outcome: 'declined' });
    const detail = 'detail' in answer && answer.detail ? `${answer.reason}: ${answer.detail}` : answer.reason;
    return stop('failed', detail, { outcome: 'failed', detail });
  }

  /** Throws when it was not written: nothing may be done that a next run would not know of. */
  #write(record: Omit<MigrationWrite, 'reason'>, reason?: string): void {
    const written = this.#deps.store.put({ ...record, ...(reason !== undefined && { reason: safe(reason) }) });
    if (!written) throw new Error('the state of the move could not be written');
  }
}
