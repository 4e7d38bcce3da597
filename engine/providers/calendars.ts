/** The calendars that Google and Microsoft keep. They are only ever read: wholly at first, then what has changed. */
import type { ProviderEvent } from '../store/calendarTypes.ts';
import type { Period } from '../store/calendarTimes.ts';
import { ServerFailure } from '../types.ts';
import { googleCalendars } from './googleCalendars.ts';
import { microsoftCalendars } from './microsoftCalendars.ts';
import { isNotGranted, type Road } from './road.ts';

/** How far a calendar has been read. */
export interface ReadCalendar {
  period: Period;
  /** Its events by their ids, each with what names its version, where the provider tells that. */
  versions: ReadonlyMap<string, string>;
  /** What the provider calls this state of it, where it has a name for that. */
  mark?: string | undefined;
}

export interface CalendarNews {
  changed: ProviderEvent[];
  now: ReadCalendar;
}

/** Everything here rejects with `ServerFailure`. */
export interface ProviderCalendars {
  /** Those that the user looks at there, his main one first. */
  list(): Promise<string[]>;
  /** `before` is where the last reading ended. */
  read(calendar: string, period: Period, before: ReadCalendar | undefined): Promise<CalendarNews>;
}

export interface ReadingPorts {
  /** An earlier event that is not among these stays only where `stays` says so. */
  save(events: ProviderEvent[], stays: (eventId: string) => boolean): Promise<void>;
  /** The first answer came: the user has allowed it. */
  onGranted(): void;
}

const DAY_MS = 24 * 60 * 60_000;
const YEAR_MS = 366 * DAY_MS;

/** Whole days, so that it is the same until tomorrow. */
const periodAt = (nowMs: number): Period => {
  const today = nowMs - (nowMs % DAY_MS);
  return { fromMs: today - YEAR_MS, untilMs: today + 2 * YEAR_MS };
};

/** Goes on from `known`, and notes there how far it came. */
export async function readCalendars(
  road: Road,
  known: Map<string, ReadCalendar>,
  nowMs: number,
  { save, onGranted }: ReadingPorts,
): Promise<void> {
  const provider = road.provider === 'google' ? googleCalendars(road) : microsoftCalendars(road);
  const period = periodAt(nowMs);
  const calendars = await provider.list();
  onGranted();
  /** The same meeting may lie in several calendars. It is shown once, as the first of them has it. */
  const present = new Set<string>();
  let failure: unknown;
  for (const calendar of calendars) {
    try {
      const { changed, now } = await readOne(provider, calendar, period, known.get(calendar));
      const news = changed.filter(({ eventId }) => !present.has(eventId));
      if (news.length > 0) await save(news, () => true);
      known.set(calendar, now);
    } catch (error) {
      // One that has a fault of its own keeps nobody from the others.
      if (!(error instanceof ServerFailure) || error.kind !== 'refused') throw error;
      failure = error;
    }
    for (const id of known.get(calendar)?.versions.keys() ?? []) present.add(id);
  }
  for (const calendar of known.keys()) if (!calendars.includes(calendar)) known.delete(calendar);
  // Whose events are in none of them cannot be told before each was read once.
  if (known.size === calendars.length) await save([], (id) => present.has(id));
  if (failure) throw failure;
}

async function readOne(provider: ProviderCalendars, calendar: string, period: Period, before?: ReadCalendar) {
  try {
    return await provider.read(calendar, period, before);
  } catch (error) {
    const isClosed = isNotGranted(error) || (error instanceof ServerFailure && error.kind === 'not_found');
    if (!isClosed) throw error;
    // Whoever showed it to the user has stopped. It may still be listed.
    return { changed: [], now: { period, versions: new Map<string, string>() } };
  }
}
