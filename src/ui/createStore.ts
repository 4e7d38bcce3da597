/** The store behind every page's state: one value, replaced as a whole, and whoever wants to hear of it. */

export type Store<State> = ReturnType<typeof createStore<State>>;

export function createStore<State>(initial: State) {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    snapshot: (): State => state,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Setting the value that already stands tells nobody. */
    set(next: State): void {
      if (Object.is(next, state)) return;
      state = next;
      for (const listener of listeners) listener();
    },
  };
}

/** Looks again at each change of a store, if need be only for so long. */
export function until(
  isSo: () => boolean,
  stores: readonly ((listener: () => void) => () => void)[],
  longestMs = Infinity,
): Promise<void> {
  return new Promise((resolve) => {
    if (isSo()) return resolve();
    const end = () => {
      clearTimeout(timer);
      stops.forEach((stop) => stop());
      resolve();
    };
    const timer = longestMs < Infinity ? setTimeout(end, longestMs) : undefined;
    const stops = stores.map((subscribe) => subscribe(() => isSo() && end()));
  });
}
