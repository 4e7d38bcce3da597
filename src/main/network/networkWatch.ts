/** Notices that the computer joined another network, so that the engine need not wait for its connections to die. */
import { networkInterfaces } from 'node:os';

const POLL_EVERY_MS = 5000;

/** Changes whenever an interface or one of its addresses comes or goes. */
export const readNetworkFingerprint = (): string =>
  Object.entries(networkInterfaces())
    .flatMap(([name, addresses = []]) => addresses.map(({ cidr, mac }) => `${name} ${cidr} ${mac}`))
    .sort()
    .join('\n');

export interface NetworkWatchPorts {
  fingerprint(): string;
  onChanged(): void;
}

/** Each `start` after the first does nothing while the watch runs. */
export function createNetworkWatch({ fingerprint, onChanged }: NetworkWatchPorts) {
  let timer: NodeJS.Timeout | undefined;
  return {
    start(): void {
      if (timer) return;
      let recorded = fingerprint();
      timer = setInterval(() => {
        const current = fingerprint();
        if (current === recorded) return;
        recorded = current;
        onChanged();
      }, POLL_EVERY_MS);
    },
    stop(): void {
      clearInterval(timer);
      timer = undefined;
    },
  };
}
