/** Junk and not junk, as the mail server itself notes them. */
import { move, removeLabel, type MailTask } from '../../../engine/tasks.ts';

export const JUNK_ROLE = 'spam';
export const NOT_JUNK_ROLE = 'inbox';

export const junkTask = (messageId: string): MailTask<'move'> => move(messageId, JUNK_ROLE);

/** In this order: with some providers the move alone leaves the flag, with others only the move leaves the junk folder. */
export const notJunkTasks = (messageId: string): [MailTask<'remove_label'>, MailTask<'move'>] => [
  removeLabel(messageId, JUNK_ROLE),
  move(messageId, NOT_JUNK_ROLE),
];
