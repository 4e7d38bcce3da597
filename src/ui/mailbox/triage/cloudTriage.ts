/** Has the cloud change conversations: what becomes of one in its order, and only a few at once, or it would refuse the rest. */
import type { PlatformTriageRequest, PlatformTriageResult } from '../../../../bridge/cloud.ts';
import { cloudFailureKind } from '../../../engine/failures.ts';
import { createTurns } from '../../../shared/turns.ts';
import type { InboxNews } from '../data/inboxNews.ts';

export interface CloudTriageBridge {
  /** Of mailboxes that are linked in the cloud. */
  platformTriage(request: PlatformTriageRequest): Promise<PlatformTriageResult>;
}

/** It may have done it before the line broke. The list has been read since. */
export const CLOUD_FELL_SILENT = 'cloud_fell_silent';
/** The same, and nobody can say yet how the mail stands. */
export const CLOUD_STAYS_SILENT = 'cloud_stays_silent';
export const isCloudSilence = (error: string): boolean => error === CLOUD_FELL_SILENT || error === CLOUD_STAYS_SILENT;

const MOST_AT_ONCE = 4;
/** Nobody knows any more what they asked for, if the cloud wants to be left alone for longer. */
const LONGEST_WAIT_SECONDS = 60;

const pause = (seconds: number) => new Promise((done) => setTimeout(done, seconds * 1000));

export function createCloudTriage({ platformTriage }: CloudTriageBridge, inboxNews: InboxNews) {
  const inTurn = createTurns();
  const waiting: (() => void)[] = [];
  let running = 0;

  async function askUntilAnswered(request: PlatformTriageRequest): Promise<string | null> {
    let waitedSeconds = 0;
    for (let wasSilent = false; ;) {
      const answer = await platformTriage(request);
      if (answer.ok) {
        inboxNews.done(request);
        return null;
      }
      const { reason, detail, retryAfterSeconds: seconds } = answer;
      const isSilent = detail === undefined && cloudFailureKind(reason) === 'offline';
      const isBusy = seconds !== undefined && waitedSeconds + seconds <= LONGEST_WAIT_SECONDS;
      if (isBusy) {
        await pause(Math.max(1, seconds));
        waitedSeconds += Math.max(1, seconds);
      } else if (!isSilent) return detail ?? reason;
      // Asked twice, it does the same.
      else if (wasSilent)
        return (await inboxNews.readAgain(request.accountId)) ? CLOUD_FELL_SILENT : CLOUD_STAYS_SILENT;
      wasSilent ||= isSilent;
    }
  }

  /** Answers why it was refused, or null. */
  return (request: PlatformTriageRequest): Promise<string | null> =>
    inTurn(request.threadId, async () => {
      if (running >= MOST_AT_ONCE) await new Promise<void>((next) => waiting.push(next));
      else running++;
      try {
        return await askUntilAnswered(request);
      } finally {
        const next = waiting.shift();
        if (next) next();
        else running--;
      }
    });
}
