/** Says in the user's words why a folder could not be created, renamed or deleted. */
import type { AccountFolderOverview } from './folderModel.ts';

export type FolderNoun = AccountFolderOverview['noun'];

const LONGEST_NAME = 200;

/** What no server takes; the rest is for the engine to say. */
export function nameFault(name: string, noun: FolderNoun): string | undefined {
  if (name.trim() === '') return `Give the ${noun} a name.`;
  if (/\p{Cc}/u.test(name)) return 'A name can’t hold line breaks or other control characters.';
  if (name.trim().length > LONGEST_NAME) return `This name is too long: ${LONGEST_NAME} characters are the most.`;
  return undefined;
}

const REFUSALS: [sign: RegExp, sentence: (noun: FolderNoun) => string][] = [
  [/^offline/, () => 'This needs a connection to the mail server, and there is none right now.'],
  [/^temporarily unavailable/, () => 'The mail server is busy: try again in a moment.'],
  [/^dispatch_failed|no live engine/, () => 'Mail is starting again on this computer: try again in a moment.'],
  [/exists/i, (noun) => `A ${noun} with this name exists already.`],
  [/cannot be the name/, (noun) => `This can’t be the name of a ${noun}: leave out signs such as “/”.`],
  [/too long/i, () => 'The mail server finds this name too long.'],
  [/holds other folders/, (noun) => `This ${noun} holds others: delete those first.`],
  [/new mail has arrived/, (noun) => `New mail has just arrived in this ${noun}, so it was kept.`],
  [/^not_found/, (noun) => `This ${noun} is no longer on the mail server.`],
  [/imported mail/, (noun) => `This ${noun} holds imported mail and stays as it is.`],
  [/system folder/, () => 'The mailbox needs this folder, so it stays as it is.'],
  [/mailbox is full/, () => 'The mailbox is full: delete some mail first.'],
  [/no permission|read-only/, (noun) => `The mail server lets you read this ${noun} but not change it.`],
];

export function refusalText(error: string, noun: FolderNoun): string {
  const known = REFUSALS.find(([sign]) => sign.test(error));
  return known ? known[1](noun) : 'The mail server didn’t do this. Nothing was changed.';
}
