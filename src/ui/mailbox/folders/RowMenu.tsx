/** The one menu of a long list: it opens beside whichever row asks for it, and gives the focus back to that row. */
import { useState } from 'react';
import { Menu, type MenuEntry } from '../../design/Menu.tsx';
import { leaveFocus } from '../../focus.ts';

interface OpenedMenu {
  entries: readonly MenuEntry[];
  row: HTMLElement;
  place: DOMRect;
}

export function useRowMenu() {
  const [opened, setOpened] = useState<OpenedMenu | null>(null);
  const [isOpen, setOpen] = useState(false);
  return {
    open(row: HTMLElement, entries: readonly MenuEntry[], place: DOMRect): void {
      if (entries.length === 0) return;
      setOpened({ entries, row, place });
      setOpen(true);
    },
    // It is there before it opens: only so does it know that the keyboard has opened it.
    menu: (
      <Menu
        isOpen={isOpen}
        onOpenChange={setOpen}
        entries={opened?.entries ?? []}
        trigger={
          <span
            className="folder-menu-place"
            aria-hidden="true"
            tabIndex={-1}
            style={opened ? { left: opened.place.left, top: opened.place.top, height: opened.place.height } : undefined}
            onFocus={({ currentTarget }) => leaveFocus(currentTarget, opened?.row)}
          />
        }
      />
    ),
  };
}
