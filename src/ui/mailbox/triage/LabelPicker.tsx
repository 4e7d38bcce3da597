/** Chooses a label of Gmail, or a category of Outlook. Whoever opens it decides what a choice does. */
import { useId, useLayoutEffect, useRef } from 'react';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { moveInMenu } from '../../design/moveInMenu.ts';
import { FolderName } from '../folders/FolderName.tsx';
import { useWaysOut } from './ActionMenu.tsx';
import type { LabelChoice } from './labelChoices.ts';
import { useFocusReturn } from './useFocusReturn.ts';
import { moveFocus } from '../../focus.ts';

export interface LabelPickerProps {
  id?: string;
  title: string;
  choices: readonly LabelChoice[];
  /** Why there are none. */
  noChoices?: string | null;
  onPick(choice: LabelChoice): void;
  onClose(): void;
}

/**
 * Draws a menu with one button per choice, or a single disabled note when there are none. The
 * empty menu also points to that note as its description.
 */
export function LabelPicker({ id, title, choices, noChoices, onPick, onClose }: LabelPickerProps) {
  const ref = useRef<HTMLDivElement>(null);
  const noteId = useId();
  // Effects of one component run in the order they are declared, so this hook comes before the
  // effect that moves the focus into the menu.
  useFocusReturn(ref);
  useLayoutEffect(() => {
    const menu = ref.current;
    // The first choice gets the focus. With no choices there is no button, so the menu itself
    // takes it, which its tabIndex of -1 allows. This runs on mount only.
    moveFocus(menu?.querySelector<HTMLElement>('button') ?? menu);
  }, []);
  useWaysOut(ref, true, { onLeave: onClose, onEscape: onClose });
  const pick = (choice: LabelChoice) => {
    // Closing comes first, so that whatever the choice opens or focuses is not undone by the
    // closing.
    onClose();
    onPick(choice);
  };
  return (
    <div
      ref={ref}
      id={id}
      role="menu"
      aria-label={title}
      aria-describedby={choices.length === 0 ? noteId : undefined}
      tabIndex={-1}
      className="tavren-menu label-picker"
      onKeyDown={(event) => moveInMenu(event, onClose)}
    >
      <div role="presentation" className="tavren-menu-heading">
        {title}
      </div>
      {choices.map((choice) => (
        <button
          key={choice.key}
          type="button"
          role="menuitem"
          tabIndex={-1}
          className="tavren-menu-item"
          title={choice.name}
          onClick={() => pick(choice)}
          onPointerMove={({ currentTarget }) => moveFocus(currentTarget, { preventScroll: true })}
        >
          <DirectedIcon name="label" />
          <span className="tavren-menu-label">
            <FolderName {...partsOf(choice)} />
          </span>
        </button>
      ))}
      {choices.length === 0 && (
        // Read out with the menu, which keeps the focus: labels may come in its place.
        <div id={noteId} role="menuitem" aria-disabled="true" data-disabled="" className="label-picker-none">
          {noChoices ?? 'There is nothing to choose from yet.'}
        </div>
      )}
    </div>
  );
}

/** Gmail writes the labels above one into its name. */
function partsOf({ name }: LabelChoice): { path: string; label: string } {
  // "Work / Clients / Acme" splits at index 14 into the path "Work / Clients" and the label
  // "Acme". Without a separator the index is -1, and Math.max turns it into 0: the path is empty,
  // where slice(0, -1) would have kept all but the last character.
  const at = name.lastIndexOf(' / ');
  return { path: name.slice(0, Math.max(at, 0)), label: at < 0 ? name : name.slice(at + 3) };
}
