/**
 * Knows which messages lack a vector without asking for all of them each time, which takes a second with years of mail.
 * An account's mail is gone through once, from its newest conversation to its oldest; behind that, only messages that
 * have come since are looked at. How far that is stands in the vector file.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { IndexedMail, MetMessage } from './indexedMail.ts';
import { type Conversation, type MissingEmbedding, NEWEST } from './types.ts';
import type { VectorConnection } from './vectorConnection.ts';

/** So much is done at one question at most; the next one goes on from there. */
const NEWS_AT_ONCE = 250;
const LOOKS_AT_ONCE = 250;
/** A message whose text is still on its way is told at a glance. A new folder brings a thousand of them, above all other mail. */
const GLANCES_PER_LOOK = 6;
const CONVERSATIONS_AT_ONCE = 20;
/** Milestones lie so many rows apart: where the last messages went, a few before them are looked at once more. */
const MILESTONE_ROWS = 100;
/** One would do to learn where an account's mail is now, but some of them may have been deleted. */
const FOLLOWED_MESSAGES = 50;

const OLDEST_MS = Number.MIN_SAFE_INTEGER;

export class MissingVectors {
  readonly #mail: IndexedMail;
  readonly #vectors: VectorConnection;
  readonly #unfinished = new Set<AccountId>();

  constructor(mail: IndexedMail, vectors: VectorConnection) {
    this.#mail = mail;
    this.#vectors = vectors;
  }

  /** The newest first. */
  list(accountId: AccountId, modelVersion: string, limit: number): MissingEmbedding[] {
    this.#unfinished.delete(accountId);
    if (limit <= 0 || !this.#mail.hasAccount(accountId)) return [];
    const before = this.#countChanges();
    const missing = this.#vectors.db.transaction(() => {
      this.#followRenamedAccounts();
      this.#noteNewMail();
      return this.#collect(accountId, modelVersion, limit);
    })();
    // After a question that changes nothing, the next one would get the same answer.
    if (missing.length < limit && this.#countChanges() > before) this.#unfinished.add(accountId);
    return missing;
  }

  /** Where much mail has come at once, or was here before, one question is not enough to find what is missing among it. */
  isStillLooking(accountId: AccountId): boolean {
    return this.#unfinished.has(accountId);
  }

  #collect(accountId: AccountId, modelVersion: string, limit: number): MissingEmbedding[] {
    const missing: MissingEmbedding[] = [];
    let reached = this.#progressOf(accountId, modelVersion);
    let last = { date_ms: Number.MAX_SAFE_INTEGER, row_id: 0 };
    for (let looks = 0; missing.length < limit && looks < LOOKS_AT_ONCE;) {
      // Older ones wait until the mail in between has been gone through.
      const next = this.#sql(
        `SELECT row_id, date_ms FROM met_message
         WHERE account_id = ? AND date_ms >= ? AND (date_ms, row_id) < (?, ?) ORDER BY date_ms DESC, row_id DESC LIMIT 1`,
      ).get(accountId, reached.last_message_at_ms, last.date_ms, last.row_id) as typeof last | undefined;
      if (next) {
        last = next;
        const found = this.#look(next.row_id, accountId, modelVersion);
        looks += found === 'on its way' ? 1 / GLANCES_PER_LOOK : 1;
        if (found === 'settled') this.#sql('DELETE FROM met_message WHERE row_id = ?').run(next.row_id);
        else if (found !== 'on its way') missing.push(found);
      } else if (reached.last_message_at_ms > OLDEST_MS) {
        reached = this.#goFurther(accountId, reached);
      } else break;
    }
    return missing;
  }

  #look(rowId: number, accountId: AccountId, modelVersion: string): MissingEmbedding | 'settled' | 'on its way' {
    const message = this.#mail.messageAt(rowId);
    if (message?.account_id !== accountId) return 'settled';
    const { message_id: messageId, thread_id: threadId } = message;
    const hasVector = this.#sql(
      'SELECT 1 FROM message_embedding WHERE message_id = ? AND account_id = ? AND model_version = ?',
    ).get(messageId, accountId, modelVersion);
    if (hasVector) return 'settled';
    if (!message.has_come) return 'on its way';
    return message.words.trim() || this.#hasText(messageId) ? { messageId, threadId } : 'settled';
  }

  #hasText(messageId: string): boolean {
    const { subject = '', bodyText = '' } = this.#mail.text(messageId) ?? {};
    return (subject + bodyText).trim() !== '';
  }

  #progressOf(accountId: AccountId, modelVersion: string): Conversation {
    const progress = this.#sql(
      'SELECT last_message_at_ms, thread_id FROM account_progress WHERE account_id = ? AND model_version = ?',
    ).get(accountId, modelVersion);
    if (progress) return progress as Conversation;
    this.#sql('INSERT OR REPLACE INTO account_progress VALUES (?, ?, ?, ?)').run(
      accountId,
      modelVersion,
      NEWEST.last_message_at_ms,
      NEWEST.thread_id,
    );
    return NEWEST;
  }

  #goFurther(accountId: AccountId, reached: Conversation): Conversation {
    const messages = this.#mail.messagesBefore(accountId, reached, CONVERSATIONS_AT_ONCE);
    for (const message of messages) this.#note(message);
    const next = messages.at(-1) ?? { last_message_at_ms: OLDEST_MS, thread_id: '' };
    this.#sql('UPDATE account_progress SET last_message_at_ms = ?, thread_id = ? WHERE account_id = ?').run(
      next.last_message_at_ms,
      next.thread_id,
      accountId,
    );
    return next;
  }

  #note({ row_id: rowId, account_id: accountId, date_ms: dateMs }: MetMessage): void {
    this.#sql('INSERT OR REPLACE INTO met_message (row_id, account_id, date_ms) VALUES (?, ?, ?)').run(
      rowId,
      accountId,
      dateMs,
    );
  }

  #noteNewMail(): void {
    const progress = new Map(this.#progress());
    const from = this.#lastMilestone() ?? (progress.size > 0 ? 0 : this.#mail.newestRow() - 1);
    const news = this.#mail.messagesBehind(from, NEWS_AT_ONCE);
    const joined = new Set<string>();
    for (const message of news) {
      const reachedMs = progress.get(message.account_id);
      // The mail of the others is gone through from its newest message when somebody asks for it.
      if (reachedMs === undefined) continue;
      this.#note(message);
      if (reachedMs > OLDEST_MS) joined.add(message.thread_id);
    }
    // With a new message, a conversation leaves the part of the mail that is still to be gone through.
    for (const message of this.#mail.messagesOf([...joined])) this.#note(message);
    const newest = news.at(-1);
    if (!newest) return;
    this.#sql('DELETE FROM milestone WHERE row_id >= ?').run(newest.row_id - (newest.row_id % MILESTONE_ROWS));
    this.#sql('INSERT INTO milestone VALUES (?, ?)').run(newest.row_id, newest.message_id);
  }

  /**
   * The numbers of the last rows are given again when their messages go, and a replaced store begins anew. So a
   * milestone only counts while its message still stands there.
   */
  #lastMilestone(): number | undefined {
    for (;;) {
      const last = this.#sql('SELECT row_id, message_id FROM milestone ORDER BY row_id DESC LIMIT 1').get() as
        | { row_id: number; message_id: string }
        | undefined;
      if (!last || this.#mail.messageAt(last.row_id)?.message_id === last.message_id) return last?.row_id;
      this.#sql('DELETE FROM milestone WHERE row_id = ?').run(last.row_id);
    }
  }

  /** The mail of an account that is gone may be there under another id, which has no vectors of it yet. */
  #followRenamedAccounts(): void {
    for (const [accountId] of this.#progress()) {
      if (this.#mail.hasAccount(accountId)) continue;
      const some = (column: string, table: string) =>
        this.#sql(`SELECT ${column} FROM ${table} WHERE account_id = ? LIMIT ${FOLLOWED_MESSAGES}`)
          .pluck()
          .all(accountId);
      const places = [
        ...(some('message_id', 'message_embedding') as string[]).map((id) => this.#mail.placeOf(id)),
        ...(some('row_id', 'met_message') as number[]).map((rowId) => this.#mail.messageAt(rowId)),
      ];
      const heirs = places.flatMap((place) => place?.account_id ?? []);
      for (const one of new Set([accountId, ...heirs])) {
        this.#sql('DELETE FROM account_progress WHERE account_id = ?').run(one);
      }
    }
  }

  /** The accounts that were asked for, with the time down to which their mail has been gone through. */
  #progress(): [AccountId, number][] {
    return this.#sql('SELECT account_id, last_message_at_ms FROM account_progress').raw().all() as [
      AccountId,
      number,
    ][];
  }

  #countChanges(): number {
    return this.#sql('SELECT total_changes()').pluck().get() as number;
  }

  #sql(text: string) {
    return this.#vectors.sql(text);
  }
}
