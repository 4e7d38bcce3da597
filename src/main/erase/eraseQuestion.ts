/** What the user is asked before all mail on this computer goes: it names what nobody could bring back. */
import type { MessageBoxOptions } from '../../runtime/desktop.ts';
import { type StoredSignIns } from '../accounts/mailAccounts.ts';

/** What exists nowhere else. */
export interface Losses {
  outbox: number;
  scheduled: number;
  /**
   * Messages brought in from files or elsewhere, as the engine counts them; 0 when it gives no
   * answer.
   */
  imported: number;
  changes: number;
  /**
   * Leaves out drafts that are open in a window, scheduled or in the Outbox, so that no letter is
   * named twice.
   */
  drafts: number;
}

/**
 * The order here is the order of the lines in the question.
 */
const KINDS: [kind: keyof Losses, one: string, several: string][] = [
  ['outbox', 'message in the Outbox', 'messages in the Outbox'],
  ['scheduled', 'message that was to be sent later', 'messages that were to be sent later'],
  ['imported', 'imported message', 'imported messages'],
  ['drafts', 'draft that your mail server has not got yet', 'drafts that your mail server has not got yet'],
  ['changes', 'change that your mail server has not got yet', 'changes that your mail server has not got yet'],
];

const CONNECTED = 'Your mailboxes stay connected, and their mail downloads again.';
const DISCONNECTED =
  'The stored sign-ins can’t be read now, so you may have to connect the mailboxes anew before their mail downloads again, and added calendars too.';
const SIGNED_OUT =
  'Your mailboxes stay connected, and their mail downloads again: that of mailboxes linked in Tavren once you have signed in there.';
const NONE = 'No mailbox is connected: mail downloads again once you connect one.';
const STAYS = 'Their settings and the contacts that you entered stay too.';
/**
 * Two paragraphs that take the place of `STAYS` when the store is locked, since the settings and
 * contacts it promises to keep cannot be saved then.
 */
const LOCKED = [
  'The mail on this computer can’t be opened now. So the settings of each mailbox and the contacts that you entered can’t be kept, and unsent letters that are not open, imported messages, messages that were to be sent later and changes that your mail server has not got yet are gone too.',
  'Nor will Tavren Mail know any more which drafts may have been sent already: look into Sent before you send one.',
];

/**
 * As a full record it needs a sentence for every state of the sign-ins, or it does not compile.
 */
const MAILBOXES: Record<StoredSignIns, string> = {
  readable: CONNECTED,
  unreadable: DISCONNECTED,
  signed_out: SIGNED_OUT,
  none: NONE,
};

/** `isLocked`: what the engine keeps can be neither counted nor saved. */
export function eraseQuestion(losses: Losses, isLocked: boolean, signIns: StoredSignIns): MessageBoxOptions {
  // Kinds with a count of 0 get no line. 1200 imported messages become "1,200 imported messages",
  // and 1 takes the singular. The fixed locale keeps the numbers in the style of the English text.
  const lines = KINDS.filter(([kind]) => losses[kind] > 0).map(
    ([kind, one, several]) => `• ${losses[kind].toLocaleString('en')} ${losses[kind] === 1 ? one : several}`,
  );
  // An empty array instead of an empty string, so that no blank paragraph ends the text.
  const lost = lines.length > 0 ? [['This exists nowhere else, and will be gone:', ...lines].join('\n')] : [];
  const mailboxes = MAILBOXES[signIns];
  // Without a mailbox "their settings" would refer to nothing.
  const stays = signIns === 'none' ? 'The contacts that you entered stay.' : STAYS;
  // The caller erases only on answer 1, so "Erase" must stay the second button. Both the default
  // and the cancel answer point to "Cancel".
  return {
    type: 'warning',
    title: 'Erase local mail data',
    message: 'Erase all mail data on this computer?',
    detail: [...(isLocked ? [mailboxes, ...LOCKED] : [`${mailboxes} ${stays}`]), ...lost].join('\n\n'),
    buttons: ['Cancel', 'Erase'],
    defaultId: 0,
    cancelId: 0,
  };
}
