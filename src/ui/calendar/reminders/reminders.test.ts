/*
 * Runs startReminders on a fake clock from NOON, with storage in memory and a list of events that
 * tests change while it runs. The ports in start() keep what stands now in `shown`, whose values
 * dismiss as a user would, and log single reminders in `reminded`. Tests move time with pass(),
 * which also lets the promises of each look settle, then compare texts. Handing the same storage
 * map to another start() acts out a restart, after stop() has ended the run before.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { CalendarPeriod, LocalEventsAnswer } from '../../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../../engine/calendar.ts';
import type { DisplayEvent } from '../types.ts';
import { createReminderLead } from './reminderLead.ts';
import { planReminders, startReminders, type ReminderPorts } from './reminders.ts';

const MINUTE_MS = 60_000;
const NOON = Date.parse('2026-11-05T12:00:00Z');
const after = (minutes: number) => new Date(NOON + minutes * MINUTE_MS).toISOString();

test('events are planned from now up to the lead, its last moment included', () => {
  const rows = [-1, 0, 10, 11].map((minutes) => ({ startTime: after(minutes) }));
  const rowsAndNoMoment = [...rows, { startTime: 'soon' }];
  // Noon itself and the tenth minute count; one minute before or after doesn't. "soon" parses to
  // NaN, which fails both comparisons.
  assert.deepEqual(planReminders(rowsAndNoMoment, NOON, 10), [rows[1], rows[2]]);
  assert.deepEqual(planReminders(rows, NOON, 0), []);
});

const eventAt = (id: string, minutes: number) =>
  ({
    event_id: id,
    account_id: 'a',
    subject: id,
    start: after(minutes),
    end: after(minutes + 30),
    all_day: false,
    attendees: [],
  }) as unknown as CalendarEventWire;

const ACCOUNT = {
  accountId: 'a',
  provider: 'caldav',
  writeEnabled: false,
  email: 'ada@x.example',
  displayName: null,
  readOnlyProvider: false,
};
const declinedBy = (email: string) => ({ attendees: [{ email, name: null, status: 'DECLINED' }] });

let stop = () => {};
beforeEach(() => void vi.useFakeTimers({ now: NOON }));
afterEach(() => {
  // While the timers are still fake, so that the interval is cleared where it was set.
  stop();
  vi.useRealTimers();
});

function start(events: CalendarEventWire[], stored = new Map<string, string>(), ports: Partial<ReminderPorts> = {}) {
  const storage = { getItem: (key: string) => stored.get(key) ?? null, setItem: stored.set.bind(stored) };
  const reminded: string[] = [];
  /** Those that are shown, with what the user does to dismiss them. */
  const shown = new Map<string, () => void>();
  const lead = createReminderLead(storage);
  const answers = { isThere: true };
  stop = startReminders({
    lead,
    storage,
    remind(event, onDone) {
      let text = '';
      // An update may change the text, which is the key here, so the old entry goes first.
      // `reminded` isn't touched by updates.
      const show = ({ title, location }: Pick<DisplayEvent, 'title' | 'location'>) => {
        shown.delete(text);
        text = [title, location].filter(Boolean).join(' in ');
        shown.set(text, () => {
          shown.delete(text);
          onDone();
        });
      };
      show(event);
      reminded.push(text);
      return { update: show, withdraw: () => void shown.delete(text) };
    },
    remindOfRest(events, onDone) {
      let text = '';
      const show = ({ length }: readonly DisplayEvent[]) => {
        shown.delete(text);
        text = `${length} more`;
        shown.set(text, () => {
          shown.delete(text);
          onDone();
        });
      };
      show(events);
      return { update: show, withdraw: () => void shown.delete(text) };
    },
    listAccounts: async () => ({ ok: true, accounts: [ACCOUNT] }),
    async listLocalEvents({ since, until }: CalendarPeriod): Promise<LocalEventsAnswer> {
      if (!answers.isThere) return { ok: false, reason: 'engine_unavailable' };
      const isIn = ({ start: begin, end }: CalendarEventWire) =>
        Date.parse(begin) < Date.parse(String(until)) && Date.parse(end) > Date.parse(String(since));
      return { ok: true, events: events.filter(isIn) };
    },
    ...ports,
  });
  return { reminded, shown, lead, answers, stored };
}
const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);

test('each event that the user attends is told of once, and again when it is moved', async () => {
  const declined = { ...eventAt('declined', 15), ...declinedBy('Ada@x.example') };
  const events = [{ ...eventAt('crane', 15), ...declinedBy('bob@x.example') }, eventAt('over', -60), declined];
  const { reminded, shown } = start(events);
  // With the usual lead of 10, an event at minute 15 is due from minute 5: nothing at 4, told by
  // 10. A refusal under the account's own address counts despite its capital letter, another
  // guest's doesn't.
  await pass(4);
  assert.deepEqual(reminded, []);
  await pass(6);
  assert.deepEqual(reminded, ['crane']);
  events[0] = { ...eventAt('crane', 15), location: 'Office 3' };
  await pass(0.2);
  assert.deepEqual([...shown.keys()], ['crane in Office 3']);
  // The start is part of an event's name, so the moved one is new: the old notice is withdrawn,
  // and it is due again from minute 20.
  events[0] = eventAt('crane', 30);
  await pass(0.2);
  assert.deepEqual([...shown.keys()], []);
  await pass(10);
  assert.deepEqual([reminded, [...shown.keys()]], [['crane', 'crane'], ['crane']]);
  events.shift();
  await pass(0.2);
  assert.deepEqual([...shown.keys()], []);
});

test('after a new start a reminder comes again until its event begins, unless the user has dismissed it', async () => {
  const first = start([eventAt('crane', 9), eventAt('briefing', 9)]);
  await pass(1);
  first.shown.get('briefing')!();
  await pass(1);
  assert.deepEqual([first.reminded, [...first.shown.keys()]], [['crane', 'briefing'], ['crane']]);
  stop();
  const second = start([eventAt('crane', 9), eventAt('briefing', 9)], first.stored);
  await pass(1);
  assert.deepEqual(second.reminded, ['crane']);
  stop();
  // The start at minute 9 lies within the ten minutes looked back, but the event was told and has
  // begun, so it stays quiet.
  vi.setSystemTime(NOON + 12 * MINUTE_MS);
  const third = start([eventAt('crane', 9), eventAt('briefing', 9)], first.stored);
  await pass(1);
  assert.deepEqual(third.reminded, []);
});

test('of many events at once five are told by themselves, and the others by their number until there is room', async () => {
  const events = Array.from('abcdefgh', (id) => eventAt(id, 9));
  const { shown } = start(events);
  const dismiss = async (text: string) => {
    shown.get(text)!();
    await pass(0.2);
    return [...shown.keys()].sort().join();
  };
  await pass(1);
  assert.equal([...shown.keys()].join(), 'a,b,c,d,e,3 more');
  // Dismissing b leaves room for one: f moves up, and g and h stay as the rest. Dismissing the
  // rest marks both done, so a's place stays empty later.
  assert.equal(await dismiss('b'), '2 more,a,c,d,e,f');
  assert.equal(await dismiss('2 more'), 'a,c,d,e,f');
  assert.equal(await dismiss('a'), 'c,d,e,f');
  events.length = 0;
  await pass(0.2);
  assert.equal(shown.size, 0);
});

test('after sleep, what has just begun is told at once, and what began long ago is not', async () => {
  const { reminded } = start([eventAt('long ago', 100), eventAt('just now', 178), eventAt('next', 185)]);
  await pass(1);
  // The clock goes on while timers stand still.
  vi.setSystemTime(NOON + 180 * MINUTE_MS);
  // The look at about minute 180 goes back ten minutes only: 178 is in, 100 isn't, and 185 lies
  // within the lead.
  await pass(0.2);
  assert.deepEqual(reminded, ['just now', 'next']);
});

test('a clock that was ahead, and is put right, holds back no reminder', async () => {
  vi.setSystemTime(NOON + 120 * MINUTE_MS);
  const { reminded } = start([eventAt('crane', 15)]);
  await pass(2);
  // Now the clock is behind the last read. Unless the remembered times were reset, no read would
  // come for about two hours.
  vi.setSystemTime(NOON);
  await pass(7);
  assert.deepEqual(reminded, ['crane']);
});

test('a session that ended by itself takes no reminder along, and a sign-out does', async () => {
  const { startTime, endTime } = { startTime: after(120), endTime: after(150) };
  const event = { eventId: 'crane', account: 'ann@x.example', title: 'crane', provider: 'google', startTime, endTime };
  const found = { ok: true as const, events: [{ ...event, location: null, organizer: null, isAllDay: false }] };
  for (const isLapse of [true, false]) {
    vi.setSystemTime(NOON);
    let [isSignedIn, hear] = [true, (_isSignedIn: boolean, _isSameUser: boolean) => {}];
    const { reminded } = start([], undefined, {
      platformCalendar: async () => (isSignedIn ? found : { ok: false, reason: 'no_jwt' }),
      onSignInChange: (listener) => ((hear = listener), () => {}),
    });
    await pass(2);
    isSignedIn = false;
    // The second value says whether the user is the same. If so, the events read before stay, and
    // crane is due at minute 110, before the 117 reached here; otherwise they are dropped.
    hear(false, isLapse);
    await pass(115);
    assert.deepEqual(reminded, isLapse ? ['crane'] : []);
    stop();
  }
});

test('what was due while nobody answered is told later, and another choice counts at once', async () => {
  const { reminded, lead, answers } = start([eventAt('crane', 6), eventAt('briefing', 40)]);
  answers.isThere = false;
  lead.choose(5);
  await pass(3);
  answers.isThere = true;
  // At minute 4.2 the lead of 5 reaches to 9.2 and takes in crane at 6. These 72 seconds leave
  // time for another read after a failed one.
  await pass(1.2);
  assert.deepEqual(reminded, ['crane']);
  lead.choose(60);
  // No time passes; this only lets the promises settle of the look that the choice itself set off.
  // Minute 40 lies within 4.2 + 60.
  await pass(0);
  assert.deepEqual(reminded, ['crane', 'briefing']);
  lead.choose(0);
});
