// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test } from 'vitest';
import { IPC, MAILTO_IPC } from '../../../bridge/channels.ts';
import type { MailtoDefaultClientState } from '../../../bridge/compose.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { COMPOSE_PREFS_KEY, readAccountComposeFormat, readUndoSendDelayMs } from '../composer/composePrefs.ts';
import { installTestBridge } from '../testBridge.ts';
import { GeneralSection } from './GeneralSection.tsx';

beforeEach(() => localStorage.clear());
afterEach(cleanup);

/**
 * One word serves as account id and as display name, so `ada` fits both the label of a switch and
 * the key that `readAccountComposeFormat` takes.
 */
const ACCOUNTS = ['ada', 'bob'].map((name) => ({ account_id: name, email: `${name}@x.example`, display_name: name }));

/**
 * The given answers are spread last, so a test can replace a default one as well as add its own.
 */
async function openGeneral(answers: Parameters<typeof installTestBridge>[0] = {}) {
  installTestBridge({
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [IPC.accountsList]: () => ({ accounts: ACCOUNTS }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    ...answers,
  });
  render(<GeneralSection />);
  // An empty async `act` lets the promises that the first render started settle, so the tests
  // begin with the settings and accounts already read.
  await act(async () => {});
}

const toggle = (name: string) => act(async () => void fireEvent.click(screen.getByRole('switch', { name })));
const isOn = (name: string) => screen.getByRole<HTMLInputElement>('switch', { name }).checked;

test('the switch for mail links says what the operating system really does', async () => {
  // The system's side never changes here: `isDefault` stays false in every answer, and only the
  // wish in `preferred` follows the switch. That is how the two come to differ.
  const system: MailtoDefaultClientState = { preferred: false, isDefault: false };
  let refusal: Error | undefined;
  await openGeneral({
    [MAILTO_IPC.getDefaultClient]: () => system,
    [MAILTO_IPC.setDefaultClient](preferred: boolean) {
      // Read at the time of the call, so setting `refusal` later makes the next change fail under
      // the same bridge.
      if (refusal) throw refusal;
      return { ...system, preferred };
    },
  });
  assert.ok(screen.getByText(/^Other apps and web pages open a different mail app/));
  await toggle('Default email app');
  assert.ok(screen.getByText(/^This is switched on, but your system has not handed/));
  assert.ok(screen.getByText(/^Your preference is saved, but the system has not handed the association over yet\./));
  refusal = new Error('no handler');
  await toggle('Default email app');
  assert.ok(screen.getByText('Could not change the default mail app. Nothing was applied.'));
  // The refused click asked for off; the switch still shows the last state that was confirmed,
  // which is on.
  assert.equal(isOn('Default email app'), true);
});

test('the undo delay is any number of seconds; one that is refused leaves the one before', async () => {
  await openGeneral();
  const field = screen.getByLabelText<HTMLInputElement>('Undo send delay');
  assert.equal(field.value, '10');
  const type = (value: string) => fireEvent.change(field, { target: { value } });
  field.focus();
  fireEvent.wheel(field, { deltaY: 100 });
  // Turning the wheel has to take the focus out of the field. The focus event sent next starts a
  // new round of typing without moving the real focus.
  assert.notEqual(document.activeElement, field);
  fireEvent.focus(field);
  type('1');
  type('12');
  assert.equal(readUndoSendDelayMs(), 12_000);
  // 12 counted as soon as it was typed, yet the refused 120 brings back 10 seconds: what held when
  // the field was entered, not the last number passed on the way.
  type('120');
  assert.ok(screen.getByRole('alert').textContent.includes('The delay was not changed.'));
  assert.equal(readUndoSendDelayMs(), 10_000);
  type('1');
  // An emptied field is no number. Leaving it brings back 10, and the 1 typed just before does not
  // stay stored either.
  type('');
  fireEvent.blur(field);
  assert.deepEqual([field.value, readUndoSendDelayMs()], ['10', 10_000]);
});

test('one mailbox writes plain text and the others go on as they were', async () => {
  await openGeneral();
  await toggle('Plain text for ada');
  assert.deepEqual([isOn('Plain text for ada'), isOn('Plain text for bob')], [true, false]);
  assert.equal(readAccountComposeFormat('ada').format, 'plain');
  // Half a JSON object makes the stored preferences unreadable, so this save cannot build on them
  // and has to say that they were replaced.
  localStorage.setItem(COMPOSE_PREFS_KEY, '{');
  await toggle('Plain text for bob');
  assert.ok(screen.getByText('Saved. The previous compose settings couldn’t be read and were replaced.'));
});

test('a suggested signature is only offered, and stored by a save alone', async () => {
  // The letters differ in their first line and share the last two, which is what the suggestion
  // has to find. The text also serves as id, so the three stay distinct.
  const letter = (text: string) => ({
    message_id: text,
    message_id_header: null,
    from: { email: 'ada@x.example' },
    labels: ['sent'],
    body_html: null,
    body_text: `${text}\n\nAda Lovelace\n+49 30 1234567`,
  });
  const stored: object[] = [];
  await openGeneral({
    [IPC.listThreads]: () => [{ thread_id: 't' }],
    [IPC.getThreadMessages]: () => ['Yes.', 'No.', 'Maybe.'].map(letter),
    // Records each patch before answering with the merged settings, so `stored` shows exactly what
    // was sent to be saved and when.
    [IPC.settingsSet]: (patch: object) => (stored.push(patch), { ...SETTINGS_DEFAULTS, ...patch }),
  });
  const editor = () => screen.getByRole('textbox', { name: 'Signature' });
  const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
  await press('Suggest from my sent mail');
  const offer = within(screen.getByRole('group', { name: 'Suggested signature' }));
  assert.ok(offer.getByText('Found in your sent mail'));
  assert.equal(editor().textContent, '');
  await press('Apply');
  // `textContent` puts nothing between lines, so the two lines of the signature run together here.
  assert.equal(editor().textContent, 'Ada Lovelace+49 30 1234567');
  assert.deepEqual(stored, []);
  assert.ok(screen.getByRole('button', { name: 'Suggest a replacement from my sent mail' }));
  await press('Save signature');
  assert.equal(stored.length, 1);
  assert.ok(screen.getByText('Signature saved.'));
});
