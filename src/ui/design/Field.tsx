/** Text and choice fields: a label above, a hint below, and in the hint's place the error once there is one. */
import { useEffect, useId, useRef, useState, type ComponentPropsWithRef, type FocusEvent, type ReactNode } from 'react';
import { IconButton } from './Button.tsx';
import { useLastPress } from './lastPress.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';

interface FieldText {
  label: string;
  hint?: ReactNode;
  error?: string;
}

interface FieldControlProps {
  id: string;
  'aria-describedby': string | undefined;
  'aria-invalid': true | undefined;
}

/**
 * The control is drawn by a function, since the id that ties label, control and note together is
 * made here and has to reach whatever input or select the caller draws.
 */
function Field({ label, hint, error, children }: FieldText & { children(control: FieldControlProps): ReactNode }) {
  const id = useId();
  // Shared by the control's description and the note. The control points to it only when there is
  // a hint or an error, the same cases in which FieldNote draws something.
  const noteId = `${id}-note`;
  return (
    <div className="tavren-field">
      <label className="tavren-field-label" htmlFor={id}>
        {label}
      </label>
      {children({
        id,
        'aria-describedby': hint || error ? noteId : undefined,
        'aria-invalid': error ? true : undefined,
      })}
      <FieldNote id={noteId} hint={hint} error={error} />
    </div>
  );
}

export function FieldNote({ id, hint, error }: { id: string } & Omit<FieldText, 'label'>) {
  // An error takes the hint's place under the same id, so the control's description follows along.
  // An empty string counts as no error.
  if (error) {
    return (
      <p className="tavren-field-note tavren-field-note--error" id={id} role="alert">
        <TavrenIcon name="status-danger" />
        {error}
      </p>
    );
  }
  return hint ? (
    <p className="tavren-field-note" id={id}>
      {hint}
    </p>
  ) : null;
}

/**
 * `onFocus` for a field whose words most people replace: they are marked once. Who comes back to it, as from another window,
 * goes on with what they were typing.
 */
export function useMarkedOnce() {
  // Kept in a ref, as it must outlast renders and causes none. It lasts as long as the component,
  // so a field that is mounted anew is marked again.
  const isMarked = useRef(false);
  return ({ target }: FocusEvent<HTMLInputElement>): void => {
    if (!isMarked.current) target.select();
    isMarked.current = true;
  };
}

export type TextFieldProps = FieldText & Omit<ComponentPropsWithRef<'input'>, 'id'>;

export function TextField({ label, hint, error, className, ...input }: TextFieldProps) {
  // The order of the spreads matters: a caller may replace the type, but the id and both aria
  // attributes from the field win, even where they are undefined.
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => <input type="text" {...input} {...control} className={`tavren-input ${className ?? ''}`} />}
    </Field>
  );
}

export function PasswordField({ label, hint, error, className, ...input }: TextFieldProps) {
  const [isShown, setShown] = useState(false);
  // Unlike in TextField, the type comes after the caller's props, so nothing passed in can undo
  // the hiding. Autocomplete and spell checking come before them and are only defaults.
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => (
        <span className="tavren-input-group">
          <input
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...control}
            type={isShown ? 'text' : 'password'}
            className={`tavren-input ${className ?? ''}`}
          />
          <IconButton
            icon={isShown ? 'hide' : 'show'}
            label={isShown ? `Hide ${label.toLowerCase()}` : `Show ${label.toLowerCase()}`}
            size="small"
            disabled={input.disabled}
            onClick={() => setShown(!isShown)}
          />
        </span>
      )}
    </Field>
  );
}

export interface SelectOption {
  value: string;
  label: string;
  isDisabled?: boolean;
}

export interface SelectProps
  extends FieldText, Omit<ComponentPropsWithRef<'select'>, 'id' | 'children' | 'value' | 'onChange'> {
  options: readonly SelectOption[];
  value: string;
  /** Answers a promise where the change takes a while. */
  onChange(value: string): unknown;
}

/** More than these come once the page rests: nobody opens the list before. */
const FIRST_OPTIONS = 20;

export function Select({ label, hint, error, options, className, value, onChange, ...select }: SelectProps) {
  // While a change is being carried out, this is the last press and not yet the caller's value.
  // The select and the filter below both go by it.
  const { shown: chosen, press } = useLastPress(value, onChange);
  // Decided at mount: a list of up to 20 is whole from the start, as is any list where the browser
  // has no idle callback. It never turns back, so options added later are all drawn.
  const [isWhole, setWhole] = useState(options.length <= FIRST_OPTIONS || !('requestIdleCallback' in window));
  useEffect(() => {
    if (isWhole) return undefined;
    const waiting = requestIdleCallback(() => setWhole(true));
    // Unmounting before the page rests drops the callback.
    return () => cancelIdleCallback(waiting);
  }, [isWhole]);
  // The chosen option is kept wherever it stands, or the select would have no option to match its
  // value. With 50 options and the one at index 30 chosen, 21 are drawn at first.
  const shown = isWhole ? options : options.filter((option, at) => at < FIRST_OPTIONS || option.value === chosen);
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => (
        <select
          {...select}
          {...control}
          className={`tavren-input tavren-select ${className ?? ''}`}
          value={chosen}
          onChange={(event) => press(event.target.value)}
        >
          {shown.map(({ value, label, isDisabled }) => (
            <option key={value} value={value} disabled={isDisabled}>
              {label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}
