/** Makes a long list of rows one stop for Tab: the arrow keys go through it, open what is shut and shut what is open. */
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent, type RefObject } from 'react';
import { leaveFocus, moveFocus } from '../../focus.ts';

const ROW = '.folder';

const rowsIn = (list: Element) => [...list.querySelectorAll<HTMLElement>(ROW)];

function stopAt(list: Element, row: HTMLElement): void {
  for (const other of list.querySelectorAll<HTMLElement>(`${ROW}[tabindex="0"]`))
    if (other !== row) other.tabIndex = -1;
  row.tabIndex = 0;
}

/** What covers the list gives the focus back to it. */
const COVER = '[aria-modal="true"], [role="menu"]';

/**
 * While the keyboard is elsewhere, Tab leads to where the user is. Returns what has to hear of each focus in the list: a
 * row that goes, such as that of a folder with a new name, takes the focus along. It stays at that place of the list.
 */
export function useRowTabStop(listRef: RefObject<HTMLElement | null>): (target: Element) => void {
  /** Null once the keyboard has gone elsewhere. */
  const lastRef = useRef<{ row: HTMLElement; place: number } | null>(null);
  useEffect(() => {
    const leave = () => {
      // A menu's place may have handed it back to the row already.
      const { activeElement } = document;
      if (!listRef.current?.contains(activeElement) && !activeElement?.closest(COVER)) lastRef.current = null;
    };
    document.addEventListener('focusin', leave);
    return () => document.removeEventListener('focusin', leave);
  }, [listRef]);
  useLayoutEffect(() => {
    const list = listRef.current;
    if (!list) return;
    const last = lastRef.current;
    const rows = rowsIn(list);
    if (last?.row.isConnected) last.place = rows.indexOf(last.row);
    if (last?.row.isConnected && list.contains(document.activeElement)) return;
    const stop = list.querySelector<HTMLElement>(`${ROW}[aria-current]`) ?? rows[0];
    if (!stop) return;
    stopAt(list, stop);
    if (!last || last.row.isConnected || document.activeElement?.closest(COVER)) return;
    lastRef.current = null;
    leaveFocus(last.row, rows[last.place] ?? rows.at(-1));
  });
  return (target) => {
    const row = target.closest<HTMLElement>(ROW);
    const list = listRef.current;
    if (!row || !list) return;
    lastRef.current = { row, place: rowsIn(list).indexOf(row) };
    stopAt(list, row);
  };
}

/** `toggle` opens or shuts the row's own rows. */
export function handleRowKey(event: KeyboardEvent<HTMLElement>, toggle: (row: HTMLElement) => void): void {
  const list = event.currentTarget;
  const row = (event.target as Element).closest<HTMLElement>(ROW);
  if (!row || !list.contains(row) || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const rows = rowsIn(list);
  const at = rows.indexOf(row);
  const isOpen = row.getAttribute('aria-expanded');
  const parent = () => row.closest('li')?.parentElement?.closest('li')?.querySelector<HTMLElement>(ROW);
  const actions: Record<string, () => void> = {
    ArrowDown: () => moveFocus(rows[at + 1]),
    ArrowUp: () => moveFocus(rows[at - 1]),
    Home: () => moveFocus(rows[0]),
    End: () => moveFocus(rows.at(-1)),
    ArrowRight: () => (isOpen === 'false' ? toggle(row) : isOpen === 'true' && moveFocus(rows[at + 1])),
    ArrowLeft: () => (isOpen === 'true' ? toggle(row) : moveFocus(parent())),
  };
  const run = actions[event.key];
  if (!run) return;
  event.preventDefault();
  run();
}
