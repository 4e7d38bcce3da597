/** Whether the password is kept on this device, and what the user is told of it. */
import type { RememberError } from '../../../bridge/auth.ts';
import { FieldNote } from '../design/Field.tsx';

const SAVES =
  'Saves your sign-in details to this device’s keychain, so Tavren can sign you back in when your session expires instead of asking again. You can forget them any time in Settings.';
const UNAVAILABLE = 'This device can’t store passwords securely, so Tavren can’t remember yours here.';

export interface RememberMeFieldProps {
  id: string;
  checked: boolean;
  /** This device can keep a password. */
  available: boolean;
  error?: RememberError | null;
  /** While a sign-in is under way. */
  disabled?: boolean;
  /** Of the styles of the form that it stands in. */
  classPrefix: string;
  onChange(checked: boolean): void;
}

export function RememberMeField(props: RememberMeFieldProps) {
  const { id, checked, available, error = null, disabled = false, classPrefix, onChange } = props;
  const isDisabled = disabled || !available;
  return (
    <div
      className={`tavren-choice tavren-choice--checkbox ${classPrefix}-remember`}
      data-disabled={isDisabled || undefined}
    >
      <label>
        <input
          id={id}
          type="checkbox"
          checked={checked && available}
          disabled={isDisabled}
          aria-describedby={`${id}-hint`}
          onChange={(event) => onChange(event.target.checked)}
        />
        <span className="tavren-choice-label">Remember me on this device</span>
      </label>
      <FieldNote id={`${id}-hint`} hint={available ? SAVES : UNAVAILABLE} />
      <RememberRefusal error={error} />
    </div>
  );
}

/** For the place where the user is after signing in. */
export function RememberRefusal({ error }: { error: RememberError | null }) {
  if (!error) return null;
  return (
    <p className="tavren-field-note tavren-field-note--error" role="alert">
      {error === 'store_unavailable'
        ? `You’re signed in, but your password wasn’t saved — ${UNAVAILABLE.charAt(0).toLowerCase()}${UNAVAILABLE.slice(1)}`
        : 'You’re signed in, but this build can’t remember passwords.'}
    </p>
  );
}
