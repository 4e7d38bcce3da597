// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { OutOfOffice } from '../../../engine/commands.ts';
import { toasts } from '../../toast/toasts.ts';
import { namesOfAll } from '../../unsavedWork.ts';
import { unusedWords } from '../../unusedWords.ts';
import { done, installTestMailbox, refused, type TestReplies } from '../capabilityGate/testMailbox.ts';
import { readClockTime } from './clockTime.ts';
import {
  buildOooPatch,
  emptyOooForm,
  formFromOoo,
  missingText,
  phaseOf,
  summariseOoo,
  validateWindow,
  type OooFormState,
} from './oooModel.ts';
import { OutOfOfficeSection } from './OutOfOfficeSection.tsx';

// Checks the absence reply at two levels. The functions for schedule, patch, summary and time of
// day are called directly, while the section is rendered against a mailbox whose replies each test
// scripts through open(). What matters there is the order of commands and what the user still sees
// after a refusal. Unsaved words outlive the rendered tree, so they are cleared after each test;
// otherwise text typed in one could be offered in the next.
afterEach(() => {
  cleanup();
  unusedWords.clear();
});

/**
 * An enabled form with dates, taken unchecked so that a test can pass broken ones.
 */
const scheduled = (startLocal: string, endLocal: string): OooFormState => ({
  ...emptyOooForm(),
  enabled: true,
  scheduleMode: 'window',
  startLocal,
  endLocal,
});

test('a schedule that is not whole never becomes a reply without an end', () => {
  // Each row stops at a different check. Two blanks fail before the window is looked at, and one
  // blank fails before any parsing. 30 February has the right shape but is no real day, so it must
  // count as unparseable and not roll over into March.
  const cases = [
    ['', '', 'window_incomplete'],
    ['2026-08-01T09:00', '', 'one_present'],
    ['soon', 'later', 'unparseable'],
    ['2026-02-30T09:00', '2026-08-01T09:00', 'unparseable'],
    ['2026-08-02T09:00', '2026-08-01T09:00', 'end_before_start'],
  ] as const;
  // Given an object, assert.throws compares the properties it names, so this checks the reason of
  // the error and not its wording.
  for (const [start, end, reason] of cases) assert.throws(() => buildOooPatch(scheduled(start, end)), { reason });
  // The window check alone accepts two missing bounds, since a reply without an end is allowed.
  // Only the form's own check refuses them, once dates were asked for.
  assert.deepEqual(validateWindow(null, ''), { ok: true });
});

test('the provider gets what was set and nothing else', () => {
  // A text of blanks is left out of the record altogether, and the "always" mode adds no start or
  // end.
  assert.deepEqual(buildOooPatch({ ...emptyOooForm(), internalHtml: ' ' }), {
    out_of_office: { enabled: false, external_audience: 'none' },
  });
  // Trimming only decides whether the subject is sent. The value itself goes out with its spaces,
  // as the check for ' Away ' shows.
  const form = { ...scheduled('2026-08-01T09:00', '2026-08-08T18:30'), subject: ' Away ' };
  const { out_of_office: record } = buildOooPatch(form);
  assert.match(`${record.start} ${record.end}`, /^\S+Z \S+Z$/);
  assert.equal(record.subject, ' Away ');
  // Local time goes to UTC in the patch and back to local time in the form, so the round trip must
  // give the same form in the time zone of the machine that runs it.
  assert.deepEqual(formFromOoo(record), form);
  assert.equal(
    summariseOoo(record),
    `On · external: colleagues only (no external reply) · ${record.start} → ${record.end}`,
  );
  // Gmail knows replies that have a first day alone. Saved as "always", this one would begin at once.
  const { end: _, ...begins } = record;
  // With a start alone, formFromOoo picks the "window" mode and leaves the end blank, so the patch
  // is refused instead of dropping the start.
  assert.throws(() => buildOooPatch(formFromOoo(begins)), { reason: 'one_present' });
  const days = ['2026-07-31', '2026-08-04', '2026-08-09'];
  assert.deepEqual(
    days.map((day) => phaseOf(record, Date.parse(day))),
    ['before', 'during', 'after'],
  );
});

test('a time of day is read as people type it', () => {
  // "930" has no separator, so the second pattern gives back a digit and splits it into 9 and 30.
  // "9:3" means minute 3, hence 09:03 and not 09:30. "noon" yields NaN, which fails the range
  // check just as 24 and 75 do.
  const typed = ['9', '930', '9:3', '0930', '18.05', '24', '9:75', 'noon', ''];
  assert.deepEqual(typed.map(readClockTime), ['09:00', '09:30', '09:03', '09:30', '18:05', null, null, null, null]);
});

const OFF: OutOfOffice = { enabled: false, external_audience: 'none' };
/**
 * The async act lets the promises started by the click settle before the test goes on.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
const replySwitch = () => screen.getByRole<HTMLInputElement>('switch', { name: 'Automatic replies' });

async function open(replies: TestReplies) {
  // The replies of a test are spread last, so they can replace the default answer for list_rules.
  const mailbox = installTestMailbox({ list_rules: { event: 'rules', rules: [] }, ...replies });
  render(<OutOfOfficeSection />);
  // The empty act waits for the first read of the mailbox, so tests begin with its answer on
  // screen.
  await act(async () => {});
  return mailbox;
}

test('saved is only what the mailbox says back, and a refusal loses no text', async () => {
  // These three variables play the provider: record is what it does now, wish is what the settings
  // last kept, and refusal makes applying fail. Only a successful apply copies wish into record,
  // so a "Saved" line can be right only if the section reads again.
  let record: OutOfOffice = { ...OFF, internal_html: '<p>Back in May</p>' };
  let refusal: string | null = 'refused: Write one text only';
  let wish = OFF;
  const { asked } = await open({
    get_out_of_office: () => ({ event: 'out_of_office', out_of_office: record }),
    set_settings(command) {
      if ('patch' in command) wish = command.patch.out_of_office!;
      return { event: 'settings' };
    },
    apply_out_of_office() {
      if (refusal) return refused(refusal);
      record = wish;
      return done;
    },
  });
  fireEvent.click(replySwitch());
  fireEvent.change(screen.getByLabelText('Subject'), { target: { value: 'Away' } });
  // Drops the commands sent while opening. The array is emptied in place because the test mailbox
  // goes on adding to this same one.
  asked.length = 0;
  await press('Save out of office');
  // The read at the end comes even though applying was refused.
  assert.deepEqual(
    asked.map(({ command }) => command),
    ['set_settings', 'apply_out_of_office', 'get_out_of_office'],
  );
  assert.deepEqual(asked[1], { command: 'apply_out_of_office' });
  assert.equal(screen.getByRole('alert').textContent, 'Write one text only');
  assert.equal(screen.queryByText(/^Saved/), null);
  // The two states must stay apart: the mailbox still reports Off, while the switch and the
  // subject keep what the user chose.
  assert.ok(screen.getByText(/^Now: Off/));
  assert.equal(replySwitch().checked, true);
  assert.equal(screen.getByLabelText<HTMLInputElement>('Subject').value, 'Away');
  assert.deepEqual(namesOfAll(), ['Out-of-office reply']);

  refusal = null;
  await press('Save out of office');
  assert.ok(
    screen.getByText(
      'Saved. Your mailbox now reports: On · external: colleagues only (no external reply) · until turned off',
    ),
  );
  // The words are forgotten only now, after an apply that succeeded with the form unchanged since
  // it was sent.
  assert.deepEqual(namesOfAll(), []);
});

test('whoever has gone on meanwhile hears whose reply was refused, and finds what they wrote', async () => {
  // Holds the answer to apply open, so the refusal can arrive after the section has been
  // unmounted.
  const applying = Promise.withResolvers<object>();
  const replies = {
    get_out_of_office: { event: 'out_of_office', out_of_office: { ...OFF, internal_html: '<p>Away</p>' } },
    set_settings: { event: 'settings' },
    apply_out_of_office: () => applying.promise,
  };
  await open(replies);
  fireEvent.change(screen.getByLabelText('Subject'), { target: { value: 'Away' } });
  await press('Save out of office');
  cleanup();
  await act(async () => applying.resolve(refused('the provider is busy')));
  // With the section closed there is no form to show the error in, so the desk raises a toast that
  // names the mailbox.
  assert.equal(toasts.snapshot()[0]?.message, 'Out-of-office reply of ada@x.example: the provider is busy');
  toasts.clear();
  await open(replies);
  // Opening again shows the provider's record first. The earlier text is only offered, and this
  // button puts it into the form.
  await press('Bring it back');
  assert.equal(screen.getByLabelText<HTMLInputElement>('Subject').value, 'Away');
});

test('a reply without a text is not saved, and its field says what is missing', async () => {
  const form: OooFormState = { ...emptyOooForm(), enabled: true, externalAudience: 'all' };
  const written = { ...form, internalHtml: '<p>Away</p>' };
  // Each row holds a form, the field missing when the mailbox takes two texts, and the field
  // missing when it takes one. An audience of "all" without an external text is a fault only in
  // the first case, and a reply that is off needs no text.
  const cases = [
    [form, 'internalHtml', 'internalHtml'],
    [written, 'externalHtml', null],
    [{ ...written, externalAudience: 'none' }, null, null],
    [{ ...form, enabled: false }, null, null],
  ] as const;
  for (const [typed, ofTwo, ofOne] of cases) {
    assert.deepEqual([missingText(typed, false), missingText(typed, true)], [ofTwo, ofOne]);
  }

  const { asked } = await open({
    get_out_of_office: { event: 'out_of_office', out_of_office: OFF },
    set_settings: { event: 'settings' },
    apply_out_of_office: done,
  });
  fireEvent.click(replySwitch());
  asked.length = 0;
  await press('Save out of office');
  // The check comes before any command, so not even the settings are touched.
  assert.deepEqual(asked, []);
  assert.equal(document.activeElement?.getAttribute('aria-label'), 'Reply to colleagues');
  assert.match(screen.getByRole('alert').textContent, /^Write what people are told/);
});

test('what is typed while a reply is saved stays in its field', async () => {
  const record: OutOfOffice = { ...OFF, internal_html: '<p>Away</p>' };
  const applying = Promise.withResolvers<typeof done>();
  await open({
    get_out_of_office: { event: 'out_of_office', out_of_office: record },
    set_settings: { event: 'settings' },
    apply_out_of_office: () => applying.promise,
  });
  const subject = () => screen.getByLabelText<HTMLInputElement>('Subject');
  fireEvent.change(subject(), { target: { value: 'Away' } });
  await press('Save out of office');
  // Typing makes a new form object, so the desk sees that the form is no longer the one it sent
  // and leaves it alone. Otherwise the record read back, which has no subject, would empty the
  // field.
  fireEvent.change(subject(), { target: { value: 'Away until May' } });
  await act(async () => applying.resolve(done));
  assert.equal(subject().value, 'Away until May');
});

test('a mailbox that cannot be read shows no form, which could end a live reply', async () => {
  await open({ get_out_of_office: refused('the provider is busy') });
  assert.match(
    screen.getByRole('alert').textContent ?? '',
    /couldn’t read your out-of-office setting.*the provider is busy.*Tavren won’t guess/s,
  );
  // A form filled with defaults would be switched off, and saving it would end a reply that may be
  // running.
  assert.equal(screen.queryByRole('switch'), null);
  assert.ok(screen.getByRole('button', { name: 'Retry' }));
});
