/** How the cloud knows this installation again: by the digest of a random seed, which says nothing about the computer. */
import { createHash, randomBytes } from 'node:crypto';

export interface DeviceSeedStore {
  getSeed(): string | null;
  /** True when the seed can be kept. */
  setSeed(seed: string): boolean;
}

export function resolveDeviceIdHash(store: DeviceSeedStore): string {
  let seed = store.getSeed();
  if (!seed) {
    seed = randomBytes(32).toString('hex');
    if (!store.setSeed(seed)) {
      throw new Error(
        'device-identity: cannot persist a stable device seed (encryption unavailable) — refusing to mint a volatile device id',
      );
    }
  }
  return createHash('sha256').update(seed).digest('hex');
}
