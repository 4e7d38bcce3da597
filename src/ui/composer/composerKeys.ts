/** Says what a key means for the open letter as a whole. Its fields, menus and the editor take theirs before. */
import type { Ending } from './composerSession.ts';
import type { Obstacle } from './letterStanding.ts';

export interface LetterKey {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  at: 'subject' | 'button_below' | 'elsewhere';
}

export type KeyMeaning =
  /** It can't leave yet, and says why. Otherwise the whole window knows the key. */
  | 'explain'
  /** The safe answer to what was asked. */
  | 'keep_editing'
  | 'close'
  | 'go_to_text'
  /** The key is a sign, and belongs in the text. */
  | 'write_on';

export function meaningOfKey(
  { key, ctrlKey, metaKey, at }: LetterKey,
  letter: { obstacle: Obstacle | null; ending: Ending['kind'] },
): KeyMeaning | null {
  const isCommand = ctrlKey || metaKey;
  if (key === 'Escape') return letter.ending === 'discard_asked' ? 'keep_editing' : 'close';
  if (key === 'Enter' && isCommand) return letter.obstacle && 'explain';
  if (key === 'Enter' && at === 'subject') return 'go_to_text';
  // A blank presses the button.
  if (at === 'button_below' && key.length === 1 && key !== ' ' && !isCommand) return 'write_on';
  return null;
}
