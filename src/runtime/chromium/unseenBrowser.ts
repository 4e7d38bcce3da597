/** A browser that nobody sees, beside the one that shows windows: it starts for the first job and ends with the last. */

export interface UnseenBrowser {
  end(): Promise<void>;
}

export function createUnseenBrowser<Host extends UnseenBrowser>(start: () => Promise<Host>) {
  let jobCount = 0;
  let host: Host | undefined;
  let ending: Promise<void> | undefined;

  return async function useUnseenBrowser<Result>(job: (host: Host) => Promise<Result>): Promise<Result> {
    jobCount++;
    try {
      // Two browsers cannot share one profile.
      await ending;
      host = await start();
      return await job(host);
    } finally {
      jobCount--;
      if (jobCount === 0) ending = host?.end();
    }
  };
}
