/** Yes-or-no and one-of-several controls. All are the browser's own inputs, so every key works as users know it. */
import { useEffect, useId, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { FieldNote } from './Field.tsx';
import { useLastPress } from './lastPress.ts';
import { moveFocus } from '../focus.ts';

export interface ToggleProps {
  label: string;
  hint?: ReactNode;
  /**
   * The caller owns the value: a change is only reported through `onChange`, and has to come back
   * through this prop to last.
   */
  isChecked: boolean;
  isDisabled?: boolean;
  /** Answers a promise where the change takes a while. */
  onChange(isChecked: boolean): unknown;
}

/**
 * The row draws only the frame, label and note. Each control hands in its finished input, with its
 * own handlers and state.
 */
interface ChoiceRowProps extends Omit<ToggleProps, 'onChange'> {
  look: 'checkbox' | 'switch' | 'radio';
  input: ReactNode;
  /**
   * Has to be the id that the input names in `aria-describedby`, or the hint is not tied to it.
   */
  noteId: string;
}

/**
 * The label wraps the input, so a click on the words counts as well. The note stays outside it, so
 * the hint does not become part of the control's name.
 */
function ChoiceRow({ look, label, hint, isDisabled, input, noteId }: ChoiceRowProps) {
  return (
    <div className={`tavren-choice tavren-choice--${look}`} data-disabled={isDisabled || undefined}>
      <label>
        {input}
        <span className="tavren-choice-label">{label}</span>
      </label>
      <FieldNote id={noteId} hint={hint} />
    </div>
  );
}

/**
 * Shows `isChecked` directly, without the `useLastPress` that the other controls here go through.
 */
export function Checkbox({ isMixed = false, ...props }: ToggleProps & { isMixed?: boolean }) {
  const noteId = useId();
  const inputRef = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // The mixed state exists only as a property of the element.
    if (inputRef.current) inputRef.current.indeterminate = isMixed;
  }, [isMixed]);
  return (
    <ChoiceRow
      {...props}
      look="checkbox"
      noteId={noteId}
      input={
        <input
          ref={inputRef}
          type="checkbox"
          checked={props.isChecked}
          disabled={props.isDisabled}
          aria-describedby={props.hint ? noteId : undefined}
          onChange={(event) => props.onChange(event.target.checked)}
        />
      }
    />
  );
}

export function Switch(props: ToggleProps) {
  const noteId = useId();
  // The input is drawn from `shown`, not from `isChecked`, and changes go through `press` instead
  // of straight to `onChange`. Reading the prop in the markup would bypass the hook.
  const { shown, isBusy, press } = useLastPress(props.isChecked, props.onChange);
  return (
    <ChoiceRow
      {...props}
      look="switch"
      noteId={noteId}
      input={
        <input
          type="checkbox"
          role="switch"
          aria-checked={shown}
          checked={shown}
          disabled={props.isDisabled}
          aria-busy={isBusy || undefined}
          aria-describedby={props.hint ? noteId : undefined}
          onChange={(event) => press(event.target.checked)}
        />
      }
    />
  );
}

export interface ChoiceOption<Value extends string> {
  /**
   * Has to be unique within its group: it serves as the React key, and in a radio group also as
   * part of the note's id.
   */
  value: Value;
  label: string;
  hint?: ReactNode;
  isDisabled?: boolean;
}

export interface ChoiceGroupProps<Value extends string> {
  label: string;
  options: readonly ChoiceOption<Value>[];
  value: Value;
  /** Answers a promise where the change takes a while. */
  onChange(value: Value): unknown;
}

/** The arrow keys are the browser's own; it has none for the ends. */
function chooseEnd(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Home' && event.key !== 'End') return;
  // Otherwise Home and End would scroll as well.
  event.preventDefault();
  // Disabled options are skipped: with the first of three disabled, Home lands on the second.
  const inputs = [...event.currentTarget.querySelectorAll<HTMLInputElement>('input:enabled')];
  // Undefined when no option is enabled; then nothing is clicked.
  const end = inputs.at(event.key === 'Home' ? 0 : -1);
  moveFocus(end);
  // A real click, so that the input's change event fires and the choice takes the same way through
  // `press` as one made by mouse. On the option already chosen it changes nothing.
  end?.click();
}

export function RadioGroup<Value extends string>({ label, options, value, onChange }: ChoiceGroupProps<Value>) {
  // The browser treats radios of one name as one group. An id for each instance keeps two groups
  // on a page from unchecking each other, and also prefixes the ids of the notes.
  const name = useId();
  const { shown, press } = useLastPress(value, onChange);
  return (
    <fieldset className="tavren-choices" role="radiogroup" onKeyDown={chooseEnd}>
      <legend className="tavren-field-label">{label}</legend>
      {options.map((option) => (
        <ChoiceRow
          {...option}
          key={option.value}
          look="radio"
          isChecked={option.value === shown}
          noteId={`${name}-${option.value}`}
          input={
            <input
              type="radio"
              name={name}
              checked={option.value === shown}
              disabled={option.isDisabled}
              aria-describedby={option.hint ? `${name}-${option.value}` : undefined}
              onChange={() => press(option.value)}
            />
          }
        />
      ))}
    </fieldset>
  );
}

/** A few short, equal choices side by side. */
export function SegmentedControl<Value extends string>({ label, options, value, onChange }: ChoiceGroupProps<Value>) {
  const name = useId();
  const { shown, press } = useLastPress(value, onChange);
  // The group's label goes to assistive technology only, and an option's `hint` is not drawn, so
  // whatever the user must read belongs in the option's own label.
  return (
    <fieldset className="tavren-segments" role="radiogroup" aria-label={label} onKeyDown={chooseEnd}>
      {options.map((option) => (
        <label key={option.value}>
          <input
            type="radio"
            name={name}
            checked={option.value === shown}
            disabled={option.isDisabled}
            onChange={() => press(option.value)}
          />
          <span className="tavren-segment">{option.label}</span>
        </label>
      ))}
    </fieldset>
  );
}
