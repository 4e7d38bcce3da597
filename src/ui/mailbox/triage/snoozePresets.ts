/** When a snoozed conversation may come back. All but the first are times on the wall clock, wherever the user is. */
import { localTimeFormat } from '../../../shared/localTime.ts';

export interface SnoozePreset {
  id: string;
  label: string;
  /** Late in the day, when its own would be untrue. */
  labelOfTomorrow?: string;
  wakeAt(now: Date): Date;
}

const LATER_TODAY_MS = 3 * 60 * 60 * 1000;
const EVENING = 18;
const MORNING = 8;

/** A day past the month's end belongs to the next month. */
const dayAt = (now: Date, daysAhead: number, hour: number): Date =>
  new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysAhead, hour);

/** Never today, even on a Monday. */
const daysToMonday = (now: Date): number => (8 - now.getDay()) % 7 || 7;

export const SNOOZE_PRESETS: readonly SnoozePreset[] = [
  {
    id: 'later-today',
    label: 'Later today',
    labelOfTomorrow: 'In 3 hours',
    wakeAt: (now) => new Date(now.getTime() + LATER_TODAY_MS),
  },
  {
    id: 'this-evening',
    label: 'This evening',
    labelOfTomorrow: 'Tomorrow evening',
    wakeAt: (now) => dayAt(now, now.getHours() < EVENING ? 0 : 1, EVENING),
  },
  { id: 'tomorrow', label: 'Tomorrow', wakeAt: (now) => dayAt(now, 1, MORNING) },
  { id: 'next-week', label: 'Next week', wakeAt: (now) => dayAt(now, daysToMonday(now), MORNING) },
  {
    id: 'next-month',
    label: 'Next month',
    wakeAt: (now) => new Date(now.getFullYear(), now.getMonth() + 1, 1, MORNING),
  },
];

/** What the menu offers, the soonest first. */
export const snoozesAt = (now: Date) =>
  SNOOZE_PRESETS.map(({ id, label, labelOfTomorrow = label, wakeAt }) => {
    const wake = wakeAt(now);
    return { id, label: wake < dayAt(now, 1, 0) ? label : labelOfTomorrow, wake, wakeAt };
  }).toSorted((one, other) => Number(one.wake) - Number(other.wake));

const timeText = localTimeFormat({ hour: '2-digit', minute: '2-digit' }, 'en-GB');
const weekdayText = localTimeFormat({ weekday: 'short' }, 'en-GB');
const dateText = localTimeFormat({ day: 'numeric', month: 'short' }, 'en-GB');

/** As short as it stays clear: "18:00" today, "Fri 08:00" within a week, "1 Dec 08:00" after that. */
export function wakeTimeText(wake: Date, now: Date): string {
  const time = timeText.format(wake);
  if (wake < dayAt(now, 1, 0)) return time;
  return `${(wake < dayAt(now, 7, 0) ? weekdayText : dateText).format(wake)} ${time}`;
}
