/**
 * Takes what servers tell of events into the store. When a series takes place is written down for a while around today, and
 * beyond that once somebody looks there.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { localTimeZone, lookForTimeZone } from '../../src/engine/timeZone.ts';
import type { CalendarStore, KeptCalendar, ReadObject } from '../store/calendars.ts';
import { type Period, periodsOf } from '../store/calendarTimes.ts';
import type { Engine } from '../types.ts';
import type { EventFiles } from './eventFiles.ts';
import type { ServedObject } from '../store/calendarTypes.ts';
import type { CalendarChanges } from './types.ts';

const DAY_MS = 86_400_000;
const KEPT_BEFORE_MS = 190 * DAY_MS;
const KEPT_AFTER_MS = 400 * DAY_MS;
/** Of a longer period, the rest shows what is known anyway. */
const LONGEST_PERIOD_MS = 800 * DAY_MS;
/** Whoever looks there goes on to the next month, or back. */
const MARGIN_MS = 60 * DAY_MS;
/** For one visit to the thread that reads them. */
const AT_ONCE = 50;

type ServedEvent = ServedObject & { calendar: KeptCalendar };

export interface EventKeeperPorts extends Pick<Engine, 'now' | 'after' | 'log'> {
  store: CalendarStore;
  files: EventFiles;
}

export type EventKeeper = ReturnType<typeof createEventKeeper>;

export function createEventKeeper({ store, files, now, after, log }: EventKeeperPorts) {
  const stopping = new AbortController();
  /** How often more periods have become known since the start. */
  let widenings = 0;
  let latest: Promise<unknown> = Promise.resolve();
  /** So that what was read still holds when it is written down. */
  function inTurn(work: () => Promise<void>): Promise<void> {
    const turn = latest.then(work);
    latest = turn.catch(() => {});
    return turn;
  }

  async function write(steps: Iterable<void>): Promise<void> {
    stopping.signal.throwIfAborted();
    for (const _ of steps) {
      await nextTurn();
      stopping.signal.throwIfAborted();
    }
  }

  async function read(objects: ServedEvent[]): Promise<ReadObject[]> {
    const texts = objects.map(({ ics }) => ics);
    const found = await files.read(texts, store.times.periods());
    return objects.map((object, index) => ({ ...object, file: found[index] }));
  }

  const cover = (period: Period) =>
    inTurn(async () => {
      const missing = store.times.missing(period);
      for (let lastRow = 0; missing.length > 0;) {
        const series = store.seriesAfter(lastRow, AT_ONCE);
        if (series.length === 0) break;
        lastRow = series.at(-1)!.eventRow;
        const texts = series.map(({ ics }) => ics);
        const read = await files.read(texts, periodsOf(missing));
        await write(
          store.addTimes(series.map(({ eventRow }, index) => ({ eventRow, times: read[index]?.times ?? [] }))),
        );
      }
      store.times.note(missing);
      widenings++;
    });

  /** Events without a zone take place by the clock of this computer, which may be elsewhere now. */
  const moveClocks = () =>
    inTurn(async () => {
      for (let some = store.ofOtherZone(AT_ONCE); some.length > 0; some = store.ofOtherZone(AT_ONCE)) {
        await write(store.save(await read(some)));
      }
    });

  function report(error: unknown): void {
    if (!stopping.signal.aborted) log(`events could not be written down: ${(error as Error).name}`);
  }

  async function keepUp(): Promise<void> {
    after(DAY_MS, () => void keepUp());
    await cover({ fromMs: now() - KEPT_BEFORE_MS, untilMs: now() + KEPT_AFTER_MS }).catch(report);
  }

  const tidy = () => inTurn(() => write(store.removeGivenUp())).catch(report);

  let zone: string | undefined;
  let clocks: Promise<unknown> = Promise.resolve();
  function followClock(): Promise<unknown> {
    lookForTimeZone();
    const isElsewhere = zone !== localTimeZone();
    zone = localTimeZone();
    return (clocks = isElsewhere ? moveClocks().catch(report) : clocks);
  }

  void followClock();
  void tidy();
  void keepUp();

  return {
    /** What belongs to calendars that are gone leaves the file. */
    tidy,

    /** Once it is done, everything that takes place in the period can be read. */
    async cover({ fromMs, untilMs }: Period): Promise<void> {
      await followClock();
      const period = { fromMs, untilMs: Math.min(untilMs, fromMs + LONGEST_PERIOD_MS) };
      if (store.times.missing(period).length === 0) return;
      await cover({ fromMs: period.fromMs - MARGIN_MS, untilMs: period.untilMs + MARGIN_MS });
    },

    async take(calendar: KeptCalendar, { changed, gone }: CalendarChanges): Promise<void> {
      const objects = changed.map((object) => ({ ...object, calendar }));
      const before = widenings;
      // The thread reads them while this one still writes earlier ones.
      const reading = read(objects);
      await inTurn(async () => {
        const isStillRight = before === widenings;
        await write(store.remove(calendar, gone));
        await write(store.save(await (isStillRight ? reading : read(objects))));
      });
    },

    stop: () => stopping.abort(new Error('the mail engine is stopping')),
  };
}
