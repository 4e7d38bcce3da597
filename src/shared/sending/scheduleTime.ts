/** Whether a message may be sent at a chosen time. Pages ask before they offer it, the main process before it agrees. */

export const MAX_SCHEDULE_AHEAD_MS = 365 * 24 * 60 * 60 * 1000;

/** The sentence to show, or null for a time that will do. Both in epoch milliseconds. */
export function scheduleTimeProblem(sendAt: unknown, now: number): string | null {
  if (!Number.isInteger(sendAt)) return 'The send time could not be read.';
  const aheadMs = (sendAt as number) - now;
  if (aheadMs <= 0) return 'That time has already passed.';
  return aheadMs > MAX_SCHEDULE_AHEAD_MS ? 'That time is more than a year away.' : null;
}
