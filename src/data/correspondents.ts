/** With whom a conversation is. */
import { mailboxAddressOf } from '../engine/accounts.ts';
import type { EmailAddress, ThreadHeader } from '../engine/mail.ts';

type Conversation = Pick<ThreadHeader, 'account_id' | 'participants'>;

/** Everyone but the mailbox's owner, who takes part in all of it. */
export function othersOf({ account_id, participants }: Conversation): EmailAddress[] {
  const own = mailboxAddressOf(account_id);
  return participants.filter(({ email }) => email.trim().toLowerCase() !== own);
}

/** For whoever would write to them: the owner of a mailbox in the cloud stands there under its id. */
export const addresseesOf = ({ account_id, participants }: Conversation): EmailAddress[] =>
  participants.filter(({ email }) => email !== account_id);

/** Whoever wrote, or whom the mailbox's owner has written to while nobody else has: a draft, mail without an answer. */
export function correspondentsOf(conversation: Conversation): { people: EmailAddress[]; isToThem: boolean } {
  const [lead] = conversation.participants;
  const others = othersOf(conversation);
  const isToThem = lead !== undefined && others.length > 0 && others[0] !== lead;
  return { people: isToThem ? others : conversation.participants.slice(0, 1), isToThem };
}
