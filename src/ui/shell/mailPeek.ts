/** Which layer covers the mail. Whoever closes it goes on with the keyboard where the mail was left. */
import { useSyncExternalStore, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createStore } from '../createStore.ts';
import { focusList } from '../mailbox/ListPane.tsx';
import { moveFocus } from '../focus.ts';

export type MailPeek = 'attachments' | 'calendar';

export type MailPeekStore = ReturnType<typeof createMailPeek>;

export function createMailPeek() {
  const { snapshot, subscribe, set } = createStore<MailPeek | null>(null);
  let opener: Element | null = null;
  return {
    snapshot,
    subscribe,
    open(peek: MailPeek): void {
      if (snapshot() === peek) return;
      if (snapshot() === null) opener = document.activeElement;
      // What lies below takes no focus any more, and must not keep it.
      flushSync(() => set(peek));
      moveFocus(document.querySelector<HTMLElement>('.tavren-peek'));
    },
    close(): void {
      if (snapshot() === null) return;
      flushSync(() => set(null));
      if (opener instanceof HTMLElement) moveFocus(opener);
      if (document.activeElement === document.body) focusList();
    },
  };
}

export interface PeekShownProps {
  peek: MailPeekStore;
  /** A layer stays away for as long as there is nothing below it. */
  canCover(peek: MailPeek): boolean;
  children(shown: MailPeek | null): ReactNode;
}

/** Only what is drawn by it is drawn anew when a layer comes or goes, and the mail below stays as it is. */
export function PeekShown({ peek, canCover, children }: PeekShownProps) {
  const opened = useSyncExternalStore(peek.subscribe, peek.snapshot);
  return children(opened !== null && canCover(opened) ? opened : null);
}
