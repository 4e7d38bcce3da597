/** Carries out what the user chose in the application's menu. */
import type { MenuActionPayload } from '../../../bridge/menu.ts';
import { dispatchMenuIntent } from '../menuIntents.ts';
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
      toasts.info('No message is open.');
      return;
    case 'preferences':
      toasts.info('This version has no settings yet.');
      return;
    case 'keyboardShortcuts':
      toasts.info('This version has no keyboard shortcuts to list yet.');
  }
}

export function openComposer(): void {
  toasts.info('This version can’t write messages yet.');
}
