/** What the user reads when the Tavren cloud did not send a letter. */
import { attachmentsRejectedNames, isAttachmentsRejectedReason } from '../../../shared/compose/attachmentBudget.ts';
import { POST_TRANSPORT_UNCERTAIN_MESSAGE } from './sendGate.ts';

/**
 * Matched on the whole reason. A reason with something after a colon, such as
 * 'network:fetch_failed', finds no entry here and falls through to the prefix tests in
 * platformSendHint.
 */
const HINTS: Partial<Record<string, string>> = {
  send_disabled: 'Sending isn’t enabled for Tavren-connected accounts yet.',
  forbidden: 'This account can’t send yet — reconnect it in Settings to grant send permission.',
  conflict: 'This message is already being sent.',
  account_not_found: 'That account is no longer connected.',
  no_recipients: 'Add at least one valid recipient.',
  not_platform_account: 'This isn’t a Tavren-connected account.',
  confirm_token_missing: 'The server didn’t return a confirmation — please try again.',
  no_jwt: 'You’re signed out of Tavren — sign in and try again.',
};

export function platformSendHint(reason: string): string {
  // The own-key test matters because a plain object inherits names: a reason of 'constructor'
  // would otherwise find a function and return it as the text.
  const hint = Object.hasOwn(HINTS, reason) && HINTS[reason];
  if (hint) return hint;
  if (isAttachmentsRejectedReason(reason)) {
    // The names may be missing from the reason; then the text speaks of one unnamed attachment and
    // leaves no empty list.
    const names = attachmentsRejectedNames(reason);
    return names.length > 0
      ? `Not sent — these files couldn’t be attached: ${names.join(', ')}. Remove them and send again.`
      : 'Not sent — an attachment couldn’t be carried. Remove it and send again.';
  }
  if (reason.startsWith('gate:')) return 'That confirmation expired — review and send again.';
  // Compared without a colon, so the bare reason matches as well as a longer one. It must come
  // before the general answer, which invites the user to try again.
  if (reason.startsWith('post_transport_uncertain')) return POST_TRANSPORT_UNCERTAIN_MESSAGE;
  if (reason.startsWith('network:')) return 'Couldn’t reach Tavren — check your connection and try again.';
  return 'Send failed. Please try again.';
}

/** Why a letter was not put on the schedule. Only what is certain is claimed: another send of it may be under way, or over. */
export function scheduleRefusalMessage(reason: string, error?: string): string {
  // A lost answer is the case where the letter may be on the schedule after all, so its text
  // doesn't deny it. An empty error counts as no reason given.
  switch (reason) {
    case 'engine_unavailable':
      return 'The mail engine was not running, so the message was not scheduled and nothing was sent.';
    case 'engine_refused':
      return `The message was not scheduled. The mail engine says: ${error || 'it gave no reason'}`;
    case 'send_in_progress':
      return 'This message is being sent already, so it was not scheduled.';
    case 'outcome_unknown':
      return 'The mail engine’s answer was lost. Look at Outbox › Scheduled before you schedule this message again.';
    default:
      return 'The message was not scheduled. Review it and try again.';
  }
}
