/** Marks a conversation as read once someone has had it before them for a moment. */
import { useEffect, useRef } from 'react';
import type { OverlayEntry } from './pendingChanges.ts';

export interface AutoMarkReadTarget {
  threadId: string | null;
  /** As the list shows it. */
  unread: boolean;
  /** The user's last word on that, until the list says it too. */
  wish?: OverlayEntry | undefined;
  messageCount: number;
  /** The message itself stands there, and not only a sender and a subject. */
  readerBodyRendered: boolean;
  /** False for the conversation that is open from the start. */
  userOpened: boolean;
}

export const AUTO_MARK_READ_DWELL_MS = 1000;

export function useAutoMarkRead(target: AutoMarkReadTarget, markRead: (threadId: string) => void): void {
  const { threadId, unread, wish, messageCount, readerBodyRendered, userOpened } = target;
  const mark = useRef(markRead);
  /**
   * What becomes unread while it is open was made so by someone, or was to stay so, and does until it is opened again,
   * unless another message has come.
   */
  const readWhileOpen = useRef<{ threadId: string | null; messageCount: number } | null>(null);
  /** An answer's draft joins the conversation meanwhile, and interrupts nothing. */
  const dwell = useRef<{ threadId: string; since: number } | null>(null);
  const before = useRef({ threadId, wish });
  useEffect(() => {
    mark.current = markRead;
  });
  useEffect(() => {
    const isToStay = wish?.value === true && wish !== before.current.wish && threadId === before.current.threadId;
    before.current = { threadId, wish };
    if (readWhileOpen.current?.threadId !== threadId) readWhileOpen.current = null;
    if (!unread || isToStay) readWhileOpen.current = { threadId, messageCount };
    const isReading = threadId !== null && unread && readerBodyRendered && userOpened;
    if (!isReading || isToStay || dwell.current?.threadId !== threadId) dwell.current = null;
    if (!isReading) return undefined;
    const readBefore = readWhileOpen.current;
    if (readBefore && messageCount <= readBefore.messageCount) return undefined;
    dwell.current ??= { threadId, since: Date.now() };
    const timer = setTimeout(markNow, dwell.current.since + AUTO_MARK_READ_DWELL_MS - Date.now());
    function markNow() {
      // What came while its reader was elsewhere waits for them.
      if (readBefore && !document.hasFocus()) return window.addEventListener('focus', markNow, { once: true });
      dwell.current = null;
      mark.current(threadId!);
    }
    return () => {
      clearTimeout(timer);
      window.removeEventListener('focus', markNow);
    };
  }, [threadId, unread, wish, messageCount, readerBodyRendered, userOpened]);
}
