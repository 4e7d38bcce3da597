/**
 * Sends a draft exactly once. The rule that carries everything: the record of a send is on the disk before the server
 * gets the first byte, and nothing whose record is there is ever sent again, whatever happened in between.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { failureKind, refusedRecipientWarning } from '../../src/engine/failures.ts';
import { REFUSED_FOR_GOOD, WAS_SENT_ALREADY } from '../../src/engine/tasks.ts';
import { parseMessage } from '../mime/parseMessage.ts';
import { factsOf, ofServerDown } from '../server/failures.ts';
import { createSmtpTransport } from '../server/smtp.ts';
import { digestOfHeader } from '../store/conversations.ts';
import { ServerFailure, type AccessToken, type AccountSession, type Engine } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';
import type { Drafts } from './drafts.ts';
import { draftStamp } from './draftsFolder.ts';
import type { Filing } from './filing.ts';
import { handOver, type HandoverResult, type RefusedRecipient } from './handover.ts';
import { parseIntent, type Intents } from './intents.ts';
import { JournalError, type Journal, type Submission } from './journal.ts';
import { completed, readOutgoing, type Outgoing } from './outgoing.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

/** How long a server may take to agree. Once it takes the message, only the end of that tells what became of it. */
const CONNECT_WITHIN_MS = 24_000;
/** The letter is sent by then, whatever its copy still needs. */
const FILING_PATIENCE_MS = 2000;
/** After a full disk has not taken what became of a send. The pauses double. */
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;

export interface SendRequest {
  accountId: string;
  draftId: string;
  /** "<token>;sha256=<digest of the confirmed bytes>". */
  intent: string;
  requestId: number;
}

/** A send whose confirmation has been checked. */
interface ConfirmedSend extends Omit<SendRequest, 'intent' | 'requestId'> {
  sha256: string;
  /** Absent where nobody waits for the answer. */
  requestId?: number;
  /** Holds the letter back as long as the server has not got any of it. */
  withdrawal?: AbortSignal;
}

export interface SendingPorts {
  engine: Engine;
  drafts: Drafts;
  journal: Journal;
  intents: Intents;
  filing: Filing;
  /** Starts the account's remaining work; settles when it has been tried. */
  workOn(accountId: string): Promise<void>;
}

export type Sending = ReturnType<typeof createSending>;

export function createSending({ engine, drafts, journal, intents, filing, workOn }: SendingPorts) {
  const { queue, failures } = engine;
  const underWay = new Map<string, Promise<unknown>>();
  const keyOf = (accountId: string, draftId: string) => `${accountId}\0${draftId}`;

  /** Why this draft may not be sent, judged by what is known of earlier sends. */
  function earlierSend({ accountId, draftId }: ConfirmedSend): string | undefined {
    const earlier = journal.get(accountId, draftId);
    if (underWay.has(keyOf(accountId, draftId))) {
      return 'post_transport_uncertain: this draft is being sent already; it was not sent a second time';
    }
    if (!earlier) return undefined;
    return earlier.state === 'handed_over'
      ? 'post_transport_uncertain: nobody knows whether an earlier send of this draft arrived; it was not sent again'
      : `post_send_bookkeeping: ${WAS_SENT_ALREADY}`;
  }

  /** By another program or on another device: its copy in Sent bears the draft's own Message-ID. */
  const findInSent = engine.database
    .prepare<[accountId: string, digest: string, header: string], 1>(
      `SELECT 1 FROM mentioned JOIN message USING (account_id, thread_id)
       WHERE account_id = ? AND header_digest = ? AND message_id_header = ? AND labels_json LIKE '%"sent"%'`,
    )
    .pluck();

  /** Writes down what became of a send, now or as soon as the disk takes it. False when that has to wait. */
  function writeDown(accountId: string, change: () => void, pauseMs = FIRST_PAUSE_MS): boolean {
    try {
      change();
      return true;
    } catch {
      engine.after(pauseMs, () => {
        if (writeDown(accountId, change, Math.min(pauseMs * 2, LONGEST_PAUSE_MS))) void workOn(accountId);
      });
      return false;
    }
  }

  /** `beforeFirstByte` may still throw, and then nothing is sent. */
  async function deliver(
    { config, tokens }: AccountSession,
    outgoing: Outgoing,
    beforeFirstByte: () => void,
    withdrawal?: AbortSignal,
  ): Promise<HandoverResult> {
    const giveUp = AbortSignal.any([AbortSignal.timeout(CONNECT_WITHIN_MS), ...(withdrawal ? [withdrawal] : [])]);
    const attempt = (token?: AccessToken) =>
      handOver(createSmtpTransport(config, token), outgoing, {
        host: config.smtp.host,
        beforeFirstByte() {
          // The server may agree in the very moment in which the letter is held back.
          if (withdrawal?.aborted) throw new JournalError('it was held back');
          beforeFirstByte();
        },
        giveUp,
      });
    /** Also of letters that leave by themselves, at a time of which nobody waits for the answer. */
    const note = (result: HandoverResult) => {
      const { account_id: accountId } = config;
      if (result.kind === 'accepted') failures.over('send', accountId);
      else if (result.kind === 'uncertain') failures.note('send', ['may_have_left'], accountId);
      else if (result.kind === 'refused') failures.note('send', ['not_sent', 'refused', result.status], accountId);
      else if (!withdrawal?.aborted) {
        const facts = result.failure ? factsOf(result.failure) : (['stopped'] as const);
        failures.note('send', ['not_sent', ...facts], accountId);
      }
      return result;
    };
    try {
      const token = await tokens?.current();
      const result = await attempt(token);
      const isRefused = result.kind === 'not_sent' && failureKind(result.reason) === 'auth_required';
      return note(tokens && token && isRefused ? await attempt(await tokens.instead(token)) : result);
    } catch (error) {
      if (error instanceof ServerFailure) return note({ kind: 'not_sent', reason: error.message, failure: error });
      throw error;
    }
  }

  async function transmit(request: ConfirmedSend, session: AccountSession, source: Buffer): Promise<Verdict> {
    const { accountId, draftId } = request;
    const notSent = (reason: string, failure?: ServerFailure) =>
      refuse(`pre_transport: ${ofServerDown(reason, failure, session.isOnline())}`);
    const sender = drafts.get(accountId, draftId)?.from_identity ?? session.config.email;
    const message = completed(source, sender, draftStamp(draftId));
    const read = readOutgoing(message);
    if (!read.ok) return notSent(`the message cannot be sent: ${read.reason}`);

    const { messageIdHeader } = read.outgoing;
    if (findInSent.get(accountId, digestOfHeader(messageIdHeader), messageIdHeader)) {
      return refuse(`post_send_bookkeeping: ${WAS_SENT_ALREADY}`);
    }

    const submission: Submission = {
      account_id: accountId,
      draft_id: draftId,
      state: 'handed_over',
      sha256: sha256Hex(source),
      message_id_header: messageIdHeader,
      submitted_at_ms: engine.now(),
      rfc822: message,
      copies_json: '[]',
      sent_append_ref: null,
    };
    const result = await deliver(session, read.outgoing, () => journal.begin(submission), request.withdrawal);
    if (result.kind === 'not_sent' || result.kind === 'refused') {
      writeDown(accountId, () => journal.withdraw(accountId, draftId));
      return result.kind === 'refused'
        ? refuse(REFUSED_FOR_GOOD + result.reason)
        : notSent(result.reason, result.failure);
    }
    if (result.kind === 'uncertain') return refuse(`post_transport_uncertain: ${result.reason}`);
    return accept(submission, result.refused, request.requestId);
  }

  /** The server has the letter. */
  async function accept(submission: Submission, refused: RefusedRecipient[], requestId?: number): Promise<Verdict> {
    const { account_id: accountId, draft_id: draftId } = submission;
    const record = queue.transaction(() => {
      // From here on the record keeps the bytes; the draft is no longer one that could be sent. One that was written on
      // after an uncertain send is another text.
      const isLetter = drafts.get(accountId, draftId)?.sha256 === submission.sha256;
      const copies_json = JSON.stringify(isLetter ? drafts.release(accountId, draftId) : []);
      journal.record({ ...submission, state: 'accepted', copies_json });
    });
    const isRecorded = writeDown(accountId, record);
    const warn = (lines: string[]) => warnOf(submission, lines, requestId);
    warn(refused.map(({ address, reply }) => refusedRecipientWarning(address, reply)));
    // It has left all the same, and whoever heard otherwise would send it twice.
    if (!isRecorded) return DONE;
    underWay.delete(keyOf(accountId, draftId));
    // In this order the letter goes from Drafts to Sent, and does not leave the list for a moment.
    await filing.show(accountId);
    await drafts.show(accountId);
    const copied = workOn(accountId).then(() => {
      if (journal.stateOf(accountId, draftId) !== 'filing_failed') return;
      warn(['message WAS SENT; post-send bookkeeping failed: the mail server did not take the copy for Sent']);
    });
    if (requestId !== undefined) await Promise.race([copied, sleep(FILING_PATIENCE_MS, undefined, { ref: false })]);
    return DONE;
  }

  function warnOf(submission: Submission, lines: string[], requestId?: number): void {
    if (lines.length === 0) return;
    const { account_id: accountId, draft_id: draftId, rfc822 } = submission;
    const { subject } = rfc822 ? parseMessage({ source: rfc822, part: 'header' }) : {};
    const warnings = lines.map((line) => `account=${accountId} draft=${draftId}: ${line}`);
    const request = requestId === undefined ? {} : { request_id: requestId };
    engine.emit({ event: 'send_warnings', account_id: accountId, ...request, ...(subject && { subject }), warnings });
  }

  /** Keeps everybody else away from the draft until the work on its letter has ended. */
  function occupy({ accountId, draftId }: Pick<SendRequest, 'accountId' | 'draftId'>, work: Promise<Verdict>) {
    const key = keyOf(accountId, draftId);
    const sent = work
      .catch((error: unknown) => {
        engine.log(`a send broke off: ${error instanceof Error ? error.name : 'error'}`);
        // Without a record, the server has not got a single byte.
        const state = journal.stateOf(accountId, draftId);
        if (state !== undefined && state !== 'handed_over') return DONE;
        return refuse(`${state ? 'post_transport_uncertain' : 'pre_transport'}: an internal error broke it off`);
      })
      .finally(() => {
        underWay.delete(key);
        // A draft that did not go out belongs in the server's Drafts folder.
        void workOn(accountId);
      });
    underWay.set(key, sent);
    return sent;
  }

  /** `confirm` is asked last, and uses the confirmation up. */
  async function sendConfirmed(request: ConfirmedSend, confirm = () => true): Promise<Verdict> {
    const { accountId, draftId } = request;
    const earlier = earlierSend(request);
    if (earlier) return refuse(earlier);
    const source = drafts.get(accountId, draftId)?.rfc822;
    if (!source) return refuse('pre_transport: there is no stored draft with this id');
    if (sha256Hex(source) !== request.sha256) {
      return refuse('pre_transport: the stored draft is not the confirmed message');
    }
    const session = engine.accounts.get(accountId);
    if (!session) return refuse('pre_transport: this account is not running');
    if (!confirm()) return refuse('pre_transport: send_draft rejected: this confirmation was used before');
    return occupy(request, transmit(request, session, source));
  }

  return {
    isUnderWay: (accountId: string, draftId: string): boolean => underWay.has(keyOf(accountId, draftId)),

    /** Whether the draft's copy may still be the only trace of a message that went out. */
    isUnsettled(accountId: string, draftId: string): boolean {
      const state = journal.stateOf(accountId, draftId);
      return underWay.has(keyOf(accountId, draftId)) || (state !== undefined && state !== 'filed' && state !== 'done');
    },

    wasSent(accountId: string, draftId: string, source: Buffer): boolean {
      const earlier = journal.get(accountId, draftId);
      return earlier !== undefined && earlier.state !== 'handed_over' && earlier.sha256 === sha256Hex(source);
    },

    async send({ intent, ...request }: SendRequest): Promise<Verdict> {
      const confirmed = parseIntent(intent);
      if (!confirmed) return refuse('pre_transport: send_draft rejected: missing intent token');
      return sendConfirmed({ ...request, sha256: confirmed.sha256 }, () => intents.spend(confirmed));
    },
    sendConfirmed,
    occupy,
    deliver,
    accept,

    /** Settles when no message is on its way to a server. */
    idle: (): Promise<unknown> => Promise.all(underWay.values()),
  };
}
