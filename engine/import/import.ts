/**
 * Imports mail from files into an account's folder "Imported". One run an account; it can be cancelled at any moment,
 * and a later run of the same source passes over what is here already.
 */
import { constants } from 'node:os';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { EventOf } from '../../src/engine/events.ts';
import type { Code } from '../../src/engine/failureLog.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily, Engine } from '../types.ts';
import { createImportedMail, type LocalMessage } from './importedMail.ts';
import { countMessages, findMailFiles, nameOf, readMessages, type MailFile } from './mailFiles.ts';

/** The engine answers nothing while it writes a batch. */
const BATCH_MESSAGES = 200;
const BATCH_BYTES = 4 * 1024 * 1024;
const TELL_EVERY_MS = 250;
/** Before that, a forecast would only jump about. */
const FORECAST_AFTER_MS = 1000;

type Progress = Omit<EventOf<'import_progress'>, 'event' | 'request_id'>;

interface Run {
  cancelling: AbortController;
  ended: Promise<void>;
}

class NothingToImport extends Error {}

export function createImportFamily(engine: Engine): CommandFamily {
  const { accounts, emit, publish, now } = engine;
  const imported = createImportedMail(engine);
  const runs = new Map<string, Run>();
  const stopping = new AbortController();
  /** What runs beside the imports, one after the other. */
  let background: Promise<void> = Promise.resolve();

  const inBackground = (work: () => Promise<void>) =>
    (background = background
      .then(work)
      .catch((error: unknown) => engine.log(`imported mail was not brought up to date: ${(error as Error).name}`)));
  const restore = (accountId: string) => inBackground(() => imported.restore(accountId, stopping.signal));
  const bringBack = (config: AccountConfig) =>
    inBackground(async () => {
      for (const id of imported.formerIds(config)) {
        if (accounts.get(id)) continue;
        engine.store.accountMail.handOver(id, config.account_id);
        await imported.moveAccount(id, config.account_id);
      }
      await imported.restore(config.account_id, stopping.signal);
    });
  const stopRestoring = accounts.onStarted(({ config }) => void bringBack(config));
  async function removeRest(accountId: string): Promise<void> {
    for (const removed of engine.store.accountMail.remove(accountId)) {
      publish({ accountId, added: [], updated: [], removed });
      await nextTurn();
    }
  }
  const stopFollowing = accounts.onMoved(async (from, to) => {
    const current = runs.get(from);
    current?.cancelling.abort();
    await inBackground(async () => {
      await current?.ended;
      await imported.moveAccount(from, to);
      // What was on its way into the store has come in after the account went.
      await removeRest(from);
    });
    if (to !== undefined) void restore(to);
    // It may have been linked once more before this id went.
    const heir = accounts.all().find(({ config }) => imported.formerIds(config).includes(from));
    if (heir) void bringBack(heir.config);
  });

  async function run(accountId: string, source: string, requestId: number, signal: AbortSignal): Promise<void> {
    const progress: Progress = {
      phase: 'counting',
      messages_done: 0,
      messages_total: 0,
      imported: 0,
      skipped: 0,
      failed: 0,
      current_file: '',
      bytes_done: 0,
      bytes_total: 0,
      eta_secs: null,
    };
    const startedMs = now();
    let toldMs = -Infinity;
    const tell = (phase: string) => {
      if (phase === progress.phase && now() - toldMs < TELL_EVERY_MS) return;
      toldMs = now();
      const share = progress.messages_done / progress.messages_total;
      const elapsedMs = toldMs - startedMs;
      progress.eta_secs =
        share > 0 && elapsedMs > FORECAST_AFTER_MS ? Math.ceil((elapsedMs * (1 / share - 1)) / 1000) : null;
      emit({ event: 'import_progress', request_id: requestId, ...Object.assign(progress, { phase }) });
    };

    let batch: LocalMessage[] = [];
    let batchBytes = 0;
    let storing: Promise<void> = Promise.resolve();

    async function store(messages: LocalMessage[]): Promise<void> {
      const added = await imported.add(accountId, messages);
      progress.imported += added;
      progress.skipped += messages.length - added;
      progress.messages_done += messages.length;
      tell('importing');
    }

    /** One batch is stored while the next one is read and parsed. */
    async function storeBatch(): Promise<void> {
      const messages = batch;
      batch = [];
      batchBytes = 0;
      const former = storing;
      const current = store(messages);
      storing = former.finally(() => current);
      // Whoever awaits it next sees the failure.
      for (const work of [current, storing]) work.catch(() => {});
      await former;
    }

    async function takeFile(file: MailFile): Promise<void> {
      const before = progress.bytes_done;
      for await (const { source: message, flags, receivedMs, readBytes } of readMessages(file, signal)) {
        progress.bytes_done = before + readBytes;
        if (message) {
          batch.push({ source: message, flags, receivedMs });
          batchBytes += message.length;
        } else {
          progress.failed++;
          progress.messages_done++;
        }
        if (batch.length >= BATCH_MESSAGES || batchBytes >= BATCH_BYTES) await storeBatch();
        signal.throwIfAborted();
      }
      progress.bytes_done = before + file.sizeBytes;
    }

    try {
      emit({ event: 'import_progress', request_id: requestId, ...progress });
      const files = await findMailFiles(source, signal);
      if (files.length === 0) throw new NothingToImport('There is no mail in what you chose.');
      progress.bytes_total = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
      progress.messages_total = await countMessages(files, signal);
      tell('importing');
      for (const file of files) {
        progress.current_file = nameOf(file);
        await takeFile(file);
      }
      await storeBatch();
      await storing;
      tell('done');
    } catch (error) {
      // What is on its way into the store comes in, and is counted.
      await storing.catch(() => {});
      if (signal.aborted) tell('cancelled');
      throw error;
    }
  }

  return {
    handlers: {
      /** Answers at the end of the run. */
      async start_import({ request_id, account_id, source }) {
        if (!accounts.get(account_id)) return taskResult(request_id, 'This mailbox is not connected.');
        if (runs.has(account_id)) return taskResult(request_id, 'Another import into this mailbox is still running.');
        const cancelling = new AbortController();
        const work = run(account_id, source, request_id, cancelling.signal);
        const ended = work.then(
          () => {},
          () => {},
        );
        runs.set(account_id, { cancelling, ended });
        try {
          await work;
          return taskResult(request_id);
        } catch (error) {
          if (cancelling.signal.aborted) return taskResult(request_id, 'The import was cancelled.');
          engine.failures.note('import', [systemCode(error)], account_id);
          return taskResult(request_id, reasonOf(error));
        } finally {
          runs.delete(account_id);
        }
      },

      cancel_import({ request_id, account_id }) {
        const current = runs.get(account_id);
        current?.cancelling.abort();
        return taskResult(request_id, current ? null : 'Nothing is being imported into this mailbox.');
      },
    },

    async stop() {
      stopRestoring();
      stopFollowing();
      stopping.abort();
      for (const { cancelling } of runs.values()) cancelling.abort();
      await Promise.all([...runs.values()].map(({ ended }) => ended));
      await background;
    },
  };
}

const REASONS: Record<string, string> = {
  ENOENT: 'The file or folder is no longer there.',
  EACCES: 'The file or folder may not be read.',
  EPERM: 'The file or folder may not be read.',
  ENOSPC: 'The disk is full.',
  SQLITE_FULL: 'The disk is full.',
};

/** Such as "ENOENT" and "SQLITE_FULL". */
function systemCode(error: unknown): Code | 'no_mail_found' | 'broke_off' {
  if (error instanceof NothingToImport) return 'no_mail_found';
  const { code = '' } = error as { code?: string };
  return code in constants.errno || code.startsWith('SQLITE_') ? (code as Code) : 'broke_off';
}

function reasonOf(error: unknown): string {
  if (error instanceof NothingToImport) return error.message;
  const { code = '' } = error as { code?: string };
  return REASONS[code] ?? `The import broke off${code ? ` (${code})` : ''}. What came in so far is kept.`;
}
