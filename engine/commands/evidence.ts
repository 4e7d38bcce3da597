/**
 * Answers what was sent, what was certainly not, what has come, and what is known of one message. What can't be told is
 * said to be so.
 */
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { mailboxAddressOf } from '../../src/engine/accounts.ts';
import type {
  Evidence,
  EvidenceQuery,
  MessageTimeline,
  SendRecord,
  SentFreshness,
  TimelineEvent,
} from '../../src/engine/evidence.ts';
import { folderKey } from '../../src/engine/mail.ts';
import { createSendRecords, type Letter, type RecordedSend } from '../outbound/sendRecords.ts';
import { createStoredEvidence, fitsAddress, type FoundMessage } from '../store/evidence.ts';
import { createSql } from '../store/statements.ts';
import { ServerFailure, type CommandFamily, type Engine } from '../types.ts';

/**
 * Applies where a query names no limit. A higher wish than `MOST_MESSAGES` is cut down to that.
 */
const DEFAULT_MESSAGES = 50;
const MOST_MESSAGES = 200;
/** By which one knows a letter that was sent. */
const BEGINNING_CHARS = 500;
/** Whoever waits for a code asks every second, and for the others a stale answer is an answer too. */
const LOOK_WITHIN_MS = 10_000;
/** Servers try for some days before they give a letter up. */
const BOUNCES_WITHIN_MS = 7 * 86_400_000;

/**
 * To, Cc and Bcc count alike, so a query finds a recipient in whichever of them the address
 * stands.
 */
const letterOf = ({ message: { subject, to, cc, bcc } }: FoundMessage): Letter => ({
  subject,
  recipients: [...to, ...cc, ...bcc].map(({ email }) => email),
});

/** Whether a letter is what was asked for, by its recipients and its subject. */
function fitsQuery({ recipient, subject }: EvidenceQuery): (letter: Letter) => boolean {
  const isRecipient = recipient ? fitsAddress(recipient) : undefined;
  // Both sides are folded in the same way before they are compared: full-width letters become
  // plain ones, case is dropped and a run of white space becomes one space. "Your  INVOICE" turns
  // into "your invoice", which contains "invoice".
  const plain = (text: string) => text.normalize('NFKC').toLowerCase().replaceAll(/\s+/g, ' ').trim();
  const words = subject ? plain(subject) : undefined;
  // A filter that is missing or empty lets everything through. With both given, both have to fit,
  // and a letter without a subject counts as having an empty one.
  return (letter) =>
    (!isRecipient || letter.recipients.some(isRecipient)) &&
    (words === undefined || plain(letter.subject ?? '').includes(words));
}

/** Of one that was removed, mail may still be here, and of one in the cloud there is nothing else. */
export const isKnownAccount = ({ accounts, store }: Pick<Engine, 'accounts' | 'store'>, accountId: string): boolean =>
  accounts.get(accountId) !== undefined || store.threadHeaders(accountId, null, 1, 0).length > 0;

export function createEvidenceFamily(engine: Engine): CommandFamily {
  const { accounts, database, queue, now, store } = engine;
  const mail = createStoredEvidence(createSql(database));
  const sends = createSendRecords(queue);
  let isStopped = false;

  // Hands the messages of the period to `take`, batch by batch. `isEnough` is asked only after a
  // whole batch, so `take` may get more than the caller wants, who has to cut the list himself.
  // Between batches other work gets its turn, and a stop of the engine ends the search with a
  // failure rather than with half a result.
  async function find(
    { since_ms, until_ms }: EvidenceQuery,
    accountId: string,
    take: (message: FoundMessage) => void,
    isEnough: () => boolean = () => false,
  ): Promise<void> {
    for (const messages of mail.between(accountId, since_ms, until_ms)) {
      messages.forEach(take);
      if (isEnough()) return;
      await nextTurn();
      if (isStopped) throw new ServerFailure('offline', 'offline: the mail engine is stopping');
    }
  }

  /** Where the last look came too early, there is one more, if the server can be asked. */
  async function freshnessOf(accountId: string, untilMs: number): Promise<SentFreshness> {
    let folder = mail.sentFolder(accountId);
    const session = accounts.get(accountId);
    // A further look helps only if the folder is complete, the last look isn't later than the
    // window's end, and that end has passed. With a look at 1000 and an end at 5000, asked at
    // 5000, there is one; with an end at 9000 there is none, as it couldn't settle the question
    // yet.
    if (folder?.isComplete && (folder.lookedMs ?? 0) <= untilMs && untilMs <= now() && session?.isOnline()) {
      // Within the same millisecond it would not be later, and a timer may be early by one.
      await sleep(2);
      // A failed look is no error here: the folder then keeps its old time, and the caller sees
      // from it that the proof is missing.
      const looked = session.synchronise(folder.path).catch(() => {});
      // When the time is up, the look goes on but isn't waited for. The timer alone doesn't keep
      // the process running.
      await Promise.race([looked, sleep(LOOK_WITHIN_MS, undefined, { ref: false })]);
      // Read again, because the values from before the look say nothing of what it achieved.
      folder = mail.sentFolder(accountId);
    }
    // An account without a Sent folder counts as never looked at and as owing older mail, so it
    // can't pass for complete.
    return { last_synced_ms: folder?.lookedMs ?? null, owes_older_mail: !folder?.isComplete };
  }

  // Says to what letter a record belongs: by the letter kept with it, else by a copy with the same
  // Message-ID. `letter` is taken out of the record so that it doesn't get into the answer. With
  // neither, `matches` is null, which means unknown and is not the same as false.
  function attribute(
    accountId: string,
    { letter, ...send }: RecordedSend,
    fits: (letter: Letter) => boolean,
  ): SendRecord {
    const copy = letter ? undefined : mail.copiesOf(accountId, send.message_id_header)[0];
    const known = letter ?? (copy && letterOf(copy));
    return {
      ...send,
      attribution: letter ? 'retained_send_copy' : copy ? 'sent_copy' : null,
      subject: known?.subject ?? null,
      recipients: known?.recipients ?? [],
      matches: known ? fits(known) : null,
    };
  }

  async function sentEvidence(accountId: string, query: EvidenceQuery, limit: number): Promise<Partial<Evidence>> {
    const { since_ms, until_ms, recipient, subject } = query;
    // Comes before the mail is read, so that what the look brings in is already among the messages
    // searched below.
    const freshness = await freshnessOf(accountId, until_ms);
    const fits = fitsQuery(query);
    // For an account that is no longer configured, the address is derived from its id.
    const own = fitsAddress(accounts.get(accountId)?.config.email ?? mailboxAddressOf(accountId));
    const copies: FoundMessage[] = [];
    const incomplete = new Set<string>();
    let isElsewhere = false;
    await find(query, accountId, (found) => {
      const { message, isInSent, isDraft, hasText } = found;
      // Noted before the filter is applied: a Sent letter without its text marks its conversation
      // as incomplete even if it doesn't fit the query.
      if (isInSent && !hasText) incomplete.add(message.thread_id);
      if (!fits(letterOf(found))) return;
      if (isInSent) copies.push(found);
      else if (!isDraft && own(message.from.email)) isElsewhere = true;
    });
    const submissions = sends.within(accountId, since_ms, until_ms).map((send) => attribute(accountId, send, fits));
    const isRecipient = recipient ? fitsAddress(recipient) : () => true;
    // Of a letter that is here, the letter itself tells more.
    const hasBounce =
      !subject &&
      mail
        .bounces(accountId, null)
        .some(
          ({ dateMs, recipients, letterId }) =>
            dateMs >= since_ms &&
            dateMs <= until_ms + BOUNCES_WITHIN_MS &&
            recipients.some(isRecipient) &&
            mail.copiesOf(accountId, letterId).length === 0,
        );
    const { last_synced_ms: lookedMs, owes_older_mail } = freshness;
    // Each entry alone is enough to prevent the proof, and all that apply are reported. A look at
    // exactly `until_ms` doesn't count as later. When there was no look at all, only the first
    // entry speaks of it, and the next two stay silent.
    const obstacles: [isThere: boolean, words: string][] = [
      [lookedMs === null, 'the Sent folder has never completed a sync on this device'],
      [lookedMs !== null && lookedMs <= until_ms, 'the Sent folder was last synced before the end of the window'],
      [lookedMs !== null && owes_older_mail, 'older mail of the Sent folder is still to be downloaded'],
      [copies.length > 0, 'a Sent copy matches'],
      [submissions.some(({ matches }) => matches === true), 'a send record matches'],
      [
        submissions.some(({ matches }) => matches === null),
        'there is a send record of which nobody can tell to what letter it belongs',
      ],
      [incomplete.size > 0, 'a conversation in the Sent folder is only partly downloaded'],
      [isElsewhere, 'a matching letter of this sender lies in another folder than Sent'],
      [hasBounce, 'a notice says that a letter to this recipient came back'],
    ];
    const blockers = obstacles.filter(([isThere]) => isThere).map(([, words]) => words);
    // The limit shortens only the list of messages. The verdict rests on all the copies found.
    return {
      messages: copies.slice(0, limit).map((copy) => mail.withText(copy, BEGINNING_CHARS)),
      incomplete_threads: [...incomplete],
      submissions,
      never_sent: { proven: blockers.length === 0, blockers },
      freshness,
    };
  }

  async function receivedEvidence(accountId: string, query: EvidenceQuery, limit: number): Promise<Partial<Evidence>> {
    const fits = fitsQuery(query);
    const isSender = query.sender ? fitsAddress(query.sender) : () => true;
    // With labels, a message is only the sender's copy if it lies nowhere but in Sent or Drafts:
    // one with `sent` and `inbox` was also received. The length is checked first because `every`
    // is true for an empty list.
    const isOwnCopy = ({ message: { labels }, isInSent }: FoundMessage) =>
      labels.length > 0 ? labels.every((label) => label === 'sent' || label === 'drafts') : isInSent;
    const found: FoundMessage[] = [];
    const take = (one: FoundMessage) => {
      if (one.isDraft || isOwnCopy(one)) return;
      if (isSender(one.message.from.email) && fits(letterOf(one))) found.push(one);
    };
    for (const messageId of store.cameLate(accountId, query.since_ms, query.until_ms)) {
      const one = mail.message(accountId, messageId);
      // A letter that came within the window may bear an earlier date. Those dated from `since_ms`
      // on are left to the search by period below, so that none is taken twice.
      if (one && one.message.date_ms < query.since_ms) take(one);
    }
    await find(query, accountId, take, () => found.length >= limit);
    const messages = found.slice(0, limit);
    // Made from the shortened list, so it names only conversations of messages that are in the
    // answer.
    const incomplete = new Set(messages.filter(({ hasText }) => !hasText).map(({ message }) => message.thread_id));
    return { messages: messages.map((message) => mail.withText(message)), incomplete_threads: [...incomplete] };
  }

  // Gathers the events in a fixed order, not sorted by time: the submission first, then the
  // copies, then the notices. Whoever needs them by time has to sort by `at_ms`.
  function timelineOf(accountId: string, found: FoundMessage): MessageTimeline {
    const { message_id: messageId, message_id_header: letterId, subject } = found.message;
    // Without a Message-ID nothing can be linked, so the message stands for itself, with no send
    // and no notices.
    const copies = letterId === null ? [found] : mail.copiesOf(accountId, letterId);
    const send = letterId === null ? undefined : sends.ofLetter(accountId, letterId);
    const bounces = letterId === null ? [] : mail.bounces(accountId, letterId);
    const events: TimelineEvent[] = [];
    if (send) {
      events.push({
        kind: 'submitted',
        at_ms: send.submitted_at_ms,
        source: 'local_store.send_submission',
        ref_id: send.draft_id,
        detail:
          send.phase === 'accepted'
            ? 'The outgoing server accepted it.'
            : 'It was handed to the outgoing server, which never confirmed it.',
      });
    }
    for (const { message, isDraft, isInSent } of copies) {
      const { message_id, date_ms, labels } = message;
      const places = labels.filter((label) => label !== 'sent' && label !== 'drafts');
      const copy = { at_ms: date_ms, source: 'local_store.message', ref_id: message_id } as const;
      const detail =
        labels.length > 0 ? `It lies in: ${labels.map(folderKey).join(', ')}.` : 'It lies in no folder now.';
      if (isInSent) events.push({ ...copy, kind: 'sent_copy', detail });
      // One copy can give two events: with the labels `sent` and `inbox` it counts as sent and as
      // received. A message that is neither in Sent nor a draft is taken as received even without
      // labels.
      if (places.length > 0 || (!isInSent && !isDraft)) events.push({ ...copy, kind: 'received_copy', detail });
      // Only a draft that lies nowhere else is told as one.
      if (isDraft && !isInSent && places.length === 0) events.push({ ...copy, kind: 'draft_copy', detail });
    }
    for (const { messageId: noticeId, dateMs, recipients } of bounces) {
      events.push({
        kind: 'bounce_notice',
        at_ms: dateMs,
        source: 'local_store.message',
        ref_id: noticeId,
        detail: `It did not reach: ${recipients.join(', ')}.`,
      });
    }
    const notes = ['Mail servers confirm no delivery: without a notice that it came back, nobody can tell.'];
    if (letterId === null) notes.push('The message has no Message-ID, so nothing else can be linked to it.');
    // `delivery` knows just two values, as a missing notice proves no arrival. The filter given to
    // `attribute` accepts every letter, so `matches` is true when the letter is known and null
    // when it isn't.
    return {
      account_id: accountId,
      message_id: messageId,
      message_id_header: letterId,
      subject,
      answered_at_ms: now(),
      events,
      delivery: bounces.length > 0 ? 'bounced' : 'unknown',
      ...(send && { submission: attribute(accountId, send, () => true) }),
      notes,
    };
  }

  return {
    handlers: {
      async query_evidence({ request_id, account_id, query }) {
        const answer = { event: 'evidence_results', request_id } as const;
        // Refused outright, because an empty result would look like a known mailbox in which
        // nothing was found.
        if (!isKnownAccount(engine, account_id))
          return { ...answer, ok: false, error: 'not_found: there is no such account' };
        // Keeps the limit a whole number from 1 to 200: 2.9 becomes 2, 0 becomes 1, and 1000
        // becomes 200.
        const limit = Math.min(Math.max(Math.trunc(query.limit ?? DEFAULT_MESSAGES), 1), MOST_MESSAGES);
        const found = await (query.kind === 'sent' ? sentEvidence : receivedEvidence)(account_id, query, limit);
        // What was found is spread last over the empty lists. Received mail thus keeps an empty
        // `submissions` and has no `never_sent`.
        const evidence: Evidence = {
          source: 'local_store',
          account_id,
          answered_at_ms: now(),
          query,
          messages: [],
          incomplete_threads: [],
          submissions: [],
          ...found,
        };
        return { ...answer, ok: true, evidence };
      },

      get_message_timeline({ request_id, account_id, message_id }) {
        const answer = { event: 'message_timeline_result', request_id } as const;
        const found = mail.message(account_id, message_id);
        if (!found) return { ...answer, ok: false, error: 'not_found: the message is not on this device' };
        return { ...answer, ok: true, timeline: timelineOf(account_id, found) };
      },
    },
    stop() {
      // Nothing is interrupted at once: a running search notices the flag after its current batch
      // and then fails as offline.
      isStopped = true;
    },
  };
}
