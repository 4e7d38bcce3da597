/** Finds the zone that a calendar file means. */
import { findIana } from 'windows-iana';
import { type CalendarPart, partText, textOf } from './calendarText.ts';
import type { CalendarTime } from './clock.ts';
import { zoneOfSeasons } from './fileZone.ts';
import { offsetIn, type Zone, zoneByOffsets } from './offsets.ts';

export const UTC: Zone = { momentOf: (time) => time, timeAt: (moment) => moment };

/** The clock of this computer. */
const HERE: Zone = {
  momentOf(time) {
    const date = new Date(time);
    return new Date(
      date.getUTCFullYear(),
      date.getUTCMonth(),
      date.getUTCDate(),
      date.getUTCHours(),
      date.getUTCMinutes(),
      date.getUTCSeconds(),
    ).getTime();
  },
  timeAt: (moment) => moment - new Date(moment).getTimezoneOffset() * 60_000,
};

/** Whole days are dates, the same in every zone. A zone that nobody knows is taken for UTC. */
export function zoneOf({ isDate, tzid }: CalendarTime, calendar: CalendarPart): Zone {
  if (isDate || tzid === 'UTC') return UTC;
  if (tzid === null) return HERE;
  return zoneOfPlace(tzid) ?? zoneInFile(tzid, calendar) ?? zoneNamed(tzid) ?? UTC;
}

/** Bounded, because files may name what they like. */
const MOST_REMEMBERED = 1000;

function remembering<Rest extends unknown[]>(find: (key: string, ...rest: Rest) => Zone | undefined): typeof find {
  const known = new Map<string, Zone | undefined>();
  return (key, ...rest) => {
    if (known.has(key)) return known.get(key);
    if (known.size >= MOST_REMEMBERED) known.clear();
    const zone = find(key, ...rest);
    known.set(key, zone);
    return zone;
  };
}

/** "IST" and the like stand for several zones, so what their file says goes first. */
const zoneNamed = remembering((name) => {
  try {
    const format = new Intl.DateTimeFormat('en-US', { timeZone: name, timeZoneName: 'longOffset' });
    return zoneByOffsets((moment) => offsetIn(format.format(moment)));
  } catch {
    return undefined;
  }
});

/** Some programs put their own name first, as in "/mozilla.org/20050126_1/Europe/Berlin", others write names of Windows. */
const zoneOfPlace = remembering((tzid) => {
  const steps = tzid.split('/');
  // No place has more than three, such as "America/Argentina/Ushuaia".
  const places = steps.length > 1 ? [steps.slice(-3), steps.slice(-2)].map((last) => last.join('/')) : [];
  for (const name of [...places, ...findIana(tzid)]) {
    const zone = zoneNamed(name);
    if (zone) return zone;
  }
  return undefined;
});

const partsByZone = new WeakMap<CalendarPart, Map<string, CalendarPart>>();

function zoneInFile(tzid: string, calendar: CalendarPart): Zone | undefined {
  let parts = partsByZone.get(calendar);
  if (!parts) {
    const zones = calendar.parts.filter(({ name }) => name === 'VTIMEZONE');
    parts = new Map(zones.map((zone) => [textOf(zone, 'TZID'), zone]));
    partsByZone.set(calendar, parts);
  }
  const part = parts.get(tzid);
  return part && zoneByText(partText(part), part);
}

/** Every event has its own copy of the same zone. */
const zoneByText = remembering((_text, part: CalendarPart) => zoneOfSeasons(part));
