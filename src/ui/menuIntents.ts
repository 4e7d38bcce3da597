/** Carries a command of the application menu to the open message, which listens while it is shown. */

export type MenuIntent = 'markAsRead' | 'print' | 'reply' | 'replyAll' | 'forward';

export const MENU_INTENT_EVENT = 'tavren:menu-intent';

export function dispatchMenuIntent(intent: MenuIntent): void {
  document.dispatchEvent(new CustomEvent<MenuIntent>(MENU_INTENT_EVENT, { detail: intent }));
}
