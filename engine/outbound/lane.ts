/** Runs an account's waiting work one piece after another, and tries again when a server was only busy. */
import type { Clock } from '../system/clock.ts';

const FIRST_RETRY_MS = 15_000;
const LAST_RETRY_MS = 5 * 60_000;

export type Lane = ReturnType<typeof createLane>;

export function createLane({ after }: Pick<Clock, 'after'>, work: () => Promise<void>, mayRetry: () => boolean) {
  let running: Promise<void> | undefined;
  let isAskedAgain = false;
  let isStopped = false;
  let retryMs = FIRST_RETRY_MS;
  let cancelRetry = () => {};

  async function run(): Promise<void> {
    cancelRetry();
    let hasFailed = false;
    while (isAskedAgain) {
      isAskedAgain = false;
      // Whoever waits for a piece of the work has been told by it; what is left stays in the queue.
      hasFailed = await work().then(
        () => false,
        () => true,
      );
    }
    running = undefined;
    if (!hasFailed) retryMs = FIRST_RETRY_MS;
    else if (!isStopped && mayRetry()) {
      cancelRetry = after(retryMs, () => void start());
      retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
    }
  }

  async function start(): Promise<void> {
    if (isStopped) return;
    isAskedAgain = true;
    running ??= run();
    await running;
  }

  return {
    /** Settles when everything that waited has been tried. */
    start,
    async stop(): Promise<void> {
      isStopped = true;
      cancelRetry();
      await running;
    },
  };
}
