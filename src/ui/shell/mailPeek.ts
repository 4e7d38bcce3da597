/** Which view covers the mail. Whoever closes it goes on with the keyboard where the mail was left. */
import { flushSync } from 'react-dom';
import { createStore } from '../createStore.ts';
import { focusList } from '../mailbox/listFocus.ts';
import { moveFocus } from '../focus.ts';
import type { ViewName } from './views.tsx';

export function createMailPeek() {
  const { snapshot, subscribe, set } = createStore<ViewName | null>(null);
  let opener: Element | null = null;
  return {
    snapshot,
    subscribe,
    open(view: ViewName): void {
      if (snapshot() === view) return;
      if (snapshot() === null) opener = document.activeElement;
      // What lies below takes no focus any more, and must not keep it.
      flushSync(() => set(view));
      const layer = document.querySelector<HTMLElement>('.tavren-peek');
      if (!layer?.contains(document.activeElement)) moveFocus(layer);
    },
    close(): void {
      if (snapshot() === null) return;
      const layer = document.querySelector('.tavren-peek');
      const isLeft = document.activeElement === document.body || layer?.contains(document.activeElement) !== false;
      flushSync(() => set(null));
      // Whoever is at work beside it, as in the chat, stays there.
      if (isLeft && opener instanceof HTMLElement) moveFocus(opener);
      if (document.activeElement === document.body) focusList();
    },
  };
}
