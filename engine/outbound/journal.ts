/**
 * What is known of each send. The queue database decides, because it outlives a rebuilt store; the store's
 * `send_submission` table says the same to everyone who reads the store.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Engine } from '../types.ts';

export type SubmissionState =
  /** The server was given the message, and its answer is not known. Only the user can settle this. */
  | 'handed_over'
  | 'accepted'
  /** Accepted, and the copy for Sent is on its way, or nobody knows whether it arrived. */
  | 'filing'
  /** Accepted, but the server refused the copy for Sent. */
  | 'filing_failed'
  /** In Sent, while the draft's copy is still in Drafts. */
  | 'filed'
  | 'done';

export interface Submission {
  account_id: string;
  draft_id: string;
  state: SubmissionState;
  sha256: string;
  message_id_header: string;
  submitted_at_ms: number;
  /** The message as its sender sees it, until it is filed. */
  rfc822: Buffer | null;
  /** The draft's copies on the server, to be deleted after filing. */
  copies_json: string;
  sent_append_ref: string | null;
}

export interface UnfinishedSend extends Pick<Submission, 'draft_id' | 'state'> {
  has_message: 0 | 1;
}

interface JournalRow {
  draft_id: string;
  account_id: string;
  message_id_header: string;
  submitted_at_ms: number;
  filing_state: 'unfiled' | 'filing_failed' | 'filed';
  sent_append_ref: string | null;
  retained_blob_ref: string | null;
}

export class JournalError extends Error {
  override readonly name = 'JournalError';
}

/** Until the store is brought up to what is known, after a full disk has kept it from being told. */
const CATCH_UP_MS = 5000;

export type Journal = ReturnType<typeof createJournal>;

export function createJournal({ queue, database: store, after }: Pick<Engine, 'after' | 'database' | 'queue'>) {
  const one = queue.prepare<[string, string], Submission>(
    'SELECT * FROM submission WHERE account_id = ? AND draft_id = ?',
  );
  const stateOf = queue
    .prepare<[string, string], SubmissionState>('SELECT state FROM submission WHERE account_id = ? AND draft_id = ?')
    .pluck();
  const all = queue.prepare<[], Submission>('SELECT * FROM submission');
  const accepted = queue.prepare<[string], UnfinishedSend>(
    `SELECT draft_id, state, rfc822 IS NOT NULL AS has_message FROM submission
     WHERE account_id = ? AND state NOT IN ('handed_over', 'done') ORDER BY submitted_at_ms, draft_id`,
  );
  const insert = queue.prepare<Submission>(
    `INSERT INTO submission VALUES (@account_id, @draft_id, @state, @sha256, @message_id_header, @submitted_at_ms,
       @rfc822, @copies_json, @sent_append_ref)`,
  );
  const update = queue.prepare<Submission>(
    `UPDATE submission SET state = @state, submitted_at_ms = @submitted_at_ms, rfc822 = @rfc822,
       copies_json = @copies_json, sent_append_ref = @sent_append_ref WHERE account_id = @account_id AND draft_id = @draft_id`,
  );
  const setState = queue.prepare<[SubmissionState, string, string]>(
    'UPDATE submission SET state = ? WHERE account_id = ? AND draft_id = ?',
  );
  const remove = queue.prepare('DELETE FROM submission WHERE account_id = ? AND draft_id = ?');

  const shown = store.prepare<[], JournalRow>('SELECT * FROM send_submission');
  const unshow = store.prepare('DELETE FROM send_submission WHERE account_id = ? AND draft_id = ?');
  const insertShown = store.prepare<JournalRow>(
    `INSERT INTO send_submission (draft_id, account_id, message_id_header, submitted_at_ms, filing_state,
       sent_append_ref, retained_blob_ref)
     VALUES (@draft_id, @account_id, @message_id_header, @submitted_at_ms, @filing_state, @sent_append_ref,
       @retained_blob_ref)`,
  );
  const show = store.transaction((submission: Submission) => {
    unshow.run(submission.account_id, submission.draft_id);
    insertShown.run(toJournalRow(submission));
  });

  const shownByKey = () => new Map(shown.all().map((row) => [keyOf(row), row]));

  /** Most times there is nothing to write, which succeeds on a full disk too. */
  function showAll(): void {
    const rows = shownByKey();
    const differing: Submission[] = [];
    for (const one of all.iterate()) {
      if (!isDeepStrictEqual(toJournalRow(one), rows.get(keyOf(one)))) differing.push(one);
      rows.delete(keyOf(one));
    }
    if (differing.length + rows.size === 0) return;
    store.transaction(() => {
      for (const { account_id, draft_id } of rows.values()) unshow.run(account_id, draft_id);
      differing.forEach(show);
    })();
  }

  let isBehind = false;
  /** What the queue has is known, whether or not the store can be told at this moment. */
  function tell(change: () => void): void {
    try {
      change();
    } catch {
      if (isBehind) return;
      isBehind = true;
      after(CATCH_UP_MS, () => {
        isBehind = false;
        tell(showAll);
      });
    }
  }

  return {
    get: (accountId: string, draftId: string): Submission | undefined => one.get(accountId, draftId),
    /** Without the message, which may be large. */
    stateOf: (accountId: string, draftId: string): SubmissionState | undefined => stateOf.get(accountId, draftId),
    /** Sends that went out and are not yet in order, oldest first. */
    unfinished: (accountId: string): UnfinishedSend[] => accepted.all(accountId),

    /** Must have returned before the server gets the first byte. */
    begin(submission: Submission): void {
      try {
        queue.transaction(() => {
          insert.run(submission);
          show(submission);
        })();
      } catch {
        throw new JournalError('the send record could not be recorded durably');
      }
      try {
        // What becomes of the letter is then written over the log as it is, and needs no room on a disk that fills up.
        queue.pragma('wal_checkpoint(PASSIVE)');
      } catch {
        // There may still be room.
      }
    },
    record(submission: Submission): void {
      update.run(submission);
      tell(() => show(submission));
    },
    /** For what only this program has to know. */
    setState: (accountId: string, draftId: string, state: SubmissionState) =>
      void setState.run(state, accountId, draftId),
    /** The server did not take the message, so there was no send. */
    withdraw(accountId: string, draftId: string): void {
      remove.run(accountId, draftId);
      tell(() => void unshow.run(accountId, draftId));
    },

    /** Brings both records together after a start: one of the two files may be newer than the other, or new. */
    reconcile(): void {
      const known = new Set<string>();
      for (const submission of all.iterate()) known.add(keyOf(submission));
      for (const [key, row] of shownByKey()) {
        if (!known.has(key)) insert.run(fromJournalRow(row));
      }
      showAll();
    },
  };
}

const keyOf = ({ account_id, draft_id }: { account_id: string; draft_id: string }) => `${account_id}\0${draft_id}`;

export function filingStateOf(state: SubmissionState): JournalRow['filing_state'] {
  if (state === 'filing_failed') return state;
  return state === 'filed' || state === 'done' ? 'filed' : 'unfiled';
}

function toJournalRow({ state, ...submission }: Submission): JournalRow {
  const { draft_id, account_id, message_id_header, submitted_at_ms, sent_append_ref } = submission;
  const isRetained = state !== 'handed_over' && state !== 'done';
  return {
    draft_id,
    account_id,
    message_id_header,
    submitted_at_ms,
    filing_state: filingStateOf(state),
    sent_append_ref,
    retained_blob_ref: isRetained ? `draft:${draft_id}` : null,
  };
}

function fromJournalRow({ filing_state, retained_blob_ref, ...row }: JournalRow): Submission {
  const states = {
    unfiled: retained_blob_ref === null ? 'handed_over' : 'accepted',
    filing_failed: 'filing_failed',
    filed: retained_blob_ref === null ? 'done' : 'filed',
  } as const;
  return { ...row, state: states[filing_state], sha256: '', rfc822: null, copies_json: '[]' };
}
