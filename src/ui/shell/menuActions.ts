/** Carries out what the user chose in the application's menu. */
import type { MenuActionPayload } from '../../../bridge/menu.ts';
import { dispatchMenuIntent } from '../menuIntents.ts';
import { shortcutsSheet } from '../mailbox/triage/KeyboardShortcuts.tsx';
import { settingsPlace } from '../settings/settingsPlace.ts';

export function carryOutMenuAction({ action }: MenuActionPayload): void {
  switch (action) {
    case 'markAsRead':
    case 'print':
    case 'reply':
    case 'replyAll':
    case 'forward':
      dispatchMenuIntent(action);
      return;
    case 'preferences':
      settingsPlace.open();
      return;
    case 'keyboardShortcuts':
      shortcutsSheet.set(true);
  }
}
