/** Keeps the calendars of one account in step with their server. */
import { isDeepStrictEqual } from 'node:util';
import type { EventOf } from '../../src/engine/events.ts';
import type { ServerFailureKind } from '../../src/engine/failures.ts';
import { classOf } from '../server/failures.ts';
import { createSignal } from '../server/signal.ts';
import type { CalendarStore, KeptCalendar } from '../store/calendars.ts';
import { type Engine, ServerFailure } from '../types.ts';
import { isAllRead } from './caldavReader.ts';
import type { EventKeeper } from './eventKeeper.ts';
import type { ServedCalendar } from '../store/calendarTypes.ts';
import type { CalendarSource, WritableSource } from './types.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

const LOOK_EVERY_MS = 5 * MINUTE;

/** They pass by themselves. What does not is asked again less often, and providers lock accounts after a few wrong passwords. */
const PASSING: ReadonlySet<ServerFailureKind> = new Set(['offline', 'throttled', 'busy']);
/** Waits between attempts: the first, doubled each time up to the longest. */
const RETRY_MS = { passing: [15 * SECOND, 15 * MINUTE], lasting: [5 * MINUTE, 60 * MINUTE] } as const;

export interface CalendarSessionPorts {
  engine: Pick<Engine, 'emit' | 'now' | 'after' | 'log'>;
  store: CalendarStore;
  keeper: EventKeeper;
}

export type CalendarSession = ReturnType<typeof createCalendarSession>;

/** `listed` is what the server has just told, where somebody has asked it already. */
export function createCalendarSession(
  { engine, store, keeper }: CalendarSessionPorts,
  accountId: string,
  source: CalendarSource | WritableSource,
  listed?: ServedCalendar[],
) {
  const { emit, now, log } = engine;
  const rest = createSignal(engine);
  const stopping = new AbortController();
  const { signal: stopped } = stopping;
  /**
   * The files that were asked for or changed one by one since the latest look began, and how many such requests are under way. What
   * two answers tell of one file may have overtaken each other.
   */
  const touched = new Map<string, number>();
  let failures = 0;
  let failure: ServerFailure | undefined;
  let state: string | undefined;
  /** Since the calendars were told to be in step. */
  let hasChanged = true;

  type More = Pick<EventOf<'calendar_sync_status'>, 'error_class' | 'status' | 'next_retry_ms' | 'is_unchanged'>;
  function tell(next: string, more: More = {}): void {
    if (stopped.aborted) return;
    state = next;
    const lastOkMs = store.accounts.get(accountId)?.lastOkMs;
    emit({
      event: 'calendar_sync_status',
      calendar_account_id: accountId,
      state: next,
      ...(lastOkMs === undefined ? {} : { last_ok_ms: lastOkMs }),
      ...more,
    });
  }

  async function read(calendar: KeptCalendar, mark: string | null): Promise<void> {
    const changes = source.changes(calendar, calendar.since, store.versions(calendar));
    let isWhole = true;
    const isTaken = (url: string) => {
      if (touched.has(url)) isWhole = false;
      return !touched.has(url);
    };
    let taking = Promise.resolve();
    for (;;) {
      const { done, value } = await changes.next();
      if (done) {
        await taking;
        stopped.throwIfAborted();
        // Else the next look hears it once more.
        if (isWhole) store.finishReading(calendar, isAllRead(value) ? mark : null, value);
        return;
      }
      const [changed, gone] = [value.changed.filter(({ url }) => isTaken(url)), value.gone.filter(isTaken)];
      hasChanged ||= changed.length + gone.length > 0;
      // The server tells the next part while this one is written down.
      const earlier = taking;
      taking = keeper.take(calendar, { changed, gone });
      taking.catch(() => {});
      await earlier;
      stopped.throwIfAborted();
    }
  }

  async function look(served: ServedCalendar[]): Promise<void> {
    const marks = new Map(served.map(({ url, mark }) => [url, mark]));
    const before = store.calendarsOf(accountId);
    const calendars = store.saveCalendars(accountId, served);
    hasChanged ||= !isDeepStrictEqual(before, calendars);
    if (before.some(({ url }) => !marks.has(url))) void keeper.tidy();
    let fault: ServerFailure | undefined;
    for (const calendar of calendars) {
      const mark = marks.get(calendar.url) ?? null;
      if (mark !== null && mark === calendar.mark) continue;
      if (state !== 'syncing') tell('syncing');
      try {
        await read(calendar, mark);
      } catch (error) {
        // One that is closed to this user does not keep the others away.
        if (!(error instanceof ServerFailure) || !['refused', 'not_found'].includes(error.kind)) throw error;
        fault = error;
      }
    }
    if (fault) throw fault;
  }

  /** Says what is wrong, and answers how long to wait. */
  function fail(error: unknown): number {
    failure = error instanceof ServerFailure ? error : undefined;
    if (!failure && !stopped.aborted) log(`calendars could not be stored: ${(error as Error).name}`);
    // On this computer, too, it is mostly room that is missing.
    const kind = failure?.kind ?? 'full';
    const isPassing = PASSING.has(kind);
    const [first, longest] = RETRY_MS[isPassing ? 'passing' : 'lasting'];
    const waitMs = Math.min(longest, first * 2 ** Math.min(failures, 16)) * (0.75 + Math.random() / 2);
    failures++;
    tell(isPassing ? 'backoff' : 'error', {
      ...(failure ? classOf(failure) : { error_class: 'full' }),
      next_retry_ms: Math.round(now() + waitMs),
    });
    return waitMs;
  }

  async function run(): Promise<void> {
    tell('syncing');
    while (!stopped.aborted) {
      let waitMs = LOOK_EVERY_MS;
      try {
        for (const [url, underWay] of touched) if (underWay === 0) touched.delete(url);
        const served = listed ?? (await source.list());
        listed = undefined;
        stopped.throwIfAborted();
        // An event with guests may be entered before all others are read.
        store.accounts.noteInvitations(accountId, source.sendsInvitations());
        await look(served);
        failures = 0;
        failure = undefined;
        store.accounts.noteRead(accountId, now());
        tell('ok', hasChanged ? {} : { is_unchanged: true });
        hasChanged = false;
      } catch (error) {
        waitMs = fail(error);
      }
      if (!stopped.aborted) await rest.wait(waitMs);
    }
  }

  void run();

  return {
    accountId,
    source,

    /** While this goes on, no look takes what it hears of the file; the next one asks for it. */
    async alone<Answer>(calendar: KeptCalendar, url: string, work: () => Promise<Answer>): Promise<Answer> {
      store.askAgain(calendar, url);
      touched.set(url, (touched.get(url) ?? 0) + 1);
      try {
        return await work();
      } finally {
        touched.set(url, touched.get(url)! - 1);
      }
    },

    look: rest.raise,

    lookIfWelcome(): void {
      // Who is refused again and again locks the account, and who was told to wait does.
      if (failure && ['auth_required', 'throttled'].includes(failure.kind)) return;
      rest.wake();
    },

    networkChanged(): void {
      if (failure?.kind === 'auth_required') return;
      failures = 0;
      rest.raise();
    },

    stop(): void {
      stopping.abort();
      rest.raise();
    },
  };
}
