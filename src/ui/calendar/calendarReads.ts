/** Asks both sources for the events of a period. */
import type { CalendarPeriod, LocalEventsAnswer, PlatformCalendarAnswer } from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { reportCloudAnswer } from '../readThroughSignal.ts';
import { platformToDisplayEvent } from './calendarData.ts';
import type { DisplayEvent } from './types.ts';

/** So many come with one answer, in less time than anybody notices. */
export const READ_LIMIT = 1000;
/** The main process gives no more at once. */
const MOST_AT_ONCE = 5000;
/** Enough for the first look at a list. */
export const FIRST_LIMIT = 60;
/** Whoever has more than this in one period sees no single event any more. */
const MOST_EVENTS = 20_000;

/** An answer with more text than this may have ended before its limit. */
const MUCH_TEXT = 8_000_000;

export interface PeriodBounds {
  since: string;
  until: string;
}

export type CloudRead =
  | { ok: true; events: readonly DisplayEvent[]; isWhole: boolean }
  | Extract<PlatformCalendarAnswer, { ok: false }>;

/** What a build lacks is missing here too. */
export type CloudCall = ((period: CalendarPeriod) => Promise<PlatformCalendarAnswer>) | undefined;
export type LocalCall = ((period: CalendarPeriod) => Promise<LocalEventsAnswer>) | undefined;

export async function readCloud(call: CloudCall, bounds: PeriodBounds): Promise<CloudRead> {
  try {
    const answer = await call?.({ ...bounds, limit: READ_LIMIT });
    if (!answer?.ok) {
      const refusal = answer ?? { ok: false, reason: 'bad_response' };
      reportCloudAnswer(refusal.reason);
      return refusal;
    }
    reportCloudAnswer();
    const events = answer.events.map(platformToDisplayEvent);
    return { ok: true, events, isWhole: events.length < READ_LIMIT };
  } catch {
    return { ok: false, reason: 'bad_response' };
  }
}

export interface LocalRead {
  records: readonly CalendarEventWire[];
  /** False while there may be more, and for good where more could not be had. */
  isWhole: boolean;
}

/**
 * Null when there was no answer. `onPart` hears of what is there before the rest is, and says whether anybody still wants that.
 */
export async function readLocal(
  call: LocalCall,
  { since, until }: PeriodBounds,
  firstLimit: number,
  onPart: (part: LocalRead) => boolean | Promise<boolean>,
): Promise<LocalRead | null> {
  /** What lasts longer comes with more than one part. */
  const records = new Map<string, CalendarEventWire>();
  const read = (isWhole: boolean): LocalRead => ({ records: [...records.values()], isWhole });
  let limit = firstLimit;
  for (let fromMs = Date.parse(since); ;) {
    let answer: LocalEventsAnswer | undefined;
    try {
      answer = await call?.({ since: new Date(fromMs).toISOString(), until, limit });
    } catch {
      // As a refusal.
    }
    if (!answer?.ok) return records.size > 0 ? read(false) : null;
    for (const record of answer.events) records.set(`${record.account_id} ${record.event_id}`, record);
    const textLength = answer.events.reduce((sum, { notes }) => sum + (notes?.length ?? 0), 0);
    if (answer.events.length < limit && textLength < MUCH_TEXT) return read(true);
    // They come in the order in which they begin. Others may begin at the same moment as the last.
    const nextMs = Date.parse(answer.events.at(-1)!.start) - 1;
    // What has begun before the period comes first, and may fill an answer by itself.
    const isAhead = nextMs > fromMs;
    if ((!isAhead && limit >= MOST_AT_ONCE) || records.size >= MOST_EVENTS || !(await onPart(read(false)))) {
      return read(false);
    }
    if (isAhead) fromMs = nextMs;
    limit = isAhead || limit < READ_LIMIT ? READ_LIMIT : MOST_AT_ONCE;
  }
}

const isUnchanged = (before: CalendarEventWire, after: CalendarEventWire) =>
  (Object.keys(after) as (keyof CalendarEventWire)[]).every(
    (name) =>
      before[name] === after[name] ||
      (name === 'attendees' && JSON.stringify(before[name]) === JSON.stringify(after[name])),
  ) && Object.keys(before).length === Object.keys(after).length;

/** Mostly nothing has changed between two reads, and then nothing is drawn anew. */
export function keepUnchanged(before: LocalRead, after: LocalRead): LocalRead {
  const isSame =
    before.isWhole === after.isWhole &&
    before.records.length === after.records.length &&
    before.records.every((record, at) => isUnchanged(record, after.records[at]!));
  return isSame ? before : after;
}
