/** Keyboard shortcuts as menus name them, for example "CmdOrCtrl+N" or "Shift+CmdOrCtrl+U". */
import { commandKey } from '../../shared/commandKey.ts';
import type { KeyPress } from './menuView.ts';

interface Accelerator {
  ctrl: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
  /** In lower case, as `KeyboardEvent.key` names it. */
  key: string;
}

/**
 * Names that menus spell differently from the key events; a key missing here stands for itself in
 * lower case. "plus" has to be a word because the sign itself separates the parts.
 */
const KEYS: Record<string, string> = {
  plus: '+',
  space: ' ',
  esc: 'escape',
  return: 'enter',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
  del: 'delete',
};

export function parseAccelerator(text: string, platform: NodeJS.Platform): Accelerator | undefined {
  const parts = text.split('+').map((part) => part.trim().toLowerCase());
  const last = parts.pop();
  // An empty text, or one that ends in the separator as "Ctrl++" does, leaves an empty last part
  // and so no key.
  if (!last) return undefined;
  const wanted: Accelerator = { ctrl: false, meta: false, alt: false, shift: false, key: KEYS[last] ?? last };
  for (const part of parts) {
    if (['cmdorctrl', 'commandorcontrol'].includes(part)) wanted[platform === 'darwin' ? 'meta' : 'ctrl'] = true;
    else if (['ctrl', 'control'].includes(part)) wanted.ctrl = true;
    else if (['cmd', 'command', 'meta', 'super'].includes(part)) wanted.meta = true;
    else if (['alt', 'option'].includes(part)) wanted.alt = true;
    else if (part === 'shift') wanted.shift = true;
    else return undefined;
  }
  return wanted;
}

export function matches(press: KeyPress, wanted: Accelerator): boolean {
  const { ctrl, meta, alt, shift, key } = wanted;
  // Modifiers must agree exactly, held or not: Ctrl+Shift+N does not set off "Ctrl+N".
  if (press.ctrl !== ctrl || press.meta !== meta || press.alt !== alt || press.shift !== shift) return false;
  return commandKey(press).toLowerCase() === key;
}

/** As the user reads it beside a menu item. */
export function formatAccelerator(text: string, platform: NodeJS.Platform): string {
  const wanted = parseAccelerator(text, platform);
  if (!wanted) return '';
  const { ctrl, meta, alt, shift } = wanted;
  // For example "arrowup" becomes "Up" and "n" becomes "N"; a space would be invisible and gets
  // its name.
  const key =
    wanted.key === ' ' ? 'Space' : wanted.key.replace(/^arrow/, '').replace(/^./, (first) => first.toUpperCase());
  const isMac = platform === 'darwin';
  // Modifiers that are not wanted stand here as false and drop out before joining.
  // "Shift+CmdOrCtrl+U" gives "⇧⌘U" on a Mac and "Ctrl+Shift+U" elsewhere.
  const names = isMac
    ? [ctrl && '⌃', alt && '⌥', shift && '⇧', meta && '⌘', key]
    : [ctrl && 'Ctrl', meta && 'Win', alt && 'Alt', shift && 'Shift', key];
  return names.filter(Boolean).join(isMac ? '' : '+');
}
