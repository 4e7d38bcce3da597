/** Why a file could not be fetched, opened or written, in words. The codes may carry addresses and paths, which stay out. */
import { failureKind, type FailureKind } from '../engine/failures.ts';
import { MAX_FILE_BYTES } from '../engine/frames.ts';
import { STILL_ON_ITS_WAY } from '../engine/notices.ts';

/** By what the engine says, or else by codes of this program and the system's words. The first that fits tells it. */
const CAUSES: readonly (readonly [sign: FailureKind | RegExp, cause: string, advice?: string])[] = [
  // Of mailboxes that are read in the cloud
  [/^(?:no_jwt|http_401)$/, 'it needs a sign-in to Tavren, whose cloud alone has it'],
  [/^(?:network\b|http_\d+$|bad_response$)/, 'the Tavren cloud can’t hand it out right now', 'Try again in a moment.'],
  [/^(?:unsafe_url|blocked_redirect|too_many_redirects)$/, 'the Tavren cloud names no safe place to fetch it from'],
  [/^(?:account_unresolved|not_platform_account)$/, 'its mailbox is no longer linked in the Tavren cloud'],
  [/_platform$/, 'this message lies in the cloud, which hands out its text and files alone'],
  ['offline', 'the mail server can’t be reached, and only it has this'],
  ['tls', 'the mail server can’t be reached safely, and only it has this'],
  ['auth_required', 'the mail server refuses the sign-in'],
  ['throttled', 'the mail server is busy', 'Try again in a moment.'],
  ['busy', 'the mail server is busy', 'Try again in a moment.'],
  ['not_found', 'the mail server no longer has it'],
  ['refused', 'the mail server refused it'],
  ['no_engine', 'the mail engine is not running'],
  ['unanswered', 'the mail engine took too long', 'Try again in a moment.'],
  ['unfinished', 'this takes longer than usual', 'Try again in a moment.'],
  ['not_written', 'this computer’s disk is full or can’t be written'],
  [/^disk_full|ENOSPC|EDQUOT|no space left/i, 'the disk is full'],
  [/^no_permission|EACCES|EPERM|EROFS/, 'you may not write there', 'Choose another folder.'],
  [/^own_file/, 'this program keeps your mail or settings in that file', 'Choose another name.'],
  [/^not_a_file/, 'what lies there is no file that can be replaced', 'Choose another name.'],
  [
    /^(?:write|chmod|pdf)_failed|\bE[A-Z]{3,}:/,
    'the file couldn’t be written',
    'Check that the disk has room and that you may write there.',
  ],
  [/^quarantine_failed/, 'the file couldn’t be marked as coming from the internet, so it was not kept'],
  [/^open_failed/, 'no program on this computer could open it'],
  [/^no_printer/, 'no printer is set up on this computer'],
  [/^print_failed/, 'the printer didn’t take it'],
  [/^too_long/, 'it has too many pages to be printed'],
  [/^dialog_failed/, 'the system’s dialog couldn’t be shown'],
  [/^(?:account|folder)_not_found/, 'the mailbox or folder is no longer there'],
  [/^not_owned/, 'its mailbox is no longer connected'],
  [/^too_large_together/, 'together they are too large'],
  [/^too_large/, 'it is too large to be fetched from here'],
  [new RegExp(`^${STILL_ON_ITS_WAY}`), 'it is still on its way from the mail server', 'Try again in a moment.'],
  [/^(?:no_engine|not_live|engine[_ ])/, 'the mail engine is not running'],
];

function causeOf(reason: string) {
  const kind = failureKind(reason);
  return CAUSES.find(([sign]) => (typeof sign === 'string' ? sign === kind : sign.test(reason)));
}

/** For the middle of a sentence. Undefined for a code that would tell a user nothing. */
export const fileFailureCause = (reason: string): string | undefined => causeOf(reason)?.[1];

/** As sentences, with what can be done about it. */
export function fileFailureText(reason: string): string | undefined {
  const [, cause, advice] = causeOf(reason) ?? [];
  return cause && [`${cause[0]!.toUpperCase()}${cause.slice(1)}.`, advice].filter(Boolean).join(' ');
}

/** For a file that nobody needs to ask for: it would be refused. */
export const sizeRefusal = (sizeBytes: number): string | undefined =>
  sizeBytes > MAX_FILE_BYTES ? 'Too large to be fetched from here' : undefined;
