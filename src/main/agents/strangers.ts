/**
 * Calls without a valid token. Any web page can make hundreds in a moment, so beyond a few they wait in one line for
 * their answers, and leave one row a minute in the log. Calls with a token are never slowed.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';

/** So many in a row are slowed. */
export const AGENT_AUTH_BACKOFF_AFTER = 5;
/** So many are slowed even with valid calls in between. */
const MOST_AT_ONCE = 2 * AGENT_AUTH_BACKOFF_AFTER;
/** Between two answers, however many wait. */
const BACKOFF_MS = 20;
const MINUTE_MS = 60_000;

export interface StrangersPorts {
  now(): number;
  delay(ms: number): Promise<unknown>;
}

export interface Stranger {
  /** What the log gets: a row of its own, one for all of the last minute, or nothing. */
  row: 'own' | 'backoff' | 'none';
  /** Its row and its answer wait for that. One row at a time goes to the disk, and others are answered in between. */
  turn: Promise<unknown>;
}

export function createStrangers({ now, delay }: StrangersPorts) {
  let inARow = 0;
  /** Each minute forgets one. */
  let recent = 0;
  let forgotAt = 0;
  let rowAt: number | null = null;
  let line: Promise<unknown> = Promise.resolve();

  return {
    meet(): Stranger {
      const at = now();
      const minutes = Math.floor((at - forgotAt) / MINUTE_MS);
      if (recent === 0 || minutes !== 0) forgotAt = at;
      recent = Math.min(Math.max(0, recent - Math.max(0, minutes)) + 1, MOST_AT_ONCE);
      inARow += 1;

      const isSlowed = inARow >= AGENT_AUTH_BACKOFF_AFTER || recent >= MOST_AT_ONCE;
      line = line.then(() => (isSlowed ? delay(BACKOFF_MS) : nextTurn()));
      if (!isSlowed && recent < AGENT_AUTH_BACKOFF_AFTER) return { row: 'own', turn: line };
      const isRowDue = rowAt === null || Math.abs(at - rowAt) >= MINUTE_MS;
      if (isRowDue) rowAt = at;
      return { row: isRowDue ? 'backoff' : 'none', turn: line };
    },
    /** A call had a valid token. */
    greet(): void {
      inARow = 0;
    },
  };
}
