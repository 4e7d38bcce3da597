/** The keys of the bulk bar, for as long as the focus is in it. */
import { commandKey } from '../../../shared/commandKey.ts';
import { actionOfKey, type KeyPress, type MailActionId } from './mailActions.ts';

/** What else the bar does: as `aria-keyshortcuts` writes the keys. */
export const BULK_ACTION_KEYSHORTCUTS = {
  'select-all-loaded': 'Control+A Meta+A',
  clear: 'Escape',
  'select-by-sender': 'Shift+S',
  'select-similar-domain': 'Shift+D',
  'select-similar-subject': 'Shift+T',
  'select-all-matches': 'Shift+A',
};

export type SelectionKeyAction = keyof typeof BULK_ACTION_KEYSHORTCUTS;
export type BulkKeyAction = MailActionId | SelectionKeyAction;

export interface BulkKeyPress {
  key: string;
  meta: boolean;
  ctrl: boolean;
  shift: boolean;
  alt: boolean;
}

const SELECTING = (
  ['select-by-sender', 'select-similar-domain', 'select-similar-subject', 'select-all-matches'] as const
)
  // By letter, because Caps Lock turns it round.
  .map((action) => [BULK_ACTION_KEYSHORTCUTS[action].replace('Shift+', '').toLowerCase(), action] as const);

/** The selection is active while something is selected or a bulk action is shown. */
export function resolveBulkKey(press: BulkKeyPress, selection: { active: boolean }): BulkKeyAction | null {
  const { key, meta, ctrl, shift, alt } = press;
  if (!selection.active || alt) return null;
  if (meta || ctrl) return key.toLowerCase() === 'a' && !shift ? 'select-all-loaded' : null;
  if (key === 'Escape') return 'clear';
  const selecting = shift && SELECTING.find(([letter]) => letter === key.toLowerCase());
  if (selecting) return selecting[1];
  return actionOfKey({ key, shiftKey: shift, metaKey: false, ctrlKey: false, altKey: false }, true) ?? null;
}

export type BulkKeyHandlers = Partial<Record<BulkKeyAction, (() => void) | undefined>>;

type BulkKeyEvent = KeyPress & {
  repeat?: boolean;
  preventDefault(): void;
  stopPropagation(): void;
};

/** Runs what the key stands for, if the bar offers it. Any other key goes on its way. */
export function dispatchBulkKey(
  event: BulkKeyEvent,
  selection: { active: boolean },
  handlers: BulkKeyHandlers,
): boolean {
  const { metaKey: meta, ctrlKey: ctrl, shiftKey: shift, altKey: alt } = event;
  const action = resolveBulkKey({ key: commandKey(event), meta, ctrl, shift, alt }, selection);
  const run = action && handlers[action];
  if (!run) return false;
  event.preventDefault();
  event.stopPropagation();
  if (!event.repeat) run();
  return true;
}
