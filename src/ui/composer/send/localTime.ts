/** A time as a date-and-time field has it: "2026-10-01T08:05", by the clock of this place. */

const SHAPE = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)$/;
const two = (part: number) => String(part).padStart(2, '0');

export const toLocalInputValue = (date: Date): string =>
  `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}T${two(date.getHours())}:${two(date.getMinutes())}`;

/** Null for anything else, and for a day that no month has. */
export function fromLocalInputValue(value: string): Date | null {
  const [year, month, day, hour, minute] = (SHAPE.exec(value) ?? []).slice(1).map(Number);
  if (year === undefined) return null;
  const date = new Date(year, month! - 1, day, hour, minute);
  const isThatDay = date.getMonth() === month! - 1 && date.getDate() === day && hour! < 24 && minute! < 60;
  return isThatDay ? date : null;
}
