/**
 * Settles sends of which nobody knows whether they arrived, as the user decides: the letter did, or its kept bytes are
 * submitted once more. The letter keeps its one record through all of that; each new try is noted beside it.
 */
import type { Command } from '../../src/engine/commands.ts';
import type { ResendPreview } from '../../src/engine/events.ts';
import type { EmailAddress } from '../../src/engine/mail.ts';
import { readHeader } from '../mime/header.ts';
import { parseMessage } from '../mime/parseMessage.ts';
import type { AccountSession, Engine } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';
import { parseIntent, type Intents } from './intents.ts';
import type { Journal, Submission } from './journal.ts';
import { readOutgoing, type Outgoing } from './outgoing.ts';
import type { Sending } from './sending.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

export interface ResendPorts {
  engine: Engine;
  journal: Journal;
  intents: Intents;
  sending: Sending;
}

const NO_COPY =
  'No copy of this message was kept. Check Sent; if it is not there, copy its text from Drafts into a new message.';
const BROKEN_OFF =
  'Tavren Mail was closed while it sent this message again, so the mail server may have it once more. Check Sent.';
const NO_ANSWER = 'The mail server did not answer this time either, so it may have this message twice. Check Sent.';

const labelOf = ({ display_name: name, email }: EmailAddress) => (name ? `${email} (${name})` : email);

/**
 * Creating this closes each job that is still unfinished, so it has to happen once per start and
 * before any resend begins. A later call would mark a running try as broken off.
 */
export function createResends({ engine, journal, intents, sending }: ResendPorts) {
  const { database, accounts, now } = engine;
  const begin = database.prepare(
    `INSERT INTO engine_resend_job (draft_id, account_id, source_draft_id, job_json, finished) VALUES (?, ?, ?, ?, 0)`,
  );
  // A null reason is stored as JSON null and means that the try succeeded.
  const finish = database.prepare<[string | null, number | bigint]>(
    `UPDATE engine_resend_job SET finished = 1, job_json = json_set(job_json, '$.failure_reason', ?) WHERE job_id = ?`,
  );
  const forget = database.prepare('DELETE FROM engine_resend_job WHERE account_id = ? AND source_draft_id = ?');
  const left = database.prepare<[], number>('SELECT job_id FROM engine_resend_job WHERE finished = 0').pluck();
  // `sendAgain` finishes its job after success and failure alike, so a job left open here was cut
  // short and its outcome is unknown.
  for (const jobId of left.all()) finish.run(BROKEN_OFF, jobId);

  /** The record of a send that waits for the user's word, or why there is none. */
  function findUncertain(accountId: string, draftId: string): Submission | string {
    const letter = journal.get(accountId, draftId);
    if (!letter) return 'There is no record of such a send. Nothing was sent.';
    // This has to come before the look at the state: during a resend the record still says
    // 'handed_over' and would pass for one that waits for an answer.
    if (sending.isUnderWay(accountId, draftId)) return 'This message is being sent now.';
    return letter.state === 'handed_over' ? letter : 'The mail server has taken this message. Nothing was sent again.';
  }

  // Makes one more try and closes its job with the outcome. The journal record changes only on
  // acceptance; otherwise the letter stays uncertain and the user can answer again.
  async function sendAgain(
    letter: Submission,
    outgoing: Outgoing,
    session: AccountSession,
    jobId: number | bigint,
    requestId: number,
  ): Promise<Verdict> {
    const submitted_at_ms = now();
    const result = await sending.deliver(session, outgoing, () => {});
    if (result.kind === 'accepted') {
      // The record is settled before the job is closed. A crash in between leaves the job open,
      // and the next start gives it the broken-off reason.
      const verdict = await sending.accept({ ...letter, submitted_at_ms }, result.refused, requestId);
      finish.run(null, jobId);
      return verdict;
    }
    const reason = result.kind === 'uncertain' ? NO_ANSWER : `It was not sent again: ${result.reason}`;
    finish.run(reason, jobId);
    return refuse(reason);
  }

  return {
    /** What the kept bytes say of themselves, or why they cannot be sent again. */
    preview(accountId: string, draftId: string): ResendPreview | string {
      const letter = findUncertain(accountId, draftId);
      if (typeof letter === 'string') return letter;
      const { rfc822, message_id_header } = letter;
      if (!rfc822) return NO_COPY;
      // Only the header is parsed, so a large body costs nothing here. The digest below still
      // covers all the kept bytes, because `resolve` compares the confirmation with exactly that
      // value.
      const head = rfc822.subarray(0, readHeader(rfc822, 0).bodyAt);
      const { from, to, cc, bcc, subject } = parseMessage({ part: 'header', source: head });
      // The single sender is wrapped in a list so that all four groups are labelled alike. Four
      // lists go in, so the sender and three lists come out, in the order to, cc, bcc.
      const [sender, ...lists] = [[from], to, cc, bcc].map((people) => people.map(labelOf));
      return {
        digest: sha256Hex(rfc822),
        message_id_header,
        from: sender!,
        to: lists[0]!,
        cc: lists[1]!,
        bcc: lists[2]!,
        subject: subject ?? '',
      };
    },

    // Nothing is awaited between the first check and `occupy`, so a second command for the same
    // letter cannot slip in and start another try.
    async resolve(command: Command<'resolve_send_submission'>): Promise<Verdict> {
      const { account_id: accountId, draft_id: draftId, request_id: requestId } = command;
      const letter = findUncertain(accountId, draftId);
      if (typeof letter === 'string') return refuse(letter);
      if (command.action === 'delivered') {
        forget.run(accountId, draftId);
        // Kept bytes go through the same acceptance as a fresh send, with no refused recipients.
        // Without them there is nothing to file, so the record is just marked done.
        if (letter.rfc822) return sending.accept(letter, [], requestId);
        journal.record({ ...letter, state: 'done' });
        return DONE;
      }
      if (command.action !== 'resend') return refuse('This is no answer to whether the message arrived.');

      const confirmed = parseIntent(command.intent);
      if (!confirmed) return refuse('Sending a message again needs a confirmation. Nothing was sent.');
      if (!letter.rfc822) return refuse(NO_COPY);
      // Ties the confirmation to the bytes that will leave. If the user confirmed a newer text of
      // the draft, the digests differ and nothing is sent.
      if (sha256Hex(letter.rfc822) !== confirmed.sha256) {
        return refuse('The kept message is not the one that was confirmed. Nothing was sent.');
      }
      const read = readOutgoing(letter.rfc822);
      if (!read.ok) return refuse(`This message cannot be sent: ${read.reason}.`);
      const session = accounts.get(accountId);
      if (!session) return refuse('This mailbox is not connected to the mail engine. Nothing was sent.');
      // Spending comes after all other checks, so a refusal above leaves the confirmation usable
      // for another attempt.
      if (!intents.spend(confirmed)) return refuse('This confirmation was used before. Nothing was sent.');
      const job = { failure_reason: null, source: { message_id_header: letter.message_id_header } };
      // The job is written before the first byte leaves, so that a crash during delivery leaves a
      // trace for the next start.
      const { lastInsertRowid: jobId } = begin.run(draftId, accountId, draftId, JSON.stringify(job));
      return sending.occupy({ accountId, draftId }, sendAgain(letter, read.outgoing, session, jobId, requestId));
    },
  };
}
