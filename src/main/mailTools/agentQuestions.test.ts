/*
 * Puts questions to a faked user and checks what they say, when they are refused and what a yes
 * permits. Most tests go through a setup that joins the real calendar stores and dialog serializer
 * to a fake engine and a fake box; the engine records each command and the box each question
 * shown. A yes gives a token, and the calendar test follows it into the command that is finally
 * written. Event, account and dialog state are plain objects that a test changes between two
 * questions, so the order of steps matters. One test leaves the setup aside and checks how the
 * application's level and a mailbox's level combine.
 */
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { MessageBoxOptions } from '../../runtime/desktop.ts';
import type { ToolAnswer } from '../auth/toolRequest.ts';
import { ConfirmDialogSerializer } from '../sending/confirmDialogSerializer.ts';
import { createAgentQuestions } from './agentQuestions.ts';
import { autonomyLevel } from './autonomy.ts';
import { LocalMailCalendarStore } from './localMailCalendarStore.ts';
import { PlatformBackedMailCalendarStore } from './platformBackedCalendarStore.ts';

/**
 * The organizer has the same address as the account in setUp, so the account calls this meeting.
 * read_only is typed wider than its value so that a test can set it to true.
 */
const MEETING = {
  event_id: 'e',
  account_id: 'cal',
  subject: 'Board meeting',
  start: '2030-01-07T09:00:00.000Z',
  end: '2030-01-07T10:00:00.000Z',
  all_day: false,
  organizer_email: 'ann@one.test',
  location: 'Harbour',
  attendees: [{ email: 'bo@two.test', name: null, status: 'ACCEPTED' }],
  etag: 'v1',
  read_only: undefined as true | undefined,
};

const CANCELLED = { ok: false, reason: 'user_cancelled' } as const;

/**
 * answer is the index of the button clicked: 0 cancels, 1 confirms, 2 allows the batch. onAsked
 * runs while the box counts as open, before the click is returned.
 */
function setUp({ answer = 1, onAsked = () => {}, dialog = { isOpen: false } } = {}) {
  const heard: ClientCommand[] = [];
  const asked: MessageBoxOptions[] = [];
  // A shallow copy for each setup: reassigning a field stays within one test, but the attendees
  // array is shared with MEETING and must not be changed in place.
  const event = { ...MEETING };
  const account = { account_id: 'cal', provider: 'caldav', write_enabled: true, email: 'ann@one.test' };
  const engine = {
    async sendCommand(command: ClientCommand): Promise<never> {
      heard.push(command);
      if (command.command === 'list_calendar_accounts') {
        return { event: 'calendar_accounts', accounts: [account] } as never;
      }
      // Any other command gets the event as it stands now, so a field changed by a test shows in
      // the next read.
      return { event: 'calendar_event_result', item: event } as never;
    },
  };
  const cloud = new PlatformBackedMailCalendarStore({ list: async () => ({ ok: true, events: [] }) });
  const calendar = new LocalMailCalendarStore(engine, () => 1, cloud);
  const serializer = new ConfirmDialogSerializer();
  const questionsOf = createAgentQuestions({
    calendar,
    describeAccount: (accountId) => `${accountId}@one.test`,
    untilPause: async () => {},
    // With this answer readTarget yields null, so an action on a message has nothing to show.
    getMessage: async () => ({ error: 'no messages here' }),
    sending: { serializer, confirm: async () => CANCELLED, confirmDomain: async () => CANCELLED },
    async showBox(options) {
      // Mimics a box that could not open because another dialog is up. It returns before the
      // question is recorded, so asked holds just what a user would have seen.
      if (dialog.isOpen) return { response: options.cancelId, checkboxChecked: false, isUnasked: true };
      asked.push(options);
      onAsked();
      return { response: answer, checkboxChecked: false };
    },
  });
  return { account, asked, calendar, event, heard, questions: questionsOf('assistant'), serializer };
}

test('a change of an event is shown as the event will be, with the guests that it keeps, and just that is written', async () => {
  const { asked, calendar, event, heard, questions } = setUp();
  const change = { account_id: 'cal', event_id: 'e', location: 'Boat house' };
  const token = await questions.confirm('cal_update_event', change, {});
  assert.ok(typeof token === 'string');
  const { detail = '' } = asked[0]!;
  assert.match(detail, /^Account: cal@one\.test\nEvent id: e\nTitle: Board meeting\nStarts: .*2030.*:00\n/);
  assert.match(detail, /\nWhere: Boat house\nOrganizer: ann@one\.test\nInvitations go to \(1\):\n {2}• bo@two\.test\n/);

  // Somebody else may change it meanwhile.
  event.subject = 'Another meeting';
  event.etag = 'v2';
  await calendar.updateEvent(change, token);
  const written = heard.at(-1)!;
  assert.ok(written.command === 'update_calendar_event');
  // The event now has the title Another meeting and the etag v2, yet the write carries Board
  // meeting and v1. The token leads back to the plan that was shown, so the user's yes covers that
  // text alone, and the old etag goes out with it.
  assert.deepEqual(
    [written.event.subject, written.event.location, written.event.etag, written.intent],
    ['Board meeting', 'Boat house', 'v1', token],
  );

  // An empty list is a change of its own: it removes every guest, whereas leaving attendees out,
  // as in the first question, keeps them.
  await questions.confirm('cal_update_event', { account_id: 'cal', event_id: 'e', attendees: [] }, {});
  // Taking this question off the list leaves the first one at index 0, which is why the deletion
  // below is found at index 1.
  assert.match(asked.pop()!.detail!, /\nInvitations: none\nNo longer among the guests \(1\):\n {2}• bo@two\.test\n/);

  await questions.confirm('cal_delete_event', { account_id: 'cal', event_id: 'e' }, {});
  // A new question reads the calendar again and so shows the title as changed meanwhile.
  assert.match(asked[1]!.detail!, /\nTitle: Another meeting\n[^]*\nGuests \(1\):\n {2}• bo@two\.test\n/);
});

test('guests are promised an invitation only where the calendar sends one, also before any page has looked at it', async () => {
  const { account, asked, event, questions } = setUp();
  const change = { account_id: 'cal', event_id: 'e', location: 'Boat house' };
  // Changes the account in place, asks, and returns the words before the guest count: a line
  // "Invitations go to (1):" gives "Invitations go to".
  const leadAfter = async (more: object) => {
    Object.assign(account, more);
    await questions.confirm('cal_update_event', change, {});
    return /^.*(?= \(1\):$)/m.exec(asked.pop()!.detail!)?.[0];
  };
  assert.equal(await leadAfter({ sends_invitations: false }), 'Guests');
  assert.equal(await leadAfter({ sends_invitations: true }), 'Invitations go to');
  event.organizer_email = 'cy@two.test';
  // sends_invitations is still true from the step before. The heading changes because the
  // organizer is no longer the account's own address.
  assert.equal(await leadAfter({}), 'Guests');
});

test('nobody is asked for a change that can’t be made', async () => {
  const { asked, event, questions } = setUp();
  const lunch = { account_id: 'cal', subject: 'Lunch', start: MEETING.start, end: MEETING.end };
  const create = (more: object) => questions.confirm('cal_create_event', { ...lunch, ...more }, {});
  await assert.rejects(create({ rrule: 'FREQ=DAILY' }), /repeating events/);
  await assert.rejects(create({ description: 'Bring oars' }), /goes into notes/);
  // Naming a time zone beside the start does not help: the time itself has to carry its offset.
  await assert.rejects(create({ start: '2030-01-07T09:00:00', timezone: 'Europe/Berlin' }), /offset from UTC/);
  await assert.rejects(create({ account_id: 'other' }), /unknown_account/);
  const stolen = { account_id: 'cal', event_id: 'e', organizer_email: 'eve@evil.test' };
  await assert.rejects(questions.confirm('cal_update_event', stolen, {}), /nobody can change who calls/);
  event.read_only = true;
  await assert.rejects(questions.confirm('cal_delete_event', { account_id: 'cal', event_id: 'e' }, {}), /only be read/);
  // The fake getMessage answers with an error, so the message can't be described and the action is
  // refused.
  await assert.rejects(questions.confirm('mail_archive', { account_id: 'a', message_id: 'm' }, {}), /nobody was asked/);
  // Checked once at the end, this shows that each refusal above came before a box was opened.
  assert.deepEqual(asked, []);
});

test('a no, a late click, a withdrawn question and an open one are no consent', async () => {
  const folder = { account_id: 'a', name: 'Oars' };
  const confirm = (questions: ReturnType<typeof setUp>['questions'], options = {}) =>
    questions.confirm('mail_create_folder', folder, options);
  assert.equal(await confirm(setUp({ answer: 0 }).questions), null);
  // The fake pause settles before the timeout of 0 ms can fire, so the box is shown and clicked.
  // The click then comes after the deadline, which gives null and not an error.
  assert.equal(await confirm(setUp().questions, { deadline: Date.now() - 1 }), null);
  const asker = new AbortController();
  // The request is withdrawn while the box is open; Confirm is clicked all the same and must not
  // count.
  assert.equal(await confirm(setUp({ onAsked: () => asker.abort() }).questions, { signal: asker.signal }), null);

  const { asked, questions, serializer } = setUp({ answer: 2 });
  const batchScope = { action: 'move', target: 'Receipts' } as const;
  const allowed = await confirm(questions, { offerBatch: true, batchScope });
  assert.ok(allowed !== null && typeof allowed === 'object' && allowed.scope === 'batch');
  assert.deepEqual(asked[0]!.buttons, ['Cancel', 'Confirm', 'Allow moves to “Receipts” for this chat (10 min)']);
  const closed = Promise.withResolvers<void>();
  // Holds the serializer's turn until closed is resolved, as a question about a letter would.
  void serializer.runInTurn('a letter of the user’s', () => closed.promise);
  await assert.rejects(confirm(questions), /another question is open/);
  assert.equal(asked.length, 1);
  closed.resolve();
});

test('a mailbox may hold agents back further than the application, and never less', async () => {
  const level = (appLevel: unknown, answer: ToolAnswer, args = { account_id: 'a' }) =>
    autonomyLevel(args, appLevel, async () => answer);
  const mailbox = (autonomy_level?: string) => ({ settings: { autonomy_level } });
  // The stricter of the two wins: auto in the mailbox cannot loosen confirm in the application.
  assert.equal(await level('confirm', mailbox('auto')), 'confirm');
  assert.equal(await level('confirm', mailbox('observe')), 'observe');
  assert.equal(await level('confirm', mailbox()), 'confirm');
  // Without an account the settings are not needed. Had they been read, the empty answer would
  // have led to a rejection.
  assert.equal(await level('propose', {}, {} as never), 'propose');
  await assert.rejects(level('confirm', mailbox('godmode')), /not a known level/);
  await assert.rejects(level('confirm', { error: 'engine died' }), /could not be read: engine died/);
  await assert.rejects(level(undefined, mailbox()), /app autonomy setting is unreadable/);
});

test('after each no an agent waits longer before it asks again', async () => {
  const dialog = { isOpen: true };
  const { asked, questions } = setUp({ answer: 0, dialog });
  const ask = (patienceMs: number) =>
    questions.confirm('mail_create_folder', { account_id: 'a', name: 'Oars' }, { deadline: Date.now() + patienceMs });
  // The clocks for rest and deadline stand still until advanced, while setTimeout stays real, so
  // the waits in the code still end by themselves.
  vi.useFakeTimers({ toFake: ['performance', 'Date'] });
  try {
    // Nobody has said no while they chose a file.
    for (let tries = 0; tries < 2; tries++) await assert.rejects(ask(1000), /another question is open/);
    dialog.isOpen = false;
    for (const restMs of [2000, 4000, 8000]) {
      await ask(1000);
      vi.advanceTimersByTime(restMs - 1);
      // After the first no, 1999 ms have passed and 1 ms of rest is left. A patience of 0 ms can't
      // wait that out, so no box is shown; one millisecond later the next round may ask.
      await assert.rejects(ask(0), /no moment for a question/);
      vi.advanceTimersByTime(1);
    }
    assert.equal(asked.length, 3);
  } finally {
    vi.useRealTimers();
  }
});
