/**
 * Work for a server in pieces that do not wait for each other, each under a name. What fails is tried again after growing
 * pauses, and what is still being written rests until its writer pauses.
 */
import { keyedRetractionMessage, mailboxFullKey, mailboxFullMessage } from '../../src/engine/notices.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';

const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 10 * 60_000;
/** What was refused for good is refused again, most likely after all of it was sent. */
const REFUSED_PAUSE_MS = 6 * 60 * 60_000;

/** A piece of work whose latest try failed. */
interface Failed {
  accountId: string;
  /** How long it rests after the next failure. */
  pauseMs: number;
  isWithoutRoom: boolean;
}

/** Whether the server has said that it did not do it. */
export const isAnswer = (error: unknown): boolean =>
  error instanceof ServerFailure && ['refused', 'not_found', 'busy', 'full'].includes(error.kind);

export type Attempts = ReturnType<typeof createAttempts>;

/** `wake` is called when a piece of an account's work may go on. */
export function createAttempts(
  { accounts, steadyNow, after, emit, log }: Pick<Engine, 'accounts' | 'steadyNow' | 'after' | 'emit' | 'log'>,
  wake: (accountId: string) => void,
) {
  const resting = new Map<string, { accountId: string; cancel(): void; sinceMs: number }>();
  const failed = new Map<string, Failed>();
  const keyOf = (accountId: string, name: string) => `${accountId}\0${name}`;
  const isFull = (accountId: string) =>
    [...failed.values()].some((piece) => piece.accountId === accountId && piece.isWithoutRoom);

  /** The user can make room, so he is told when there is none, and when there is. */
  function note(accountId: string, name: string, failure: Omit<Failed, 'accountId'> | undefined): void {
    const wasFull = isFull(accountId);
    if (failure) failed.set(keyOf(accountId, name), { accountId, ...failure });
    else failed.delete(keyOf(accountId, name));
    if (isFull(accountId) === wasFull) return;
    const email = accounts.get(accountId)?.config.email ?? '';
    const message = wasFull ? keyedRetractionMessage(mailboxFullKey(accountId)) : mailboxFullMessage(accountId, email);
    emit({ event: 'error', message });
  }

  /** Asked for again, a rest begins anew, but ends `longestMs` after its first beginning. */
  function rest(accountId: string, name: string, ms: number, longestMs = ms): void {
    const key = keyOf(accountId, name);
    const current = resting.get(key);
    // New words in a draft are no reason to ask a busy server sooner.
    if (current && failed.has(key)) return;
    current?.cancel();
    const sinceMs = current?.sinceMs ?? steadyNow();
    const end = () => {
      resting.delete(key);
      wake(accountId);
    };
    const cancel = after(Math.min(ms, sinceMs + longestMs - steadyNow()), end);
    resting.set(key, { accountId, cancel, sinceMs });
  }

  /** What only waits for its writer may begin now. */
  function endRests(accountId: string): void {
    for (const [key, piece] of resting) {
      if (piece.accountId !== accountId || failed.has(key)) continue;
      piece.cancel();
      resting.delete(key);
    }
  }

  /** There is nothing left to do under this name. */
  function forget(accountId: string, name: string): void {
    resting.get(keyOf(accountId, name))?.cancel();
    resting.delete(keyOf(accountId, name));
    note(accountId, name, undefined);
  }

  return {
    rest,

    /** Does a piece of work, unless it rests. Settles when it was tried, and never rejects. */
    async run(session: AccountSession, name: string, work: () => Promise<void>): Promise<void> {
      const accountId = session.config.account_id;
      const key = keyOf(accountId, name);
      if (resting.has(key) || !session.isOnline()) return;
      try {
        await work();
        note(accountId, name, undefined);
      } catch (error) {
        // The next connection is the next try.
        if (!session.isOnline()) return;
        const kind = error instanceof ServerFailure ? error.kind : undefined;
        if (!kind) log(`work for a server has to wait: ${error instanceof Error ? error.name : 'error'}`);
        const pauseMs = failed.get(key)?.pauseMs ?? FIRST_PAUSE_MS;
        rest(accountId, name, kind === 'refused' ? REFUSED_PAUSE_MS : pauseMs);
        note(accountId, name, {
          pauseMs: Math.min(pauseMs * 2, LONGEST_PAUSE_MS),
          isWithoutRoom: kind === 'full',
        });
      }
    },

    forget,

    /** It is removed, or goes on under another id. */
    forgetAccount(accountId: string): void {
      for (const key of [...resting.keys(), ...failed.keys()]) {
        const [owner, name] = key.split('\0') as [string, string];
        if (owner === accountId) forget(accountId, name);
      }
    },

    endRests,

    /** What only waits for its writer is not left for the next start. */
    stop(): void {
      for (const accountId of new Set([...resting.values()].map((piece) => piece.accountId))) {
        endRests(accountId);
        wake(accountId);
      }
      for (const { cancel } of resting.values()) cancel();
    },
  };
}
