/** Waits for the dumps that the browser leaves. Where the user lets it, each is sent once. */
import { mkdirSync, watch } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  FINISHED_DUMPS_FOLDER,
  listQueuedDumps,
  moveIfThere,
  removeDumps,
  setDumpAside,
  type CrashDump,
} from './crashDumps.ts';
import type { UploadReport } from './reportUpload.ts';

export interface CrashReporterOptions {
  productName: string;
  compress: boolean;
  uploadToServer: boolean;
  /** Only while reports are sent. */
  submitUrl?: string;
}

export const crashReporterStartOptions = (optIn: boolean, submitUrl: string | null): CrashReporterOptions => ({
  productName: 'Tavren Mail',
  compress: true,
  ...(optIn && submitUrl !== null ? { uploadToServer: true, submitUrl } : { uploadToServer: false }),
});

export const isCrashReportingEnabled = (env: Record<string, string | undefined>): boolean =>
  env['TAVREN_MAIL_DISABLE_CRASH_REPORTER'] !== '1';

export interface DumpWatch {
  /** Looks after what is there now. */
  look(): Promise<void>;
  stop(): void;
}

/** Has somebody look after the queue of finished dumps whenever something in it changes. */
async function watchQueue(dir: string, lookAfter: (dumps: CrashDump[]) => Promise<void>): Promise<DumpWatch> {
  // Fails where a link leads elsewhere, before anything is made there.
  await listQueuedDumps(dir);
  const folder = join(dir, FINISHED_DUMPS_FOLDER);
  mkdirSync(folder, { recursive: true, mode: 0o700 });

  let looking: Promise<void> | undefined;
  let hasChanged = false;
  async function lookWhileChanging(): Promise<void> {
    do {
      hasChanged = false;
      try {
        await lookAfter(await listQueuedDumps(dir));
      } catch (error) {
        console.warn('[tavren-mail][crashes] dumps not looked after', error);
      }
    } while (hasChanged);
    looking = undefined;
  }
  function look(): Promise<void> {
    hasChanged = true;
    return (looking ??= lookWhileChanging());
  }

  const watcher = watch(folder, { persistent: false }, () => void look());
  watcher.on('error', (error) => console.warn('[tavren-mail][crashes] new dumps are not noticed', error));
  return { look, stop: () => watcher.close() };
}

/** For whoever wants none collected: no switch of the browser keeps it from writing them. */
export const discardCrashDumps = (dir: string): Promise<DumpWatch> => watchQueue(dir, removeDumps);

export interface CrashReporterPorts {
  dir: string;
  options: CrashReporterOptions;
  /** What a report says beside its dump. */
  fields: Record<string, string>;
  upload?: UploadReport;
}

/** What speaks to the receiver is loaded for the first report alone. */
const uploadReport: UploadReport = async (...report) => (await import('./reportUpload.ts')).uploadReport(...report);

export type CrashReporter = Awaited<ReturnType<typeof startCrashReporter>>;

export async function startCrashReporter({ dir, options: first, fields, upload = uploadReport }: CrashReporterPorts) {
  let options = first;
  let permission = new AbortController();
  let isStopped = false;
  /** What did not get through, until the next regular look. */
  const postponed = new Set<string>();

  async function send(dump: CrashDump, submitUrl: string): Promise<void> {
    const { productName, compress } = options;
    const { signal } = permission;
    // Before it leaves: whatever happens from here on, nobody sends it again.
    const aside = await setDumpAside(dir, dump);
    if (aside === null) return;
    const report = { name: basename(dump.path), dump: await readFile(aside), fields: { prod: productName, ...fields } };
    const outcome = await upload(submitUrl, report, { compress, signal });
    if (outcome === 'absent') {
      postponed.add(dump.path);
      await moveIfThere(aside, dump.path);
    }
    if (outcome !== 'accepted') console.warn(`[tavren-mail][crashes][upload-${outcome}] a report was not taken`);
  }

  const queue = await watchQueue(dir, async (dumps) => {
    for (const dump of dumps) {
      if (isStopped) return;
      // Whatever a later start reads as the user's choice, what came without a yes is not sent.
      if (options.submitUrl === undefined) await setDumpAside(dir, dump);
      else if (!postponed.has(dump.path)) await send(dump, options.submitUrl);
    }
  });

  return {
    configure(next: CrashReporterOptions): void {
      options = next;
      if (next.uploadToServer) void queue.look();
      else {
        permission.abort();
        permission = new AbortController();
      }
    },
    /** Tries again what did not get through. */
    async look(): Promise<void> {
      postponed.clear();
      await queue.look();
    },
    /** What is on its way stops, and waits for the next start unless the server has it. */
    async stop(): Promise<void> {
      queue.stop();
      isStopped = true;
      permission.abort();
      await queue.look();
    },
  };
}
