/** Carries out what the user chose in the application's menu. */
import type { MenuActionPayload } from '../../../bridge/menu.ts';
import { dispatchMenuIntent } from '../menuIntents.ts';
import { shortcutsSheet } from '../mailbox/triage/KeyboardShortcuts.tsx';
import { settingsPlace } from '../settings/SettingsOverlay.tsx';
import { toasts } from '../toast/toasts.ts';

export function carryOutMenuAction({ action }: MenuActionPayload): void {
  switch (action) {
    case 'markAsRead':
    case 'print':
      dispatchMenuIntent(action);
      return;
    case 'reply':
    case 'replyAll':
    case 'forward':
      openComposer();
      return;
    case 'preferences':
      settingsPlace.open();
      return;
    case 'keyboardShortcuts':
      shortcutsSheet.set(true);
  }
}

export function openComposer(): void {
  toasts.info('This version can’t write messages yet.');
}
