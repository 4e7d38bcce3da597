/** Remembers how far each mailbox of the cloud has come on its way onto this device, so that an interrupted move goes on. */
import * as z from 'zod';
import type { BrokeredMigrationItem } from '../../../../bridge/accounts.ts';
import type { AccountId, OAuthProvider } from '../../../engine/accounts.ts';
import { perhaps, present, table, trimmedName } from '../../channels/schemas.ts';
import type { PersistentStore } from '../../settings/persistentStore.ts';

export const MIGRATION_KEY = 'accountMigration.v1';

/** What a window is told, without the state of a mailbox that has no record. */
export type MigrationState = Exclude<BrokeredMigrationItem['state'], 'pending'>;

/** In this order. The browser is needed for the first of them alone. */
const STEPS = ['connected', 'rekeyed', 'verified', 'migrated'] as const;
export type MigrationStep = (typeof STEPS)[number];

export interface MigrationRecord {
  email: string;
  provider: OAuthProvider | null;
  state: MigrationState;
  /** The account on this device that takes the mailbox over. */
  standaloneAccountId?: AccountId;
  /** Why the last try stopped. It holds no secret. */
  reason?: string;
  /** When it was last written, in epoch milliseconds. */
  at: number;
  attempts: number;
}

export type MigrationWrite = Omit<MigrationRecord, 'at' | 'attempts'> & { platformId: AccountId };

/** In the order of the steps, or -1 for a state before them. */
const stepOf = (state: MigrationState | undefined) => (STEPS as readonly unknown[]).indexOf(state);

export const hasReached = (record: Pick<MigrationRecord, 'state'> | null, step: MigrationStep): boolean =>
  stepOf(record?.state) >= stepOf(step);

/** An account on this device was connected for it, and something is still to be done. */
export const isInterrupted = (record: Pick<MigrationRecord, 'state'> | null): boolean =>
  hasReached(record, 'connected') && !hasReached(record, 'migrated');

const WRITTEN = z.object({
  email: trimmedName,
  provider: z.enum(['m365', 'google']).nullable(),
  state: z.enum(['prompted', 'declined', 'failed', ...STEPS]),
  standaloneAccountId: perhaps(trimmedName),
  reason: perhaps(trimmedName),
});
const RECORD: z.ZodType<MigrationRecord> = WRITTEN.extend({
  at: z.number().catch(0),
  attempts: z.number().nonnegative().transform(Math.floor).catch(0),
}).transform(present);

export class AccountMigrationStore {
  readonly #settings: PersistentStore;
  readonly #now: () => number;

  constructor(settings: PersistentStore, now: () => number = Date.now) {
    this.#settings = settings;
    this.#now = now;
  }

  list(): (MigrationRecord & { platformId: AccountId })[] {
    return Object.entries(this.#stored()).flatMap(([platformId, raw]) => {
      const record = RECORD.safeParse(raw).data;
      return record ? [{ platformId, ...record }] : [];
    });
  }

  get(platformId: AccountId): MigrationRecord | null {
    const { platformId: _, ...record } = this.list().find((one) => one.platformId === platformId) ?? {};
    return 'state' in record ? record : null;
  }

  /** Null when that makes no sense, and nothing was written. */
  put({ platformId, ...written }: MigrationWrite): MigrationRecord | null {
    const id = trimmedName.safeParse(platformId).data;
    const fields = WRITTEN.safeParse(written).data;
    if (!id || !fields) return null;
    const before = this.get(id);
    const record = present({
      ...fields,
      standaloneAccountId: fields.standaloneAccountId ?? before?.standaloneAccountId,
      at: this.#now(),
      attempts: (before?.attempts ?? 0) + 1,
    }) as MigrationRecord;
    this.#settings.set(MIGRATION_KEY, { ...this.#stored(), [id]: record });
    return record;
  }

  /** The account on this device is gone. Its mailbox may be moved there once more. */
  forgetReplacedBy(standaloneId: AccountId): void {
    const records = this.list().filter((record) => record.standaloneAccountId === standaloneId);
    if (records.length === 0) return;
    const gone = new Set(records.map(({ platformId }) => platformId));
    const others = Object.entries(this.#stored()).filter(([id]) => !gone.has(id));
    this.#settings.set(MIGRATION_KEY, Object.fromEntries(others));
  }

  clear(): void {
    this.#settings.set(MIGRATION_KEY, {});
  }

  #stored(): Record<string, unknown> {
    return table.parse(this.#settings.get(MIGRATION_KEY, {}));
  }
}
