/** Rows of what is snoozed say when they come back, in the place of the time at which they came. */
import type { ThreadHeader } from '../../../engine/mail.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { wakeTimeText } from '../triage/snoozePresets.ts';

export function withWakeTimes(
  rows: readonly ThreadRowVM[],
  headers: readonly ThreadHeader[],
  now?: number,
): ThreadRowVM[] {
  const today = now === undefined ? new Date() : new Date(now);
  return rows.map((row, index) => {
    const wakesAt = headers[index]?.wakes_at;
    return wakesAt === undefined ? row : { ...row, wakesAt, time: wakeTimeText(new Date(wakesAt), today) };
  });
}
