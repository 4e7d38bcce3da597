/** Tells whoever shows the connection how each read through the cloud went. */

type Listener = (isReached: boolean) => void;
const listeners = new Set<Listener>();

/** False only where the cloud could not be reached at all. */
export function reportReadThroughResult(isReached: boolean): void {
  for (const listener of listeners) listener(isReached);
}

export function subscribeReadThrough(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
