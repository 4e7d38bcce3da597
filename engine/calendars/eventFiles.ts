/**
 * Reads and changes the files of events, on a thread of its own: anybody may have written them, and one may hold ten thousand
 * guests or a series without an end.
 */
import { SHARE_ENV, Worker } from 'node:worker_threads';
import type { Period } from '../store/calendarTimes.ts';
import { createThread } from '../system/thread.ts';
import { ServerFailure } from '../types.ts';
import type { EventFile } from '../store/calendarTypes.ts';
import type { Result, Task, Tasks } from './eventFilesThread.ts';

const MEMORY = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 12 };

export type EventFiles = ReturnType<typeof createEventFiles>;

/** `script` is the program itself: started as a thread it calls `serveEventFiles`. */
export function createEventFiles(script: URL) {
  const thread = createThread<Task, Result>({
    // With variables of its own the thread would never hear of another time zone.
    start: () => new Worker(script, { workerData: 'event files', resourceLimits: MEMORY, env: SHARE_ENV }),
    giveUp: () => undefined,
  });

  const task =
    <Name extends keyof Tasks>(name: Name) =>
    async (...values: Parameters<Tasks[Name]>) => {
      const [result] = await thread.ask([{ name, values }]);
      if (!result) throw new ServerFailure('refused', 'refused: this event cannot be changed from here');
      return result.answer as ReturnType<Tasks[Name]>;
    };

  return {
    /** Undefined for those that nobody can read. */
    async read(files: readonly string[], periods: readonly Period[]): Promise<(EventFile | undefined)[]> {
      const results = await thread.ask(files.map((ics) => ({ name: 'read', values: [ics, periods] })));
      return results.map((result) => (result?.answer as EventFile | null | undefined) ?? undefined);
    },
    create: task('create'),
    change: task('change'),
    without: task('without'),
    answerAgain: task('answerAgain'),
    stop: thread.stop,
  };
}
