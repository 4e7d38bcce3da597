// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, renderHook, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import {
  DRAFT_CHANGED,
  type OutboxItem,
  type ScheduledSend,
  type UpdateOutboxStatusInput,
} from '../../../bridge/outbox.ts';
import { PRE_TRANSPORT_LOCAL_OUTBOX_REASON } from '../../shared/sending/sendOutcome.ts';
import { PRE_TRANSPORT_LOCAL_MESSAGE, reasonHint } from '../../shared/sending/sendWords.ts';
import { toLocalInputValue } from '../composer/send/localTime.ts';
import { toasts } from '../toast/toasts.ts';
import { installTestBridge } from '../testBridge.ts';
import { outboxHint } from './outboxCopy.ts';
import { OutboxOverlay } from './OutboxOverlay.tsx';
import { countLetters, useOutboxCount, useOutboxCountState } from './useOutboxCounts.ts';

const HOUR_MS = 3_600_000;
/**
 * Has no status, so a test names the one it is about; the cast covers the gap.
 */
const itemOf = (change: Partial<OutboxItem>): OutboxItem =>
  ({
    id: 'one',
    rail: 'native',
    accountId: 'a',
    draftId: 'one',
    to: ['bo@x.example'],
    cc: [],
    bcc: [],
    subject: 'Boats',
    createdAt: 0,
    attempts: 0,
    nextAttemptAt: 0,
    ...change,
  }) as OutboxItem;
/**
 * The blank subject and the empty recipients are on purpose: they lead to “(no subject)” and to no
 * “To” line. The draft differs from that of itemOf, so the two defaults are two letters.
 */
const jobOf = (change: Partial<ScheduledSend>): ScheduledSend => ({
  account_id: 'a',
  draft_id: 'later',
  op_id: 1,
  subject: ' ',
  recipients: [],
  state: 'scheduled',
  send_at_ms: Date.now() + HOUR_MS,
  ...change,
});

/**
 * An Error here makes listing and updating throw, which stands for a store that can't be read.
 */
let items: OutboxItem[] | Error;
let jobs: ScheduledSend[];
/**
 * What was asked of the bridge and the closing of the overlay, in order, as a name followed by its
 * arguments.
 */
let calls: [name: string, ...args: unknown[]][];

beforeEach(() => {
  [items, jobs, calls] = [[], [], []];
});
afterEach(cleanup);

/**
 * Opens the overlay on a bridge that keeps its state in `items` and `jobs`. Given answers are
 * spread last and replace the defaults. The result pushes events from the bridge into the window.
 */
async function open(answers: Record<string, (...args: never[]) => unknown> = {}) {
  // Logs the call and gives a fixed answer, which is made when the bridge is installed and not per
  // call.
  const called =
    (name: string, answer: unknown) =>
    (...args: unknown[]) => {
      calls.push([name, ...args]);
      return answer;
    };
  const { push } = installTestBridge({
    [IPC.outboxUnreadable]: () => 0,
    [IPC.outboxList]() {
      if (items instanceof Error) throw items;
      return items;
    },
    // Merges the change into the stored item, so a later list shows the new status.
    [IPC.outboxUpdateStatus](change: UpdateOutboxStatusInput) {
      if (items instanceof Error) throw items;
      items = items.map((item) => (item.id === change.id ? { ...item, ...change } : item));
      return items;
    },
    // Removes from the same variable that the list is read from, so tests can look at `items`
    // afterwards.
    [IPC.outboxRemove]: (id: string) => (items = (items as OutboxItem[]).filter((item) => item.id !== id)),
    [IPC.confirmIntent]: called('confirm', { ok: true, token: 't' }),
    [IPC.sendDraft]: called('send', { ok: true, queuedTaskId: 't' }),
    // Counts as a readable record without letters, so by default the uncertain section does not
    // keep the Outbox from being empty.
    [IPC.listUnfiledSends]: () => ({ ok: false, reason: 'no_local_store', error: '' }),
    // Reads the variable at the time of the call, so a test can change the schedule behind the
    // window's back.
    [IPC.scheduledSendsList]: () => ({ ok: true, sends: jobs }),
    [IPC.scheduledSendReschedule]: called('reschedule', { ok: false, rejectedReason: 'user_cancelled' }),
    // Lets go of a job that is no longer `scheduled` and refuses one that is. So dismissing
    // `not_sent` works by default, while cancelling a waiting letter fails.
    [IPC.scheduledSendCancel](_accountId: string, draftId: string) {
      const isOver = jobs.some(({ draft_id, state }) => draft_id === draftId && state !== 'scheduled');
      if (!isOver) return { ok: false, error: 'it is on its way' };
      jobs = jobs.filter(({ draft_id }) => draft_id !== draftId);
      return { ok: true };
    },
    [IPC.resolveSendConfirm]: called('ask again', { ok: true, token: 'again' }),
    [IPC.resolveSend]: called('resolve', { ok: true }),
    ...answers,
  });
  render(<OutboxOverlay onClose={() => calls.push(['close'])} />);
  await settle();
  return push;
}
/**
 * Waits 10 ms inside act, so that answers of the bridge and the renders they cause are done before
 * the next check.
 */
const settle = () => act(() => new Promise((done) => setTimeout(done, 10)));
const text = () => screen.getByRole('dialog').textContent;
const focused = () => document.activeElement?.textContent;
/**
 * The name must fit exactly one button, or the query throws. `detail` is the click count of the
 * browser: 2 stands for the second click of a double click.
 */
async function press(name: string, detail = 1): Promise<void> {
  fireEvent.click(screen.getByRole('button', { name }), { detail });
  await settle();
}

// Covers both ways to lose the queue: at opening, and in the middle of an action.
test('an outbox that nobody can read is no empty one, and nothing acts on it', async () => {
  items = new Error('the settings file is damaged');
  await open();
  assert.match(text(), /couldn’t read your Outbox.*may still be waiting.*the settings file is damaged/);
  assert.doesNotMatch(text(), /Outbox is empty|Retry|Discard|Send all/);
  // The store can be read again, but the view learns of it through the button.
  items = [itemOf({ status: 'held' })];
  await press('Try again');
  assert.match(text(), /Boats.*Not sent — you cancelled/);
  // The store breaks after the letter was drawn, so pressing its button has to end in the
  // unreadable view and not in a letter that seems untouched.
  items = new Error('again');
  await press('Send now');
  assert.match(text(), /couldn’t read your Outbox/);
});

test('each letter offers what its state allows, and is sent by one click only', async () => {
  items = [itemOf({ status: 'failed', error: 'forbidden' })];
  await open();
  await press('Retry');
  // One confirmation and one send for one press, in this order.
  assert.deepEqual(
    calls.map(([name]) => name),
    ['confirm', 'send'],
  );
  assert.match(text(), /Outbox is empty/);
});

test('what waits for the sign-in of its writer says so, and is left to them', async () => {
  // A withheld letter comes without its words, so the view has nothing but the flag to go by.
  const words: Partial<OutboxItem> = { subject: '', to: [], isWithheld: true };
  items = [itemOf({ status: 'queued' }), itemOf({ id: 'other', rail: 'platform', status: 'queued', ...words })];
  await open();
  await press('Send all now');
  assert.match(text(), /Message from a Tavren mailbox.*Only its writer can go on with it/);
  // The first letter has left. The remaining one is queued too, but as it is withheld it brings up
  // neither the button for all nor buttons of its own.
  assert.doesNotMatch(text(), /Boats|Send all|Retry|Discard|Outbox is empty/);
  // A single pair of calls for two queued letters: the withheld one was not tried.
  assert.deepEqual(
    calls.map(([name]) => name),
    ['confirm', 'send'],
  );
});

test('a letter that may have arrived is repeated only after its reader looked, on the way made for that', async () => {
  items = [itemOf({ status: 'uncertain', error: 'unknown' })];
  await open();
  await press('I checked Sent');
  // The second click of a double click has detail 2 and must reach nobody, which the empty log
  // shows.
  await press('Send again', 2);
  assert.deepEqual(calls, []);
  await press('Send again');
  // The token from the confirmation comes back as `intent`, and the ordinary confirm and send
  // calls are not used.
  assert.deepEqual(calls, [
    ['ask again', { accountId: 'a', draftId: 'one' }],
    ['resolve', { accountId: 'a', draftId: 'one', action: 'resend', intent: 'again' }],
  ]);
  // The repeated letter is also taken out of the queue, where it would otherwise be offered again.
  assert.deepEqual(items, []);
});

test('a lost answer is settled by its reader, and the engine’s refusal is shown as it is', async () => {
  const row = { accountId: 'a', draftId: 'd', messageIdHeader: '<fog@x>', submittedAt: '2030-01-07T00:00:00Z' };
  // Two rows, of which one is to be listed: `accepted` has its answer. Were both listed, pressing
  // “It arrived” would find two buttons and throw.
  const rows = [
    { ...row, phase: 'unconfirmed' },
    { ...row, draftId: 'e', messageIdHeader: '<filed@x>', phase: 'accepted' },
  ];
  // Its draft is in none of the rows, so this failure has to appear as a row of its own.
  const lost = { accountId: 'a', draftId: 'gone', messageIdHeader: '<gone@x>', error: 'mailbox full' };
  // Read on each call, so the same button can first be refused and then succeed.
  let answer: object = { ok: false, error: 'no send record for draft — nothing was sent' };
  await open({
    [IPC.listUnfiledSends]: () => ({ ok: true, rows, retainedAfterFiling: [], resendFailures: [lost] }),
    [IPC.resolveSend]: () => answer,
  });
  assert.match(text(), /without a copy hereMay already have been sent.*without a copy heremailbox full/);
  // Message ids may stand in tooltips, which are not part of the text.
  assert.doesNotMatch(text(), /@x/);
  await press('It arrived');
  assert.match(text(), /no send record for draft — nothing was sent/);
  answer = { ok: true };
  await press('It arrived');
  assert.doesNotMatch(text(), /May already have been sent/);
});

test('a letter stands in one place only, and an outbox with a letter for later is not empty', async () => {
  const row = { accountId: 'a', draftId: 'one', messageIdHeader: '<fog@x>', submittedAt: '2030-01-07T00:00:00Z' };
  // Draft `one` is put in the queue, the schedule and the record of sends. Tide is in the schedule
  // alone.
  items = [itemOf({ status: 'uncertain', error: 'unknown' })];
  jobs = [jobOf({ draft_id: 'one', state: 'uncertain', subject: 'Boats' }), jobOf({ subject: 'Tide' })];
  const rows = [{ ...row, subject: 'Boats', phase: 'unconfirmed' }];
  await open({ [IPC.listUnfiledSends]: () => ({ ok: true, rows, retainedAfterFiling: [], resendFailures: [] }) });
  // Gathers the title of each row across all sections, so a repeated letter would show up as a
  // second Boats.
  const letters = [...screen.getByRole('dialog').querySelectorAll('li strong')].map(({ textContent }) => textContent);
  assert.deepEqual(letters, ['Boats', 'Tide']);
  assert.doesNotMatch(text(), /Outbox is empty/);
});

test('a scheduled letter takes only a time that can be, and says why it was not cancelled', async () => {
  // One job is waiting and one is over, so Cancel send, Change time and Dismiss each fit one
  // button.
  const tide = jobOf({ draft_id: 'tide', op_id: 2, state: 'not_sent', error: 'the clock was set', subject: 'Tide' });
  jobs = [jobOf({}), tide];
  await open();
  assert.match(text(), /\(no subject\)Scheduled.*TideNot sent.*the clock was set/);
  assert.doesNotMatch(text(), /To /);
  await press('Cancel send');
  // The refusal is followed by a new read. The job is still `scheduled`, so the reason is shown in
  // its row.
  assert.match(text(), /it is on its way/);
  await press('Change time');
  const field = screen.getByLabelText('New send time for (no subject)');
  // A time in the past is stopped in the window, before the bridge is asked.
  fireEvent.change(field, { target: { value: '2020-01-01T08:00' } });
  await press('Review');
  assert.match(text(), /That time has already passed\./);
  const later = new Date(Date.now() + 2 * HOUR_MS);
  fireEvent.change(field, { target: { value: toLocalInputValue(later) } });
  await press('Review');
  // Two hours ahead passes the check, so the call reaches the bridge, which answers that the user
  // backed out.
  assert.equal(calls.at(-1)![0], 'reschedule');
  // Backing out leaves no complaint, and the field is still there for the Escape below.
  assert.doesNotMatch(text(), /already passed|not scheduled/);
  fireEvent.keyDown(field, { key: 'Escape' });
  await settle();
  // The field is gone and the focus is back on the button that opened it, not lost to the page.
  assert.deepEqual([screen.queryByLabelText(/New send time/), focused()], [null, 'Change time']);
  // Escape ended the editing alone; closing the overlay would have been logged last.
  assert.notEqual(calls.at(-1)![0], 'close');

  // Meanwhile it was put on the schedule anew, in another window.
  jobs = [jobs[0]!, { ...tide, state: 'scheduled' }];
  // The window still shows the old state. Dismiss reads again, finds the letter waiting and must
  // leave it on the schedule.
  await press('Dismiss');
  assert.match(text(), /TideScheduled/);
  // The letter is over again, so this time Dismiss removes it from the store and not just from the
  // screen.
  jobs = [jobs[0]!, tide];
  cleanup();
  await open();
  await press('Dismiss');
  assert.doesNotMatch(text(), /Tide/);
  assert.equal(jobs.length, 1, 'nor when the Outbox is opened again');
});

// Three ways to be late or in the dark: the letter is leaving, it is gone, or the schedule can't
// be read.
test('what comes too late for a scheduled letter says where that is, and never that nothing was sent', async () => {
  const refused = { ok: false, rejectedReason: 'engine_refused', error: 'This message is being sent now.' };
  const boats = jobOf({ subject: 'Boats' });
  jobs = [boats];
  await open({
    // Changes the schedule while it answers, as if the letter had started to leave between the
    // press and the refusal.
    [IPC.scheduledSendReschedule]: () => ((jobs = [{ ...boats, state: 'sending' }]), refused),
  });
  await press('Change time');
  await press('Review');
  assert.match(text(), /BoatsSending now….*Its time was not changed. It is being sent now./);
  // The editor closes although a time was typed, because the job is no longer `scheduled`.
  assert.equal(screen.queryByLabelText(/New send time/), null);

  jobs = [boats];
  cleanup();
  // Here the job vanishes during the call, so there is no row left to hold a note.
  await open({ [IPC.scheduledSendCancel]: () => ((jobs = []), { ok: false, error: 'There is no scheduled send.' }) });
  await press('Cancel send');
  assert.doesNotMatch(text(), /Boats/);
  // The warning must outlive the row, so it is looked for among the toasts.
  assert.match(toasts.snapshot()[0]!.message, /“Boats” is no longer scheduled. It may have been sent/);

  cleanup();
  await open({ [IPC.scheduledSendsList]: () => ({ ok: false, reason: 'no_engine', error: '' }) });
  assert.match(text(), /couldn’t read what is scheduled/);
  // Neither section may call itself empty when the schedule is not known.
  assert.doesNotMatch(text(), /Outbox is empty|Nothing is scheduled/);
});

test('the keyboard goes on with the next letter, with the one before, and at last with the heading', async () => {
  items = ['one', 'two', 'three'].map((id) => itemOf({ id, subject: id, status: 'failed' }));
  await open();
  // Gives the title of the row that has the focus now and the text of the focused element.
  const discard = async (subject: string) => {
    const row = screen.getByText(subject).closest('li')!;
    const button = within(row).getByRole('button', { name: 'Discard' });
    // fireEvent.click does not move the focus as a real click may, so it is set by hand first.
    button.focus();
    fireEvent.click(button);
    await settle();
    return `${document.activeElement!.closest('li')?.querySelector('strong')?.textContent}: ${focused()}`;
  };
  // Run one after another. Without `two`, the next is `three`; `three` is the last, so the focus
  // goes back to `one`; after that no row is left, hence `undefined` and the heading.
  assert.deepEqual(
    [await discard('two'), await discard('three'), await discard('one')],
    ['three: Retry', 'one: Retry', 'undefined: Outbox'],
  );
});

test('each letter that needs its writer is counted, and once', () => {
  // Held because the draft was changed, which is counted apart from a letter that its writer
  // stopped.
  const held = { status: 'held', error: DRAFT_CHANGED } as const;
  const letters = [
    itemOf({ draftId: 'waits', status: 'queued' }),
    itemOf({ draftId: 'lost', status: 'uncertain' }),
    itemOf({ draftId: 'rewritten', ...held }),
    itemOf({ draftId: 'rewritten after a lost answer', ...held }),
    itemOf({ draftId: 'refused by its writer', status: 'held' }),
  ];
  // Two of these share a draft with a letter above and one has no letter in the queue.
  const unanswered = ['lost', 'rewritten after a lost answer', 'only in the journal'].map((draftId) => ({
    accountId: 'a',
    draftId,
    messageIdHeader: '<m>',
    submittedAt: '',
  }));
  // `waits` is the count of 1. Uncertain are `lost`, counted once though it is in both lists, the
  // rewritten one with a lost answer, and the one in the journal: 3. That leaves one changed and
  // one cancelled.
  assert.deepEqual(countLetters(letters, unanswered), { count: 1, failed: 0, uncertain: 3, changed: 1, cancelled: 1 });
});

test('a letter says what held it up and what happens next, and promises nothing', () => {
  // A fixed clock, so that waiting times come out the same on each run.
  const now = 1_000_000;
  const hint = (change: Partial<OutboxItem>, isAutomatic = true) => outboxHint(itemOf(change), now, isAutomatic);
  // Due 90,000 ms after `now`, which the hints give as “~90s”.
  const queued = { status: 'queued', nextAttemptAt: now + 90_000 } as const;
  // The pairs cover a letter without an error, known reasons with and without automatic retry, and
  // text that follows a reason. `constructor` must read as an unknown reason and not find an
  // inherited property. A retry that is a day away is told as happening now.
  const hints: [hint: string, expected: string][] = [
    [hint({ status: 'queued' }), ''],
    [hint({ ...queued, error: 'network:offline' }), 'You were offline and it didn’t send. Retrying in ~90s.'],
    [
      hint({ ...queued, error: 'http_429: retry after 90' }),
      'The mail server is limiting how fast Tavren Mail can send, and asked it to wait. Retrying in ~90s.',
    ],
    [
      hint({ ...queued, error: 'network:x' }, false),
      'Couldn’t reach the mail server. It won’t retry on its own — use Send all now.',
    ],
    [
      hint({ status: 'failed', error: 'network:engine_unavailable' }),
      'The mail engine wasn’t running. It won’t retry on its own — retry or discard it.',
    ],
    [reasonHint(PRE_TRANSPORT_LOCAL_OUTBOX_REASON), PRE_TRANSPORT_LOCAL_MESSAGE],
    [reasonHint('network:pre_transport'), 'Couldn’t reach the mail server.'],
    [reasonHint('constructor'), 'Send failed.'],
    [reasonHint('provider_refused: 554 looks like spam'), 'The mail server refused this message: 554 looks like spam.'],
    // The clock was set back by a day.
    [
      hint({ ...queued, error: 'network:x', nextAttemptAt: now + 24 * HOUR_MS }),
      'Couldn’t reach the mail server. Trying again now.',
    ],
  ];
  for (const [actual, expected] of hints) assert.equal(actual, expected);
});

test('a record that nobody can read is no empty outbox in the title bar either', async () => {
  items = [];
  // The list is readable and empty; the one damaged record is known by its number alone.
  await open({ [IPC.outboxUnreadable]: () => 1 });
  const { result } = renderHook(() => useOutboxCountState());
  await settle();
  // The unreadable record is told as failed and not as a waiting letter.
  assert.deepEqual([result.current.count, result.current.failed], [0, 1]);
});

test('the number of waiting letters is gone with them when all mail is erased', async () => {
  items = [itemOf({ status: 'queued' })];
  const push = await open();
  const { result } = renderHook(() => useOutboxCount());
  await settle();
  // Kept now, because `result.current` changes with the next render.
  const before = result.current;
  items = [];
  // The store is emptied before the event, so the read that the event causes finds no letters and
  // the number falls from 1 to 0.
  act(() => push(IPC.engineEvent, { event: 'mail_erased' }));
  await settle();
  assert.deepEqual([before, result.current], [1, 0]);
});
