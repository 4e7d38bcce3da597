/**
 * Whether the cloud can be reached, told by two signs alone: what the operating system says of the network, and how each
 * read through the cloud ended.
 */
import { useEffect, useState } from 'react';
import { subscribeReadThrough } from '../readThroughSignal.ts';

export type ConnectionState = 'online' | 'offline' | 'reconnecting';

export interface UseReadThroughConnectionOptions {
  /** From the first failed read of a run until it is told. */
  debounceMs?: number;
}

const DEBOUNCE_MS = 1500;

/** Where nothing tells, the network counts as there. */
const isNetworkUp = (): boolean => globalThis.navigator?.onLine !== false;

export function useReadThroughConnection({ debounceMs = DEBOUNCE_MS }: UseReadThroughConnectionOptions = {}) {
  const [state, setState] = useState<ConnectionState>(() => (isNetworkUp() ? 'online' : 'offline'));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const settle = (next: (now: ConnectionState) => ConnectionState) => {
      clearTimeout(timer);
      timer = undefined;
      setState(next);
    };
    const onOffline = () => settle(() => 'offline');
    // The network is no proof that the cloud is there.
    const onOnline = () => settle((now) => (now === 'offline' ? 'reconnecting' : now));
    const endReads = subscribeReadThrough((isReached) => {
      if (isReached) settle(() => 'online');
      else if (!isNetworkUp()) onOffline();
      else timer ??= setTimeout(() => settle((now) => (now === 'online' ? 'reconnecting' : now)), debounceMs);
    });
    window.addEventListener('offline', onOffline);
    window.addEventListener('online', onOnline);
    return () => {
      clearTimeout(timer);
      endReads();
      window.removeEventListener('offline', onOffline);
      window.removeEventListener('online', onOnline);
    };
  }, [debounceMs]);
  return state;
}
