/** Lists what takes place in a period, out of the text of a whole calendar. */
import { parseCalendar, textOf } from './calendarText.ts';
import { eventsOf } from './meetings.ts';

export interface Occurrence {
  uid: string;
  summary: string;
  start: Date;
  /** The first moment after it, and always later than its start. */
  end: Date;
  /** Whether it is not as its series has it: moved or changed. */
  isException: boolean;
}

/** Those that begin in the period, in order. Throws when the text is no calendar. */
export function occurrencesForEvents(text: string, rangeStart: Date, rangeEnd: Date): Occurrence[] {
  const [fromMs, untilMs] = [rangeStart.getTime(), rangeEnd.getTime()];
  return eventsOf(parseCalendar(text))
    .flatMap(({ uid, versions, meetings }) => {
      const summaries = new Map(versions.map((version) => [version, textOf(version.part, 'SUMMARY')]));
      return meetings(fromMs, untilMs).map(({ version, startMs, endMs }) => ({
        uid,
        summary: summaries.get(version)!,
        start: new Date(startMs),
        end: new Date(Math.max(endMs, startMs + 1)),
        isException: version.recurrence !== '',
      }));
    })
    .filter(({ start }) => start >= rangeStart)
    .sort((one, other) => one.start.getTime() - other.start.getTime());
}
