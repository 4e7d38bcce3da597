/** Which layer covers the mail. Whoever closes it goes on with the keyboard where the mail was left. */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { focusList } from '../mailbox/ListPane.tsx';

export type MailPeek = 'attachments' | 'calendar';

export function useMailPeek() {
  const [shown, setShown] = useState<MailPeek | null>(null);
  const opener = useRef<Element>(null);
  return {
    shown,
    open(peek: MailPeek): void {
      if (shown === peek) return;
      if (shown === null) opener.current = document.activeElement;
      // What lies below takes no focus any more, and must not keep it.
      flushSync(() => setShown(peek));
      document.querySelector<HTMLElement>('.tavren-peek')?.focus();
    },
    close(): void {
      if (shown === null) return;
      flushSync(() => setShown(null));
      if (opener.current instanceof HTMLElement) opener.current.focus();
      if (document.activeElement === document.body) focusList();
    },
  };
}
