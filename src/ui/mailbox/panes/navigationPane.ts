/** Whether the mailboxes are shown beside the list: as the user left it in a wide window, over the list in a narrow one. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { isKeyForMail, isWithinMail } from '../triage/mailActions.ts';
import { pageStorage, readText, writeText } from '../../storedList.ts';

export const NAV_COLLAPSED_STORAGE_KEY = 'tavren.classic.navCollapsed';
/** With the pointer, the keyboard or an open menu. */
const IN_USE = '.mail-nav:is(:hover, :focus-within, :has([aria-haspopup][aria-expanded="true"]))';
/** Below it there is no room for three panes. */
export const NARROW_WINDOW = '(max-width: 1099px)';

export interface NavigationPane {
  isNarrow: boolean;
  isShown: boolean;
  toggle(): void;
  /** Only what lies over the list closes by itself. */
  closeOverlay(): void;
}

function followWidth(listener: () => void): () => void {
  const query = window.matchMedia(NARROW_WINDOW);
  query.addEventListener('change', listener);
  return () => query.removeEventListener('change', listener);
}
const isWindowNarrow = () => window.matchMedia(NARROW_WINDOW).matches;

export function useNavigationPane(): NavigationPane {
  const [isCollapsed, setCollapsed] = useState(() => readText(NAV_COLLAPSED_STORAGE_KEY, pageStorage()) === '1');
  const [isOverlaid, setOverlaid] = useState(false);
  // A window that shrinks by itself takes nothing away that somebody is about to click.
  useEffect(() => followWidth(() => setOverlaid(isWindowNarrow() && document.querySelector(IN_USE) !== null)), []);
  // It hears of a change after that: by then the folders may be hidden, and nobody uses them any more.
  const isNarrow = useSyncExternalStore(followWidth, isWindowNarrow);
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
