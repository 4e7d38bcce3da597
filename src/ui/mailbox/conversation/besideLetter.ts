/**
 * While somebody writes over the mail of a wide window, that is laid out in the room beside the letter. Whoever reads on
 * finds the line where it was.
 */
import { useLayoutEffect, useRef, type RefObject } from 'react';

/** From here on the composer's styles give both their part. */
const ROOM_FOR_BOTH_PX = 1033;

export const hasRoomBesideLetter = (): boolean =>
  (document.querySelector('.letters')?.clientWidth ?? 0) >= ROOM_FOR_BOTH_PX;

/** The composer's styles go by the mark that this sets. */
export function useRoomBesideLetter(paneRef: RefObject<HTMLElement | null>, isCovered: boolean): void {
  /** Where the mail was scrolled to before the letter came, and where to with it. */
  const moved = useRef<{ conversation: Element; from: number; to: number }>(undefined);
  useLayoutEffect(() => {
    const pane = paneRef.current;
    if (!pane || pane.hasAttribute('data-beside-letter') === isCovered) return;
    const conversation = pane.querySelector<HTMLElement>('.conversation');
    const messages = conversation?.querySelector('.reading-messages');
    if (!conversation || !messages) return void pane.toggleAttribute('data-beside-letter', isCovered);

    const { clientWidth } = messages;
    const { scrollTop: from } = conversation;
    const goOnReading = holdPlace(conversation);
    pane.toggleAttribute('data-beside-letter', isCovered);
    if (messages.clientWidth === clientWidth) return;
    // The letters fit themselves to it at once, as to another window.
    window.dispatchEvent(new Event('resize'));
    const last = moved.current;
    if (last?.conversation === conversation && last.to === from) conversation.scrollTop = last.from;
    else goOnReading();
    moved.current = isCovered ? { conversation, from, to: conversation.scrollTop } : undefined;
  }, [paneRef, isCovered]);
}

/** Notes what is read. The returned function scrolls there, once all is laid out anew. */
function holdPlace(conversation: HTMLElement): () => void {
  const { scrollTop, clientHeight, scrollHeight } = conversation;
  if (scrollTop === 0) return () => {};
  if (scrollTop + clientHeight >= scrollHeight - 1) {
    return () => {
      conversation.scrollTop = conversation.scrollHeight;
    };
  }
  const lineTop = firstLine(conversation);
  const before = lineTop();
  return () => {
    conversation.scrollTop += lineTop() - before;
  };
}

/** Right of the pictures of those who wrote. */
const TEXT_BEGINS_PX = 80;
const LINE_PX = 20;

/** Tells where the line is by now that stood at the top of the pane. */
function firstLine(conversation: HTMLElement): () => number {
  const { left, top } = conversation.getBoundingClientRect();
  const [x, y] = [left + TEXT_BEGINS_PX, top + LINE_PX];
  const under = document.elementFromPoint(x, y);
  const frame = under instanceof HTMLIFrameElement && under.contentDocument ? under : null;
  const page = frame?.contentDocument ?? document;
  const pageTop = () => frame?.getBoundingClientRect().top ?? 0;
  // Many letters have their text in the middle alone.
  const places = frame ? [x - frame.getBoundingClientRect().left, frame.clientWidth / 2] : [x];
  const found = places.map((across) => page.caretPositionFromPoint(across, y - pageTop()));
  const caret = found.find((one) => one?.offsetNode.nodeType === Node.TEXT_NODE) ?? found.find((one) => one !== null);
  if (!caret) return pageTop;
  const line = page.createRange();
  line.selectNode(caret.offsetNode);
  if (caret.offsetNode.nodeType === Node.TEXT_NODE) {
    line.setStart(caret.offsetNode, Math.max(0, caret.offset - 1));
    line.setEnd(caret.offsetNode, caret.offset);
  }
  return () => pageTop() + line.getBoundingClientRect().top;
}
