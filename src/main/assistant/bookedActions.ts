/**
 * Remembers when the user said yes to an action in another service. The page that showed it may be gone before the answer
 * comes, and would propose it once more as if nothing had happened.
 */
import { join } from 'node:path';
import { fieldsOf } from '../../../bridge/values.ts';
import { createSealedFolder } from '../secrets/sealedFolder.ts';
import type { Seal } from '../secrets/storeKey.ts';

const KEPT_FOR_MS = 90 * 24 * 60 * 60_000;

export type BookedActions = ReturnType<typeof createBookedActions>;

/** Each is named by the digest of what was confirmed. */
export function createBookedActions(userData: string, seal: Seal, now: () => number = Date.now) {
  const folder = createSealedFolder(join(userData, 'booked-actions'), seal);
  function bookedAt(bind: string): number | null {
    try {
      const { atMs } = fieldsOf(folder.read(bind));
      return typeof atMs === 'number' ? atMs : null;
    } catch {
      return null;
    }
  }
  return {
    bookedAt,
    add(bind: string): void {
      try {
        folder.write(bind, { atMs: now() });
        for (const name of folder.names()) {
          if ((bookedAt(name) ?? 0) < now() - KEPT_FOR_MS) folder.remove(name);
        }
      } catch (error) {
        console.warn(`[tavren-mail][assistant] a booked action can't be remembered: ${(error as Error).name}`);
      }
    },
    /** The other service has refused it. */
    remove(bind: string): void {
      try {
        folder.remove(bind);
      } catch {
        // Then the next question warns in vain.
      }
    },
  };
}
