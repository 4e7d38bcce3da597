/** The keys of a menu. Each has done its work before the next one comes, which may choose what it led to. */
import type { KeyboardEvent } from 'react';
import { moveFocus } from '../focus.ts';

const TYPED_TOGETHER_MS = 700;
const typed = { text: '', at: -Infinity };

/** Arrows go round; letters lead to the entry that begins with them. */
export function moveInMenu(event: KeyboardEvent<HTMLElement>, onTab?: () => void, menu = event.currentTarget): void {
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const items = [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:not([data-disabled])')];
  const at = items.findIndex((item) => item === document.activeElement);
  const go = (index: number) => {
    event.preventDefault();
    moveFocus(items.at(index % items.length));
  };
  switch (event.key) {
    case 'ArrowDown':
      return go(at + 1);
    case 'ArrowUp':
      return go(at < 0 ? -1 : at - 1);
    case 'Home':
      return go(0);
    case 'End':
      return go(-1);
    case 'Tab':
      return onTab?.();
  }
  if (event.key.length > 1 || event.key === ' ') return;
  const letter = event.key.toLowerCase();
  // The same letter again asks for the next entry.
  const isFurther = event.timeStamp - typed.at < TYPED_TOGETHER_MS && typed.text !== letter;
  Object.assign(typed, { text: (isFurther ? typed.text : '') + letter, at: event.timeStamp });
  const from = isFurther ? Math.max(0, at) : at + 1;
  const found = [...items.slice(from), ...items.slice(0, from)].find((item) =>
    item.querySelector('.tavren-menu-label')?.textContent.toLowerCase().startsWith(typed.text),
  );
  if (found) go(items.indexOf(found));
}
