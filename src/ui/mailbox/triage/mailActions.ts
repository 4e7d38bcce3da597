/** What can be done to conversations: each action once, so that no place calls it by another name or key. */
import type { IconName } from '../../graphics/names.ts';

export type MailActionId =
  | 'archive'
  | 'delete'
  | 'spam'
  | 'move'
  | 'label'
  | 'snooze'
  | 'star'
  | 'pin'
  | 'mark-read'
  | 'mark-unread';

export interface MailAction {
  text: string;
  icon: IconName;
  /** As `aria-keyshortcuts` writes them; the first is the one to show. */
  keys?: string;
}

export const MAIL_ACTIONS: Readonly<Record<MailActionId, MailAction>> = {
  archive: { text: 'Archive', icon: 'archive', keys: 'e' },
  delete: { text: 'Delete', icon: 'trash', keys: '# Delete Backspace' },
  spam: { text: 'Junk', icon: 'spam', keys: '!' },
  move: { text: 'Move', icon: 'move', keys: 'v' },
  label: { text: 'Label', icon: 'label', keys: 'l' },
  snooze: { text: 'Snooze', icon: 'snooze' },
  star: { text: 'Star', icon: 'star', keys: 's' },
  pin: { text: 'Pin', icon: 'pin' },
  'mark-read': { text: 'Mark read', icon: 'mark-read', keys: 'Shift+I' },
  'mark-unread': { text: 'Mark unread', icon: 'mark-unread', keys: 'Shift+U' },
};

export type ResponseId = 'reply' | 'reply-all' | 'forward';

/** For what lies in Drafts. */
export const EDIT_DRAFT: MailAction = { text: 'Edit draft', icon: 'edit' };

/** What can be written in answer to the open conversation. */
export const RESPONSES: Readonly<Record<ResponseId, MailAction & { keys: string }>> = {
  reply: { text: 'Reply', icon: 'reply', keys: 'r' },
  'reply-all': { text: 'Reply all', icon: 'reply-all', keys: 'a' },
  forward: { text: 'Forward', icon: 'forward', keys: 'f' },
};

export type KeyPress = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'>;

/** The action that a key stands for. With the extended keys off, only archiving has one. */
export function actionOfKey({ key, shiftKey, ...held }: KeyPress, hasExtendedKeys: boolean): MailActionId | undefined {
  if (held.metaKey || held.ctrlKey || held.altKey) return undefined;
  if (key === 'e') return 'archive';
  if (!hasExtendedKeys) return undefined;
  const pressed = shiftKey && /^[a-z]$/i.test(key) ? `Shift+${key.toUpperCase()}` : key;
  const found = Object.entries(MAIL_ACTIONS).find(([, { keys = '' }]) => keys.split(' ').includes(pressed));
  return found?.[0] as MailActionId | undefined;
}

const TYPING = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';
const DIALOG = 'dialog, [role="dialog"], [role="alertdialog"], [aria-modal="true"]';
/** The conversation that is still seen there is being left. */
const LEAVING = '.reading-pane[aria-busy="true"]';
const OVER_THE_MAIL = `${DIALOG}, [role="menu"], [data-over-mail], ${LEAVING}`;

export const isInDialog = (element: Element | null): boolean => !!element?.closest(DIALOG);

/** Neither a place where someone types, nor one that lies open over the mail. */
export const isWithinMail = (target: EventTarget | null): boolean =>
  !(target instanceof Element && target.closest(`${TYPING}, ${OVER_THE_MAIL}`));

/** Single keys are for the mail only. */
export function isKeyForMail(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return false;
  // With a letter open and the focus nowhere, they are words that somebody thinks to be writing.
  if (event.target === document.body && document.querySelector('.letter-sheet:not([hidden])')) return false;
  return isWithinMail(event.target);
}
