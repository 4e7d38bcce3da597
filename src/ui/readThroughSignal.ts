/** Tells whoever shows the connection how each read through the cloud went. */
import { cloudFailureKind } from '../engine/failures.ts';

type Listener = (isReached: boolean) => void;
const listeners = new Set<Listener>();

/** False only where the cloud could not be reached at all. */
export function reportReadThroughResult(isReached: boolean): void {
  for (const listener of listeners) listener(isReached);
}

/** By the reason of a failure, or without one. What the cloud refuses, and what this computer stops, tells nothing. */
export function reportCloudAnswer(reason?: string): void {
  if (reason === undefined) reportReadThroughResult(true);
  else if (cloudFailureKind(reason) === 'offline') reportReadThroughResult(false);
}

export function subscribeReadThrough(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
