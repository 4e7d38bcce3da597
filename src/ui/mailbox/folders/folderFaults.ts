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
  [
    /^offline|not running|timed? ?out/i,
    () => 'This needs a connection to the mail server, and there is none right now.',
  ],
  [/exists/i, (noun) => `A ${noun} with this name exists already.`],
  [/cannot be the name/i, (noun) => `This can’t be the name of a ${noun}: leave out signs such as “/”.`],
  [/too ?long|limit/i, () => 'The mail server finds this name too long.'],
  [/holds other folders/i, (noun) => `This ${noun} holds others: delete those first.`],
  [/new mail has arrived/i, (noun) => `New mail has just arrived in this ${noun}, so it was kept.`],
  [/not_found|no such|nonexistent/i, (noun) => `This ${noun} is no longer on the mail server.`],
  [/imported mail/i, (noun) => `This ${noun} holds imported mail and stays as it is.`],
  [/noperm|permission|denied|read-?only/i, () => 'This mailbox can be read but not changed.'],
];

export function refusalText(error: string, noun: FolderNoun): string {
  const known = REFUSALS.find(([sign]) => sign.test(error));
  return known ? known[1](noun) : 'The mail server didn’t do this. Nothing was changed.';
}
