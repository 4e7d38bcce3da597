/** Runs an account's waiting work one piece after another, and tries again when a server was only busy. */
const FIRST_RETRY_MS = 15_000;
const LAST_RETRY_MS = 5 * 60_000;

export type Lane = ReturnType<typeof createLane>;

export function createLane(work: () => Promise<void>, mayRetry: () => boolean) {
  let running: Promise<void> | undefined;
  let isAskedAgain = false;
  let isStopped = false;
  let retryMs = FIRST_RETRY_MS;
  let timer: NodeJS.Timeout | undefined;

  async function run(): Promise<void> {
    clearTimeout(timer);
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
      timer = setTimeout(() => void start(), retryMs);
      timer.unref();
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
      clearTimeout(timer);
      await running;
    },
  };
}
