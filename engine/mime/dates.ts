/**
 * Reads the time at which a message was written. Its id follows from that, so every computer must read the same, now and
 * in years, whatever its own zone and its JavaScript make of a text that follows no standard.
 */

const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');

/** Hours east of Greenwich. Where several zones share a name, it is the one from which most such mail comes. */
const ZONES = new Map(
  `est -5, edt -4, cst -6, cdt -5, mst -7, mdt -6, pst -8, pdt -7, akst -9, akdt -8, hst -10, nst -3.5, ndt -2.5,
   ast -4, adt -3, art -3, brt -3, brst -2, clt -4, clst -3, bst 1, west 1, cet 1, met 1, mez 1, cest 2, mest 2, mesz 2,
   eet 2, eest 3, msk 3, msd 4, sast 2, pkt 5, ist 5.5, ict 7, wib 7, hkt 8, sgt 8, awst 8, jst 9, kst 9, acst 9.5,
   acdt 10.5, aest 10, aedt 11, nzst 12, nzdt 13`
    .split(/,\s+/)
    .map((zone) => [zone.split(' ')[0]!, Number(zone.split(' ')[1])]),
);
/** No clock on Earth is further from Greenwich. */
const FARTHEST_MINUTES = 15 * 60;
const LAST_DAY_MS = Date.UTC(9999, 11, 31);

const TIME = /(\d{1,2}):(\d{1,2})(?::(\d{1,2})(?:[.,]\d+)?)?(?:\s*([ap])m\b)?/i;
const OFFSET = /([+-])\s?(\d{1,2}?)(?::?(\d{2}))?(?!\d)/;

/** Null when the text names no time, or one that no calendar has. Without a zone that anybody knows, it is UTC. */
export function readDate(value = ''): number | null {
  const text = value.slice(0, 200).replace(/\([^)]*\)/g, ' ');
  const time = TIME.exec(text);
  if (!time) return null;
  const [hour, minute, second] = [time[1], time[2], time[3] ?? 0].map(Number) as [number, number, number];
  if (hour > 24 || minute > 59 || second > 60) return null;
  const behind = text.slice(time.index + time[0].length);
  const day = readDay(`${text.slice(0, time.index)} ${behind.replace(OFFSET, ' ')}`);
  if (!day) return null;
  const halfDay = time[4] ? (/p/i.test(time[4]) ? 12 : 0) - (hour === 12 ? 12 : 0) : 0;
  const ms = Date.UTC(...day, hour + halfDay, minute - zoneMinutes(behind), Math.min(second, 59));
  return ms >= 0 && ms <= LAST_DAY_MS ? ms : null;
}

/** "7 Jan 2030", "Jan 7 2030", "2030-01-07" or, with slashes and the year at its end, "1/7/2030". */
function readDay(text: string): [year: number, month: number, day: number] | undefined {
  const name = /(?<![a-z])(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)/i.exec(text)?.[0].toLowerCase();
  const numbers = text.match(/\d+/g) ?? [];
  const isYearFirst = numbers[0] !== undefined && (numbers[0].length > 2 || Number(numbers[0]) > 31);
  const ofMonth = name === undefined ? Number(numbers.splice(isYearFirst ? 1 : 0, 1)[0]) - 1 : MONTHS.indexOf(name);
  const [day, year] = isYearFirst ? [numbers[1], numbers[0]] : numbers;
  if (day === undefined || year === undefined || !(ofMonth >= 0 && ofMonth < 12)) return undefined;
  return Number(day) >= 1 && Number(day) <= 31 ? [fullYear(year), ofMonth, Number(day)] : undefined;
}

/** Two digits are what they were when mail began; three come from programs that counted on after 99. */
function fullYear(year: string): number {
  const number = Number(year);
  if (year.length > 3) return number;
  return number < 50 ? 2000 + number : 1900 + number;
}

function zoneMinutes(text: string): number {
  const [, sign, hours, minutes = '0'] = OFFSET.exec(text) ?? [];
  if (sign) {
    const offset = Number(hours) * 60 + Number(minutes);
    return offset > FARTHEST_MINUTES || Number(minutes) > 59 ? 0 : sign === '-' ? -offset : offset;
  }
  const names = text.toLowerCase().match(/[a-z]+/g) ?? [];
  return 60 * (names.map((name) => ZONES.get(name)).find((hours) => hours !== undefined) ?? 0);
}
