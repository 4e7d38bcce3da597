/**
 * What was typed into a form and not used yet waits here while the form is closed, for as long as the window is open. None
 * of it reaches the disk. A password doesn't come here: a form that has one leaves it out itself.
 */
import { useEffect, useRef, useState } from 'react';
import { selectWords } from './focus.ts';
import { watchUnsaved } from './unsavedWork.ts';

/** `name` tells its user what would be lost with the window. Without one nobody is asked. */
const waiting = new Map<string, { words: unknown; name: string | undefined }>();

const names = () => [...waiting.values()].flatMap(({ name }) => name ?? []);

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

export const unusedWords = {
  of: (form: string): unknown => waiting.get(form)?.words,
  /** `before` is what the form held at first: whoever has typed it again has changed nothing. */
  keep(form: string, words: unknown, before?: unknown, name?: string): void {
    if (isSame(words, before)) return unusedWords.forget(form);
    waiting.set(form, { words, name });
    if (name !== undefined) watchUnsaved(names);
  },
  rename(form: string, to: string): void {
    const kept = waiting.get(form);
    if (!kept || form === to) return;
    waiting.delete(form);
    waiting.set(to, kept);
  },
  forget: (form: string) => void waiting.delete(form),
  clear: () => waiting.clear(),
};

/** Beside words that were typed over what is stored: nobody may take them for that. */
export const WORDS_ARE_BACK = 'What you changed before is here again. It is not saved yet.';

/** Whoever opens a form and types at once writes over what waits in its first field, as after the Tab key. */
export function markWaiting(field: Element | null | undefined): void {
  if (field instanceof HTMLInputElement && field === document.activeElement) selectWords(field);
}

export interface UnusedWordsOptions<Words> {
  withoutPassword?(words: Words): Words;
  /** For words whose loss is worth a question. */
  nameOf?(words: Words): string;
}

/** The fields of a form, as its user left them. `done` is for when they were used, also after the form was closed. */
export function useUnusedWords<Words extends object>(
  form: string,
  blank: Words,
  { withoutPassword = (words) => words, nameOf }: UnusedWordsOptions<Words> = {},
) {
  const [earlier] = useState(() => unusedWords.of(form) as Words | undefined);
  const [words, show] = useState(earlier ?? blank);
  const latest = useRef(words);
  /** An open form may get another name, as when what it changes was changed elsewhere. */
  const keptAs = useRef(form);
  useEffect(() => {
    unusedWords.rename(keptAs.current, form);
    keptAs.current = form;
  }, [form]);
  const change = (part: Partial<Words> | ((words: Words) => Partial<Words>)) => {
    latest.current = { ...latest.current, ...(typeof part === 'function' ? part(latest.current) : part) };
    unusedWords.keep(keptAs.current, withoutPassword(latest.current), blank, nameOf?.(latest.current));
    show(latest.current);
  };
  const done = () => {
    latest.current = blank;
    unusedWords.forget(keptAs.current);
    show(blank);
  };
  return { words, change, done, isTakenUp: words === earlier };
}
