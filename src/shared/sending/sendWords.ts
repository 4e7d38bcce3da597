/**
 * The words for what became of a send. A cause is one row: it may be told in a composer right after the try, and later in the
 * Outbox, each in words of its own. What nobody knows is never called "not sent".
 */
import { attachmentsRejectedNames } from '../compose/attachmentBudget.ts';
import { isRateLimited, retryAfterHint } from './outboxCounts.ts';
import {
  DOUBTS,
  isCloudBusy,
  LOGIN_REFUSED,
  NOT_SAVED,
  PRE_TRANSPORT_LOCAL_OUTBOX_REASON,
  PROVIDER_REFUSED,
  readKeptReason,
  SENT_ELSEWHERE,
  SIGNED_OUT,
  type OutboxPersistState,
  type SendFailure,
} from './sendOutcome.ts';

/** A plain one is followed by what the server or the engine says. */
type Sentence = string | ((failure: Pick<SendFailure, 'cause' | 'detail'>) => string);

/**
 * Each field may be left out, and each has its own fallback. Without told and why,
 * describeRejection turns to OTHERS by the letter's fate. Without saved, savedToOutboxLine
 * promises a send once the user is online. Without outbox, reasonHint says "Send failed." Where
 * told and why are both there, told wins.
 */
interface CauseWords {
  /** In the composer, with what is known about the letter's fate. */
  told?: Sentence;
  /** The same where it gives the reason alone: that nothing was sent is said after it. */
  why?: Sentence;
  /** In the composer, once the Outbox has the letter. */
  saved?: string;
  /** In the Outbox. It promises nothing. */
  outbox?: Sentence;
}

/**
 * Closes words that come from elsewhere and may lack a full stop: "550 no" becomes "550 no.",
 * while "Try later!" stays as it is. Empty words would become a lone full stop, so an empty detail
 * has to be dealt with before the call.
 */
const ended = (words: string) => (/[.!?]$/.test(words) ? words : `${words}.`);

/**
 * Stands in the composer and in the Outbox alike. It has to be a full sentence, because say may
 * put the detail behind it.
 */
export const PRE_TRANSPORT_LOCAL_MESSAGE =
  'The send record on this computer could not be written, so nothing was sent.';
/**
 * Shared by two rows that add the server's or engine's words differently. As a plain sentence
 * under PROVIDER_REFUSED it gets the detail from say, and under save_refused a function names the
 * mail engine as the speaker.
 */
const PROVIDER_REFUSED_MESSAGE =
  'The mail server refused this message for good, so nothing was sent. Trying again will not help.';
/**
 * Serves the row unsupported_rail and also, through OTHERS, a letter of fate "unasked" whose cause
 * has no words.
 */
const CONFIRM_UNAVAILABLE_MESSAGE = 'Tavren Mail could not show the send confirmation, so nothing was sent.';
const SERVER_UNREACHED_MESSAGE = 'Tavren Mail could not reach the mail server, so nothing was sent.';
/**
 * For causes where being online again is not what the letter waits for. A row without it, such as
 * network:offline, gets the line about being back online instead.
 */
const SAVED_FOR_LATER = 'Saved to Outbox — Tavren Mail tries again on its own.';
/**
 * The Outbox tells these causes apart no further, whereas the composer has separate words for
 * missing, expired and operation_mismatch.
 */
const CONFIRMATION_REJECTED = 'The send confirmation was rejected.';

/** One that ends with a colon is for all causes that begin so, as far as they have no words of their own. */
const CAUSES: Record<string, CauseWords> = {
  // It was sent before.
  already_sent: { told: 'This message was already sent from the Outbox. Nothing more was sent.' },
  [SENT_ELSEWHERE]: { told: 'This message was already sent, perhaps by another program. Nothing more was sent.' },

  // No server was reached.
  'network:offline': { told: SERVER_UNREACHED_MESSAGE, outbox: 'You were offline and it didn’t send.' },
  'network:pre_transport': { told: SERVER_UNREACHED_MESSAGE, saved: SAVED_FOR_LATER },
  'network:engine_unavailable': {
    told: 'The mail engine was not running, so nothing was sent.',
    saved: SAVED_FOR_LATER,
    outbox: 'The mail engine wasn’t running.',
  },
  [PRE_TRANSPORT_LOCAL_OUTBOX_REASON]: {
    told: PRE_TRANSPORT_LOCAL_MESSAGE,
    saved: 'Saved to Outbox — this computer could not record the send, and tries again on its own.',
    outbox: PRE_TRANSPORT_LOCAL_MESSAGE,
  },
  [NOT_SAVED]: {
    told: 'The message could not be saved on this computer, so nothing was sent.',
    saved: SAVED_FOR_LATER,
  },
  'network:': {
    why: 'Couldn’t reach Tavren — check your connection and try again.',
    outbox: 'Couldn’t reach the mail server.',
  },

  // A server refused it.
  [LOGIN_REFUSED]: {
    told: 'The mail server refused the login, so nothing was sent. Check this mailbox in Accounts, then send it again.',
    outbox: 'The mail server refused the login. Check this mailbox in Accounts.',
  },
  [PROVIDER_REFUSED]: {
    told: PROVIDER_REFUSED_MESSAGE,
    // A function, so that the server's words follow a colon instead of standing as a sentence of
    // their own: the detail "550 no" gives "The mail server refused this message: 550 no." Without
    // a detail the colon would lead nowhere, hence the general words.
    outbox: ({ detail }) => (detail ? `The mail server refused this message: ${ended(detail)}` : 'Send failed.'),
  },
  save_refused: { told: ({ detail }) => `${PROVIDER_REFUSED_MESSAGE} The mail engine says: ${detail}` },
  'save_draft_rejected:': {
    outbox: 'This mailbox can’t send from this app (it’s read-only or not set up to send).',
  },

  // The cloud refused it.
  send_disabled: {
    why: 'Sending isn’t enabled for Tavren-connected accounts yet.',
    outbox: 'Sending isn’t enabled for Tavren-connected accounts yet.',
  },
  forbidden: {
    why: 'This account can’t send yet — reconnect it in Settings to grant send permission.',
    outbox: 'This account can’t send yet — reconnect it in Settings to grant send permission.',
  },
  cloud_busy: {
    told: 'The Tavren cloud can’t take this message at the moment, so nothing was sent.',
    saved: SAVED_FOR_LATER,
    outbox: 'The Tavren cloud couldn’t take it.',
  },
  conflict: { told: 'This message is already being sent.' },
  account_not_found: {
    why: 'That account is no longer connected.',
    outbox: 'That account is no longer connected.',
  },
  no_recipients: {
    why: 'Add at least one valid recipient.',
    outbox: 'This message has no valid recipient.',
  },
  not_platform_account: { why: 'This isn’t a Tavren-connected account.' },
  confirm_token_missing: { why: 'The server didn’t return a confirmation — please try again.' },
  [SIGNED_OUT]: {
    why: 'You’re signed out of Tavren — sign in and try again.',
    outbox: 'You’re signed out of Tavren — sign in and retry.',
  },
  'attachments_rejected:': {
    // The file names are read from the cause itself, which is why the row's key ends with a colon
    // and the whole cause is passed in. If no name can be read from it, the sentence speaks of an
    // attachment in general.
    why({ cause }) {
      const names = attachmentsRejectedNames(cause);
      return names.length > 0
        ? `Not sent — these files couldn’t be attached: ${names.join(', ')}. Remove them and send again.`
        : 'Not sent — an attachment couldn’t be carried. Remove it and send again.';
    },
    // The same names without advice, since the Outbox shows this as the reason for a failure and
    // not as an answer to a click.
    outbox({ cause }) {
      const names = attachmentsRejectedNames(cause);
      return names.length > 0
        ? `These files couldn’t be attached: ${names.join(', ')}.`
        : 'An attachment couldn’t be carried.';
    },
  },
  'gate:': {
    why: 'That confirmation expired — review and send again.',
    outbox: 'That confirmation expired.',
  },

  // This program stopped it.
  missing: { why: 'No confirmation token was present.', outbox: CONFIRMATION_REJECTED },
  unknown: { why: 'That confirmation was already used.' },
  expired: { why: 'The confirmation timed out.', outbox: CONFIRMATION_REJECTED },
  operation_mismatch: { why: 'The confirmation did not match this message.', outbox: CONFIRMATION_REJECTED },
  kind_mismatch: { outbox: CONFIRMATION_REJECTED },
  account_cannot_send: {
    why: "This mailbox can't send (it's read-only / has no send identity).",
    outbox: 'This mailbox can’t send (it’s read-only or has no send identity).',
  },
  engine_unavailable: { why: "Tavren's mail engine isn't running — try again in a moment." },
  no_account: { why: 'No sending account is selected.', outbox: 'That sending account is no longer set up.' },
  scheduled: {
    told: 'This message is scheduled to be sent later. Cancel that in the Outbox to send it now. Nothing was sent.',
  },
  send_in_progress: {
    told: 'This message is already being sent — wait for that send to finish before sending it again. Nothing extra was sent.',
  },
  draft_touched: {
    told: 'The draft of this message was deleted, changed or sent on another device, so nothing was sent from here. Look in Sent before you send it again.',
  },
  domain_send: { told: ({ detail }) => ended(detail ?? 'Domain send failed; nothing was sent') },
  domain_unknown: {
    // An empty detail counts as none here, because ended would turn it into a bare full stop. The
    // sentence about the Outbox is added in both cases.
    told: ({ detail }) =>
      `${ended(detail || 'The answer was lost, and this message may have left; outcome unknown')} The Outbox has it.`,
  },
  unanswered: {
    told: 'This message may already have left from your domain, so nothing was sent now. The Outbox has it: once you know that it did not arrive, discard it there and send it again.',
  },
  file_too_large: { told: ({ detail }) => `“${detail}” is over the size limit, so nothing was sent.` },
  files_too_large: { told: ({ detail }) => `${detail} Nothing was sent.` },

  // The user was not asked.
  unreadable_recipients: {
    told: 'Tavren Mail was unable to read this message’s recipients to show them for confirmation, so nothing was sent.',
  },
  too_many_recipients: {
    told: 'This message has more recipients than Tavren Mail can show in its confirmation, so nothing was sent.',
  },
  file_missing: {
    told: 'A file of this message is no longer there, so nothing was sent. Remove it and attach it again.',
    outbox: 'A file of this message is no longer on this computer.',
  },
  text_lost: {
    told: 'The text of this message is damaged or gone on this computer, so nothing was sent. Drafts may still have it.',
    outbox: 'Its text is damaged or gone on this computer. Drafts may still have it.',
  },
  unsupported_rail: { told: CONFIRM_UNAVAILABLE_MESSAGE },

  // It was not put on the schedule. Only what is certain is claimed: another send of it may be under way, or over.
  'schedule:engine_unavailable': {
    told: 'The mail engine was not running, so the message was not scheduled and nothing was sent.',
  },
  'schedule:engine_refused': {
    // Without a detail this reads "The mail engine says: it gave no reason".
    told: ({ detail }) => `The message was not scheduled. The mail engine says: ${detail ?? 'it gave no reason'}`,
  },
  'schedule:send_in_progress': { told: 'This message is being sent already, so it was not scheduled.' },
  'schedule:outcome_unknown': {
    told: 'The mail engine’s answer was lost. Look at Outbox › Scheduled before you schedule this message again.',
  },
  'schedule:unsupported_rail': {
    told: 'The Tavren cloud sends messages of this mailbox at once and can’t keep them for later, so it was not scheduled. Send it now instead.',
  },
  'schedule:': { told: 'The message was not scheduled. Review it and try again.' },

  // Nobody knows.
  [DOUBTS.brokeOff]: { told: 'Nobody can tell how far this message came. Check Sent before you send it again.' },
};

/** For causes without words, such as those of a newer cloud. */
const OTHERS: Partial<Record<SendFailure['fate'], CauseWords>> = {
  uncertain: {
    told: 'The mail server’s last answer was lost. Tavren Mail cannot confirm this sent — check Sent before retrying.',
  },
  stopped: { why: 'The send was not authorised.' },
  unasked: { told: CONFIRM_UNAVAILABLE_MESSAGE },
};

/**
 * The test for an own key keeps a cause such as "constructor" from finding what every object
 * inherits. Causes can come from outside this program, so any text may arrive here.
 */
const rowOf = (name: string): CauseWords | undefined => (Object.hasOwn(CAUSES, name) ? CAUSES[name] : undefined);
/**
 * Lays a cause's own row over the row for its beginning, field by field. For network:pre_transport
 * the row "network:" gives why and outbox, and its own row adds told and saved, so the Outbox says
 * "Couldn’t reach the mail server." A cause that isCloudBusy accepts takes the row cloud_busy as
 * its own. A row that does not exist adds nothing, so an unknown cause ends as an empty object and
 * the callers must supply the words.
 */
const wordsOf = (cause: string): CauseWords => ({
  ...rowOf(`${cause.split(':', 1)[0]}:`),
  ...rowOf(isCloudBusy(cause) ? 'cloud_busy' : cause),
});

/**
 * Turns a row's sentence into the final text. It is used for the composer and the Outbox, so both
 * treat the detail alike.
 */
function say(sentence: Sentence, failure: Pick<SendFailure, 'cause' | 'detail'>): string {
  // A function has already placed the detail where it belongs, so it must not be added a second
  // time.
  if (typeof sentence === 'function') return sentence(failure);
  const { detail } = failure;
  // The detail becomes a sentence of its own: "gone" after SERVER_UNREACHED_MESSAGE gives "… so
  // nothing was sent. Gone." Blanks at the end go first, or they would hide a full stop that is
  // already there, and a detail of blanks alone leaves just the sentence.
  return detail ? ended(`${sentence} ${detail.charAt(0).toUpperCase()}${detail.slice(1)}`.trimEnd()) : sentence;
}

// ---------------------------------------------------------------------------------- in the composer

const HANDED_OVER: Record<Exclude<OutboxPersistState, 'idle'>, string> = {
  pending: 'It is being saved to the Outbox.',
  saved: 'It will be sent automatically when the connection returns.',
  failed: 'Saving it to the Outbox failed, and it was not sent.',
};
/**
 * For a busy cloud, which was reached: the words under HANDED_OVER.saved would wrongly make the
 * letter wait for the connection to return.
 */
const TRIED_AGAIN = 'It is in the Outbox, and Tavren Mail tries again on its own.';

/**
 * Builds the composer's text in two parts: first what happened, from the cause or failing that
 * from the fate, then what becomes of the letter. The second part depends on the fate, on
 * outboxPersist and on whether the row had told or only why.
 */
export function describeRejection(failure: SendFailure, outboxPersist: OutboxPersistState): string {
  const { fate, cause } = failure;
  // How such a cause begins says nothing about a letter that may have arrived.
  const words = fate === 'uncertain' ? rowOf(cause) : wordsOf(cause);
  // A row counts only if it has words for the composer. The one for kind_mismatch has outbox
  // alone, so with the fate "stopped" the text comes from OTHERS: "The send was not authorised." A
  // fate that OTHERS does not list either ends with the default for why.
  const { told, why = 'Send failed. Please try again.' } = words?.told || words?.why ? words : (OTHERS[fate] ?? {});
  // When told is there, the default that why received above is never shown.
  const text = say(told ?? why, failure);
  // Only a letter that reached no server gets a sentence about the Outbox. The check for "idle"
  // also keeps the lookup in HANDED_OVER to keys that it has.
  if (fate === 'unreached' && outboxPersist !== 'idle') {
    // A busy cloud has words of its own only once the letter is saved. While saving is pending or
    // has failed, the user must hear that instead, whatever the cause.
    return `${text} ${isCloudBusy(cause) && outboxPersist === 'saved' ? TRIED_AGAIN : HANDED_OVER[outboxPersist]}`;
  }
  // A told sentence is complete, while why gives just the reason and gets the rest here: "The
  // confirmation timed out. Nothing was sent — review and try again." A row that can be met with
  // the fate "uncertain" therefore needs told, because with why alone this line would claim that
  // nothing was sent.
  return told ? text : `${text} Nothing was sent — review and try again.`;
}

/** For the letter's own view, once its review is closed. */
export const savedToOutboxLine = (cause: string): string =>
  wordsOf(cause).saved ?? 'Saved to Outbox — it’ll send when you’re back online.';

/** The same once the Outbox tries no more. */
export const LEFT_IN_OUTBOX: Partial<Record<string, string>> = {
  failed: 'Not sent — it stays in the Outbox until you retry it there.',
  uncertain: 'May already have been sent — the Outbox says what you can do.',
};

// ------------------------------------------------------------------------------------ in the Outbox

/** Why a letter failed there. */
export function reasonHint(reason: string | undefined): string {
  // No stored reason means no hint at all, not "Send failed."
  if (!reason) return '';
  const kept = readKeptReason(reason);
  // Takes the row through wordsOf whatever the fate was, as the stored reason is all there is to
  // go by. Causes with words for the composer only, such as already_sent and conflict, come out as
  // "Send failed." A plain sentence is followed by the detail that was kept.
  return say(wordsOf(kept.cause).outbox ?? 'Send failed.', kept);
}

/**
 * Has no full stop, because waitingHint ends it in two ways.
 */
const SLOWED = 'The mail server is limiting how fast Tavren Mail can send';

/** Why one still waits. */
export function waitingHint(reason: string): string {
  // Being slowed down is asked about first, since reasonHint would tell it as a failure although
  // the letter is still waiting. Other reasons read the same as after a failure.
  if (!isRateLimited(reason)) return reasonHint(reason);
  // The hint serves only as a yes or no: that a wait was asked for is said, its length is not.
  return retryAfterHint(reason) ? `${SLOWED}, and asked it to wait.` : `${SLOWED}.`;
}

// ------------------------------------------------------------------------------- wherever a letter stands

const MAY_HAVE_BEEN_SENT = 'May already have been sent';

/** How far a confirmed letter has come, as each place says it. */
export const STANDINGS = {
  held: { composer: 'Not sent yet' },
  leaving: { composer: 'Still sending …', outbox: 'Sending…', schedule: 'Sending now…' },
  sent: { composer: 'Your message is on its way.' },
  waiting: {
    composer: 'Saved to your Outbox',
    outbox: 'Waiting to send',
    schedule: 'Scheduled',
    invitation: 'The reply could not leave at once. It went to the Outbox, which sends it by itself.',
  },
  notSent: {
    composer: 'Send not completed',
    outbox: 'Failed — will not retry',
    schedule: 'Not sent',
  },
  cancelled: { outbox: 'Not sent — you cancelled' },
  outdated: { outbox: 'Not sent — its draft was changed' },
  touched: {
    outbox: 'Not sent — its draft was deleted, changed or sent on another device',
    outboxHint:
      'It may have been sent there: look in Sent first. Its text is in Drafts, and discarding it here leaves that alone.',
  },
  uncertain: {
    composer:
      'Check your Sent folder, or ask a recipient, before sending again — if the first one did arrive, a new message reaches them twice.',
    outbox: MAY_HAVE_BEEN_SENT,
    outboxHint: `${MAY_HAVE_BEEN_SENT} — check your Sent folder before retrying.`,
    outboxDomainHint: `${MAY_HAVE_BEEN_SENT} from your domain — look in your Resend account, or ask a recipient. Until you discard it here, its draft can’t be sent.`,
    journal:
      'This message was handed to the mail server and Tavren Mail never learned whether it was accepted. It has not been sent again.',
    notice:
      'may not have been delivered. Check whether it arrived; if it did not, send it as a new message. The Outbox has it.',
    schedule: MAY_HAVE_BEEN_SENT,
    scheduleHint:
      'Tavren Mail handed this to your mail server and never learned whether it was accepted. It will not be sent again — check your Sent folder.',
    afterCrash:
      'Tavren Mail closed while this was being sent, so we can’t confirm whether it went out. Check your Sent folder before sending it again.',
    invitation: 'Nobody knows yet whether your earlier reply arrived. Look at the Outbox first. Nothing more was sent.',
  },
} as const;
