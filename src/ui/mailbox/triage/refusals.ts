/** What is said when a change to mail was not made. The server's own words are there for whoever asks for them. */
import { failureCause, plainWords, type FailureKind, type RefusalCause } from '../../../engine/failures.ts';
import { toasts, type ToastInput } from '../../toast/toasts.ts';
import { countText, partialThreadFailureMessage } from './bulkActions.ts';
import { CLOUD_FELL_SILENT, CLOUD_STAYS_SILENT, isCloudSilence } from './cloudTriage.ts';
import { isUnanswered } from './messageTasks.ts';

export const READ_ONLY = 'Read-only — connected via Tavren. Add it as a native account to change mail from here.';
export const ALL_THAT_CLOUD_DOES =
  'In a mailbox that is connected via Tavren, mail can only be archived, starred and marked.';
export const NO_WAY_BACK = 'In a mailbox that is connected via Tavren, archiving can’t be undone from here.';

const NO_CHANGES = 'This folder is read-only';
const UNREACHED = 'The mail server can’t be reached';
const BUSY = 'The mail server is busy';

/** Causes that a person can do something with. */
const KNOWN_CAUSES: Partial<Record<RefusalCause | FailureKind, string>> = {
  label: "Gmail didn't accept the label",
  read_only: NO_CHANGES,
  no_permission: NO_CHANGES,
  folder_missing: 'This folder isn’t on the mail server',
  not_found: 'This mail is no longer on the mail server',
  scheduled: 'This message is scheduled to be sent, which only the Outbox can cancel',
  imported_mail: 'Imported mail stays on this computer',
  offline: UNREACHED,
  tls: UNREACHED,
  auth_required: 'The mail server refuses the sign-in',
  throttled: BUSY,
  busy: BUSY,
  full: 'The mailbox is full',
  no_engine: 'The mail engine isn’t running',
  not_written: 'This computer’s disk is full or can’t be written',
};

/** The Tavren cloud gives codes alone. */
const CLOUD_CAUSES: readonly (readonly [RegExp, string])[] = [
  [/^network\b/, 'The Tavren cloud can’t be reached'],
  [/^(?:no_jwt|unauthorized|http_401)$/, 'Tavren needs you to sign in'],
  [/^(?:triage_not_advertised|forbidden|http_403)$/, 'Tavren may not change the mail of this mailbox'],
  [/^(?:triage_disabled|bad_response|http_(?:429|5\d\d))$/, 'The Tavren cloud can’t do this at the moment'],
  [/^(?:(?:message_)?not_found|no_external_id|http_404)$/, 'Tavren no longer finds this mail'],
  [/^(?:account_unresolved|not_owned)$/, 'This mailbox is no longer linked in Tavren'],
];

/**
 * The first pattern that fits wins. All but `network` must match the whole code, so "http_503"
 * gives "can’t do this at the moment", while "network" may be followed by more text after a word
 * boundary.
 */
const cloudCauseOf = (error: string): string | undefined => CLOUD_CAUSES.find(([code]) => code.test(error))?.[1];
/**
 * Cloud codes are tried first. Only an error that fits none of them is sorted by `failureCause`,
 * and a cause without a text here gives undefined.
 */
const causeOf = (error: string): string | undefined => cloudCauseOf(error) ?? KNOWN_CAUSES[failureCause(error)];

/**
 * Answers only when the outcome is unknown. Both message builders ask this first, because an
 * unanswered change may still have been made and must not be reported as refused.
 */
const uncertaintyOf = (error: string): string | undefined => {
  if (error === CLOUD_STAYS_SILENT)
    return 'The Tavren cloud can’t be reached. Once it is back, the list shows what became of this.';
  const who = isUnanswered(error) ? 'mail engine' : error === CLOUD_FELL_SILENT && 'Tavren cloud';
  return who ? `The ${who} didn’t answer. The list shows how your mail stands.` : undefined;
};

/**
 * Counts parts of one conversation. With a known cause and 3 of 3 failed, "http_404" reads "Tavren
 * no longer finds this mail, so nothing was archived." With 1 of 3 failed, the cause is left out
 * and the partial message is used.
 */
export function threadFailureMessage(verb: string, failed: number, total: number, error: string): string {
  const uncertainty = uncertaintyOf(error);
  if (uncertainty) return uncertainty;
  const cause = causeOf(error);
  // Of a part that went through nobody may say "nothing".
  if (cause && failed === total) return `${cause}, so nothing was ${verb}.`;
  return partialThreadFailureMessage(verb, failed, total);
}

/**
 * Counts conversations, and uses the error only to detect an unknown outcome. The cause is left
 * for the details in `sayRefusal`.
 */
export function bulkFailureMessage(verb: string, failed: number, total: number, error: string): string {
  const uncertainty = uncertaintyOf(error);
  if (uncertainty) return uncertainty;
  // Must come before the comparison below, which would otherwise speak of "None of the 1
  // conversations".
  if (total === 1) return `The conversation wasn't ${verb}.`;
  if (failed >= total) return `None of the ${countText(total)} conversations were ${verb}.`;
  return `${countText(failed)} of ${countText(total)} conversations weren't ${verb}.`;
}

/** Whoever presses a key ten times is told once why nothing happens. */
export function sayOnce(message: string, more: Pick<ToastInput, 'variant' | 'action'> = {}): void {
  // Equality of the text alone decides, so a repeat replaces the older toast together with its
  // variant and action.
  for (const shown of toasts.snapshot()) if (shown.message === message) toasts.dismiss(shown.id);
  toasts.show({ message, ...more });
}

export function sayRefusal(message: string, error: string): void {
  const cloudCause = cloudCauseOf(error);
  const words = isCloudSilence(error) ? '' : plainWords(error);
  // False when the message already opens with the cloud cause, as a full failure from
  // `threadFailureMessage` does. A bulk message doesn't name it, so there the button reveals it.
  const details = cloudCause ? !message.startsWith(cloudCause) && `${cloudCause}.` : words;
  // False or empty details spread to nothing, which leaves the toast without a button. Opened
  // details stay until dismissed.
  sayOnce(message, {
    variant: 'danger',
    ...(details && { action: { label: 'Details', run: () => void toasts.info(details, { durationMs: Infinity }) } }),
  });
}
