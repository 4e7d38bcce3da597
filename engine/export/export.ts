/** Exports mailboxes into files. Several may be written at once, and none is half there under its name. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { MessageModel } from '../../src/engine/mail.ts';
import { taskResult } from '../taskResult.ts';
import { createImportedMail } from '../import/importedMail.ts';
import { createHeldDrafts } from '../outbound/heldDrafts.ts';
import { hasFolder } from '../store/mailInOrder.ts';
import { createSql } from '../store/statements.ts';
import { isDamage } from '../store/storeFile.ts';
import type { CommandFamily, Engine } from '../types.ts';
import { writeMailbox, type ExportProgress } from './mailboxFile.ts';
import { createNewFiles } from './newFile.ts';
import { PlaceRefused } from './place.ts';

const TELL_EVERY_MS = 250;

/** Why an export ended before its end, in a word that the main process hands on. */
class BrokenOff extends Error {
  readonly reason: 'canceled' | 'account_not_found';

  constructor(reason: BrokenOff['reason']) {
    super(reason);
    this.reason = reason;
  }
}

/**
 * System error codes that have a word of their own. Any other code, and an error without one, is
 * told as write_failed.
 */
const REASONS: Record<string, string> = {
  ENOSPC: 'disk_full',
  EDQUOT: 'disk_full',
  EACCES: 'no_permission',
  EPERM: 'no_permission',
  EROFS: 'no_permission',
};

const reasonOf = (error: unknown): string =>
  error instanceof BrokenOff || error instanceof PlaceRefused
    ? error.reason
    : (REASONS[(error as NodeJS.ErrnoException).code ?? ''] ?? 'write_failed');

interface Request {
  requestId: number;
  accountId: string;
  folder: string | null;
  path: string;
}

export function createExportFamily(engine: Engine): CommandFamily {
  const { store, database, accounts, emit } = engine;
  const sql = createSql(database);
  const imported = createImportedMail(engine);
  const heldDraft = createHeldDrafts(engine.queue);
  const newFiles = createNewFiles(database, engine.queue);
  // The notes are read within this very call, before an export of this engine can add one, so the
  // clearing cannot take away a file that is being written now.
  const leftovers = newFiles.removeLeftovers();
  // The promise of each running export is the key, so that stop can wait for the keys and end the
  // work through the values.
  const runs = new Map<Promise<void>, { accountId: string; breakingOff: AbortController }>();

  // Aborting does not interrupt a step at once: the reason given here is thrown by the next goOn,
  // and reaches the closing event through reasonOf.
  const stopFollowing = accounts.onMoved((...accountIds) => {
    for (const { accountId, breakingOff } of runs.values()) {
      if (accountIds.includes(accountId)) breakingOff.abort(new BrokenOff('account_not_found'));
    }
  });

  /** Mail can be read without a connection, but not while it is being removed or put under another id. */
  const isHere = (accountId: string) =>
    !store.accountMail.noted().some((change) => [change.accountId, change.newId].includes(accountId)) &&
    (accounts.get(accountId) !== undefined || store.threadHeaders(accountId, null, 1, 0).length > 0);

  // Imported mail is looked up first, then a draft that is held here. On undefined the caller
  // rebuilds the message from what the store has.
  function sourceOf({ account_id, message_id, labels }: MessageModel): Buffer | undefined {
    const source = imported.source(account_id, message_id);
    return source ?? (labels.includes('drafts') ? heldDraft(account_id, store.copies(message_id)) : undefined);
  }

  async function write({ requestId, accountId, folder, path }: Request, signal: AbortSignal) {
    let toldMs = -Infinity;
    // Each call checks whether the work may go on; one with progress may also tell of it. After an
    // event at 1000 ms, a call at 1200 is not told and one at 1250 is. The first is told at once,
    // as toldMs begins at -Infinity.
    const goOn = (progress?: ExportProgress) => {
      signal.throwIfAborted();
      if (!isHere(accountId)) throw new BrokenOff('account_not_found');
      if (!progress || performance.now() - toldMs < TELL_EVERY_MS) return;
      toldMs = performance.now();
      emit({ event: 'export_progress', request_id: requestId, ...progress });
    };
    // Stands outside the try, because when it fails there is no file yet to discard.
    const file = await newFiles.begin(path);
    try {
      const written = await writeMailbox(file, accountId, folder, { sql, sourceOf, goOn });
      // goOn is asked once more between closing and renaming, so an account removed during the
      // last sync still keeps the file from appearing.
      await file.finish(goOn);
      return written;
    } catch (error) {
      // Comes before the error is passed on, so export_finished is sent after the removal was
      // tried.
      await file.discard();
      throw error;
    }
  }

  // Ends without an error even when the export failed, as the event tells of that; it rejects on
  // damage.
  async function run(request: Request, signal: AbortSignal): Promise<void> {
    const finished = { event: 'export_finished', request_id: request.requestId } as const;
    try {
      // The acknowledgement goes first.
      await nextTurn();
      emit({ ...finished, ok: true, ...(await write(request, signal)) });
    } catch (error) {
      // The counts are zero whatever was written, since nothing of it stands under the name the
      // user chose.
      emit({ ...finished, ok: false, messages: 0, bytes_written: 0, bodies_missing: 0, reason: reasonOf(error) });
      // Nobody awaits it: it ends the engine, as damage does that is met elsewhere.
      if (isDamage(error)) throw error;
    }
  }

  return {
    handlers: {
      // Refusals are answered at once. Otherwise the answer means just that the export was taken
      // on, and its outcome follows as export_finished.
      export_mbox({ request_id: requestId, account_id: accountId, folder = null, dest_path: path }) {
        if (!isHere(accountId)) return taskResult(requestId, 'account_not_found');
        if (folder !== null && !hasFolder(sql, accountId, folder)) return taskResult(requestId, 'folder_not_found');
        const breakingOff = new AbortController();
        // Runs no further than its first await before returning, so the export is in the map
        // before it touches a file.
        const work = run({ requestId, accountId, folder, path }, breakingOff.signal);
        runs.set(work, { accountId, breakingOff });
        void work.finally(() => runs.delete(work));
        return taskResult(requestId);
      },
    },

    // Returns when each run has ended and its unfinished file was dealt with. An export already
    // broken off keeps its first reason, as a second abort changes nothing, and allSettled goes on
    // waiting even if one run rejects.
    async stop() {
      stopFollowing();
      for (const { breakingOff } of runs.values()) breakingOff.abort(new BrokenOff('canceled'));
      await Promise.allSettled([leftovers, ...runs.keys()]);
    },
  };
}
