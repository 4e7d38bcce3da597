/** The formatting toolbar: one stop for the Tab key, arrow keys within it. The text keeps its selection and its cursor. */
import { Fragment, useLayoutEffect, useRef, useState, type ChangeEvent, type KeyboardEvent } from 'react';
import { commandKey } from '../../../shared/commandKey.ts';
import { IconButton } from '../../design/Button.tsx';
import { isSign, leaveFocus, moveFocus } from '../../focus.ts';
import { modKeyHere } from '../../modifierKey.ts';
import { PICTURE_TYPES } from './bodyRules.ts';
import { TableMenu, TextColourMenu } from './FormatMenus.tsx';
import { FORMATS, type FormatState, type TextFormat } from './formats.ts';
import type { LetterEditor } from './letterEditor.ts';

/**
 * Every key of `FORMATS` is a control by itself and falls to the default case of `draw`. The names
 * added here each need their own case there.
 */
export type FormatControl = keyof typeof FORMATS | 'colour' | 'link' | 'picture' | 'table' | 'undo' | 'redo';

export interface FormatBarProps {
  /** Null until the text is there. */
  letter: LetterEditor | null;
  formats: FormatState;
  /**
   * An inner list is one visible group, keyed by its first control, so no two groups may begin
   * with the same one.
   */
  groups: readonly (readonly FormatControl[])[];
  isDisabled: boolean;
  /**
   * Only announced, as `aria-expanded` of the link button: the bar neither keeps nor changes it.
   */
  isLinking: boolean;
  onLink(): void;
}

export function FormatBar({ letter, formats, groups, isDisabled, isLinking, onLink }: FormatBarProps) {
  const barRef = useRef<HTMLDivElement>(null);
  const fileRef = useRef<HTMLInputElement>(null);
  const controls = groups.flat();
  const isOff = (control: FormatControl) =>
    isDisabled ||
    !letter ||
    (control === 'undo' && !formats.canUndo) ||
    (control === 'redo' && !formats.canRedo) ||
    (formats.isInIsland && (control === 'table' || control === 'code'));
  // Follows the focus through the `onFocus` that `draw` gives out. The first group must hold a
  // control, for the bar starts from it.
  const [chosen, setChosen] = useState(controls[0]!);
  // The one control with `tabIndex` 0. If undo was chosen and its last step is used up, the first
  // control that is still on takes over; `chosen` stays undo, which gets the stop back once
  // `canUndo` is true. With everything off there is no stop.
  const stop = isOff(chosen) ? controls.find((control) => !isOff(control)) : chosen;

  // A control that has just been used up would drop the focus.
  useLayoutEffect(() => {
    const focused = document.activeElement;
    // Runs after every render, so it has to leave alone any focus that is outside the bar or on a
    // button still enabled.
    if (!(focused instanceof HTMLButtonElement) || !focused.disabled || !barRef.current?.contains(focused)) return;
    leaveFocus(focused, barRef.current.querySelector<HTMLButtonElement>('button:enabled'));
  });

  const takeKey = (event: KeyboardEvent) => {
    // Whoever types means the text, where the key then arrives.
    if (isSign(event.nativeEvent)) return letter?.takeCursor();
    if ((event.ctrlKey || event.metaKey) && commandKey(event).toLowerCase() === 'z') {
      event.preventDefault();
      return event.shiftKey ? letter?.redo() : letter?.undo();
    }
    const buttons = [...barRef.current!.querySelectorAll<HTMLButtonElement>('button:enabled')];
    // React also brings keys here from menus drawn in a portal. Their targets are not among the
    // bar's buttons, so `at` is -1 and the key is left to the menu.
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    const steps: Record<string, number> = {
      ArrowRight: at + 1,
      ArrowLeft: at - 1,
      Home: 0,
      End: -1,
    };
    const next = steps[event.key];
    if (next === undefined || at < 0) return undefined;
    event.preventDefault();
    // The remainder wraps at both ends. With five buttons, ArrowRight on the last gives 5 % 5 = 0,
    // the first; ArrowLeft on the first gives -1 % 5 = -1, which `at` reads as the last, as it
    // does for End.
    return moveFocus(buttons.at(next % buttons.length));
  };

  const takeFiles = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Copied into an array first, because clearing `value` below empties the input's own list
    // while the insertion is not waited for.
    void letter?.insertPictures([...(target.files ?? [])]);
    letter?.takeCursor();
    // The same picture may be chosen again.
    target.value = '';
  };

  const draw = (control: FormatControl) => {
    const button = { tabIndex: control === stop ? 0 : -1, disabled: isOff(control), onFocus: () => setChosen(control) };
    // Both menus need a letter that exists, and the `letter!` below relies on this line. The other
    // controls are drawn without one, but disabled.
    if (!letter && (control === 'colour' || control === 'table')) return null;
    switch (control) {
      case 'colour':
        return <TextColourMenu letter={letter!} formats={formats} button={button} />;
      case 'table':
        return <TableMenu letter={letter!} formats={formats} button={button} />;
      case 'link':
        return (
          <IconButton
            {...button}
            icon="link"
            label="Link"
            shortcut={`${modKeyHere()}K`}
            isPressed={formats.link}
            aria-expanded={isLinking}
            onClick={onLink}
          />
        );
      case 'picture':
        return <IconButton {...button} icon="insert-image" label="Image" onClick={() => fileRef.current?.click()} />;
      case 'undo':
        return (
          <IconButton
            {...button}
            icon="undo"
            label="Undo"
            shortcut={`${modKeyHere()}Z`}
            onClick={() => letter?.undo()}
          />
        );
      case 'redo':
        return <IconButton {...button} icon="redo" label="Redo" onClick={() => letter?.redo()} />;
      default: {
        const format: TextFormat = FORMATS[control];
        // `keys` and `state` may be absent: then no shortcut is shown, and `isPressed` stays
        // undefined instead of false.
        const { icon, label, keys, state } = format;
        return (
          <IconButton
            {...button}
            icon={icon}
            label={label}
            shortcut={keys && modKeyHere() + keys}
            isPressed={state && formats[state]}
            onClick={() => letter?.apply(format)}
          />
        );
      }
    }
  };

  return (
    <div
      ref={barRef}
      className="format-bar"
      role="toolbar"
      aria-label="Formatting"
      tabIndex={-1}
      onKeyDown={takeKey}
      // The focus stays in the text.
      onMouseDown={(event) => event.preventDefault()}
    >
      {groups.map((group) => (
        <div key={group[0]}>
          {group.map((control) => (
            <Fragment key={control}>{draw(control)}</Fragment>
          ))}
        </div>
      ))}
      <input
        ref={fileRef}
        type="file"
        hidden
        multiple
        accept={PICTURE_TYPES.join()}
        aria-label="Picture for the text"
        onChange={takeFiles}
      />
    </div>
  );
}
