/** Carries out what the user chose in the application's menu. */
import type { MenuActionPayload } from '../../../bridge/menu.ts';
import { commandKey } from '../../shared/commandKey.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { dispatchMenuIntent } from '../menuIntents.ts';
import { shortcutsSheet } from '../mailbox/triage/KeyboardShortcuts.tsx';
import { isMeantForMail } from '../mailbox/triage/mailActions.ts';
import { rendererPlatform } from '../modifierKey.ts';
import { settingsPlace } from '../settings/settingsPlace.ts';

/** The menu's keys that begin a letter, as they are pressed together with Cmd or Ctrl. */
const NEW_LETTER = 'n';
const ANSWERS: ReadonlySet<string> = new Set(['r', 'Shift+r', 'Shift+f']);

/** The menu lies in another process. What is typed until it has answered is for the letter already, and not for the mail. */
export function awaitLettersOfMenu(): () => void {
  const listen = (event: KeyboardEvent) => {
    const { shiftKey, ctrlKey, metaKey, altKey } = event;
    const [isHeld, isOther] = rendererPlatform() === 'darwin' ? [metaKey, ctrlKey] : [ctrlKey, metaKey];
    const pressed = (shiftKey ? 'Shift+' : '') + commandKey(event).toLowerCase();
    const beginsLetter = pressed === NEW_LETTER || (ANSWERS.has(pressed) && isMeantForMail(null));
    if (isHeld && !isOther && !altKey && beginsLetter) typedAhead.await();
  };
  window.addEventListener('keydown', listen);
  return () => window.removeEventListener('keydown', listen);
}

export function carryOutMenuAction({ action }: MenuActionPayload): void {
  switch (action) {
    case 'markAsRead':
    case 'print':
    case 'reply':
    case 'replyAll':
    case 'forward':
      if (!dispatchMenuIntent(action)) typedAhead.refuse();
      return;
    case 'preferences':
      settingsPlace.open();
      return;
    case 'keyboardShortcuts':
      shortcutsSheet.set(true);
  }
}
