/**
 * Removes the mail of whole accounts, or puts it under another id, while the engine answers everybody else. What was
 * noted ends for certain, if need be in a later run of the engine.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { freeRoom, type AccountChange } from '../store/accountMail.ts';
import { isDamage } from '../store/storeFile.ts';
import type { Engine } from '../types.ts';

const FULL_DISK_PAUSE_MS = 10_000;

/** `onMoved` hears of each account whose mail is where it belongs now. */
export function createAccountChanges(
  { store: { accountMail }, queue, publish, checkpoints, after, log }: Engine,
  onMoved: (from: string, to: string | undefined) => Promise<void>,
) {
  const stopping = new AbortController();
  /** Changes that somebody waits for. */
  let awaited = 0;
  let latest: Promise<unknown> = Promise.resolve();
  /** Two at once could undo each other. */
  function afterOthers(work: () => Promise<void>): Promise<void> {
    const turn = latest.then(work);
    latest = turn.catch(() => {});
    return turn;
  }

  /** Between two slices. */
  async function pause(): Promise<void> {
    await nextTurn();
    await checkpoints.settled();
    stopping.signal.throwIfAborted();
  }

  async function carryOut(change: AccountChange): Promise<void> {
    const { accountId, newId } = change;
    for (const removed of accountMail.carryOut(change)) {
      publish({ accountId, added: [], updated: [], removed });
      await pause();
    }
    await onMoved(accountId, newId ?? undefined);
    accountMail.end(change);
  }

  async function tidy(): Promise<void> {
    for (const file of [accountMail.tidy(), freeRoom(queue)]) {
      for (const _ of file) {
        await pause();
        // It is tidied after them.
        if (awaited > 0) return;
      }
    }
    await checkpoints.run();
  }

  /** For work that nobody waits for. The next run of the engine tries it again. */
  function report(error: unknown): void {
    if (isDamage(error)) throw error;
    if (!stopping.signal.aborted) log(`the mail of an account was not tidied up: ${(error as Error).name}`);
  }

  return {
    report,

    /** Ends what was begun with these accounts. */
    async finish(accountIds: string[]): Promise<void> {
      const next = () =>
        accountMail
          .noted()
          .find(
            ({ accountId, newId, stage }) =>
              stage !== 'moved' && accountIds.some((id) => id === accountId || id === newId),
          );
      while (next()) {
        awaited++;
        try {
          await afterOthers(async () => {
            const change = next();
            if (change) await carryOut(change);
          });
        } catch (error) {
          if ((error as { code?: unknown }).code !== 'SQLITE_FULL') throw error;
          await new Promise<void>((goOn) => {
            after(FULL_DISK_PAUSE_MS, goOn);
            stopping.signal.addEventListener('abort', () => goOn());
          });
          stopping.signal.throwIfAborted();
        } finally {
          awaited--;
        }
      }
    },

    /** Until then the files hold traces of removed mail. */
    tidy: () => afterOthers(tidy).catch(report),

    async stop(): Promise<void> {
      stopping.abort(new Error('the mail engine is stopping'));
      await latest;
    },
  };
}
