/** A menu that opens from a button. It takes a plain list, so a menu can be put together without drawing anything. */
import { DropdownMenu } from 'radix-ui';
import type { ReactElement } from 'react';
import { DirectedIcon } from '../graphics/direction.tsx';
import type { IconName } from '../graphics/names.ts';
import { useAfterClosing } from './afterClosing.ts';
import { moveInMenu } from './moveInMenu.ts';
import { VisuallyHidden } from './VisuallyHidden.tsx';

export interface MenuItem {
  kind?: 'item';
  /** Where the label may change while the menu is open: the entry then keeps the focus. */
  key?: string;
  label: string;
  /** Said before the label, which tells what happens only to those who see the button. The detail stays silent then. */
  spokenLead?: string;
  icon?: IconName;
  /** A second, quieter line. */
  detail?: string;
  shortcut?: string;
  /** Given for an item that is switched on and off. */
  isChecked?: boolean;
  isDisabled?: boolean;
  isDanger?: boolean;
  onSelect(): void;
}

export type MenuEntry =
  | MenuItem
  | { kind: 'separator' }
  | { kind: 'heading'; label: string }
  /** Says why there is nothing to choose. */
  | { kind: 'note'; label: string };

export interface MenuProps {
  trigger: ReactElement;
  entries: readonly MenuEntry[];
  align?: 'start' | 'end';
  /** For a menu that is opened by something else than its trigger. */
  isOpen?: boolean;
  onOpenChange?(isOpen: boolean): void;
}

export function Menu({ trigger, entries, align = 'start', isOpen, onOpenChange }: MenuProps) {
  const { choose, onCloseAutoFocus } = useAfterClosing();
  return (
    // A click beside it is also meant for what lies there.
    <DropdownMenu.Root modal={false} open={isOpen} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          className="tavren-menu"
          align={align}
          sideOffset={5}
          collisionPadding={8}
          loop
          onKeyDownCapture={(event) => moveInMenu(event)}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          {entries.map((entry, index) => (
            <MenuEntryView key={keyOf(entry, index)} entry={entry} onChoose={choose} />
          ))}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

/** Separators are all alike, and several entries may carry the same label. */
const keyOf = (entry: MenuEntry, index: number) =>
  ('key' in entry && entry.key) || `${index} ${'label' in entry ? entry.label : ''}`;

function MenuEntryView({ entry, onChoose }: { entry: MenuEntry; onChoose(action: () => void): void }) {
  if (entry.kind === 'separator') return <DropdownMenu.Separator className="tavren-menu-separator" />;
  if (entry.kind === 'heading') {
    return <DropdownMenu.Label className="tavren-menu-heading">{entry.label}</DropdownMenu.Label>;
  }
  if (entry.kind === 'note') {
    // The keyboard passes over what is disabled, and nobody would hear it.
    return (
      <DropdownMenu.Item
        className="tavren-menu-item tavren-menu-note"
        aria-disabled
        onSelect={(event) => event.preventDefault()}
      >
        {entry.label}
      </DropdownMenu.Item>
    );
  }
  const { label, spokenLead, icon, detail, shortcut, isChecked, isDisabled, isDanger, onSelect } = entry;
  const row = {
    className: `tavren-menu-item${isDanger ? ' tavren-menu-item--danger' : ''}`,
    disabled: isDisabled,
    textValue: label,
    onSelect: () => onChoose(onSelect),
  };
  const content = (
    <>
      {icon && <DirectedIcon name={icon} />}
      <span className="tavren-menu-label">
        {spokenLead && <VisuallyHidden>{spokenLead} </VisuallyHidden>}
        {label}
        {detail && (
          <span className="tavren-menu-detail" aria-hidden={spokenLead ? true : undefined}>
            {detail}
          </span>
        )}
      </span>
      {shortcut && <kbd>{shortcut}</kbd>}
      {isChecked && <DirectedIcon name="accept" />}
    </>
  );
  if (isChecked === undefined) return <DropdownMenu.Item {...row}>{content}</DropdownMenu.Item>;
  return (
    <DropdownMenu.CheckboxItem {...row} checked={isChecked}>
      {content}
    </DropdownMenu.CheckboxItem>
  );
}
