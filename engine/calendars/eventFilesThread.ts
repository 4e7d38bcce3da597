/** The thread that reads and changes the files of events. */
import { isMainThread, parentPort } from 'node:worker_threads';
import { localTimeZone, lookForTimeZone } from '../../src/engine/timeZone.ts';
import { packTimes, type Period } from '../store/calendarTimes.ts';
import type { EventFile } from '../store/calendarTypes.ts';
import { answerAgain } from './answerAgain.ts';
import { changeCalendarObject, newCalendarObject, readCalendarObject, withoutOccurrence } from './calendarObject.ts';

/** The earliest and the latest moment that a date can name. */
const ALWAYS: Period = { fromMs: -8.64e15, untilMs: 8.64e15 };

const TASKS = {
  /** Null for one that holds no event. */
  read(ics: string, periods: readonly Period[]): EventFile | null {
    const object = readCalendarObject(ics);
    if (!object) return null;
    const { uid, isSeries, isFloating, contents, occurrences } = object;
    const times = (isSeries ? periods : [ALWAYS]).flatMap(({ fromMs, untilMs }) => occurrences(fromMs, untilMs));
    const zone = isFloating ? localTimeZone() : null;
    return { uid, isSeries, zone, contentsJson: JSON.stringify(contents), times: packTimes(times) };
  },
  create: newCalendarObject,
  change: changeCalendarObject,
  without: withoutOccurrence,
  answerAgain,
};

export type Tasks = typeof TASKS;

export interface Task {
  name: keyof Tasks;
  values: unknown[];
}

/** Undefined where it could not be done. */
export type Result = { answer: unknown } | undefined;

export function serveEventFiles(): void {
  if (isMainThread) throw new Error('the files of events are read on a thread of their own');
  parentPort!.on('message', (tasks: Task[]) => {
    lookForTimeZone();
    parentPort!.postMessage(tasks.map(carryOut));
  });
}

function carryOut({ name, values }: Task): Result {
  try {
    return { answer: (TASKS[name] as (...values: unknown[]) => unknown)(...values) };
  } catch {
    return undefined;
  }
}
