/** Where one of a mailbox's two servers is, and who signs in there. */
import { SERVER_NAMES } from '../../engine/failures.ts';
import { SegmentedControl } from '../design/Choice.tsx';
import { FieldNote, TextField } from '../design/Field.tsx';
import {
  type AccountForm,
  changeServer,
  type FieldFaults,
  type Leg,
  passwordOf,
  type ServerFields,
  usernameOf,
} from './accountForm.ts';

/**
 * A form can also hold 'none', which has no segment here: faultsOf refuses it until one of these
 * two is picked.
 */
const SECURITIES = [
  { value: 'tls', label: 'TLS' },
  { value: 'starttls', label: 'STARTTLS' },
] as const;

export interface FormPartProps {
  form: AccountForm;
  faults: FieldFaults;
  isReadOnly: boolean;
  /**
   * Takes the whole next form, not just the changed part. It is built from the form of the current
   * render, so of two calls made in one render the second would drop the first one's change.
   */
  onChange(form: AccountForm): void;
}

/**
 * Username and password are shown through usernameOf and passwordOf, so a null one displays the
 * value it follows. Typing stores a string and ends the following, even when the field is cleared:
 * '' is not null, so faultsOf then reports it. Only the outgoing server has a password field here,
 * as its null falls back to the incoming one.
 */
export function ServerFieldset({ leg, form, faults, isReadOnly, onChange }: FormPartProps & { leg: Leg }) {
  // Merges into this leg alone: change({ port: '587' }) for smtp keeps its host and security, and
  // leaves imap as it was.
  const change = (part: Partial<ServerFields>) => onChange(changeServer(form, leg, part));
  // The leg is part of the id, so that the two fieldsets can stand on one page without sharing
  // one.
  const securityFaultId = `${leg}-security-fault`;
  return (
    <fieldset className="tavren-server">
      <legend>{SERVER_NAMES[leg]}</legend>
      <TextField
        label="Server"
        name={`${leg}.host`}
        value={form[leg].host}
        error={faults[`${leg}.host`]}
        readOnly={isReadOnly}
        autoComplete="off"
        autoCapitalize="none"
        spellCheck={false}
        onChange={(event) => change({ host: event.target.value })}
      />
      <div className="tavren-port-row">
        <TextField
          label="Port"
          name={`${leg}.port`}
          inputMode="numeric"
          value={form[leg].port}
          error={faults[`${leg}.port`]}
          readOnly={isReadOnly}
          autoComplete="off"
          onChange={(event) => change({ port: event.target.value })}
        />
        <div data-field={`${leg}.security`}>
          <SegmentedControl<ServerFields['security']>
            label="Security"
            options={SECURITIES}
            value={form[leg].security}
            onChange={(security) => change({ security })}
          />
        </div>
      </div>
      <FieldNote id={securityFaultId} error={faults[`${leg}.security`]} />
      <TextField
        label="Username"
        name={`${leg}.username`}
        value={usernameOf(form, leg)}
        error={faults[`${leg}.username`]}
        readOnly={isReadOnly}
        autoComplete="off"
        autoCapitalize="none"
        spellCheck={false}
        onChange={(event) => change({ username: event.target.value })}
      />
      {leg === 'smtp' && (
        <TextField
          label="App password"
          name="smtp.password"
          type="password"
          value={passwordOf(form, leg)}
          error={faults['smtp.password']}
          hint={form.smtp.password === null ? 'The same as for incoming mail.' : undefined}
          readOnly={isReadOnly}
          autoComplete="off"
          onChange={(event) => change({ password: event.target.value })}
        />
      )}
    </fieldset>
  );
}
