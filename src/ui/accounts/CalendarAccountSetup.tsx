/** Adds a calendar that has an address of its own. */
import { useRef, useState, type FormEvent } from 'react';
import { Button } from '../design/Button.tsx';
import { Checkbox } from '../design/Choice.tsx';
import { Select, TextField } from '../design/Field.tsx';
import { toasts } from '../toast/toasts.ts';
import {
  BLANK_CALENDAR_FORM,
  calendarAccountsBridge,
  type CalendarAccountsBridge,
  calendarFailureCopy,
  type CalendarForm,
  calendarRequestOf,
  isCalendarFormComplete,
} from './calendarAccount.ts';

const PROVIDERS = [
  { value: 'caldav', label: 'CalDAV' },
  { value: 'proton', label: 'Proton Calendar' },
];

export interface CalendarAccountSetupProps {
  onAdded?(accountId: string): void;
  bridge?: CalendarAccountsBridge;
}

export function CalendarAccountSetup({ onAdded, bridge }: CalendarAccountSetupProps) {
  const [form, setForm] = useState(BLANK_CALENDAR_FORM);
  const [isSaving, setSaving] = useState(false);
  // Stands at the password, which has to be typed again in any case.
  const [error, setError] = useState<string>();
  const credentialRef = useRef<HTMLInputElement>(null);
  const isProton = form.provider === 'proton';
  const change = (part: Partial<CalendarForm>) => setForm((current) => ({ ...current, ...part }));
  const field = (name: 'email' | 'displayName' | 'calendarUrl' | 'credential') => ({
    value: form[name],
    readOnly: isSaving,
    autoComplete: 'off',
    onChange: (event: { target: HTMLInputElement }) => change({ [name]: event.target.value }),
  });

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isSaving || !isCalendarFormComplete(form)) return;
    const { add, unavailableReason } = bridge ?? calendarAccountsBridge();
    if (!add) {
      setError(unavailableReason ?? 'Calendar account add is unavailable (bridge not wired).');
      return;
    }
    setSaving(true);
    setError(undefined);
    const answer = await add(calendarRequestOf(form)).catch(() => null);
    setSaving(false);
    if (answer?.ok) {
      setForm(BLANK_CALENDAR_FORM);
      onAdded?.(answer.account.accountId);
      return;
    }
    // No secret stays in the page, whatever came of it.
    change({ credential: '' });
    const words = answer ? calendarFailureCopy(answer.reason) : 'Could not add the calendar account.';
    setError(words);
    // A server may take its time, and the form be closed meanwhile.
    if (credentialRef.current) credentialRef.current.focus();
    else toasts.danger(words, { durationMs: 15_000 });
  };

  return (
    <form
      className="tavren-calendar-setup"
      aria-label="Add a calendar"
      noValidate
      autoComplete="off"
      onSubmit={(event) => void submit(event)}
    >
      <h2>Add a calendar</h2>
      <Select
        label="Calendar provider"
        options={PROVIDERS}
        value={form.provider}
        onChange={(provider) => change({ provider: provider as CalendarForm['provider'] })}
      />
      <TextField label="Email" type="email" {...field('email')} />
      <TextField label="Display name" hint="Optional." {...field('displayName')} />
      <TextField
        label={isProton ? 'Calendar link' : 'CalDAV server'}
        type="url"
        placeholder="https://"
        hint={
          isProton
            ? 'The link that Proton Calendar makes when you share a calendar.'
            : 'The server, or one calendar on it.'
        }
        {...field('calendarUrl')}
      />
      <TextField
        label="App password / bearer"
        type="password"
        hint="Your credential is stored encrypted on this device."
        error={error}
        ref={credentialRef}
        {...field('credential')}
      />
      <div className="tavren-calendar-options">
        {isProton && (
          <Checkbox
            label="This is a public feed"
            hint="Its link opens it without a password, as Proton’s own links do."
            isChecked={form.publicFeed}
            onChange={(publicFeed) => change({ publicFeed })}
          />
        )}
        {!isProton && (
          <Checkbox
            label="Allow changes to this calendar"
            hint="Each change is still confirmed by you."
            isChecked={form.writeEnabled}
            onChange={(writeEnabled) => change({ writeEnabled })}
          />
        )}
        <Checkbox
          label="Download everything again"
          hint="Slower, for servers that leave out changes."
          isChecked={form.fullSync}
          onChange={(fullSync) => change({ fullSync })}
        />
      </div>
      <Button type="submit" look="primary" disabled={!isCalendarFormComplete(form)} isBusy={isSaving}>
        Add calendar
      </Button>
    </form>
  );
}
