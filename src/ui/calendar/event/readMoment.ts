/**
 * Understands a day and a time as people type them: "14", "14:30", "tomorrow 9", "10.10. 14:00", "fri". What isn't said
 * stays as it was.
 */
import { shiftDayKey } from '../calendarModel.ts';
import { isLocalDate } from './localMoments.ts';
import { plainly, type MomentLanguage, type WrittenMoment } from './momentLanguage.ts';

export interface MomentContext {
  /** What the field holds, as `localMoments.ts` has it; empty if it is no time. */
  value: string;
  /** Only the day is asked for. */
  isWholeDay: boolean;
  now: string;
  /** The name of a day means the first from here on. */
  from: string;
  /** An hour that would lie before `from` is one of the next day. */
  isEnd?: boolean;
}

/** For a day that is typed where no time stands. */
const USUAL_TIME = '09:00';
/** So that 29 February is found in any year. */
const MOST_DAYS = 8 * 366;
/** An end without a year lies near its start, also where it is a slip and lies before it. */
const HALF_A_YEAR = 183;

const digits = (number: number, count = 2): string => String(number).padStart(count, '0');

interface Typed extends WrittenMoment {
  /** What they count depends on the rest. */
  numbers: number[];
  /** "9.10" is ten past nine and no day in October, where it can be both. */
  areDotsTimes: boolean;
}

/** False for what means nothing, and null for what another reading may understand. */
type Reading = (groups: string[], typed: Typed, language: MomentLanguage, before: string) => boolean | null;

const setTime = (typed: Typed, hour: number, minute = 0, half?: string): boolean => {
  if (typed.hour !== undefined || (half && (hour < 1 || hour > 12))) return false;
  typed.hour = half ? (hour % 12) + (half === 'p' ? 12 : 0) : hour;
  typed.minute = minute;
  return true;
};

/** False where that was said before. */
const setDate = (typed: Typed, date: Omit<WrittenMoment, 'hour' | 'minute'>): boolean => {
  const isNew = Object.keys(date).every((part) => typed[part as keyof typeof date] === undefined);
  return isNew && !!Object.assign(typed, date);
};

const readNumericDate: Reading = ([first, separator, gap, second, end], typed, language) => {
  const { isDayFirst, hasDottedDates, hasDashedDates } = language;
  const year = end && end !== '.' ? Number(end) + (end.length === 2 ? 2000 : 0) : undefined;
  // "9-10" is from nine to ten for most people.
  if (separator === '-' && !year && !hasDashedDates) return false;
  const [a, b] = [Number(first), Number(second)];
  if (language.hasShortYearsFirst && end?.length === 2) {
    return setDate(typed, { year: 2000 + a, month: b, day: Number(end) });
  }
  const isDotted = separator === '.';
  const readTime = () => isDotted && !gap && !end && second!.length === 2 && setTime(typed, a, b);
  const readDate = () => {
    // Dots stand in dates that begin with the day, except where a language has them otherwise.
    const comesDayFirst = isDayFirst || (isDotted && !hasDottedDates);
    const isDayBefore = a > 12 || (b > 12 ? isDotted && isDayFirst : comesDayFirst);
    const [day, month] = isDayBefore ? [a, b] : [b, a];
    const isDate = month >= 1 && month <= 12 && day >= 1 && day <= 31;
    return isDate && setDate(typed, { day, month, ...(year && { year }) });
  };
  const isRead = typed.areDotsTimes ? readTime() || readDate() : readDate() || readTime();
  // "5. 8" behind a month is the fifth at eight.
  return isRead || (isDotted && gap && typed.month !== undefined ? null : false);
};

const readingOfCounted = ([pattern, part]: MomentLanguage['counted'][number]): [RegExp, Reading] => [
  pattern,
  ([number, minute = 0], typed) =>
    part === 'hour' ? setTime(typed, Number(number), Number(minute)) : setDate(typed, { [part]: Number(number) }),
];

/** Also with a short word between them: "10 de mar". */
const ENDS_WITH_NUMBER = /\d\W*(?:\p{L}{1,2}\W+)?$/u;

const readWord: Reading = ([word], typed, language, before) => {
  const meaning = language.wordMeaning(word!);
  if (!meaning) return null;
  const { weekday, month } = meaning;
  if (weekday === undefined || month === undefined) return setDate(typed, meaning);
  return setDate(typed, ENDS_WITH_NUMBER.test(before) ? { month } : { weekday });
};

/** The first that fits where the text goes on. */
const READINGS: [pattern: RegExp, read: Reading][] = [
  [/(?:[\s.,;()]|(?<!\d\s*)-|-(?!\s*\d))+/y, () => true],
  [
    /(\d{4})[-./] ?(\d{1,2})[-./] ?(\d{1,2})(?!\d)/y,
    ([year, month, day], typed) => setDate(typed, { year: Number(year), month: Number(month), day: Number(day) }),
  ],
  [
    /(\d{1,2})[.:](\d\d) ?([ap])\.?m\b/y,
    ([hour, minute, half], typed) => setTime(typed, Number(hour), Number(minute), half),
  ],
  [/(\d{1,2})([-./])( ?)(\d{1,2})(?:\2 ?(\d{4})|\2(\d\d)|(\2))?(?![\d:])/y, readNumericDate],
  [/(\d{1,2}):(\d\d)/y, ([hour, minute], typed) => setTime(typed, Number(hour), Number(minute))],
  [/(\d{1,2}) ?([ap])\.?m\b/y, ([hour, half], typed) => setTime(typed, Number(hour), 0, half)],
  [/(\d{1,2}) ?h(?: ?(\d\d))?\b/y, ([hour, minute = 0], typed) => setTime(typed, Number(hour), Number(minute))],
  [/(\d{1,2})(?:\.|st|nd|rd|th)(?!\d)/y, ([day], typed) => setDate(typed, { day: Number(day) })],
  [/(\d{1,4})(?!\d)/y, ([number], typed) => typed.numbers.push(Number(number)) > 0],
  // In Vietnamese "thứ 3" is a Tuesday.
  [/([\p{L}\p{M}]+ \d{1,2})(?!\d)/uy, readWord],
  [/([\p{L}\p{M}]+(?:[-'’][\p{L}\p{M}]+)*)/uy, readWord],
];

/** Where the text goes on after what was read, or null for what means nothing. */
function readNext(text: string, at: number, typed: Typed, language: MomentLanguage): number | null {
  for (const [pattern, read] of [...language.counted.map(readingOfCounted), ...READINGS]) {
    pattern.lastIndex = at;
    const match = pattern.exec(text);
    if (!match) continue;
    const { lastIndex } = pattern;
    const groups = match.slice(1).filter((group) => group !== undefined);
    const isRead = read(groups, typed, language, text.slice(0, at));
    if (isRead !== null) return isRead ? lastIndex : null;
  }
  return null;
}

function scan(text: string, language: MomentLanguage, areDotsTimes: boolean): Typed | null {
  const typed: Typed = { numbers: [], areDotsTimes };
  let at: number | null = 0;
  while (at !== null && at < text.length) at = readNext(text, at, typed, language);
  return at === null ? null : typed;
}

/** Says what the bare numbers count. False if one is left over. */
function placeNumbers(typed: Typed, isWholeDay: boolean): boolean {
  const { numbers } = typed;
  if (typed.month !== undefined) {
    typed.day ??= numbers.shift();
    if (numbers[0]! >= 1900) typed.year ??= numbers.shift();
  }
  if (typed.hour === undefined && !isWholeDay && numbers.length > 0) {
    const time = numbers.pop()!;
    if (time < 100) setTime(typed, time);
    else setTime(typed, Math.trunc(time / 100), time % 100);
  }
  typed.day ??= numbers.shift();
  return numbers.length === 0;
}

/** Null for a day that no calendar has. */
function nearestDate(wanted: WrittenMoment, time: string, context: MomentContext): string | null {
  const { value, now, from, isEnd, isWholeDay } = context;
  const { daysAhead, day, month, year, weekday } = wanted;
  if (day === undefined && month !== undefined) return null;
  if (daysAhead !== undefined) return day === undefined ? shiftDayKey(now.slice(0, 10), daysAhead) : null;
  if (day === undefined && weekday === undefined) {
    const [firstDay, firstTime] = from.split('T') as [string, string];
    // Only an event that lasts longer than a day keeps the day of its end.
    if (!isEnd || isWholeDay || value >= `${shiftDayKey(firstDay, 1)}T${firstTime}`) return (value || now).slice(0, 10);
    return shiftDayKey(firstDay, time < firstTime ? 1 : 0);
  }
  if (year !== undefined) {
    const date = [digits(year, 4), digits(month ?? 0), digits(day ?? 0)].join('-');
    return isLocalDate(date) ? date : null;
  }
  const fits = (date: string) => {
    if (day === undefined) return new Date(date).getUTCDay() === weekday && `${date}T${time}` >= from;
    return Number(date.slice(8)) === day && (month === undefined || Number(date.slice(5, 7)) === month);
  };
  const isDayOfEnd = isEnd && day !== undefined;
  if (isDayOfEnd && month !== undefined) {
    const sameYear = [from.slice(0, 4), digits(month), digits(day)].join('-');
    if (isLocalDate(sameYear) && sameYear >= shiftDayKey(from.slice(0, 10), -HALF_A_YEAR)) return sameYear;
  }
  const mostAhead = isDayOfEnd ? HALF_A_YEAR : MOST_DAYS;
  const mostBack = isDayOfEnd ? HALF_A_YEAR : 0;
  const first = from.slice(0, 10);
  for (let days = 0; days <= mostAhead; days++) {
    const ahead = shiftDayKey(first, days);
    if (fits(ahead)) return ahead;
    const before = shiftDayKey(first, -days);
    if (days <= mostBack && fits(before)) return before;
  }
  return null;
}

/** Null also for a weekday on which the date beside it does not fall. */
function dateOf(wanted: WrittenMoment, time: string, context: MomentContext): string | null {
  const date = nearestDate(wanted, time, context);
  const { weekday } = wanted;
  return date && (weekday === undefined || weekday === new Date(date).getUTCDay()) ? date : null;
}

/** Whoever changes "Fri" to "Sat" and leaves the date beside it wants the Saturday after it. */
function withChangedWeekday(written: WrittenMoment, { value }: MomentContext): WrittenMoment {
  const { weekday, year, month, day } = written;
  const shown = value.slice(0, 10);
  const isOtherDate = [year, month, day].some((part, at) => part !== Number(shown.split('-')[at]));
  if (isOtherDate || weekday === undefined) return { ...written, weekday: undefined };
  const daysOn = (weekday - new Date(shown).getUTCDay() + 7) % 7;
  const [nextYear, nextMonth, nextDay] = shiftDayKey(shown, daysOn).split('-').map(Number);
  return { ...written, weekday: undefined, year: nextYear, month: nextMonth, day: nextDay };
}

function momentOf(wanted: WrittenMoment, context: MomentContext): string | null {
  const { value, isWholeDay } = context;
  if (isWholeDay && wanted.hour !== undefined) return null;
  const { hour, minute = 0 } = wanted;
  if (minute > 59 || (hour ?? 0) * 60 + minute > 24 * 60) return null;

  const time = hour === undefined ? value.slice(11) || USUAL_TIME : `${digits(hour)}:${digits(minute)}`;
  const date = dateOf(wanted, time, context);
  if (!date || isWholeDay) return date;
  return hour === 24 ? `${shiftDayKey(date, 1)}T00:00` : `${date}T${time}`;
}

/** Null for what nobody could be sure about. */
export function readMoment(text: string, context: MomentContext, language: MomentLanguage): string | null {
  const written = language.readWritten(text);
  if (written) return momentOf(withChangedWeekday(written, context), context);
  const [withDates, withTimes] = [false, true].map((areDotsTimes) => {
    const typed = scan(plainly(text), language, areDotsTimes);
    return typed && placeNumbers(typed, context.isWholeDay) ? momentOf(typed, context) : null;
  });
  const isSure = !withDates || !withTimes || withDates === withTimes || language.hasDotsForDatesOnly;
  return isSure ? (withDates ?? withTimes ?? null) : null;
}
