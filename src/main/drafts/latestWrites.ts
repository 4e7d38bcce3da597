/**
 * Writes versions of things, those of one thing one after another. Of the versions that wait only the latest is written,
 * and all who wait hear of that one.
 */
export function createLatestWrites<Version>(write: (name: string, version: Version) => Promise<void>) {
  const latest = new Map<string, Promise<void>>();
  const waiting = new Map<string, { version: Version }>();

  return {
    /** Settles when this version or a later one is written, or could not be. */
    put(name: string, version: Version): Promise<void> {
      const next = waiting.get(name);
      if (next) {
        next.version = version;
        return latest.get(name)!;
      }
      const turn = { version };
      waiting.set(name, turn);
      const before = latest.get(name) ?? Promise.resolve();
      const written = before
        .catch(() => {})
        .then(() => {
          waiting.delete(name);
          return write(name, turn.version);
        })
        .finally(() => {
          if (latest.get(name) === written) latest.delete(name);
        });
      latest.set(name, written);
      return written;
    },
    /** Settles when nothing is under way any more. */
    async settled(): Promise<void> {
      while (latest.size > 0) await Promise.allSettled(latest.values());
    },
  };
}
