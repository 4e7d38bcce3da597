/** Whether a layer covers the mail. Whoever closes it goes on with the keyboard where the mail was left. */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { focusList } from '../mailbox/ListPane.tsx';

export function useMailPeek() {
  const [isOpen, setOpen] = useState(false);
  const opener = useRef<Element>(null);
  return {
    isOpen,
    open(): void {
      if (isOpen) return;
      opener.current = document.activeElement;
      // What lies below takes no focus any more, and must not keep it.
      flushSync(() => setOpen(true));
      document.querySelector<HTMLElement>('.tavren-peek')?.focus();
    },
    close(): void {
      if (!isOpen) return;
      flushSync(() => setOpen(false));
      if (opener.current instanceof HTMLElement) opener.current.focus();
      if (document.activeElement === document.body) focusList();
    },
  };
}
