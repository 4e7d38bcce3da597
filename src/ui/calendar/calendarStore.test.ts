/*
 * Drives a calendar store against ports kept in memory, and checks its snapshots and the periods
 * that it asks for. Each test calls `open`, which builds the store and attends it at once, so the
 * first read is under way before the test's next line. From there a test steps, writes or sends
 * engine news, lets promises and faked timers run, and compares titles in the order in which they
 * are shown. Today is pinned to 4 November 2026, and expected bounds are computed from local
 * midnights, so they fit whatever zone the computer has.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type {
  CalendarPeriod,
  LocalEventsAnswer,
  PlatformCalendarAnswer,
  PlatformCalendarEvent,
} from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { wireToDisplayEvent } from './calendarData.ts';
import { createCalendarStore, isUnavailable, SYNC_REFETCH_COALESCE_MS, type CalendarPorts } from './calendarStore.ts';
import { testEvent } from './testEvent.ts';

/** A Wednesday, wherever this runs. */
const NOW = new Date(2026, 10, 4, 9, 58).getTime();
/**
 * Days may run past the month, since `Date` carries them over: 31 is 1 December here, and the 60
 * that `record` gets further down is 30 December.
 */
const midnight = (day: number) => new Date(2026, 10, day).toISOString();

// No test hands in a `now` port, so the store takes its today from this faked date. Its delays of
// 100 and 200 ms pass only when a test advances them.
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const record = (name: string, day: number, more: Partial<CalendarEventWire> = {}): CalendarEventWire => {
  const [start, end] = [12, 13].map((hour) => new Date(2026, 10, day, hour).toISOString()) as [string, string];
  return testEvent(name, { start, end, ...more });
};

/** A main process that keeps `stored`, and a cloud that is out of reach. */
function open(stored: CalendarEventWire[], ports: Partial<CalendarPorts> = {}) {
  // Filled when a read is asked for, not when it is answered, so several steps can be compared
  // without waiting between them.
  const asked: CalendarPeriod[] = [];
  let hear: (event: EngineEvent) => void = () => {};
  const store = createCalendarStore({
    async listLocalEvents(period): Promise<LocalEventsAnswer> {
      asked.push(period);
      const [since, until] = [period.since, period.until].map(String);
      // ISO texts in UTC sort as their moments do. The last condition lets in an event without
      // length that starts exactly at `since`, as its end is not later than that.
      const touching = stored.filter(({ start, end }) => start < until! && (end > since! || start >= since!));
      // The cut at the limit is what makes the store ask for further parts. Nothing is sorted
      // here, so `stored` must be listed by start: `readLocal` goes on from where the last event
      // begins.
      return { ok: true, events: touching.slice(0, period.limit) };
    },
    platformCalendar: async () => ({ ok: false, reason: 'not_live' }),
    listAccounts: async () => ({ ok: true, accounts: [] }),
    onEngineEvent(listener) {
      hear = listener;
      return () => (hear = () => {});
    },
    ...ports,
  });
  const close = store.attend();
  // Lets waiting promises finish without moving the clock, so neither the grey shapes nor a
  // delayed reread can come in between.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  const titles = () =>
    store
      .snapshot()
      .events.map(({ title }) => title)
      .join();
  const sync = (state: string) => hear({ event: 'calendar_sync_status', calendar_account_id: 'cal:a', state });
  return { store, asked, close, settle, titles, sync };
}

/**
 * Leaves out the limit, which differs between reads of the same days: 60 for the first look at an
 * agenda, 1000 for a quiet reread.
 */
const boundsOf = ({ since, until }: CalendarPeriod) => [since, until];

test('it opens with what is ahead from today on, and each step reads its own days', async () => {
  const { store, asked, settle } = open([]);
  await settle();
  store.step(-1);
  store.setMode('week');
  store.step(1);
  store.goToToday();
  store.openDay('2026-11-30');
  // The step back leads to Tuesday the 3rd, whose week begins on the 2nd; seven days on, the 10th
  // lies in the week of the 9th. The week of the 2nd is asked for twice, because a period without
  // events is never shown from the shelf.
  assert.deepEqual(asked.map(boundsOf), [
    [midnight(4), midnight(18)],
    [midnight(3), midnight(17)],
    [midnight(2), midnight(9)],
    [midnight(9), midnight(16)],
    [midnight(2), midnight(9)],
    [midnight(30), midnight(31)],
  ]);
});

test('whoever chose the week finds this week when the calendar is opened again, and no day that was looked at in between', async () => {
  // Both stores share this object. `setMode` writes the mode into it, while `openDay` changes only
  // the store's own state, and the anchor starts from today each time.
  const opening: CalendarPorts['opening'] = { mode: 'agenda' };
  const { store, close } = open([], { opening });
  store.setMode('week');
  store.step(1);
  store.openDay('2026-11-30');
  close();
  assert.deepEqual(open([], { opening }).asked.map(boundsOf), [[midnight(2), midnight(9)]]);
});

test('a burst of finished synchronisations costs one read of the same days, once nobody points at them; other news costs none', async () => {
  const { store, asked, sync, settle, close } = open([record('crane', 5)]);
  await settle();
  store.point();
  for (const state of ['syncing', 'ok', 'error', 'ok', 'backoff']) sync(state);
  // The reread is tried every 200 ms and put off while the pointer was at work less than 5000 ms
  // ago, so 4000 ms are not enough. That needs an event on the screen, hence the crane.
  await vi.advanceTimersByTimeAsync(4000);
  assert.equal(asked.length, 1);
  store.letGo();
  await vi.advanceTimersByTimeAsync(SYNC_REFETCH_COALESCE_MS);
  assert.deepEqual(asked.map(boundsOf), [asked[0]!, asked[0]!].map(boundsOf));
  sync('syncing');
  sync('error');
  await vi.advanceTimersByTimeAsync(10_000);
  // This does schedule a read, but closing before its 200 ms are over clears the timer.
  sync('ok');
  close();
  await vi.advanceTimersByTimeAsync(10_000);
  assert.equal(asked.length, 2);
});

test('an engine that comes back without a network brings the calendar back', async () => {
  const noEngine = { ok: false, reason: 'engine_unavailable' } as const;
  // An engine that dies over a question never answers it.
  const failures = [
    { failure: Promise.resolve(noEngine), state: [true, 'failed'] },
    { failure: new Promise<never>(() => {}), state: [false, 'loading'] },
  ];
  for (const { failure, state } of failures) {
    let isThere = false;
    const { store, sync, settle, titles } = open([], {
      listLocalEvents: async () => (isThere ? { ok: true, events: [record('crane', 5)] } : failure),
      listAccounts: async () => (isThere ? { ok: true, accounts: [] } : failure),
    });
    await settle();
    assert.deepEqual([isUnavailable(store.snapshot()), store.snapshot().accounts.kind], state);
    isThere = true;
    // Usually `backoff` is no news. It counts here because no accounts are listed yet, which the
    // store takes as a sign that the engine had not answered.
    sync('backoff');
    await vi.advanceTimersByTimeAsync(SYNC_REFETCH_COALESCE_MS);
    assert.deepEqual([titles(), store.snapshot().accounts.kind], ['crane', 'listed']);
  }
});

test('the last period that was asked for is shown, whichever answer comes last', async () => {
  const answers: ((answer: LocalEventsAnswer) => void)[] = [];
  const { store, settle, titles } = open([], {
    listLocalEvents: () => new Promise((answer) => void answers.push(answer)),
  });
  store.step(1);
  // The step has already asked by now, so the second question is answered first. The late first
  // answer finds a higher read number and is dropped.
  answers[1]!({ ok: true, events: [record('second', 5)] });
  await settle();
  answers[0]!({ ok: true, events: [record('first', 4)] });
  await settle();
  assert.equal(titles(), 'second');
});

test('grey shapes come only when reading takes a while, and nobody waits for the cloud to see what is here', async () => {
  let answer: (answer: LocalEventsAnswer) => void = () => {};
  const { store, settle, titles } = open([], {
    listLocalEvents: () => new Promise((done) => (answer = done)),
    platformCalendar: () => new Promise<PlatformCalendarAnswer>(() => {}),
  });
  const kind = () => store.snapshot().load.kind;
  // The limit is 100 ms: at 90 nothing has changed yet, at 110 the shapes are there.
  await vi.advanceTimersByTimeAsync(90);
  assert.equal(kind(), 'opening');
  await vi.advanceTimersByTimeAsync(20);
  assert.equal(kind(), 'loading');
  answer({ ok: true, events: [record('here', 4)] });
  await settle();
  assert.deepEqual([kind(), titles()], ['loaded', 'here']);
});

test('what was written shows at once and until it is read, and what was deleted leaves no other account’s event', async () => {
  const stored = [record('crane', 5), record('crane', 5, { account_id: 'cal:b', subject: 'other crane' })];
  const { store, settle, titles } = open(stored);
  // The store holds this same array, so later reads find the addition, while the first read has
  // already taken its copy.
  stored.push(record('new', 6, { subject: 'new, from its server' }));
  // The answer of the first read is still on its way, and knows nothing of this.
  store.putInOverlay(wireToDisplayEvent(record('new', 6)));
  assert.equal(titles(), 'new');
  await settle();
  assert.equal(titles(), 'crane,other crane,new, from its server');

  // In another month, and deleted by somebody else before anybody has looked there.
  store.putInOverlay(wireToDisplayEvent(record('dentist', 60)));
  // This read of November is whole and lacks the dentist, so the overlay lets go of it, and
  // December later has nothing to show.
  await settle();
  store.openAgenda('2026-12-30');
  await settle();
  assert.equal(titles(), '');
  store.goToToday();
  await settle();

  // As a reminder has read it, which knows no accounts.
  store.select(wireToDisplayEvent(record('new', 6, { subject: 'old' })));
  // The selection is matched by account and event id, then replaced by the version among the
  // events, so the old title is gone.
  assert.equal(store.snapshot().selected?.title, 'new, from its server');

  stored.shift();
  store.forget(wireToDisplayEvent(record('crane', 5)));
  // Checked before any read has finished: `forget` takes out the crane of one account, and the
  // other with the same id stays.
  assert.equal(titles(), 'other crane,new, from its server');
  await settle();
  assert.equal(titles(), 'other crane,new, from its server');
});

test('thousands of events come in parts, and a read that ends too early says so', async () => {
  const many = Array.from({ length: 2500 }, (_, number) => {
    // One event a minute. The parts hold 60, 1000, 1000 and 443, each later one starting again
    // with the last event of the one before, which the map of records keeps once.
    const start = new Date(2026, 10, 4, 0, number).toISOString();
    return record(`e${number}`, 4, { start, end: start });
  });
  // All begin at the same moment, so no later start leads past them. The limit grows from 60 to
  // 1000 to 5000, and there the read gives up as not whole.
  const crowd = Array.from({ length: 6000 }, (_, number) => record(`at noon ${number}`, 9));
  const since = new Date(2026, 10, 1).toISOString();
  // These began before the period and fill the first 60 places. As the start cannot move on, the
  // limit rises to 1000, and the second answer brings all 61.
  const running = Array.from({ length: 60 }, (_, number) => record(`fair ${number}`, 9, { start: since }));
  for (const [stored, count, isWhole] of [
    [many, 2500, true],
    [crowd, 5000, false],
    // What runs at midnight keeps no meeting of the day away.
    [[...running, record('crane', 4)], 61, true],
  ] as const) {
    const { store, settle } = open([...stored]);
    await settle();
    const { load, events } = store.snapshot();
    assert.deepEqual([events.length, load.kind === 'loaded' && load.local?.isWhole], [count, isWhole]);
  }
});

test('whoever looks at today sees the next day after midnight, and whoever looks elsewhere stays there', async () => {
  const { store } = open([]);
  const tomorrow = NOW + 24 * 3_600_000;
  // The anchor moves along only because it was today; the day opened next is another one and
  // stays.
  store.followClock(tomorrow);
  assert.deepEqual([store.snapshot().today, store.snapshot().anchor], ['2026-11-05', '2026-11-05']);
  store.openDay('2026-12-24');
  store.followClock(tomorrow + 24 * 3_600_000);
  assert.deepEqual([store.snapshot().today, store.snapshot().anchor], ['2026-11-06', '2026-12-24']);
});

test('what this computer reads from a provider does not come again from the cloud, which names the calendar by its address', async () => {
  const inCloud = (eventId: string, account: string): PlatformCalendarEvent => {
    const { start: startTime, end: endTime } = record(eventId, 5);
    const rest = { provider: 'google', location: null, organizer: null, isAllDay: false };
    return { eventId, account, title: `${eventId} of the cloud`, startTime, endTime, ...rest };
  };
  const events = [inCloud('crane', 'Ann@mail.example'), inCloud('dentist', 'bo@mail.example')];
  // The two copies have different ids, and the addresses differ in their capitals, so neither an
  // equal id nor equal spelling can be what leaves the cloud's copy out. Bo's calendar is not read
  // here, so the dentist remains.
  const { settle, titles } = open([record('crane at Google', 5, { account_id: 'acc:ann' }), record('briefing', 6)], {
    platformCalendar: async () => ({ ok: true, events }),
    addressOf: (accountId) => (accountId === 'acc:ann' ? 'ann@mail.example' : undefined),
  });
  await settle();
  assert.equal(titles(), 'crane at Google,briefing,dentist of the cloud');
});

test('the cloud’s events come with the sign-in, which takes a moment after a start, and go with it', async () => {
  let [isSignedIn, hear] = [false, () => {}];
  const crane = { eventId: 'crane', account: 'ann@mail.example', title: 'crane', provider: 'google' };
  const [startTime, endTime] = [new Date(NOW).toISOString(), new Date(NOW + 3_600_000).toISOString()];
  const event = { ...crane, location: null, organizer: null, startTime, endTime, isAllDay: false };
  const { settle, titles } = open([], {
    platformCalendar: async () => (isSignedIn ? { ok: true, events: [event] } : { ok: false, reason: 'no_jwt' }),
    onSignInChange: (listener) => ((hear = listener), () => {}),
  });
  const seen: string[] = [];
  // In the last round the crane is on the screen, so the read is quiet and keeps it until the
  // refusal arrives and takes the place of the cloud's earlier answer.
  for (const next of [false, true, false]) {
    isSignedIn = next;
    hear();
    await settle();
    seen.push(titles());
  }
  assert.deepEqual(seen, ['', 'crane', '']);
});
