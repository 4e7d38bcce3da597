/** The two controls of the toolbar that offer a choice: the colours of a text, and what can be done to a table. */
import { DropdownMenu } from 'radix-ui';
import { useState } from 'react';
import { useAfterClosing } from '../../design/afterClosing.ts';
import { IconButton, type IconButtonProps } from '../../design/Button.tsx';
import { Menu } from '../../design/Menu.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { COMPOSE_TEXT_COLOURS } from './bodyRules.ts';
import { colourFormat, type FormatState } from './formats.ts';
import type { LetterEditor, TableChange } from './letterEditor.ts';
import { TextColourIcon } from './TextColourIcon.tsx';

interface FormatMenuProps {
  letter: LetterEditor;
  formats: FormatState;
  /**
   * The bar passes its `onFocus` in the same object, though this type does not name it. Spreading
   * the whole object onto the trigger keeps it, and the bar's Tab stop follows the focus by it.
   */
  button: Pick<IconButtonProps, 'tabIndex' | 'disabled'>;
}

export function TextColourMenu({ letter, formats, button }: FormatMenuProps) {
  const { choose, onCloseAutoFocus } = useAfterClosing();
  // Colours the icon while the text at the cursor has no colour of its own. Choosing "No colour"
  // passes null and leaves the latest one standing.
  const [latest, setLatest] = useState(COMPOSE_TEXT_COLOURS[0]!.value);
  const apply = (value: string | null) => {
    if (value) setLatest(value);
    // Handed to `choose` instead of being done at once, since a closing Radix menu gives the focus
    // back to its trigger. `choose` and the `onCloseAutoFocus` on the menu's content must come
    // from the same hook call. Within it the cursor is taken first, so that the colour goes to the
    // text.
    choose(() => {
      letter.takeCursor();
      letter.apply(colourFormat(value));
    });
  };
  // A colour that is not in `COMPOSE_TEXT_COLOURS`, for instance from pasted text, still shows in
  // the icon, but no entry is marked for it.
  return (
    <DropdownMenu.Root modal={false}>
      <DropdownMenu.Trigger asChild>
        <button
          {...button}
          type="button"
          className="tavren-button tavren-button--quiet tavren-button--icon"
          aria-label="Text colour"
          data-tooltip="Text colour"
        >
          <TextColourIcon colour={formats.colour ?? latest} size={16} />
        </button>
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          className="tavren-menu"
          sideOffset={5}
          collisionPadding={8}
          loop
          onCloseAutoFocus={onCloseAutoFocus}
        >
          <DropdownMenu.RadioGroup value={formats.colour ?? ''}>
            <DropdownMenu.RadioItem className="tavren-menu-item" value="" onSelect={() => apply(null)}>
              <DirectedIcon name="clear-format" />
              <span className="tavren-menu-label">No colour</span>
            </DropdownMenu.RadioItem>
            {COMPOSE_TEXT_COLOURS.map(({ id, label, value }) => (
              <DropdownMenu.RadioItem key={id} className="tavren-menu-item" value={value} onSelect={() => apply(value)}>
                <TextColourIcon colour={value} size={16} />
                <span className="tavren-menu-label">{label}</span>
                {formats.colour === value && <DirectedIcon name="accept" />}
              </DropdownMenu.RadioItem>
            ))}
          </DropdownMenu.RadioGroup>
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

/**
 * Shown in this order; the second value goes to `changeTable` as it is.
 */
const TABLE_CHANGES: [label: string, change: TableChange][] = [
  ['Add row below', 'addRowAfter'],
  ['Add column after', 'addColumnAfter'],
  ['Delete row', 'deleteRow'],
  ['Delete column', 'deleteColumn'],
  ['Delete table', 'deleteTable'],
];

/** Inserts a table, and within one offers what can be done to it. */
export function TableMenu({ letter, formats, button }: FormatMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const entries = TABLE_CHANGES.map(([label, change]) => ({ label, onSelect: () => letter.changeTable(change) }));
  // The menu opens only if this state lets it. Outside a table the wish to open inserts one
  // instead and `isOpen` stays false, so the menu does not appear; once `formats.isInTable` is
  // true, the next click opens it. Closing always passes through to `setOpen`.
  return (
    <Menu
      trigger={<IconButton {...button} icon="insert-table" label="Table" />}
      entries={entries}
      isOpen={isOpen}
      onOpenChange={(isOpen) => (isOpen && !formats.isInTable ? letter.insertTable() : setOpen(isOpen))}
    />
  );
}
