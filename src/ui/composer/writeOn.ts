/**
 * Whoever clicks into the conversation beside their letter, to open a file or to copy a word, looks something up. What they
 * type then goes on in the letter, and acts on no mail.
 */
import { isWriting, moveFocus } from '../focus.ts';

const SHEET = '.letter-sheet:not([hidden])';
const BESIDE = '.reading-pane';
/** Whoever leaves by key wants to be there. */
const LEAVING: ReadonlySet<string> = new Set(['Tab', 'Escape']);

export function followWriter(page: Document): () => void {
  let left: { field: HTMLElement; caret: Range | undefined } | undefined;
  let isByKey = false;
  const noteLeft = ({ target }: FocusEvent) => {
    const field = target as HTMLElement;
    if (isByKey || !field.closest(SHEET) || !field.matches('textarea, [contenteditable="true"]')) return;
    const selection = page.getSelection();
    left = { field, caret: selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined };
  };
  const notePlace = ({ target }: FocusEvent) => {
    if (!(target as Element).closest(BESIDE)) left = undefined;
  };
  const write = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    const isSign = key.length === 1 && !ctrlKey && !metaKey && !altKey;
    isByKey = !isSign && (LEAVING.has(key) || ctrlKey || metaKey || altKey);
    const place = left;
    if (!isSign || !place?.field.isConnected || !place.field.closest(SHEET) || isWriting()) return;
    const at = target as Element;
    if (at !== page.body && !at.closest(BESIDE)) return;
    // The space bar reads on, but presses no button for whoever writes.
    if (key === ' ' && !at.closest('button')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    moveFocus(place.field);
    const { caret } = place;
    if (caret && place.field.contains(caret.startContainer)) {
      page.getSelection()?.removeAllRanges();
      page.getSelection()?.addRange(caret);
    }
    // An editor that takes the focus at this moment looks at its text only afterwards.
    queueMicrotask(() => page.execCommand('insertText', false, key));
  };
  const goByPointer = () => void (isByKey = false);
  page.addEventListener('focusout', noteLeft, true);
  page.addEventListener('focusin', notePlace, true);
  page.addEventListener('pointerdown', goByPointer, true);
  page.addEventListener('keydown', write, true);
  return () => {
    page.removeEventListener('focusout', noteLeft, true);
    page.removeEventListener('focusin', notePlace, true);
    page.removeEventListener('pointerdown', goByPointer, true);
    page.removeEventListener('keydown', write, true);
  };
}
