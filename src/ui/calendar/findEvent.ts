/** Finds an event as it is stored by now, wherever it has been moved to. */
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { READ_LIMIT, readLocal, type LocalCall, type LocalRead } from './calendarReads.ts';
import type { DisplayEvent } from './types.ts';
import { DAY_MS } from './zoneClock.ts';

/** So far around its old time an event is looked for that somebody has moved. One answer tells of little more than a year. */
const SEARCHED_DAYS = [1, 31, 199];

/** The engine puts the name of a meeting behind that of its series. */
export const seriesOf = ({ repeats, eventId }: Pick<DisplayEvent, 'repeats' | 'eventId'>): string | false =>
  repeats && eventId.slice(0, eventId.lastIndexOf('#'));

/** Null where it is gone, and undefined where nobody can tell. */
export async function findRecord(
  call: LocalCall,
  { startTime }: Pick<DisplayEvent, 'startTime'>,
  isIt: (record: CalendarEventWire) => boolean,
): Promise<CalendarEventWire | null | undefined> {
  let isNear = false;
  for (const days of SEARCHED_DAYS) {
    const [since, until] = [-days, days].map((away) => new Date(Date.parse(startTime) + away * DAY_MS).toISOString());
    const isWanted = ({ records }: LocalRead) => !records.some(isIt);
    const read = await readLocal(call, { since: since!, until: until! }, READ_LIMIT, isWanted);
    const found = read?.records.find(isIt);
    if (found) return found;
    isNear ||= read?.isWhole === true;
  }
  return isNear ? null : undefined;
}

/** A series that was moved as a whole has given all its meetings new names. The one of that day is meant. */
export async function findPresent(call: LocalCall, event: DisplayEvent): Promise<CalendarEventWire | null | undefined> {
  const { eventId, account, startTime } = event;
  const found = await findRecord(call, event, (one) => one.event_id === eventId && one.account_id === account);
  const series = seriesOf(event);
  if (found !== null || !series) return found;
  const isOfThatDay = (one: CalendarEventWire) =>
    one.account_id === account &&
    one.event_id.startsWith(`${series}#`) &&
    Math.abs(Date.parse(one.start) - Date.parse(startTime)) < DAY_MS / 2;
  return findRecord(call, event, isOfThatDay);
}
