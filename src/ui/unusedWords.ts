/**
 * What was typed into a form and not used yet waits here while the form is closed, for as long as the window is open. None
 * of it reaches the disk. A password doesn't come here: a form that has one leaves it out itself.
 */
import { useRef, useState } from 'react';

const waiting = new Map<string, unknown>();

export const unusedWords = {
  of: (form: string): unknown => waiting.get(form),
  keep: (form: string, words: unknown) => void waiting.set(form, words),
  forget: (form: string) => void waiting.delete(form),
  clear: () => waiting.clear(),
};

/** Beside words that were typed over what is stored: nobody may take them for that. */
export const WORDS_ARE_BACK = 'What you changed before is here again. It is not saved yet.';

/** Whoever opens a form and types at once writes over what waits in its first field, as after the Tab key. */
export function markWaiting(field: Element | null | undefined): void {
  if (field instanceof HTMLInputElement && field === document.activeElement) field.select();
}

/** The fields of a form, as its user left them. `done` is for when they were used, also after the form was closed. */
export function useUnusedWords<Words extends object>(
  form: string,
  blank: Words,
  withoutPassword: (words: Words) => Words = (words) => words,
) {
  const [earlier] = useState(() => unusedWords.of(form) as Words | undefined);
  const [words, show] = useState(earlier ?? blank);
  const latest = useRef(words);
  const change = (part: Partial<Words> | ((words: Words) => Partial<Words>)) => {
    latest.current = { ...latest.current, ...(typeof part === 'function' ? part(latest.current) : part) };
    unusedWords.keep(form, withoutPassword(latest.current));
    show(latest.current);
  };
  const done = () => {
    latest.current = blank;
    unusedWords.forget(form);
    show(blank);
  };
  return { words, change, done, isTakenUp: words === earlier };
}
