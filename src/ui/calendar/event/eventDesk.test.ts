/*
 * Runs the event desk with a real calendar store over a test bridge that plays the main process.
 * Before each test the four shared variables are reset; a test then steers the answers through
 * `stored`, `isConfirmed` and `refusal`, and reads from `asked` what was requested and in which
 * order. `open` builds the store and the desk and selects the one stored event, so it comes first
 * in each test. Toasts and waiting events live outside the desk, so tests that leave some behind
 * clear them at their end.
 */
import assert from 'node:assert/strict';
import { beforeEach, test, vi } from 'vitest';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { CALENDAR_IPC, IPC } from '../../../../bridge/channels.ts';
import { CALENDAR_REFUSALS, type CalendarEventWire } from '../../../engine/calendar.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { installTestBridge } from '../../testBridge.ts';
import { toasts } from '../../toast/toasts.ts';
import { createCalendarStore } from '../calendarStore.ts';
import { testEvent } from '../testEvent.ts';
import { sanitizeComposerDraft, wholeDraft, type ComposerDraft, type InitialDraft } from './composerDraft.ts';
import { createEventDesk } from './eventDesk.ts';
import { waitingEvents } from './waitingEvents.ts';

/**
 * The clock stands still, so the operation ids that end in this time can be compared as whole
 * strings.
 */
const NOW = Date.parse('2026-11-05T08:20:00Z');
const ACCOUNT: CalendarWriteAccount = {
  accountId: 'cal:caldav:ada@x.example',
  provider: 'caldav',
  writeEnabled: true,
  email: 'ada@x.example',
  displayName: null,
  readOnlyProvider: false,
};
const PROTON = { ...ACCOUNT, accountId: 'cal:proton:p@x.example', writeEnabled: false, readOnlyProvider: true };
const CRANE = testEvent('crane', {
  account_id: ACCOUNT.accountId,
  subject: 'Crane',
  start: '2026-11-05T12:00:00.000Z',
  end: '2026-11-05T13:00:00.000Z',
  organizer_email: 'bob@x.example',
  location: 'Quay 4',
  attendees: [{ email: 'ada@x.example', name: 'Ada', status: 'NEEDS-ACTION' }],
});

/** A main process with one calendar, whose server holds `stored`. */
let asked: [channel: string, request: object][];
let stored: CalendarEventWire[];
let isConfirmed: boolean;
/**
 * The reason with which each write is turned down, the switch for writes included; null lets them
 * through.
 */
let refusal: string | null;

beforeEach(() => {
  [asked, stored, isConfirmed, refusal] = [[], [CRANE], true, null];
  // Requests are noted before they are refused, so failed tries show up in `asked` too. The answer
  // takes only id and title from the request and the times from `CRANE`: whatever is created lands
  // on 5 November. Requests without an event, such as a deletion, get null back.
  const write = (channel: string) => (request: { event?: { eventId?: string; subject: string } }) => {
    asked.push([channel, request]);
    if (refusal) return { ok: false, reason: refusal };
    const { event } = request;
    return {
      ok: true,
      event: event ? { ...CRANE, event_id: event.eventId ?? '', subject: event.subject, etag: '9' } : null,
    };
  };
  installTestBridge({
    [IPC.confirmIntent]: (request: object) => {
      // Confirmations go into the same list as the writes, which lets a test check the order
      // between them.
      asked.push(['confirm', request]);
      return isConfirmed ? { ok: true, token: 'yes' } : { ok: false, reason: 'user_cancelled' };
    },
    [CALENDAR_IPC.listAccounts]: () => ({ ok: true, accounts: [ACCOUNT, PROTON] }),
    // `stored` is read at the time of the call, so a test that reassigns it changes what the next
    // read finds.
    [CALENDAR_IPC.listLocalEvents]: () => ({ ok: true, events: stored }),
    [CALENDAR_IPC.setWriteEnabled]: write('switch'),
    [CALENDAR_IPC.createEvent]: write('create'),
    [CALENDAR_IPC.updateEvent]: write('update'),
    [CALENDAR_IPC.deleteEvent]: write('delete'),
    [CALENDAR_IPC.rsvp]: write('rsvp'),
  });
});

async function open() {
  const calendar = createCalendarStore({ ...getBridge().calendar, now: () => NOW });
  // The events must be there before the desk is used, because the first of them is taken from the
  // snapshot below.
  await Promise.all([calendar.listAccounts(), calendar.read(true)]);
  const desk = createEventDesk(calendar, () => NOW);
  desk.attend();
  const crane = calendar.snapshot().events[0]!;
  calendar.select(crane);
  return { calendar, desk, crane };
}

/**
 * Turns a draft into what `desk.save` takes, and fails at once if the draft itself is refused.
 */
function accepted(initial: InitialDraft, change: Partial<ComposerDraft>) {
  const answer = sanitizeComposerDraft({ ...wholeDraft(initial), ...change });
  assert.ok(answer.ok);
  return answer;
}

test('a new event is written as it was confirmed, under one id over every try, and once', async () => {
  const { calendar, desk } = await open();
  desk.openNew();
  const { initial } = desk.snapshot().composer!;
  assert.match(initial.eventId!, /^evt-[a-z\d]+-[a-z\d]{8}$/);
  const draft = accepted(initial, { title: 'Load test' });

  refusal = CALENDAR_REFUSALS.unsure;
  // Two saves at the same moment must lead to one confirmation and one write. The unsure answer
  // then leaves the composer open with the very same `initial`, so the next try carries the same
  // event id.
  await Promise.all([desk.save(draft), desk.save(draft)]);
  assert.equal(desk.snapshot().composer?.initial, initial);
  assert.match(desk.snapshot().fault!.text, /nobody knows/);
  refusal = null;
  await desk.save(draft);

  const operationId = `cal-create:${ACCOUNT.accountId}:${NOW}`;
  const write = { accountId: ACCOUNT.accountId, event: draft.event };
  const once = [
    ['confirm', { rail: 'calendar_write', source: 'calendar', operationId, op: 'create', ...write }],
    ['create', { ...write, operationId, intentToken: 'yes' }],
  ];
  // One round for the doubled first try and one for the second. Both are equal down to the
  // operation id, and the write has the confirmed fields without `op`, plus the token.
  assert.deepEqual(asked, [...once, ...once]);
  assert.deepEqual([desk.snapshot().composer, calendar.snapshot().selected?.title], [null, 'Load test']);
});

test('a new event begins on a day that is shown, and is shown wherever it was saved to', async () => {
  const { calendar, desk } = await open();
  const begin = (day?: string) => {
    desk.openNew(day);
    const { initial } = desk.snapshot().composer!;
    desk.closeComposer();
    return initial.startLocal;
  };
  // The entries run from top to bottom, and each builds on the view that the one before has left.
  // While today is in view no start is given, which leaves it to the default of `wholeDraft`;
  // otherwise a day that was asked for or is shown begins at 09:00.
  const shown = [
    begin(),
    (calendar.setMode('month'), begin()),
    begin('2026-11-30'),
    (calendar.step(1), begin()),
    (calendar.setMode('week'), begin()),
    (calendar.openDay('2026-11-13'), begin()),
  ];
  const morning = (day: string) => `${day}T09:00`;
  assert.deepEqual(shown, [
    undefined,
    undefined,
    ...['2026-11-30', '2026-12-05', '2026-12-05', '2026-11-13'].map(morning),
  ]);

  desk.openNew();
  // As its server has it, on the 5th.
  await desk.save(accepted(desk.snapshot().composer!.initial, { title: 'Load test' }));
  // The view stood on the 13th, but the answer puts the event on the 5th, so the desk has to go
  // there to show it.
  const { mode, anchor, selected } = calendar.snapshot();
  assert.deepEqual([mode, anchor, selected?.title], ['day', '2026-11-05', 'Load test']);
  toasts.clear();
});

test('without a yes nothing is written', async () => {
  const { desk, crane } = await open();
  isConfirmed = false;
  await desk.remove(crane);
  await desk.answer(crane, 'accept');
  // One question for the deletion and one for the answer, with no write after either.
  assert.deepEqual(
    asked.map(([channel]) => channel),
    ['confirm', 'confirm'],
  );
  assert.equal(desk.snapshot().fault?.text, 'Could not confirm this change (no intent token).');
});

test('whoever has gone on hears of a change that was refused', async () => {
  const { calendar, desk, crane } = await open();
  refusal = 'write_failed';
  const removing = desk.remove(crane);
  // Runs while the removal is still waiting, so by the time of the refusal the event is no longer
  // open. The sentence then goes into a toast that starts with the title, since nothing else on
  // the screen says which event is meant.
  calendar.select(null);
  await removing;
  assert.equal(desk.snapshot().fault, null);
  assert.match(toasts.snapshot()[0]!.message, /^Crane: Nothing was changed/);
  toasts.clear();
});

test('what has taken its time changes nothing that was opened meanwhile', async () => {
  const { calendar, desk, crane } = await open();
  const lunch = { ...crane, eventId: 'lunch' };
  // The server no longer has the event, so a read after either change must leave the list empty.
  stored = [];
  const changes = [() => desk.answer(crane, 'accept'), () => desk.remove(crane)];
  for (const begin of changes) {
    calendar.select(crane);
    const change = begin();
    calendar.select(lunch);
    await change;
    // Compares the object itself: the finished change may neither close nor replace what the user
    // has opened since.
    assert.equal(calendar.snapshot().selected, lunch);
  }
  assert.deepEqual(calendar.snapshot().events, []);

  // While it is being saved, a letter is opened.
  for (const reason of [null, 'write_failed']) {
    refusal = reason;
    desk.openNew();
    const { composer } = desk.snapshot();
    const saving = desk.save(accepted(composer!.initial, { title: 'Load test' }));
    // Puts the composer among the waiting events while its save is under way. Success takes it out
    // again; a refusal leaves it there, so that what was typed isn't lost.
    desk.setAside();
    await saving;
    assert.deepEqual(waitingEvents.snapshot(), reason ? [composer] : []);
    assert.match(toasts.snapshot().at(-1)!.message, reason ? /^Nothing was changed/ : /^“Load test” is saved/);
    assert.equal(calendar.snapshot().selected, lunch);
  }
  waitingEvents.remove(waitingEvents.snapshot()[0]!);
  toasts.clear();
});

test('what is begun while another change is on its way is asked about at once, and saved after it', async () => {
  const { desk, crane } = await open();
  // Two days of one series: the ids agree up to the `#`. The desk has to treat a change of one as
  // standing in the way of the other.
  const [first, second] = ['crane#20261105', 'crane#20261106'].map((eventId) => ({ ...crane, eventId, repeats: true }));
  // Not awaited, so this answer is still on its way when the saves and the removal below begin.
  const changes = [desk.answer(first!, 'accept')];
  for (const title of ['One', 'Two']) {
    desk.setAside();
    desk.openNew();
    changes.push(desk.save(accepted(desk.snapshot().composer!.initial, { title })));
  }
  // It would be made from a version that is about to go.
  await desk.remove(second!);
  assert.match(toasts.snapshot().at(-1)!.message, /another change of this event or its series/);
  await Promise.all(changes);
  await Promise.all([desk.remove(first!), desk.remove(second!)]);
  // The first three questions come before any write, and their writes follow in the order in which
  // they were begun. The removal that was turned down adds nothing, not even a question. Once all
  // is done, both days can be removed, each with its own question.
  assert.deepEqual(
    asked.map(([channel]) => channel),
    ['confirm', 'confirm', 'confirm', 'rsvp', 'create', 'create', 'confirm', 'confirm', 'delete', 'delete'],
  );
  assert.deepEqual([desk.snapshot().composer, desk.snapshot().busy, waitingEvents.snapshot()], [null, [], []]);
  toasts.clear();
});

test('who was slower goes on from the newest version, wherever it has been moved to', async () => {
  const { calendar, desk, crane } = await open();
  desk.openEdit(crane);
  const draft = accepted(desk.snapshot().composer!.initial, { title: 'Crane: load test' });
  refusal = CALENDAR_REFUSALS.changed;
  // Moved seven weeks ahead, so a search among the days around the old date wouldn't find it.
  const moved = { ...CRANE, start: '2026-12-24T12:00:00.000Z', end: '2026-12-24T13:00:00.000Z', etag: '2' };
  stored = [moved];
  await desk.save(draft);
  const { composer, fault, busy } = desk.snapshot();
  // `initial` is now the server's version, with its etag and its title, not the title that was
  // typed. The next save is thus measured against the newest version.
  assert.deepEqual([composer?.initial.etag, composer?.initial.title, busy], ['2', 'Crane', []]);
  assert.match(fault!.text, /^Somebody else has changed this event/);
  assert.equal(calendar.snapshot().events[0]?.etag, '2');
});

test('an event that is open while the computer travels keeps its hours', async () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const { desk, crane } = await open();
  desk.openEdit(crane);
  vi.stubEnv('TZ', 'America/New_York');
  // The draft is made into an event after the move but must still use the zone it was opened in.
  // 12:00Z was filled in as 13:00 in Berlin; read on New York's clock, that would become 18:00Z.
  const { event } = accepted(desk.snapshot().composer!.initial, { title: 'Crane: load test' });
  vi.unstubAllEnvs();
  // Instants are compared, not texts, because the same moment can be written with different
  // offsets.
  assert.deepEqual([event.start, event.end].map(Date.parse), [crane.startTime, crane.endTime].map(Date.parse));
});

test('a deleted event leaves the screen at once, and an answer names the address of its calendar', async () => {
  const { calendar, desk, crane } = await open();
  await desk.answer(crane, 'tentative');
  stored = [];
  await desk.remove(crane);
  const { accountId } = ACCOUNT;
  // The answer carries the calendar's own address and its operation id names the response; the
  // deletion carries the etag of the version that was on the screen.
  assert.deepEqual(
    asked.filter(([channel]) => channel !== 'confirm').map(([, request]) => request),
    [
      {
        accountId,
        eventId: 'crane',
        response: 'tentative',
        attendeeEmail: 'ada@x.example',
        operationId: `cal-rsvp:${accountId}:crane:tentative:${NOW}`,
        intentToken: 'yes',
      },
      {
        accountId,
        eventId: 'crane',
        etag: '1',
        operationId: `cal-delete:${accountId}:crane:${NOW}`,
        intentToken: 'yes',
      },
    ],
  );
  assert.deepEqual([calendar.snapshot().events, calendar.snapshot().selected], [[], null]);
});

test('writes are switched by their own click, never for a calendar that is only read, and closed ones say so', async () => {
  const { calendar, desk, crane } = await open();
  await desk.switchWrites(PROTON.accountId, true);
  // The empty list shows that the refusal comes before the user is even asked.
  assert.deepEqual([asked, desk.snapshot().fault?.text], [[], 'This calendar provider is read-only (e.g. Proton).']);

  refusal = 'engine_unavailable';
  await desk.switchWrites(ACCOUNT.accountId, false);
  assert.match(desk.snapshot().fault!.text, /^Nothing was changed/);
  refusal = null;
  // The same click again succeeds, and the sentence of the failed one must go.
  await desk.switchWrites(ACCOUNT.accountId, false);
  assert.equal(desk.snapshot().fault, null);
  desk.askToDelete(crane);
  desk.openEdit(crane);
  desk.openNew();
  // Deleting, editing and creating are each turned down before anything opens. The test bridge
  // would still list this calendar as writable, so the desk must have learnt that it is closed
  // from the switch itself.
  const { deleting, composer, fault } = desk.snapshot();
  assert.deepEqual(
    [deleting, composer, fault?.text],
    [null, null, 'Read-only — enable writes for this calendar first.'],
  );
  assert.equal(calendar.snapshot().accounts.kind, 'listed');
});
