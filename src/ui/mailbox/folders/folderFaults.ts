/** Says in the user's words why a folder could not be created, renamed or deleted. */
import { failureCause, type FailureKind, type RefusalCause } from '../../../engine/failures.ts';
import type { AccountFolderOverview } from './folderModel.ts';

export type FolderNoun = AccountFolderOverview['noun'];

/**
 * Counted in UTF-16 units after trimming: 200 letters between spaces pass, 201 don't, and most
 * emoji count as two or more.
 */
const LONGEST_NAME = 200;

/** What no server takes; the rest is for the engine to say. */
export function nameFault(name: string, noun: FolderNoun): string | undefined {
  // This comes first because trimming takes line breaks too: a lone line break is told as a
  // missing name, not as a control character.
  if (name.trim() === '') return `Give the ${noun} a name.`;
  // Tests the name as typed, not trimmed, so “Clients” with a line break at its end is refused
  // here.
  if (/\p{Cc}/u.test(name)) return 'A name can’t hold line breaks or other control characters.';
  if (name.trim().length > LONGEST_NAME) return `This name is too long: ${LONGEST_NAME} characters are the most.`;
  return undefined;
}

const STARTING = 'Mail is starting again on this computer: try again in a moment.';
const BUSY = 'The mail server is busy: try again in a moment.';
/**
 * A function, since the sentence needs the noun; the table holds it uncalled, and several causes
 * can share it.
 */
const UNCHANGEABLE = (noun: FolderNoun) => `The mail server lets you read this ${noun} but not change it.`;
const GONE = (noun: FolderNoun) => `This ${noun} is no longer on the mail server.`;

/**
 * Partial, so a cause may go without a sentence here; refusalText then falls back to its general
 * one.
 */
const SENTENCES: Partial<Record<RefusalCause | FailureKind, string | ((noun: FolderNoun) => string)>> = {
  folder_exists: (noun) => `A ${noun} with this name exists already.`,
  folder_name: (noun) => `This can’t be the name of a ${noun}: leave out signs such as “/”.`,
  long_name: 'The mail server finds this name too long.',
  holds_folders: (noun) => `This ${noun} holds others: delete those first.`,
  new_mail: (noun) => `New mail has just arrived in this ${noun}, so it was kept.`,
  imported_mail: (noun) => `This ${noun} holds imported mail and stays as it is.`,
  system_folder: 'The mailbox needs this folder, so it stays as it is.',
  no_permission: UNCHANGEABLE,
  read_only: UNCHANGEABLE,
  offline: 'This needs a connection to the mail server, and there is none right now.',
  lost_answer: 'The connection was lost. The list of folders shows whether this was done once it is back.',
  tls: 'This needs a safe connection to the mail server, and there is none right now.',
  auth_required: 'The mail server refuses the sign-in: check this mailbox in Accounts.',
  throttled: BUSY,
  busy: BUSY,
  full: 'The mailbox is full: delete some mail first.',
  not_found: GONE,
  folder_missing: GONE,
  no_engine: STARTING,
  unanswered: STARTING,
  not_written: 'This computer’s disk is full or can’t be written.',
};

/**
 * Turns the error into its cause and looks that up in the table. A folder_exists for a 'label'
 * gives “A label with this name exists already.”
 */
export function refusalText(error: string, noun: FolderNoun): string {
  const sentence = SENTENCES[failureCause(error)];
  if (!sentence) return 'The mail server didn’t do this. Nothing was changed.';
  return typeof sentence === 'string' ? sentence : sentence(noun);
}
