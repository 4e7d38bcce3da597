/**
 * Between the wish for a letter and its cursor pass some moments, in which somebody types already. Their words arrive in the
 * letter, or nowhere when it has to wait. On the mail behind it they would archive and delete.
 */

/** Whoever has paused has seen that there is no letter. */
const PAUSE_MS = 1500;
/** A letter that takes longer than this comes at another time, or not at all. */
const LONGEST_WAIT_MS = 10_000;

const FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="dialog"]';

export type TypedAhead = ReturnType<typeof createTypedAhead>;

export function createTypedAhead() {
  let state: 'off' | 'awaited' | 'refused' = 'off';
  let words = '';
  /** Another letter that gets the cursor meanwhile was not meant. */
  let isThere = false;
  /** The last key of a letter: whoever pressed it waits for the review. */
  let review: KeyboardEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function turn(next: typeof state, forMs: number): void {
    state = next;
    isThere = false;
    clearTimeout(timer);
    if (next !== 'awaited') [words, review] = ['', undefined];
    if (next === 'off') {
      window.removeEventListener('keydown', take, true);
      window.removeEventListener('pointerdown', goElsewhere, true);
    } else {
      // Before all that act on keys. Added twice it stays one.
      window.addEventListener('keydown', take, true);
      window.addEventListener('pointerdown', goElsewhere, true);
      // Whoever still types when nobody waits any more does not mean the mail either.
      timer = next === 'awaited' ? setTimeout(turn, forMs, 'refused', PAUSE_MS) : setTimeout(turn, forMs, 'off', 0);
    }
  }

  /** The next keys are for what was clicked. */
  const goElsewhere = () => turn('off', 0);

  function take(event: KeyboardEvent): void {
    const { key, target } = event;
    const isReview = key === 'Enter' && (event.ctrlKey || event.metaKey);
    if (isReview && state === 'awaited') review = event;
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // They went on somewhere else.
    if (target instanceof Element && target.closest(FIELD)) return turn('off', 0);
    event.preventDefault();
    event.stopImmediatePropagation();
    if (key === 'Escape') return turn('off', 0);
    if (state === 'refused') return turn('refused', PAUSE_MS);
    if (key === 'Backspace') words = words.slice(0, -1);
    else if (key === 'Enter') words += '\n';
    else if (key.length === 1) words += key;
  }

  return {
    /** A letter was asked for: from now on the keys are its own. */
    await: (): void => turn('awaited', LONGEST_WAIT_MS),
    /** It does not come, or not now. */
    refuse: (): void => {
      if (state !== 'off') turn('refused', PAUSE_MS);
    },
    /** What the keys were meant for has gone by itself. What follows until a pause is meant for it still. */
    interrupt: (): void => turn('refused', PAUSE_MS),
    /** The letter is open, and gets the cursor next. */
    arrive: (): void => void (isThere = true),
    /** The cursor stands in a letter. */
    deliver(): void {
      if (!isThere) return;
      const typed = words;
      const pressed = review;
      turn('off', 0);
      // An editor that takes the focus at this moment looks at its text only afterwards, and would never learn of these words.
      queueMicrotask(() => write(typed, pressed));
    },
  };
}

function write(typed: string, review: KeyboardEvent | undefined): void {
  for (const [index, line] of typed.split('\n').entries()) {
    if (index > 0) document.execCommand('insertParagraph');
    if (line) document.execCommand('insertText', false, line);
  }
  if (!review) return;
  const { key, ctrlKey, metaKey } = review;
  const again = new KeyboardEvent('keydown', { key, ctrlKey, metaKey, bubbles: true, cancelable: true });
  // The letter learns of its words a moment after they were written.
  setTimeout(() => document.activeElement?.dispatchEvent(again));
}

export const typedAhead = createTypedAhead();
