/** Marks a conversation as read once someone has had it before them for a moment. */
import { useEffect, useRef } from 'react';

export interface AutoMarkReadTarget {
  threadId: string | null;
  /** As the list shows it. */
  unread: boolean;
  /** A text stands there, and not only a sender and a subject. */
  readerBodyRendered: boolean;
  /** False for the conversation that is open from the start. */
  userOpened: boolean;
}

export const AUTO_MARK_READ_DWELL_MS = 1000;

export function useAutoMarkRead(target: AutoMarkReadTarget, markRead: (threadId: string) => void): void {
  const { threadId, unread, readerBodyRendered, userOpened } = target;
  const mark = useRef(markRead);
  /** What becomes unread while it is open was made so by someone, and stays so until it is opened again. */
  const readWhileOpen = useRef<string | null>(null);
  useEffect(() => {
    mark.current = markRead;
  });
  useEffect(() => {
    if (readWhileOpen.current !== threadId) readWhileOpen.current = null;
    if (!unread) readWhileOpen.current = threadId;
    if (threadId === null || !unread || !readerBodyRendered || !userOpened) return undefined;
    if (readWhileOpen.current === threadId) return undefined;
    const timer = setTimeout(() => mark.current(threadId), AUTO_MARK_READ_DWELL_MS);
    return () => clearTimeout(timer);
  }, [threadId, unread, readerBodyRendered, userOpened]);
}
