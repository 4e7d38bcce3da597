/** How a language writes a day and a time, and by which words both can be typed in it. English is understood beside it. */

const DATE: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric', month: 'short', year: 'numeric' };
const MOMENT: Intl.DateTimeFormatOptions = { ...DATE, hour: '2-digit', minute: '2-digit' };
const DAY_MS = 24 * 60 * 60_000;
const SOME_SUNDAY = Date.UTC(2023, 0, 1, 13);

/** What a word may mean. In Spanish, "mar" is a Tuesday and March. */
export interface TimeWord {
  /** Sunday is 0. */
  weekday?: number;
  /** January is 1. */
  month?: number;
  /** Tomorrow is 1. */
  daysAhead?: number;
}

export interface WrittenMoment extends TimeWord {
  day?: number;
  year?: number;
  hour?: number;
  minute?: number;
}

export type MomentLanguage = ReturnType<typeof createMomentLanguage>;

/** In Thai or Tamil a mark is a letter of its own, without which January is March. */
const ACCENTS = /[\u0300-\u036f\u0591-\u05c7\u064b-\u065f\u0670]/gu;

const withoutAccents = (text: string): string => text.replace(ACCENTS, '');

/** Case makes no difference to what is meant, nor do the figures of an Arabic keyboard. */
export const plainly = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (figure) => String(figure.charCodeAt(0) & 15))
    .toLowerCase()
    .trim();

const wordOf = (name: string): string => plainly(name).replace(/\.$/, '');

/** The years and figures that are typed everywhere, also where a language has others beside them. */
const formatOf = (locale: string | undefined, options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(locale, {
    hourCycle: 'h23',
    calendar: 'gregory',
    numberingSystem: 'latn',
    timeZone: 'UTC',
    ...options,
  });

function addWords(words: Map<string, TimeWord>, locale: string | undefined): void {
  const names: [word: string, meaning: TimeWord][] = [];
  // Some languages only count their months and days. Those are read as numbers.
  const add = (name: string, meaning: TimeWord) => /^\d/.test(plainly(name)) || names.push([wordOf(name), meaning]);
  const addPart = (type: string, options: Intl.DateTimeFormatOptions, ms: number, meaning: TimeWord) => {
    const part = formatOf(locale, options)
      .formatToParts(ms)
      .find((each) => each.type === type);
    if (part) add(part.value, meaning);
  };
  for (const style of ['long', 'short'] as const) {
    for (let weekday = 0; weekday < 7; weekday++) {
      const ms = SOME_SUNDAY + weekday * DAY_MS;
      addPart('weekday', { weekday: style }, ms, { weekday });
      addPart('weekday', { weekday: style, day: 'numeric', month: 'numeric' }, ms, { weekday });
    }
    for (let month = 1; month <= 12; month++) {
      const ms = Date.UTC(2023, month - 1, 1);
      addPart('month', { month: style }, ms, { month });
      // Beside a day it may have another ending.
      addPart('month', { month: style, day: 'numeric' }, ms, { month });
    }
  }
  const relative = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
  // In Spanish "pasado mañana" comes after "mañana", whose word that is.
  for (const daysAhead of [2, -1, 0, 1]) {
    const name = relative.format(daysAhead, 'day');
    if (!/\d/.test(name)) add(name.split(' ').at(-1)!, { daysAhead });
  }
  const merge = (word: string, meaning: TimeWord) => words.set(word, { ...words.get(word), ...meaning });
  for (const [word, meaning] of names) merge(withoutAccents(word), meaning);
  // In Slovak "st" is a Wednesday and "št" a Thursday.
  for (const [word, meaning] of names) merge(word, meaning);
}

/** Words that only hold a date together, such as "at", "de" and "Uhr". */
function fillersIn(locale: string | undefined): string[] {
  const written = [{ dateStyle: 'full', timeStyle: 'short' }, { hour: 'numeric' }, MOMENT] as const;
  const ahead = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(1, 'day').split(' ').slice(0, -1);
  const literals = written.flatMap((options) =>
    formatOf(locale, options)
      .formatToParts(SOME_SUNDAY)
      .flatMap(({ type, value }) => (type === 'literal' ? value : [])),
  );
  return [...literals, ...ahead].flatMap((text) => withoutAccents(plainly(text)).match(/[\p{L}\p{M}]+/gu) ?? []);
}

type Counted = [pattern: RegExp, part: 'year' | 'month' | 'day' | 'hour'];

const LETTER = '[\\p{L}\\p{M}]';

/** Numbers beside which a word says what they count, hours with their minutes: "5日", "9.30 Uhr", "kl. 9.10". */
function countedIn(locale: string | undefined): Counted[] {
  const counted: Counted[] = [];
  const add = (part: Counted[1], pattern: string) => counted.push([new RegExp(pattern, 'uy'), part]);
  for (const part of ['year', 'month', 'day', 'hour'] as const) {
    const written = plainly(formatOf(locale, { [part]: 'numeric' }).format(SOME_SUNDAY));
    const [, gap, name] = new RegExp(`^\\d+(\\s*)(${LETTER}+)`, 'u').exec(written) ?? [];
    if (!name) continue;
    // Only a word that touches its number may touch the next word too.
    const word = `\\s*${name}${gap && `(?!${LETTER})`}`;
    if (part === 'hour') {
      add(part, `(\\d{1,2})[.:](\\d\\d)${word}`);
      add(part, `(\\d{1,2})${word}(?:\\s*(\\d\\d)(?![\\d.:/-]|${word}))?`);
    } else add(part, `(\\d{1,4})${word}`);
  }
  const parts = formatOf(locale, { dateStyle: 'full', timeStyle: 'short' }).formatToParts(SOME_SUNDAY);
  const beforeHour = plainly(parts[parts.findIndex(({ type }) => type === 'hour') - 1]?.value ?? '');
  const [at] = new RegExp(`${LETTER}+(?=[\\s.]*$)`, 'u').exec(beforeHour) ?? [];
  if (at) add('hour', `(?<=(?<!${LETTER})${at}[\\s.]+)(\\d{1,2})(?:\\.(\\d\\d))?(?=\\s*(?:,|$))`);
  return counted;
}

const asPattern = (text: string): string =>
  plainly(`|${text}|`)
    .slice(1, -1)
    .replace(/[^\p{L}\p{M}\d\s]/gu, '\\$&')
    .replace(/\s+/g, '\\s*');

/** Reads exactly what the format writes, in whichever order its language has. */
function patternOf(format: Intl.DateTimeFormat): RegExp {
  /** Any word, and a figure only where the language counts its months or days. */
  const nameOf = (wanted: string) => {
    const names = Array.from({ length: 12 }, (_, month) => format.formatToParts(Date.UTC(2023, month, 1 + month)))
      .flat()
      .flatMap(({ type, value }) => (type === wanted ? value : []));
    const patterns = names.map((name) => (/\d/.test(name) ? asPattern(name).replace(/\d+/, '\\d{1,2}') : '\\D+?'));
    return [...new Set(patterns)].join('|');
  };
  const source = format.formatToParts(SOME_SUNDAY).map(({ type, value }) => {
    if (type === 'weekday' || type === 'month') return `(?<${type}>${nameOf(type)})`;
    if (type !== 'literal') return `(?<${type}>\\d{${type === 'year' ? '4' : '1,2'}})`;
    return asPattern(value);
  });
  return new RegExp(`^${source.join('')}$`);
}

export function createMomentLanguage(locale?: string) {
  const words = new Map<string, TimeWord>();
  addWords(words, 'en');
  addWords(words, locale);
  const fillers = new Set([...fillersIn('en'), ...fillersIn(locale)]);
  const [dateFormat, momentFormat] = [formatOf(locale, DATE), formatOf(locale, MOMENT)];
  const patterns = [momentFormat, dateFormat].map(patternOf);
  const order = formatOf(locale, { day: 'numeric', month: 'numeric' }).formatToParts(SOME_SUNDAY);
  const isDayFirst = order.find(({ type }) => type === 'day' || type === 'month')?.type === 'day';
  const hasDottedDates = order.some(({ type, value }) => type === 'literal' && value.startsWith('.'));
  const clock = formatOf(locale, { hour: 'numeric', minute: 'numeric' }).format(SOME_SUNDAY);

  return {
    isDayFirst,
    hasDottedDates,
    /** "27/2/25" is in 2027. */
    hasShortYearsFirst: /^23\D/.test(formatOf(locale, { dateStyle: 'short' }).format(SOME_SUNDAY)),
    /** "9.10" is a day in October here, and nowhere else for certain. */
    hasDotsForDatesOnly: isDayFirst && hasDottedDates && !/\d\.\d/.test(clock),
    hasDashedDates: order.some(({ type, value }) => type === 'literal' && value.startsWith('-')),

    counted: [...countedIn(locale), ...countedIn('en')],

    /** A time as `localMoments.ts` has it, or a day. */
    write: (local: string): string =>
      local.includes('T') ? momentFormat.format(Date.parse(`${local}Z`)) : dateFormat.format(Date.parse(local)),

    /** Where the time stands in what `write` gives for it. Nowhere in a day. */
    timeRange(local: string): [start: number, end: number] {
      if (!local.includes('T')) return [0, 0];
      const parts = momentFormat.formatToParts(Date.parse(`${local}Z`));
      const lengthBefore = (at: number) => parts.slice(0, at).reduce((sum, { value }) => sum + value.length, 0);
      const indexOf = (wanted: string) => parts.findIndex(({ type }) => type === wanted);
      return [lengthBefore(indexOf('hour')), lengthBefore(indexOf('minute') + 1)];
    },

    /** Null for anything that `write` would write otherwise. */
    readWritten(text: string): WrittenMoment | null {
      const found = patterns.map((pattern) => pattern.exec(plainly(text))?.groups).find(Boolean);
      if (!found) return null;
      const { weekday = '', month = '', day, year, hour, minute } = found;
      const number = (digits: string | undefined) => (digits === undefined ? undefined : Number(digits));
      const monthNumber = words.get(wordOf(month))?.month ?? number(/\d+/.exec(month)?.[0]);
      if (monthNumber === undefined) return null;
      return {
        weekday: words.get(wordOf(weekday))?.weekday,
        month: monthNumber,
        day: number(day),
        year: number(year),
        hour: number(hour),
        minute: number(minute),
      };
    },

    /** Null for a word that means nothing here, or more than one thing. */
    wordMeaning(word: string): TimeWord | null {
      const plainest = withoutAccents(wordOf(word));
      const exact = words.get(wordOf(word)) ?? words.get(plainest);
      if (exact || fillers.has(plainest)) return exact ?? {};
      if (word.length < 3) return null;
      const meanings = [...words].filter(([name]) => name.startsWith(word)).map(([, meaning]) => meaning);
      const [first, ...others] = new Set(meanings.map((meaning) => JSON.stringify(meaning)));
      return first && others.length === 0 ? (JSON.parse(first) as TimeWord) : null;
    },
  };
}
