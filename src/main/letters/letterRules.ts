/**
 * Who may do what with a letter, by what it is doing. Whoever wants to write on one, send it or throw it away finds the
 * answer here, with the word by which it is refused.
 */

export type LetterState =
  /** Nobody has confirmed it as it is now. */
  | 'written'
  /** It was confirmed, and its window can still take it back. */
  | 'counting_down'
  /** Its time to undo is over, and its window is about to send it. */
  | 'due'
  | 'in_outbox'
  /** The engine keeps it until its time. */
  | 'scheduled'
  /** It is being handed over, as it was confirmed. */
  | 'leaving'
  /** A mail server may have it. */
  | 'uncertain'
  /** Resend may have it, and only a person can find out. */
  | 'unanswered'
  /** The engine was asked to throw it away, and may refuse. */
  | 'discarding'
  | 'sent'
  | 'discarded';

interface Refusals {
  /** To keep its latest words on this computer. */
  keep: 'ended';
  /** To save them in its mailbox. */
  save: 'being_sent' | 'ended';
  /** To let it count down in a window. */
  hold: 'held' | 'ended';
  /** To send it, now or later. */
  send: 'send_in_progress' | 'not_confirmed' | 'unanswered';
  /** To throw it away, also out of the outbox. */
  discard: 'being_sent';
  /** To say what became of an earlier send, or to repeat that. */
  settle: 'being_sent';
}

export type Deed = keyof Refusals;

const ENDED: Partial<Refusals> = { keep: 'ended', save: 'ended', hold: 'ended', send: 'not_confirmed' };

const REFUSED: Record<LetterState, Partial<Refusals>> = {
  written: {},
  // What waits from an earlier try would take away the time to undo.
  counting_down: { send: 'send_in_progress' },
  due: {},
  in_outbox: {},
  // The engine has these. It refuses by itself, and says why.
  scheduled: {},
  uncertain: {},
  // Nobody else would refuse it.
  unanswered: { hold: 'held', send: 'unanswered' },
  leaving: {
    save: 'being_sent',
    hold: 'held',
    send: 'send_in_progress',
    discard: 'being_sent',
    settle: 'being_sent',
  },
  discarding: { save: 'ended', hold: 'ended', send: 'send_in_progress' },
  sent: ENDED,
  // A yes from before is worth nothing any more.
  discarded: ENDED,
};

export const refusalOf = <Wanted extends Deed>(deed: Wanted, state: LetterState): Partial<Refusals>[Wanted] =>
  REFUSED[state][deed];

export const hasEnded = (state: LetterState): boolean => state === 'sent' || state === 'discarded';

/** Whether a composer may offer it as one that was left unsent. */
export const isLeftUnsent = (state: LetterState): boolean => state === 'written';
