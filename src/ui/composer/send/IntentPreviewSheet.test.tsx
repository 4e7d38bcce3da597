// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { readInvite } from '../../../pim/readInvite.ts';
import { describeSend } from '../../../shared/sending/dialogText.ts';
import { outcomeOfCloudSend, outcomeOfSend, type SendOutcome } from '../../../shared/sending/sendOutcome.ts';
import { chipOf } from '../model/recipients.ts';
import { buildIntentPreview } from '../model/readiness.ts';
import { seedDraft } from '../model/seedDraft.ts';
import { formatSendAt, IntentPreviewSheet, type IntentPreviewSheetProps } from './IntentPreviewSheet.tsx';
import type { SendGateState } from './sendGate.ts';

afterEach(cleanup);

/**
 * Built from a draft by the same function that the composer's model offers, not written by hand.
 * Bo is in it twice on purpose: the review has to show him once.
 */
const preview = buildIntentPreview({
  ...seedDraft('one', { kind: 'new' }, 'ann@home.example'),
  to: ['bo@x.example', 'bo@x.example', 'cy@x.example'].map((address) => chipOf(address, address)),
  subject: 'Boats',
});
const review: SendGateState = { phase: 'previewing', preview, operationId: 'one' };

/**
 * Renders the sheet with actions that only note their names, in the order they were called. The
 * state stays as given, so the sheet remains open after a click and several ways out can be tried
 * in one test.
 */
function show(state: SendGateState, more: Partial<IntentPreviewSheetProps> = {}) {
  const pressed: string[] = [];
  const press = (name: string) => () => void pressed.push(name);
  const actions = { onConfirm: press('confirm'), onCancel: press('cancel'), onClose: press('close') };
  // What a test passes in more comes last and so replaces the defaults.
  render(<IntentPreviewSheet state={state} {...actions} onSendAsNew={press('new')} {...more} />);
  return pressed;
}
const dialog = () => screen.getByRole('dialog', { name: 'Review and send' });
const buttons = () => screen.getAllByRole('button').map(({ textContent }) => textContent);
/**
 * Tries both ways out that are not buttons: Escape, and a click on the scrim around the dialog.
 * Where leaving is allowed, one call therefore notes two actions.
 */
const leave = () => {
  fireEvent.keyDown(document.activeElement!, { key: 'Escape' });
  fireEvent.click(dialog().parentElement!);
};

test('the review names the sender and everyone, begins at the safe button, and sends by one click alone', () => {
  const pressed = show(review);
  assert.match(
    dialog().textContent,
    /nothing sends until you confirm here.*as ann@home\.example.*Fromann@home\.example/,
  );
  assert.match(dialog().textContent, /Tobo@x\.examplecy@x\.example/);
  // The focus starts on the button that goes back, so an Enter pressed too soon does not send.
  assert.equal(document.activeElement?.textContent, 'Back to editing');
  fireEvent.click(screen.getByRole('button', { name: 'Send…' }));
  leave();
  // One confirm comes from the click, and the two cancels come from Escape and the scrim.
  assert.deepEqual(pressed, ['confirm', 'cancel', 'cancel']);
});

/**
 * A send is under way in two shapes: still in the review while a last question is open, and
 * already confirming.
 */
const busy: SendGateState[] = [
  { ...review, isAsking: true },
  { phase: 'confirming', preview, operationId: 'one' },
];

for (const state of busy) {
  test(`a send that is under way can be neither left nor repeated: ${state.phase}`, () => {
    const pressed = show(state);
    // Goes through all the buttons, so the one that leads back is covered as well as the one that
    // sends.
    for (const button of screen.getAllByRole('button')) fireEvent.click(button);
    leave();
    assert.deepEqual(pressed, []);
  });
}

const BACK = 'Back to editing';
/**
 * Both helpers go through the real translation from a reason to an outcome, so the table checks
 * the whole path from the code to the words on the screen.
 */
const gate = (rejectedReason: string) => outcomeOfSend({ ok: false, rejectedReason });
const failed = (reason: string) => outcomeOfCloudSend({ ok: false, reason });
const LOST =
  'The mail server’s last answer was lost. Tavren Mail cannot confirm this sent — check Sent before retrying.';
const UNREACHED = 'Couldn’t reach Tavren — check your connection and try again.';
/**
 * Shared by three different reasons that leave it open whether the letter went. Even an outbox
 * state of 'saved' changes nothing here, since a letter that may have gone must not be promised
 * again.
 */
const unconfirmed = ['Send not completed', LOST, BACK, 'Send as a new message'];
/**
 * The shown texts are the heading, the alert and then the buttons in their order. 'toString'
 * stands for a reason nobody knows: it is also a name that plain objects inherit, and must still
 * end in the general refusal. The same 'network:timeout' appears with four outbox states, because
 * only an unreached server lets the outbox change the words.
 */
const rejections: [SendOutcome, IntentPreviewSheetProps['outboxPersist'], shown: string[]][] = [
  [
    gate('expired'),
    'idle',
    ['Send not completed', 'The confirmation timed out. Nothing was sent — review and try again.', BACK],
  ],
  [
    gate('toString'),
    'idle',
    ['Send not completed', 'The send was not authorised. Nothing was sent — review and try again.', BACK],
  ],
  [
    gate('send_in_progress'),
    'idle',
    [
      'Send not completed',
      'This message is already being sent — wait for that send to finish before sending it again. Nothing extra was sent.',
      BACK,
    ],
  ],
  [
    failed('http_401'),
    'idle',
    ['Send not completed', 'Send failed. Please try again. Nothing was sent — review and try again.', BACK],
  ],
  [failed('post_transport_uncertain'), 'idle', unconfirmed],
  [failed('unknown'), 'saved', unconfirmed],
  [failed('network:timeout [send-uncertain]'), 'idle', unconfirmed],
  [
    { fate: 'stopped', cause: 'file_too_large', detail: 'plan.pdf' },
    'idle',
    ['Send not completed', '“plan.pdf” is over the size limit, so nothing was sent.', BACK],
  ],
  [
    failed('network:timeout'),
    'idle',
    ['Send not completed', `${UNREACHED} Nothing was sent — review and try again.`, BACK],
  ],
  [failed('network:timeout'), 'pending', ['Not sent yet', `${UNREACHED} It is being saved to the Outbox.`, BACK]],
  [
    failed('network:timeout'),
    'saved',
    ['Saved to your Outbox', `${UNREACHED} It will be sent automatically when the connection returns.`, 'Close'],
  ],
  [
    failed('network:timeout'),
    'failed',
    ['Send not completed', `${UNREACHED} Saving it to the Outbox failed, and it was not sent.`, BACK],
  ],
];

for (const [reason, outboxPersist, shown] of rejections) {
  test(`a failure says what is known and no more: ${JSON.stringify(reason)}, ${outboxPersist}`, () => {
    // Narrows the outcome to a failure for the compiler, as a rejected state holds no other kind.
    assert.ok(reason.fate !== 'sent');
    const pressed = show({ phase: 'rejected', reason }, { outboxPersist });
    const heading = screen.getByRole('heading').textContent;
    assert.deepEqual([heading, screen.getByRole('alert').textContent, ...buttons()], shown);
    // Index 2 is the first button, which has the focus even when a second one offers a new
    // message.
    assert.equal(document.activeElement?.textContent, shown[2]);
    leave();
    // After an outcome both ways out call onClose; onCancel belongs to the review.
    assert.deepEqual(pressed, ['close', 'close']);
  });
}

test('review, last question and invitation tell the time by the clock of the lists', () => {
  // Months count from zero, so this is 7 January 2030, 14:05 by the local clock of whatever
  // machine runs the test.
  const sendAt = new Date(2030, 0, 7, 14, 5).getTime();
  const nobody = { to: [], cc: [], bcc: [], attachments: [], attachmentBytes: null, isReply: false };
  const { detail } = describeSend('composer', { ...nobody, from: '', sendAs: '', subject: '', sendAt });
  // The times have neither a Z nor a zone, so they are local by the iCalendar rules and match
  // sendAt in any time zone.
  const event = 'BEGIN:VEVENT\r\nUID:1\r\nDTSTART:20300107T140500\r\nDTEND:20300107T150500\r\nEND:VEVENT';
  const read = readInvite(`BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\n${event}\r\nEND:VCALENDAR`);
  // If the invitation can't be read, its reason takes the place of the time, and the failed match
  // then shows why.
  for (const text of [formatSendAt(sendAt), detail.split('\n')[0]!, read.ok ? read.invite.when : read.reason]) {
    // Asks for 14:05 with no AM or PM after it, so a twelve-hour clock in any of the three fails.
    assert.match(text, /\b14:05(?!.*[AP]M)/);
  }
});
