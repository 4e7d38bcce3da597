/** What is said when a change to mail was not made. The server's own words are there for whoever asks for them. */
import { failureCause, plainWords, type FailureKind, type RefusalCause } from '../../../engine/failures.ts';
import { toasts, type ToastInput } from '../../toast/toasts.ts';
import { countText, partialThreadFailureMessage } from './bulkActions.ts';
import { isUnanswered } from './messageTasks.ts';

export const READ_ONLY = 'Read-only — connected via Tavren. Add it as a native account to change mail from here.';

const NO_CHANGES = 'This mailbox is read-only';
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

const UNCERTAIN = 'The mail engine didn’t answer. The list shows how your mail stands.';

export function threadFailureMessage(verb: string, failed: number, total: number, error: string): string {
  if (isUnanswered(error)) return UNCERTAIN;
  const cause = KNOWN_CAUSES[failureCause(error)];
  // Of a part that went through nobody may say "nothing".
  if (cause && failed === total) return `${cause}, so nothing was ${verb}.`;
  return partialThreadFailureMessage(verb, failed, total);
}

export function bulkFailureMessage(verb: string, failed: number, total: number, error: string): string {
  if (isUnanswered(error)) return UNCERTAIN;
  if (total === 1) return `The conversation wasn't ${verb}.`;
  if (failed >= total) return `None of the ${countText(total)} conversations were ${verb}.`;
  return `${countText(failed)} of ${countText(total)} conversations weren't ${verb}.`;
}

/** Whoever presses a key ten times is told once why nothing happens. */
export function sayOnce(message: string, more: Pick<ToastInput, 'variant' | 'action'> = {}): void {
  for (const shown of toasts.snapshot()) if (shown.message === message) toasts.dismiss(shown.id);
  toasts.show({ message, ...more });
}

export function sayRefusal(message: string, error: string): void {
  const details = plainWords(error);
  sayOnce(message, {
    variant: 'danger',
    ...(details && { action: { label: 'Details', run: () => void toasts.info(details, { durationMs: Infinity }) } }),
  });
}
