/** Where the mail window's own keys lead in its mail. */
import type { AccountId } from '../../engine/accounts.ts';
import { goToNextBar } from '../composer/letterBars.ts';
import { chooseList, focusList, pressInList } from './listFocus.ts';
import type { Mailbox } from './mailbox.ts';
import { shortcutsSheet } from './triage/KeyboardShortcuts.tsx';
import type { MailboxKeys } from './useMailboxKeys.ts';

export interface MailInScope {
  accountIds: AccountId[];
  dataAccountId: AccountId | null;
}

/**
 * Writing and searching are left out of the type, so the caller has to supply those two keys
 * itself.
 */
export function keysOfMail(
  mailbox: Mailbox,
  { accountIds, dataAccountId }: MailInScope,
): Omit<MailboxKeys, 'onCompose' | 'onSearch'> {
  const { state } = mailbox;
  return {
    // Null stands for no chosen folder, which is the Inbox of the mailboxes in scope.
    onGoToInbox: () => chooseList(mailbox, () => state.select(null)),
    onGoToStarred() {
      const view = { key: 'view::starred', view: 'starred', label: 'Starred' } as const;
      chooseList(mailbox, () => state.selectView({ ...view, accountIds }, dataAccountId));
    },
    onShowShortcuts: () => shortcutsSheet.set(true),
    onUndo: mailbox.triage.undoLast,
    onFoldedLetters: goToNextBar,
    onBackToList() {
      // The conversation is closed first, and only then does the list take the focus.
      mailbox.close();
      focusList();
    },
    // Looked up at each call, so a key pressed after a conversation was closed finds it closed.
    isReading: () => state.snapshot().open !== null,
    onListKey: (event) => pressInList(mailbox, event),
  };
}
