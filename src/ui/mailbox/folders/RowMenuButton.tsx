/**
 * The button that opens a row's menu. There is one for the whole list: it comes to the row that the pointer or the focus
 * is on, where Tab then finds it.
 */
import { useEffect, useState, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from '../../design/Button.tsx';

const lineOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('.folder-line[data-menu]') : null;

export function RowMenuButton({ listRef }: { listRef: RefObject<HTMLElement | null> }) {
  const [line, setLine] = useState<HTMLElement | null>(null);
  useEffect(() => {
    const list = listRef.current;
    if (!list) return;
    const ending = new AbortController();
    const come = ({ target }: Event) => setLine(lineOf(target) ?? lineOf(document.activeElement));
    const leave = () => setLine(lineOf(document.activeElement));
    list.addEventListener('pointerover', come, { signal: ending.signal });
    list.addEventListener('focusin', come, { signal: ending.signal });
    list.addEventListener('pointerleave', leave, { signal: ending.signal });
    return () => ending.abort();
  }, [listRef]);
  if (!line) return null;
  const isNew = line.dataset['menu'] === 'new';
  return createPortal(
    <IconButton
      className="folder-more"
      icon={isNew ? 'add' : 'more'}
      size="small"
      label={line.dataset['menuLabel'] ?? ''}
      hasTooltip={isNew}
      aria-haspopup="menu"
      data-does="menu"
    />,
    line,
  );
}
