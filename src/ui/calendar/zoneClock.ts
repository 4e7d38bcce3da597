/**
 * Moments on the clock of a zone, and back. An empty zone is the computer's own. What a clock shows is a number of milliseconds
 * too, as if it stood in UTC, so that days and hours are plain arithmetic.
 */

export const MINUTE_MS = 60_000;
export const DAY_MS = 24 * 60 * MINUTE_MS;

/** Clocks change at full quarters of an hour, so one look serves for all moments within it. */
const QUARTER_MS = 15 * MINUTE_MS;

interface ZoneClock {
  format: Intl.DateTimeFormat;
  offsets: Map<number, number>;
}

const clocks = new Map<string, ZoneClock | null>();

function makeClock(timeZone: string): ZoneClock | null {
  try {
    const format = new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
    return { format, offsets: new Map() };
  } catch {
    // Not every system knows every zone.
    return null;
  }
}

function clockOf(zone: string): ZoneClock | null {
  let clock = clocks.get(zone);
  if (clock === undefined) clocks.set(zone, (clock = makeClock(zone)));
  return clock;
}

/** The name of the zone that this computer is in now. */
export const computerZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

export const timeZoneSupported = (zone: string): boolean => zone === '' || clockOf(zone) !== null;

/** How far the zone's clock is ahead of UTC. One that the system does not know stands at UTC. */
function offsetAt(momentMs: number, zone: string): number {
  if (zone === '') return -new Date(momentMs).getTimezoneOffset() * MINUTE_MS;
  const clock = clockOf(zone);
  if (!clock) return 0;
  const quarterMs = Math.floor(momentMs / QUARTER_MS) * QUARTER_MS;
  let offset = clock.offsets.get(quarterMs);
  if (offset === undefined) {
    const parts = Object.fromEntries(clock.format.formatToParts(quarterMs).map(({ type, value }) => [type, +value]));
    const { year = 0, month = 1, day, hour, minute, second } = parts;
    offset = Date.UTC(year, month - 1, day, hour, minute, second) - quarterMs;
    clock.offsets.set(quarterMs, offset);
  }
  return offset;
}

export const clockAt = (momentMs: number, zone: string): number => momentMs + offsetAt(momentMs, zone);

/** Of a time that the clock shows twice, the first; one that it leaves out moves on by as much as was left out. */
export function momentAt(clockMs: number, zone: string): number {
  const before = offsetAt(clockMs - DAY_MS, zone);
  const after = offsetAt(clockMs + DAY_MS, zone);
  const early = clockMs - before;
  if (before === after || offsetAt(early, zone) === before) return early;
  const late = clockMs - after;
  return offsetAt(late, zone) === after ? late : early;
}
