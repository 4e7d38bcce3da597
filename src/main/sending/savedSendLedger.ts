/** Remembers, for as long as the program runs, what was last handed to the engine for each draft that was to be sent. */
import { piecesOf, type LongText } from '../../engine/longText.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { headOf, mailboxLabel, parseRfc822Headers } from '../../shared/sending/headerReader.ts';
import { sha256Hex } from './digests.ts';

export interface SavedSendSummary {
  /** Of the whole message. */
  digest: string;
  from: string[];
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
}

export class SavedSendLedger {
  readonly #sends = new Map<string, SavedSendSummary>();

  /**
   * Replaces what was kept for the same draft. The digest covers the whole message, while the
   * headers are read from the head of its first piece alone, so a long text must have all its
   * headers there.
   */
  remember(accountId: string, draftId: string, rfc822: string | LongText, digest = sha256Hex(String(rfc822))): void {
    const read = parseRfc822Headers(headOf(piecesOf(rfc822)[0] ?? ''));
    // Headers that cannot be read also remove the older entry; otherwise get would return the
    // summary of an earlier letter as if it were this one.
    if (!read.ok) return this.forget(accountId, draftId);
    const { from, to, cc, bcc, subject } = read.headers;
    this.#sends.set(draftLockKey(accountId, draftId), {
      digest,
      from: from.map(mailboxLabel),
      to: to.map(mailboxLabel),
      cc: cc.map(mailboxLabel),
      bcc: bcc.map(mailboxLabel),
      subject,
    });
  }

  /**
   * Null means nothing is remembered, be it never stored, forgotten or unreadable.
   */
  get(accountId: string, draftId: string): SavedSendSummary | null {
    return this.#sends.get(draftLockKey(accountId, draftId)) ?? null;
  }

  forget(accountId: string, draftId: string): void {
    this.#sends.delete(draftLockKey(accountId, draftId));
  }

  size(): number {
    return this.#sends.size;
  }
}
