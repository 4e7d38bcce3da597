/** Times as they are typed, such as "2026-11-05T13:00", and the moments that they stand for on the clock of a zone. */
import { clockAt, DAY_MS, MINUTE_MS, momentAt } from '../zoneClock.ts';

const HOUR_MS = 60 * MINUTE_MS;

const localText = (clockMs: number): string => new Date(clockMs).toISOString().slice(0, 16);

/** Null for a time that no calendar has. */
function clockOf(local: string): number | null {
  const ms = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(local) ? Date.parse(`${local}Z`) : NaN;
  return Number.isNaN(ms) || localText(ms) !== local ? null : ms;
}

export const isLocalMoment = (text: string): boolean => clockOf(text) !== null;
export const isLocalDate = (text: string): boolean => isLocalMoment(`${text}T00:00`);

/** With the offset that holds then, so that whoever reads it sees the hour that was typed. */
export function isoWithOffset(momentMs: number, zone = ''): string {
  const clock = clockAt(momentMs, zone);
  const offset = clock - momentMs;
  const away = new Date(Math.abs(offset)).toISOString().slice(11, 16);
  return `${new Date(clock).toISOString().slice(0, 19)}${offset < 0 ? '-' : '+'}${away}`;
}

export function localInputToIso(text: string, zone = ''): string | null {
  const clock = clockOf(text.trim());
  return clock === null ? null : isoWithOffset(momentAt(clock, zone), zone);
}

/** Empty for what is no moment. */
export function isoToLocalInput(instant: string | number, zone = ''): string {
  const ms = new Date(instant).getTime();
  return Number.isNaN(ms) ? '' : localText(clockAt(ms, zone));
}

/** Later or earlier on the clock. An hour that the clock leaves out is passed over, whichever way it goes. */
export function movedLocal(local: string, byMs: number, zone = ''): string {
  const clock = clockOf(local);
  if (clock === null) return local;
  const wanted = clock + byMs;
  const shown = clockAt(momentAt(wanted, zone), zone);
  const leftOut = shown - wanted;
  return localText(byMs < 0 && leftOut > 0 ? wanted - leftOut : shown);
}

/** How much later the second is, on the clock; 0 where one of them is no time. */
export function clockMsBetween(first: string, second: string): number {
  const [from, until] = [clockOf(first), clockOf(second)];
  return from === null || until === null ? 0 : until - from;
}

/** What the clock will really show. A day stays as it is. */
export const shownLocal = (local: string, zone = ''): string => movedLocal(local, 0, zone);

/** Whole days run from midnight to midnight in UTC, and end with the day after the last. */
export function allDayDatesToWire(first: string, last: string): { start: string; end: string } | null {
  const [start, end] = [clockOf(`${first.trim()}T00:00`), clockOf(`${last.trim()}T00:00`)];
  if (start === null || end === null) return null;
  return { start: new Date(start).toISOString(), end: new Date(end + DAY_MS).toISOString() };
}

function wholeHourAhead(hours: number, zone: string, now: number): string {
  return movedLocal(`${isoToLocalInput(now, zone).slice(0, 13)}:00`, hours * HOUR_MS, zone);
}

export const defaultStartLocal = (zone = '', now = Date.now()): string => wholeHourAhead(1, zone, now);
export const defaultEndLocal = (zone = '', now = Date.now()): string => wholeHourAhead(2, zone, now);
