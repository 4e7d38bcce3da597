/** Whether the mailboxes are shown beside the list: as the user left it in a wide window, over the list in a narrow one. */
import { useEffect, useLayoutEffect, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import { isKeyForMail, isWithinMail } from '../triage/mailActions.ts';
import { pageStorage, readText, writeText } from '../../storedList.ts';

export const NAV_COLLAPSED_STORAGE_KEY = 'tavren.classic.navCollapsed';
/** With the pointer, the keyboard or an open menu. */
const IN_USE = '.mail-nav:is(:hover, :focus-within, :has([aria-haspopup][aria-expanded="true"]))';
/** Below it there is no room for three panes. */
const THREE_PANES_PX = 1100;

export interface NavigationPane {
  isNarrow: boolean;
  isShown: boolean;
  toggle(): void;
  /** Only what lies over the list closes by itself. */
  closeOverlay(): void;
}

/** `place` holds the panes. What stands beside it, as the assistant does, takes room from them. */
export function useNavigationPane(place: RefObject<HTMLElement | null>): NavigationPane {
  const [isCollapsed, setCollapsed] = useState(() => readText(NAV_COLLAPSED_STORAGE_KEY, pageStorage()) === '1');
  const [isOverlaid, setOverlaid] = useState(false);
  // Nothing is laid out yet, and mostly the mail has the whole window.
  const [isNarrow, setNarrow] = useState(() => window.innerWidth < THREE_PANES_PX);
  useLayoutEffect(() => {
    if (!place.current || typeof ResizeObserver === 'undefined') return undefined;
    let wasNarrow: boolean | undefined;
    const observer = new ResizeObserver(([entry]) => {
      const isNarrowNow = entry!.contentRect.width < THREE_PANES_PX;
      if (isNarrowNow === wasNarrow) return;
      const isChange = wasNarrow !== undefined;
      wasNarrow = isNarrowNow;
      // Before the next picture, which would else show panes without room.
      flushSync(() => {
        // Room that goes by itself takes nothing away that somebody is about to click.
        if (isChange) setOverlaid(isNarrowNow && document.querySelector(IN_USE) !== null);
        setNarrow(isNarrowNow);
      });
    });
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [place]);
  useEffect(() => {
    if (!isOverlaid) return undefined;
    const leave = (event: Event) => {
      const isLeaving =
        event instanceof KeyboardEvent
          ? event.key === 'Escape' && isKeyForMail(event)
          : isWithinMail(event.target) && !(event.target as Element).closest('nav');
      if (isLeaving) setOverlaid(false);
    };
    const kinds = ['keydown', 'pointerdown'] as const;
    for (const kind of kinds) document.addEventListener(kind, leave);
    return () => kinds.forEach((kind) => document.removeEventListener(kind, leave));
  }, [isOverlaid]);
  return {
    isNarrow,
    isShown: isNarrow ? isOverlaid : !isCollapsed,
    toggle() {
      if (isNarrow) return setOverlaid(!isOverlaid);
      writeText(NAV_COLLAPSED_STORAGE_KEY, isCollapsed ? '0' : '1', pageStorage());
      setCollapsed(!isCollapsed);
    },
    closeOverlay: () => setOverlaid(false),
  };
}
