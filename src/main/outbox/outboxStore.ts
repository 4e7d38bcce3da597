/**
 * Keeps the letters that wait for another try. The settings file has a record of each, and the letters' own texts lie
 * beside it. A queue that cannot be read is never taken for an empty one, and never written over.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import {
  DRAFT_CHANGED,
  isOutdated as isOutdatedBy,
  OUTBOX_STATUSES,
  type OutboxEnqueueResult,
  type OutboxItem,
  type OutboxRefusal,
  type OutboxStatus,
  type UpdateOutboxStatusInput,
} from '../../../bridge/outbox.ts';
import { isOneOf } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { trimmedText } from '../channels/schemas.ts';
import { eraseSendBarrierHeld, EraseSendRefusedError } from '../letters/eraseSendBarrier.ts';
import type { SealedFolder } from '../secrets/sealedFolder.ts';
import { StoreKeyUnavailableError } from '../secrets/storeKey.ts';
import { classifyPersistedArray, isWritable } from '../secrets/storeRead.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import {
  errorTextOf,
  filesOf,
  MAX_OUTBOX_ITEMS,
  sanitizeItem,
  type LetterFields,
  type OutboxRow,
} from './outboxItem.ts';

const QUEUE_KEY = 'outbox.queue';
const NO_TEXT = { rfc822: '', html: '', text: '' };
/** What lies beside the record. */
const LETTER = z.object({ id: z.string(), rfc822: z.string(), html: z.string(), text: z.string() });

export class OutboxUnreadableError extends Error {
  override readonly name = 'OutboxUnreadableError';
  readonly reason: 'corrupt' | 'unreadable';

  constructor(reason: 'corrupt' | 'unreadable', detail: string) {
    super(`outbox unreadable (${reason}): ${detail}`);
    this.reason = reason;
  }
}

/** Its record is there, and its text is not, or nobody can read it any more. */
export class LetterLostError extends Error {
  override readonly name = 'LetterLostError';
}

/** The keychain may be opened yet, and a disk that fails at this moment may be read later. */
const mayPass = (error: unknown): boolean =>
  error instanceof StoreKeyUnavailableError || (error as NodeJS.ErrnoException).syscall !== undefined;

const newId = () => `ob-${randomUUID()}`;
const idOf = (value: unknown) => trimmedText.parse(value);

function shown(rows: readonly OutboxRow[]): OutboxItem[] {
  const items = rows.map((row) => {
    const { letter: _, isOutdated: _isOutdated, version: _version, owner: _owner, address: _address, ...item } = row;
    return { ...item, ...NO_TEXT };
  });
  return items.sort((a, b) => b.createdAt - a.createdAt);
}

export class OutboxStore {
  readonly #settings: Pick<PersistentStore, 'get' | 'set'>;
  readonly #letters: SealedFolder;
  readonly #now: () => number;

  constructor(settings: Pick<PersistentStore, 'get' | 'set'>, letters: SealedFolder, now: () => number = Date.now) {
    this.#settings = settings;
    this.#letters = letters;
    this.#now = now;
  }

  /** `quarantined` are records that nobody understands. They may be letters, so every write puts them back. */
  read(): { rows: OutboxRow[]; quarantined: unknown[] } {
    const stored = classifyPersistedArray(() => this.#settings.get(QUEUE_KEY, []));
    if (!isWritable(stored)) {
      const { code, reason } = stored;
      throw new OutboxUnreadableError(code === 'io' ? 'unreadable' : 'corrupt', reason);
    }
    const rows: OutboxRow[] = [];
    const quarantined: unknown[] = [];
    for (const raw of stored.value) {
      const read = sanitizeItem(raw, this.#now());
      // Of two with one id, what is done to one would be done to both.
      if (read.ok && !rows.some(({ id }) => id === read.row.id)) rows.push(read.row);
      else quarantined.push(raw);
    }
    return { rows, quarantined };
  }

  readRows(): OutboxRow[] {
    return this.read().rows;
  }

  /** The newest first, without the letters' texts. */
  list(): OutboxItem[] {
    return shown(this.readRows());
  }

  /** With the letter's text. */
  get(id: unknown): Omit<OutboxRow, 'letter'> | null {
    const wanted = idOf(id);
    const row = wanted ? this.readRows().find((one) => one.id === wanted) : undefined;
    return row ? this.#withText(row) : null;
  }

  enqueue(
    input: LetterFields,
    { version, owner, address }: Pick<OutboxRow, 'address' | 'owner' | 'version'> = {},
    status: OutboxStatus = 'queued',
  ): OutboxEnqueueResult {
    refuseDuringErase();
    const { rows, quarantined } = this.read();
    const refuse = (refused: OutboxRefusal) => ({ items: shown(rows), refused });
    const prior = rows.find(({ id }) => id === idOf(input.id));
    // A page hands over what the main process has kept already, and knows less of why it waits and until when.
    const isKept = status === 'queued' && prior?.status === 'queued' && !prior.isOutdated;
    const wait = isKept ? { error: prior.error, nextAttemptAt: prior.nextAttemptAt } : { nextAttemptAt: 0 };
    // Its writer may have signed out while it was sent.
    const marks = { version, owner: prior?.owner ?? owner, address: prior?.address ?? address };
    const fresh = { status, createdAt: this.#now(), attempts: 0, ...wait, ...marks };
    const candidate = sanitizeItem({ ...input, id: idOf(input.id) || newId(), ...fresh }, this.#now());
    if (!candidate.ok) return refuse(candidate.reason);
    const { rfc822, html, text, ...item } = candidate.row;
    const others = rows.filter(({ id }) => id !== item.id);
    if (others.length >= MAX_OUTBOX_ITEMS) return refuse('full');

    const name = randomUUID();
    const letter = { name, files: filesOf(candidate.row) };
    const queue = [...others, { ...item, ...NO_TEXT, letter }].sort((a, b) => a.createdAt - b.createdAt);
    // In this order a crash leaves a text without a record, and never a record without its text.
    this.#letters.write(name, { id: item.id, rfc822, html, text });
    try {
      this.#write(queue, quarantined);
    } catch (error) {
      this.#removeLetters([name]);
      throw error;
    }
    this.#removeLettersOf(rows.filter(({ id }) => id === item.id));
    return { items: shown(queue) };
  }

  updateStatus(input: UpdateOutboxStatusInput): OutboxItem[] {
    refuseDuringErase();
    const { rows, quarantined } = this.read();
    const { status, bumpAttempt, resetAttempts, nextAttemptAt } = input;
    const index = rows.findIndex(({ id }) => id === idOf(input.id));
    if (index < 0 || !isOneOf(OUTBOX_STATUSES, status)) return shown(rows);
    const { error: earlier, ...row } = rows[index]!;
    const isFreshStart = status === 'queued' || status === 'sending';
    const error = errorTextOf(input.error) || (isFreshStart ? '' : earlier);
    // Not even a person can have the old words wait again.
    const isOutdated = row.isOutdated && status === 'queued';
    const changed: OutboxRow = {
      ...row,
      status: isOutdated ? 'held' : status,
      attempts: resetAttempts === true ? 0 : row.attempts + (bumpAttempt === true ? 1 : 0),
      nextAttemptAt: Number.isFinite(nextAttemptAt) ? Math.max(0, Math.ceil(nextAttemptAt!)) : row.nextAttemptAt,
      ...(error && status !== 'sending' && { error }),
      ...(isOutdated && { error: isOutdatedBy(earlier) ? earlier : DRAFT_CHANGED }),
    };
    const queue = rows.with(index, changed);
    this.#write(queue, quarantined);
    return shown(queue);
  }

  /** Its mailbox goes on under another id. */
  move(id: string, accountId: AccountId): void {
    refuseDuringErase();
    const { rows, quarantined } = this.read();
    const queue = rows.map((row) => (row.id === id ? { ...row, accountId } : row));
    this.#write(queue, quarantined);
  }

  /** It stays to be seen, and is never sent as it is. */
  outdate(id: string): void {
    refuseDuringErase();
    const { rows, quarantined } = this.read();
    const queue = rows.map((row): OutboxRow => {
      if (row.id !== id) return row;
      const mayHaveLeft = row.status === 'sending' || row.status === 'uncertain';
      return { ...row, isOutdated: true, ...(!mayHaveLeft && { status: 'held', error: DRAFT_CHANGED }) };
    });
    this.#write(queue, quarantined);
  }

  remove(id: unknown): OutboxItem[] {
    refuseDuringErase();
    const { rows, quarantined } = this.read();
    const gone = rows.filter((row) => row.id === idOf(id));
    if (gone.length === 0) return shown(rows);
    const left = rows.filter((row) => !gone.includes(row));
    this.#write(left, quarantined);
    this.#removeLettersOf(gone);
    return shown(left);
  }

  /**
   * Forgets everything, also what could not be read. Only for a user who wants that. Of what may have left from a domain the
   * record stays, without its text: no other one keeps it from being sent twice.
   */
  clear(): void {
    const stored = classifyPersistedArray(() => this.#settings.get(QUEUE_KEY, []));
    const rows = isWritable(stored) ? this.readRows().filter(({ rail }) => rail === 'resend') : [];
    try {
      this.#settings.set(
        QUEUE_KEY,
        rows.map((row) => ({ ...row, letter: undefined })),
      );
    } finally {
      for (const name of this.#letters.names()) this.#letters.remove(name);
    }
  }

  /** Once, at the start: removes texts that a crash left without a record. */
  sweep(): void {
    const { rows, quarantined } = this.read();
    // One of these may be the record that is missing.
    if (quarantined.length > 0) return;
    const needed = new Set(rows.map(({ letter }) => letter?.name));
    this.#removeLetters(this.#letters.names().filter((name) => !needed.has(name)));
  }

  #withText({ letter, ...item }: OutboxRow): Omit<OutboxRow, 'letter'> {
    if (letter === undefined) return item;
    let stored: unknown;
    try {
      stored = this.#letters.read(letter.name);
    } catch (error) {
      if (!mayPass(error)) throw new LetterLostError('the text of a letter is damaged');
      throw new OutboxUnreadableError('unreadable', `a letter cannot be opened: ${(error as Error).name}`);
    }
    const { data } = LETTER.safeParse(stored);
    if (data?.id !== item.id) throw new LetterLostError('the text of a letter is gone');
    return { ...item, ...data };
  }

  #write(rows: readonly OutboxRow[], quarantined: readonly unknown[]): void {
    this.#settings.set(QUEUE_KEY, [...rows, ...quarantined]);
  }

  #removeLettersOf(rows: readonly OutboxRow[]): void {
    this.#removeLetters(rows.flatMap(({ letter }) => letter?.name ?? []));
  }

  #removeLetters(names: readonly string[]): void {
    for (const name of names) {
      try {
        this.#letters.remove(name);
      } catch {
        // The next start tries again.
      }
    }
  }
}

function refuseDuringErase(): void {
  if (eraseSendBarrierHeld()) throw new EraseSendRefusedError();
}
