/**
 * Whether a message in Drafts may be opened for editing. The mail engine keeps what it sends there until the copy in Sent is
 * safe: opened as a draft, it would go out a second time.
 */
import type { ListUnfiledSendsResult } from '../../../data/sendJournal.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ComposeMode, DraftReopenSeed } from '../draft.ts';

type RetainedSendProblem =
  | 'account_unknown'
  | 'already_sent_awaiting_filing'
  | 'send_outcome_unknown'
  | 'send_record_unreadable'
  | 'send_identity_unknown';

export type DraftReopenProblem = RetainedSendProblem | 'body_unavailable' | 'bcc_unreadable' | 'scheduled';

export type RetainedSendGuardResult = { ok: true } | { ok: false; reason: RetainedSendProblem };

/** The journal has angle brackets where the store may have none. */
export function normalizeMessageIdHeader(value: string | null | undefined): string {
  const id = (value ?? '').trim();
  return id.startsWith('<') && id.endsWith('>') ? id.slice(1, -1).trim() : id;
}

const refuse = (reason: RetainedSendProblem): RetainedSendGuardResult => ({ ok: false, reason });

export function retainedSendGuard(
  journal: ListUnfiledSendsResult,
  accountId: AccountId,
  messageIdHeader: string | null | undefined,
): RetainedSendGuardResult {
  if (!accountId.trim()) return refuse('account_unknown');
  // Without a store there is no journal, and nothing was sent from here.
  if (!journal.ok) return journal.reason === 'no_local_store' ? { ok: true } : refuse('send_record_unreadable');
  const { rows, retainedAfterFiling } = journal;
  if (!Array.isArray(rows) || !Array.isArray(retainedAfterFiling)) return refuse('send_record_unreadable');

  const sends = [
    ...rows.map((row) => ({ ...row, isUnconfirmed: row.phase === 'unconfirmed' })),
    ...retainedAfterFiling.map((row) => ({ ...row, isUnconfirmed: false })),
  ].filter((row) => row.accountId === accountId);
  if (sends.length === 0) return { ok: true };
  const wanted = normalizeMessageIdHeader(messageIdHeader);
  if (!wanted) return refuse('send_identity_unknown');
  const same = sends.find((row) => normalizeMessageIdHeader(row.messageIdHeader) === wanted);
  if (same) return refuse(same.isUnconfirmed ? 'send_outcome_unknown' : 'already_sent_awaiting_filing');
  const isAnyNameless = sends.some((row) => !normalizeMessageIdHeader(row.messageIdHeader));
  return isAnyNameless ? refuse('send_identity_unknown') : { ok: true };
}

export const draftMode = (seed: DraftReopenSeed, draftId: string, accountId: AccountId): ComposeMode => ({
  kind: 'draft',
  draftId,
  accountId,
  seed,
});

const PROBLEMS: Record<DraftReopenProblem, string> = {
  scheduled: 'This message is scheduled to be sent later. Cancel that in the Outbox to change it.',
  body_unavailable: 'The draft was not opened: its text could not be read. Check the connection and try again.',
  bcc_unreadable: 'The draft was not opened: its Bcc recipients could not be read, and saving it would lose them.',
  account_unknown: 'The draft was not opened: its mailbox is not known any more.',
  already_sent_awaiting_filing:
    'The draft was not opened: this message was already sent and is still being filed. Opening it could send it twice.',
  send_outcome_unknown:
    'The draft was not opened: this message may have been sent already, and opening it could send it twice. Check Sent first.',
  send_record_unreadable:
    'The draft was not opened: the record of sent messages could not be read, so it may have been sent already.',
  send_identity_unknown:
    'The draft was not opened: another message is still being sent, and this one can’t be told apart from it. Try again in a moment.',
};

export const draftReopenProblemMessage = (problem: DraftReopenProblem): string => PROBLEMS[problem];
