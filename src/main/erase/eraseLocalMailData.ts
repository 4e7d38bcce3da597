/**
 * The order in which all mail on this computer is erased: no letter may be leaving, nobody may have the files open, and
 * once the engine was told to stop it is started again, whatever failed in between.
 */
import { lstat, rm } from 'node:fs/promises';
import { failureText } from '../../shared/failureText.ts';
import { acquireEraseSendBarrier, releaseEraseSendBarrier } from '../letters/eraseSendBarrier.ts';
import { isAbsentError } from '../secrets/storeRead.ts';

/** Each step throws with a sentence for the user. */
export interface EraseLifecycle {
  /** Runs before anything is stopped or deleted. */
  assertNoSendInFlight?(): Promise<void>;
  /** Ends the engine, and returns once its process is gone. */
  stopAndWait(): Promise<void>;
  /** Lets go of the files in this process. */
  closeReaders(): Promise<void> | void;
  /** Clears what lies elsewhere. */
  eraseResiduals?(): Promise<void>;
  /** Returns once the engine runs on a new store. */
  restart(): Promise<void>;
}

/** `removed` are the deleted paths, in order, also of an erase that failed later. */
export type EraseResult = { ok: true; removed: string[] } | { ok: false; removed: string[]; error: string };

export const ENGINE_NOT_RESTARTED = 'Local mail was deleted, but the sync engine did not restart.';

/** Whether only a new start of the application helps. */
export const eraseNeedsAppRelaunch = (result: EraseResult): boolean =>
  !result.ok && result.error.startsWith(ENGINE_NOT_RESTARTED);

const removeAll = (path: string) => rm(path, { recursive: true, force: true });
const wordsOf = (error: unknown) => failureText(error, 'no reason was given');

/** Why the step failed; undefined when it did not. */
async function failureOf(step: (() => Promise<void>) | undefined): Promise<string | undefined> {
  try {
    await step?.();
    return undefined;
  } catch (error) {
    return wordsOf(error);
  }
}

export async function eraseLocalMailData(
  paths: readonly string[] | (() => readonly string[]),
  lifecycle: EraseLifecycle,
  remove: (path: string) => Promise<void> = removeAll,
): Promise<EraseResult> {
  // Before the first wait: no send may begin between the look at those in flight and the end of the engine.
  acquireEraseSendBarrier();
  const removed: string[] = [];
  const refuse = (...errors: (string | undefined)[]): EraseResult => ({
    ok: false,
    removed,
    error: errors.filter(Boolean).join(' '),
  });
  try {
    const refusal = await failureOf(lifecycle.assertNoSendInFlight?.bind(lifecycle));
    if (refusal !== undefined) return refuse(refusal);
    const failure = await failureOf(async () => {
      await lifecycle.stopAndWait();
      await lifecycle.closeReaders();
      for (const path of typeof paths === 'function' ? paths() : paths) {
        if (!(await isThere(path))) continue;
        await remove(path);
        removed.push(path);
      }
    });
    const left = failure ?? (await failureOf(lifecycle.eraseResiduals?.bind(lifecycle)));
    const standstill = await failureOf(() => lifecycle.restart());
    // What was not deleted comes first: the application is still there to be asked again.
    if (failure !== undefined) return refuse(failure, standstill && 'The sync engine did not restart either.');
    if (standstill !== undefined || left !== undefined) return refuse(standstill, left);
    return { ok: true, removed };
  } finally {
    releaseEraseSendBarrier();
  }
}

/** Of a link, the link itself. */
async function isThere(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (isAbsentError(error)) return false;
    throw error;
  }
}
