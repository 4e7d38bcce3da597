/**
 * Keeps letters until the time that the user chose, and sends each of them then, once. What became of one is read from the
 * journal of sends, so that no crash can leave the two in disagreement.
 */
import type { Command } from '../../src/engine/commands.ts';
import type { ScheduledSendInfo } from '../../src/engine/events.ts';
import { failureKind, finalRefusal, letterCause, plainWords } from '../../src/engine/failures.ts';
import { engineNotice, keyedNoticeMessage, SCHEDULED_SENDS_NOTICE_KEY } from '../../src/engine/notices.ts';
import { TOUCHED_ELSEWHERE } from '../../src/engine/tasks.ts';
import type { AccountSession, Engine } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';
import type { Drafts } from './drafts.ts';
import { DRAFT_ID, draftStamp, stampsOf } from './draftsFolder.ts';
import type { Elsewhere } from './elsewhere.ts';
import { parseIntent, type Intents } from './intents.ts';
import type { Journal } from './journal.ts';
import { completed, readOutgoing } from './outgoing.ts';
import type { Sending } from './sending.ts';
import { DONE, refuse, textOf, type Verdict } from './verdict.ts';

export interface SchedulePorts {
  engine: Engine;
  drafts: Drafts;
  elsewhere: Elsewhere;
  journal: Journal;
  intents: Intents;
  sending: Sending;
}

interface JobRow {
  op_id: number;
  account_id: string;
  draft_id: string;
  /** Of the confirmed message. Its bytes are those of the draft. */
  sha256: string;
  send_at_ms: number;
  /** Later than this it does not leave by itself. */
  expires_ms: number;
  subject: string;
  recipients_json: string;
  /** Why it will not be sent. */
  error: string | null;
}

/** "over": it was sent, or the user took it into his own hands. */
type JobState = 'scheduled' | 'sending' | 'not_sent' | 'uncertain' | 'over';

interface Attempt {
  accountId: string;
  withdrawal: AbortController;
  ended: Promise<void>;
}

/** A letter whose time has come and that could not leave yet. */
interface Delay {
  accountId: string;
  reason: string;
  pauseMs: number;
  /** By the steady clock. */
  untilMs: number;
}

// Timers stop while a laptop sleeps, so each look compares clocks instead of counting ticks.
const LOOK_EVERY_MS = 15_000;
const FIRST_PAUSE_MS = 15_000;
const LONGEST_PAUSE_MS = 10 * 60_000;
/** Providers lock accounts after a few wrong passwords. */
const FIRST_LOGIN_PAUSE_MS = 2 * 60_000;
const LONGEST_LOGIN_PAUSE_MS = 60 * 60_000;
/** Clocks are corrected by seconds all the time. */
const CLOCK_CORRECTION_MS = 5 * 60_000;
/** What was due so long before the start is told when it leaves. */
const LATE_MS = 60_000;
/** One notice takes the place of another, so those of one moment are said together. */
const SAID_TOGETHER_MS = 60_000;

const SENT_LATE = 'What was scheduled for the time while Tavren Mail was closed has been sent now.';
const NOT_SENT = 'A scheduled message was not sent. The Outbox says why, and the message is in Drafts.';
const NOT_SENT_AGAIN = 'A scheduled message was not sent again: it lies in Sent already.';
const SENT_BEFORE = 'It lies in Sent already, so it was not sent again.';
const LOGIN_REFUSED = 'the mail server refused the login: check this mailbox in Accounts';
const SENT_AFTER_LOGIN = 'The scheduled message that had to wait for the login has been sent now.';
const LATE_FOR_LOGIN = `A scheduled message could not be sent yet, because ${LOGIN_REFUSED}.`;
const WAS_CLOSED = 'Tavren Mail was closed or the computer was asleep';
const CLOCK_WAS_SET = "The computer's clock was changed, and the time of this message passed with it. It was not sent.";

/** Why a letter does not leave at its time. */
type StopCause = 'clock_was_set' | 'refused' | 'sent_before' | 'too_late' | 'touched';

export function createSchedules({ engine, drafts, elsewhere, journal, intents, sending }: SchedulePorts) {
  const { queue, database, accounts, now, steadyNow, after, emit, log } = engine;
  const startedMs = now();
  const keep = queue.prepare(
    `INSERT INTO scheduled_send (account_id, draft_id, sha256, send_at_ms, expires_ms, subject, recipients_json)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET sha256 = excluded.sha256, send_at_ms = excluded.send_at_ms,
       expires_ms = excluded.expires_ms, subject = excluded.subject, recipients_json = excluded.recipients_json,
       error = NULL`,
  );
  const all = queue.prepare<[], JobRow>('SELECT * FROM scheduled_send ORDER BY send_at_ms, op_id');
  const one = queue.prepare<[string, string], JobRow>(
    'SELECT * FROM scheduled_send WHERE account_id = ? AND draft_id = ?',
  );
  const setError = queue.prepare('UPDATE scheduled_send SET error = ? WHERE op_id = ?');
  const remove = queue.prepare('DELETE FROM scheduled_send WHERE op_id = ?');
  const headerOfDraft = database
    .prepare<[string, string], string | null>(
      'SELECT message_id_header FROM message WHERE message_id = ? AND account_id = ? AND is_draft = 1',
    )
    .pluck();

  const attempts = new Map<number, Attempt>();
  const delays = new Map<number, Delay>();
  /** Of mailboxes whose password for outgoing mail was wrong. With another password a mailbox has another session. */
  const refusedLogins = new Map<string, Pick<Delay, 'pauseMs' | 'untilMs'> & { session: AccountSession }>();
  const news = new Set<string>();
  let lastLook = { nowMs: startedMs, steadyMs: steadyNow() };
  let cancelLook = () => {};
  let isStopped = false;

  function stateOf({ account_id, draft_id, error }: JobRow): JobState {
    const send = journal.stateOf(account_id, draft_id);
    if (send === undefined) return error === null ? 'scheduled' : 'not_sent';
    // A stopped one has a record only if somebody sent it by hand.
    if (send !== 'handed_over' || error !== null) return 'over';
    return sending.isUnderWay(account_id, draft_id) ? 'sending' : 'uncertain';
  }

  function end({ op_id: opId }: JobRow): void {
    remove.run(opId);
    delays.delete(opId);
  }

  function announce(sentence: string): void {
    news.add(sentence);
    after(SAID_TOGETHER_MS, () => news.delete(sentence));
    emit(engineNotice(keyedNoticeMessage(SCHEDULED_SENDS_NOTICE_KEY, [...news].join(' '))));
  }

  function stop(job: JobRow, cause: StopCause, error: string): void {
    setError.run(error, job.op_id);
    delays.delete(job.op_id);
    const wasSent = cause === 'sent_before';
    engine.failures.note('scheduled_send', [wasSent ? undefined : 'not_sent', cause], job.account_id);
    announce(wasSent ? NOT_SENT_AGAIN : NOT_SENT);
  }

  /** What cannot be written down, on a full disk for example, is as it was at the next look. */
  function unlessFull(work: () => void): void {
    try {
      work();
    } catch (error) {
      log(`scheduled letters have to wait: ${error instanceof Error ? error.name : 'error'}`);
    }
  }

  function refusedLogin(accountId: string) {
    const refused = refusedLogins.get(accountId);
    return refused?.session === accounts.get(accountId) ? refused : undefined;
  }

  function noteRefusedLogin(accountId: string, session: AccountSession): void {
    const earlier = refusedLogin(accountId);
    const pauseMs = earlier?.pauseMs ?? FIRST_LOGIN_PAUSE_MS;
    if (!earlier) announce(LATE_FOR_LOGIN);
    refusedLogins.set(accountId, {
      session,
      pauseMs: Math.min(pauseMs * 2, LONGEST_LOGIN_PAUSE_MS),
      untilMs: steadyNow() + pauseMs,
    });
  }

  /** Why a letter whose time has come is still here. */
  function reasonOf({ op_id: opId, account_id: accountId, send_at_ms: sendAtMs }: JobRow): string | undefined {
    return sendAtMs <= now() && refusedLogin(accountId) ? LOGIN_REFUSED : delays.get(opId)?.reason;
  }

  function take(job: JobRow, verdict: Verdict, session: AccountSession): void {
    const { op_id: opId, account_id: accountId } = job;
    if (verdict.ok) {
      end(job);
      if (refusedLogins.delete(accountId)) {
        news.delete(LATE_FOR_LOGIN);
        announce(SENT_AFTER_LOGIN);
      }
      if (job.send_at_ms < startedMs - LATE_MS) announce(SENT_LATE);
      return;
    }
    // The server may have it. Only the user can settle that.
    if (stateOf(job) !== 'scheduled') return;
    const cause = letterCause(verdict.error);
    if (cause === 'sent_before') return stop(job, cause, SENT_BEFORE);
    if (cause === 'touched') return stop(job, cause, TOUCHED_ELSEWHERE);
    if (failureKind(verdict.error) === 'auth_required') return noteRefusedLogin(accountId, session);
    const pauseMs = delays.get(opId)?.pauseMs ?? FIRST_PAUSE_MS;
    delays.set(opId, {
      accountId,
      reason: plainWords(verdict.error),
      pauseMs: Math.min(pauseMs * 2, LONGEST_PAUSE_MS),
      untilMs: steadyNow() + pauseMs,
    });
    const refusal = finalRefusal(verdict.error);
    if (refusal !== undefined) stop(job, 'refused', `The mail server refused it: ${refusal}`);
  }

  async function findRefusal(session: AccountSession, draftId: string): Promise<string | undefined> {
    const letter = drafts.get(session.config.account_id, draftId);
    if (!letter) return undefined;
    return elsewhere.refusalOf(session, { draftId, source: letter.rfc822, fromIdentity: letter.from_identity });
  }

  function send(job: JobRow, session: AccountSession): void {
    const { op_id: opId, account_id: accountId, draft_id: draftId, sha256 } = job;
    const withdrawal = new AbortController();
    const { signal } = withdrawal;
    // Whoever takes it back does not wait for the server.
    const heldBack = new Promise<string>((tell) => {
      signal.addEventListener('abort', () => tell('it was held back'));
    });
    const ended = Promise.race([findRefusal(session, draftId), heldBack])
      .then((refusal) =>
        refusal === undefined
          ? sending.sendConfirmed({ accountId, draftId, sha256, withdrawal: signal })
          : refuse(refusal),
      )
      .catch((error: unknown) => refuse(textOf(error)))
      .then((verdict) => {
        attempts.delete(opId);
        unlessFull(() => take(job, verdict, session));
        look();
      });
    attempts.set(opId, { accountId, withdrawal, ended });
  }

  /** `expectedMs` is the time that it would be if nobody had set the clock since the last look. */
  function consider(job: JobRow, expectedMs: number): void {
    const state = stateOf(job);
    if (state === 'over') return end(job);
    if (state !== 'scheduled' || attempts.has(job.op_id)) return;
    if (drafts.wasTaken(job.account_id, job.draft_id)) return stop(job, 'touched', TOUCHED_ELSEWHERE);
    if (job.send_at_ms > now()) return;
    if (job.send_at_ms > expectedMs + CLOCK_CORRECTION_MS) return stop(job, 'clock_was_set', CLOCK_WAS_SET);
    if (now() > job.expires_ms) {
      const why = reasonOf(job) ?? WAS_CLOSED;
      return stop(job, 'too_late', `It could not be sent in time (${why}), so it was not sent.`);
    }
    // One after another: many letters are due at the same hour, and servers take few connections.
    const isBusy = [...attempts.values()].some(({ accountId }) => accountId === job.account_id);
    const session = accounts.get(job.account_id);
    if (isBusy || !session) return;
    const pauses = [delays.get(job.op_id), refusedLogin(job.account_id)];
    if (pauses.every((pause) => (pause?.untilMs ?? 0) <= steadyNow())) send(job, session);
  }

  function look(): void {
    cancelLook();
    if (isStopped) return;
    const steadyMs = steadyNow();
    const expectedMs = lastLook.nowMs + steadyMs - lastLook.steadyMs;
    lastLook = { nowMs: now(), steadyMs };
    for (const job of all.all()) unlessFull(() => consider(job, expectedMs));
    const waitsMs = all.all().flatMap((job) => (job.error === null ? [job.send_at_ms - now()] : []));
    if (waitsMs.length === 0) return;
    cancelLook = after(Math.min(LOOK_EVERY_MS, ...waitsMs.filter((waitMs) => waitMs > 0)), look);
  }

  /** Ends a try as long as the server has not got any of the letter. */
  async function holdBack(accountId: string, draftId: string): Promise<void> {
    const attempt = attempts.get(one.get(accountId, draftId)?.op_id ?? 0);
    if (!attempt || journal.stateOf(accountId, draftId) !== undefined) return;
    attempt.withdrawal.abort();
    await attempt.ended;
  }

  const toInfo = (job: JobRow): ScheduledSendInfo => {
    const state = stateOf(job);
    const reason = state === 'scheduled' ? reasonOf(job) : undefined;
    const error = job.error ?? (reason && `It could not be sent yet (${reason}).`);
    return {
      account_id: job.account_id,
      draft_id: job.draft_id,
      op_id: job.op_id,
      subject: job.subject,
      recipients: JSON.parse(job.recipients_json) as string[],
      state,
      ...(error === undefined ? {} : { error }),
      send_at_ms: job.send_at_ms,
      rfc822: '',
    };
  };

  return {
    start: look,
    stop(): void {
      isStopped = true;
      cancelLook();
      for (const { withdrawal } of attempts.values()) withdrawal.abort();
    },

    /** Takes a letter, or another time for one that waits. It is safe when this answers yes. */
    async schedule(command: Command<'schedule_send'>): Promise<Verdict> {
      if (!isComplete(command)) return refuse('This is no complete request to send a message later.');
      const { account_id: accountId, draft_id: draftId, rfc822, from_identity, send_at_ms } = command;
      const source = Buffer.from(rfc822, 'utf8');
      const sha256 = sha256Hex(source);
      const confirmed = parseIntent(command.intent);
      if (confirmed?.sha256 !== sha256) return refuse('This is not the message that was confirmed.');
      if (now() > command.confirm_expires_ms) return refuse('That time has already passed.');
      const session = accounts.get(accountId);
      if (!session) return refuse('This mailbox is not connected to the mail engine.');
      const read = readOutgoing(completed(source, from_identity || session.config.email, draftStamp(draftId)));
      if (!read.ok) return refuse(`This message cannot be sent: ${read.reason}.`);

      await holdBack(accountId, draftId);
      if (sending.isUnderWay(accountId, draftId)) return refuse('This message is being sent now.');
      if (journal.stateOf(accountId, draftId) !== undefined) {
        return refuse('This message was handed to the mail server before, so it is not sent again.');
      }
      if (!intents.spend(confirmed)) return refuse('This confirmation was used before.');
      const { subject, recipients, confirm_expires_ms } = command;
      const before = one.get(accountId, draftId);
      const isOnlyPostponed = before !== undefined && stateOf(before) === 'scheduled';
      const keepTime = () => {
        const message = [subject, JSON.stringify(recipients)];
        keep.run(accountId, draftId, sha256, send_at_ms, confirm_expires_ms, ...message);
      };
      await drafts.save(accountId, draftId, source, from_identity || undefined, keepTime, isOnlyPostponed);
      delays.delete(one.get(accountId, draftId)?.op_id ?? 0);
      look();
      return DONE;
    },

    /** With the letter itself. */
    get(accountId: string, draftId: string): ScheduledSendInfo | null {
      const job = one.get(accountId, draftId);
      if (!job || stateOf(job) === 'over') return null;
      const draft = drafts.get(accountId, draftId);
      const identity = draft?.from_identity ? { from_identity: draft.from_identity } : {};
      return { ...toInfo(job), rfc822: draft?.rfc822.toString('utf8') ?? '', ...identity };
    },

    /** Without the letters themselves. */
    list: (): ScheduledSendInfo[] =>
      all
        .all()
        .filter((job) => stateOf(job) !== 'over')
        .map(toInfo),

    /** Also takes one off the list that was not sent, or of which nobody knows whether it was. */
    async cancel(accountId: string, draftId: string): Promise<Verdict> {
      await holdBack(accountId, draftId);
      const job = one.get(accountId, draftId);
      if (!job) return refuse('There is no scheduled send for this message.');
      const state = stateOf(job);
      if (state === 'sending') return refuse('This message is being sent now and cannot be held back any more.');
      if (state === 'over') return refuse('This message has been sent already.');
      end(job);
      return DONE;
    },

    /** Whether its letter is still to leave, or was to and did not. */
    lists(accountId: string, draftId: string): boolean {
      const job = one.get(accountId, draftId);
      return job !== undefined && stateOf(job) !== 'over';
    },
    /** Whether the draft has to stay as it is until its time. */
    holds(accountId: string, draftId: string): boolean {
      const job = one.get(accountId, draftId);
      return job !== undefined && stateOf(job) === 'scheduled';
    },
    /** The same, of the copy that shows it in Drafts. */
    holdsMessage(accountId: string, messageId: string): boolean {
      const held = all.all().filter((job) => job.account_id === accountId && stateOf(job) === 'scheduled');
      const header = held.length > 0 ? headerOfDraft.get(messageId, accountId) : undefined;
      return held.some((job) => stampsOf(job.draft_id).some((stamp) => header?.startsWith(stamp)));
    },
    /** The draft was thrown away. */
    forget(accountId: string, draftId: string): void {
      const job = one.get(accountId, draftId);
      if (job) end(job);
    },

    /** The account is online: what could not leave may do so now. */
    retry(accountId: string): void {
      for (const delay of delays.values()) if (delay.accountId === accountId) delay.untilMs = 0;
      look();
    },
    /** The account is removed, or goes on under another id. */
    leaveAccount(accountId: string): void {
      for (const attempt of attempts.values()) if (attempt.accountId === accountId) attempt.withdrawal.abort();
    },
  };
}

const isText = (value: unknown) => typeof value === 'string';

const isComplete = (command: Command<'schedule_send'>): boolean =>
  DRAFT_ID.test(command.draft_id) &&
  [command.rfc822, command.subject].every(isText) &&
  [command.send_at_ms, command.confirm_expires_ms].every(Number.isSafeInteger) &&
  Array.isArray(command.recipients) &&
  command.recipients.every(isText);
