/** What is true of the open conversation: what an answer is for, which draft can be written on, and whether somebody reads it. */
import { isOwnSender } from '../../../data/render/quoteFold.ts';
import { draftIdOfAnswer } from '../../../shared/sending/draftIds.ts';
import { isForwarded } from '../../composer/model/subjects.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import type { OpenThread } from '../mailboxState.ts';
import type { AutoMarkReadTarget } from '../triage/autoMarkRead.ts';
import type { WrittenLetters } from '../writtenLetters.ts';

export interface ConversationFacts {
  open: Pick<OpenThread, 'isByUser' | 'messageId'> | null;
  /** Oldest first; none until they are there. */
  messages: readonly ReaderMessageVM[];
  /** What came while somebody reads, out of their sight. */
  unseen: ReadonlySet<ReaderMessageVM>;
  selfAddresses: readonly string[];
  written: WrittenLetters;
  /** By its row in the list, which is known before the messages. */
  holdsDraft: boolean;
}

export type AnswerTarget =
  | { kind: 'letter'; message: ReaderMessageVM }
  /** There is nothing else. */
  | { kind: 'draft'; message: ReaderMessageVM }
  /** Pressed before its letters are there, a key waits for them. */
  | { kind: 'awaited' };

function answerTargetOf({ open, messages, unseen, selfAddresses }: ConversationFacts): AnswerTarget {
  const newest = messages.at(-1);
  if (!newest) return { kind: 'awaited' };
  const letters = messages.filter(({ isDraft }) => !isDraft);
  const seen = letters.filter((letter) => !unseen.has(letter));
  // Whoever looked for one message means that one. Nobody means those to whom they have forwarded one.
  const message =
    letters.find(({ messageId }) => messageId === open?.messageId) ??
    seen.findLast(({ subject = '', fromEmail }) => !isForwarded(subject) || !isOwnSender(fromEmail, selfAddresses)) ??
    seen.at(-1) ??
    letters.at(-1);
  return message ? { kind: 'letter', message } : { kind: 'draft', message: newest };
}

export interface ConversationStanding {
  target: AnswerTarget;
  /** The newest message, where that is one. */
  draft: ReaderMessageVM | undefined;
  /** The answer's own draft comes and goes by itself, and the buttons would move under the pointer. Its bar leads to it. */
  isDraftOffered: boolean;
  reading: Pick<AutoMarkReadTarget, 'readerBodyRendered' | 'userOpened'>;
}

export function standingOfConversation(facts: ConversationFacts): ConversationStanding {
  const { open, messages, unseen, written, holdsDraft } = facts;
  const newest = messages.at(-1);
  const draft = newest?.isDraft ? newest : undefined;
  // Whoever answers a letter has read it, also one that was open from the start, but none that comes meanwhile.
  const isAnswered = messages.some(({ messageId }) => written.answeredIds.includes(messageId));
  const newestLetter = messages.findLast(({ isDraft }) => !isDraft);
  const isBeingRead = !written.isCovering || newestLetter?.messageId === written.answeredId;
  // One that brought only files has an empty text.
  const hasText = messages.some(({ bodyHtml, bodyText }) => bodyHtml !== null || bodyText !== null);
  return {
    target: answerTargetOf(facts),
    draft,
    // A button that comes once they are read would move those beside it under the pointer.
    isDraftOffered: newest
      ? draft !== undefined && !isAnswered && draftIdOfAnswer(draft.messageIdHeader ?? null) === undefined
      : holdsDraft && written.answeredIds.length === 0,
    reading: {
      readerBodyRendered: isBeingRead && unseen.size === 0 && hasText,
      userOpened: open?.isByUser === true || isAnswered,
    },
  };
}
