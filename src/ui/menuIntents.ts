/** Carries a command of the application menu to the open message, which listens while it is shown. */

export type MenuIntent = 'markAsRead' | 'print' | 'reply' | 'replyAll' | 'forward';

export const MENU_INTENT_EVENT = 'tavren:menu-intent';

/** Whoever carries it out prevents the event's default. Answers whether anybody has. */
export const dispatchMenuIntent = (intent: MenuIntent): boolean =>
  !document.dispatchEvent(new CustomEvent<MenuIntent>(MENU_INTENT_EVENT, { detail: intent, cancelable: true }));
