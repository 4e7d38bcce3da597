/** Adds a calendar that has an address of its own. */
import { useEffect, useRef, useState, type FormEvent } from 'react';
import { Button } from '../design/Button.tsx';
import { Checkbox } from '../design/Choice.tsx';
import { Select, TextField } from '../design/Field.tsx';
import { claimFocus, moveFocus } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import { useUnusedWords } from '../unusedWords.ts';
import {
  BLANK_CALENDAR_FORM,
  calendarAccountsBridge,
  type CalendarAccountsBridge,
  calendarFailureCopy,
  calendarFieldFault,
  type CalendarForm,
  type CalendarFormField,
  calendarRequestOf,
  isCalendarFormComplete,
  mendingFieldOf,
} from './calendarAccount.ts';
import { SignInNotice } from '../tavrenSession/SignInNotice.tsx';

/**
 * Shows the form for one calendar account and sends it through the bridge. What is typed lives in
 * useUnusedWords; the component itself holds only whether a request is out, the last refusal and
 * the fields that were visited. Submitting builds a request from the form and waits for the
 * answer. Success empties the form and reports the new account id; a refusal empties the password
 * and is put at the field that can mend it, to which an effect then moves the focus.
 */
const PROVIDERS = [
  { value: 'caldav', label: 'CalDAV' },
  { value: 'proton', label: 'Proton Calendar' },
];

/**
 * Gives back a copy with an empty credential and leaves the form it was given as it is. It stands
 * outside the component so that each render passes the same object.
 */
const WITHOUT_CREDENTIAL = { withoutPassword: (form: CalendarForm): CalendarForm => ({ ...form, credential: '' }) };

export interface CalendarAccountSetupProps {
  onAdded?(accountId: string): void;
  bridge?: CalendarAccountsBridge;
}

export function CalendarAccountSetup({ onAdded, bridge }: CalendarAccountSetupProps) {
  const { words: form, change, done } = useUnusedWords('a new calendar', BLANK_CALENDAR_FORM, WITHOUT_CREDENTIAL);
  const [isSaving, setSaving] = useState(false);
  // Each refusal is a new object, so the effect below runs again even when the same field is
  // refused twice with the same words.
  const [refusal, setRefusal] = useState<{ at: CalendarFormField; text: string }>();
  /** Fields that the user has been to. */
  const [left, setLeft] = useState<ReadonlySet<CalendarFormField>>(new Set());
  // React sets this to null when the form is taken away, which is how a late refusal finds out
  // that nobody can see it here.
  const formRef = useRef<HTMLFormElement>(null);
  const isProton = form.provider === 'proton';
  const field = (name: CalendarFormField | 'displayName') => ({
    name,
    value: form[name],
    readOnly: isSaving,
    autoComplete: 'off',
    onChange: (event: { target: HTMLInputElement }) => change({ [name]: event.target.value }),
  });
  // The field's own fault comes before the refusal, and shows only once the user has left the
  // field. Someone still typing an address for the first time is not told that it is wrong.
  const checked = (name: CalendarFormField) => ({
    ...field(name),
    error: (left.has(name) && calendarFieldFault(name, form)) || (refusal?.at === name ? refusal.text : undefined),
    onBlur: () => setLeft(new Set(left).add(name)),
  });
  // Looks the field up by its name attribute, so the names that field() hands out must stay the
  // same as those a refusal carries.
  useEffect(() => {
    if (refusal) moveFocus(formRef.current?.elements.namedItem(refusal.at) as HTMLInputElement);
  }, [refusal]);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // While one request is out, a second submission is dropped, so one form can't add the calendar
    // twice.
    if (isSaving || !isCalendarFormComplete(form)) return;
    // Claimed before the first await, so that steps the user takes during the wait can count
    // against moving the focus.
    const { fulfil } = claimFocus();
    const refuse = (text: string, at: CalendarFormField = 'credential') => {
      // A server may take its time, and the form be closed meanwhile.
      if (formRef.current) fulfil(() => setRefusal({ at, text }));
      else toasts.danger(text, { durationMs: 15_000 });
    };
    const { add, unavailableReason } = bridge ?? calendarAccountsBridge();
    if (!add) return refuse(unavailableReason ?? 'Calendar account add is unavailable (bridge not wired).');
    setSaving(true);
    setRefusal(undefined);
    // A call that throws becomes null and goes on like an answer. Otherwise the lines below would
    // be skipped, the form would stay busy and the password would stay in it.
    const answer = await add(calendarRequestOf(form)).catch(() => null);
    setSaving(false);
    if (answer?.ok) {
      done();
      // The fields are empty again, and those visited before would at once show faults.
      setLeft(new Set());
      // Comes last because the parent may close the form in this call.
      onAdded?.(answer.account.accountId);
      return;
    }
    // No secret stays in the page, whatever came of it.
    change({ credential: '' });
    // The bridge's reason gives both the words and the field; without an answer the refusal falls
    // to the credential, the default of refuse.
    if (answer) refuse(calendarFailureCopy(answer.reason), mendingFieldOf(answer.reason));
    else refuse('Could not add the calendar account.');
  };

  return (
    <form
      ref={formRef}
      className="tavren-calendar-setup"
      aria-label="Add a calendar"
      noValidate
      autoComplete="off"
      onSubmit={(event) => void submit(event)}
    >
      <h2>Add a calendar</h2>
      <SignInNotice />
      <Select
        label="Calendar provider"
        options={PROVIDERS}
        value={form.provider}
        onChange={(provider) => change({ provider: provider as CalendarForm['provider'] })}
      />
      <TextField label="Email" type="email" {...checked('email')} />
      <TextField label="Display name" hint="Optional." {...field('displayName')} />
      <TextField
        label={isProton ? 'Calendar link' : 'CalDAV server'}
        type="url"
        placeholder="https://"
        hint={
          isProton
            ? 'The link that Proton Calendar makes when you share a calendar.'
            : 'The server, or one calendar on it. A login that isn’t your email address goes first: https://nora@…'
        }
        {...checked('calendarUrl')}
      />
      <TextField
        label="App password / bearer"
        type="password"
        hint="Your credential is stored encrypted on this device."
        {...checked('credential')}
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
