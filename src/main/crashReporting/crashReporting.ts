/**
 * Crash reports: the browser leaves a dump of each of its processes that crashes, this keeps few of them, and sends none
 * unless the user has said yes. The main process and the mail engine leave no dumps.
 */
import type { CrashReportingState } from '../../../bridge/settings.ts';
import type { MessageBoxOptions, MessageBoxResult } from '../../runtime/desktop.ts';
import { clearCrashDumps, listQueuedDumps, pruneCrashDumps, resolveCrashDumpsDir, setDumpAside } from './crashDumps.ts';
import {
  crashReporterStartOptions,
  discardCrashDumps,
  isCrashReportingEnabled,
  startCrashReporter,
  type CrashReporter,
  type DumpWatch,
} from './crashReporter.ts';
import type { UploadReport } from './reportUpload.ts';
import { createCrashUploadControl } from './uploadControl.ts';

/**
 * Goes out with each state. Its promises rest on code below: `collect` passes the version and
 * platform, and `setOptIn` takes earlier reports out of the queue. Change them together.
 */
export const CRASH_REPORT_DISCLOSURE =
  'When part of Tavren Mail crashes, a report about it is written to this device. It may include parts of your mail. ' +
  'Sending is off unless you turn it on. From then on, the report of each new crash is sent once, with the version of ' +
  'Tavren Mail and the name of your operating system. Reports from before are never sent.';

const LOOK_EVERY_MS = 60 * 60_000;

/**
 * Cancel is both the default and the answer to a dismissed box, so deleting takes a deliberate
 * choice. `CLEAR` is the index of the second button and must follow any change in their order.
 */
const CLEAR_QUESTION: MessageBoxOptions = {
  type: 'warning',
  message: 'Delete all local crash reports?',
  detail: 'This cannot be undone. Mail and settings are unaffected.',
  buttons: ['Cancel', 'Clear crash reports'],
  defaultId: 0,
  cancelId: 0,
};
const CLEAR = 1;

export interface CrashReportingPorts {
  userData: string;
  version: string;
  platform: string;
  env: Record<string, string | undefined>;
  showBox(question: MessageBoxOptions): Promise<MessageBoxResult>;
  /** In place of the build's own. */
  submitUrl?: string | null;
  upload?: UploadReport;
}

export type CrashReporting = ReturnType<typeof createCrashReporting>;

export function createCrashReporting({
  userData,
  version,
  platform,
  env,
  showBox,
  submitUrl,
  upload,
}: CrashReportingPorts) {
  const dir = resolveCrashDumpsDir(userData);
  // At most one of `reporter` and `discarding` is set, by `collect`. Both stay empty if it fails.
  let reporter: CrashReporter | undefined;
  let discarding: DumpWatch | undefined;
  let timer: NodeJS.Timeout | undefined;
  // The end of the queue that `inTurn` builds. It never rejects, so it can be awaited without a
  // catch.
  let started: Promise<unknown> = Promise.resolve();
  let isAskingToClear = false;

  const control = createCrashUploadControl({
    userDataDir: userData,
    ...(submitUrl !== undefined && { submitUrl }),
    // Asked anew at each switch, since the reporter exists only once `collect` is through. Until
    // then the control sees null and reports `uploading` as false.
    reporter: () =>
      reporter
        ? { setUploadToServer: (isOn) => reporter?.configure(crashReporterStartOptions(isOn, control.submitUrl)) }
        : null,
  });
  const state = (): CrashReportingState => ({ ...control.getState(), disclosure: CRASH_REPORT_DISCLOSURE });

  async function collect(): Promise<void> {
    try {
      if (!isCrashReportingEnabled(env)) discarding = await discardCrashDumps(dir);
      else {
        const options = crashReporterStartOptions(control.getState().optIn, control.submitUrl);
        reporter = await startCrashReporter({
          dir,
          options,
          fields: { ver: version, plat: platform },
          ...(upload && { upload }),
        });
      }
    } catch (error) {
      // A failed start is not passed on: the choice can still be read and changed, with nothing
      // uploading.
      console.warn('[tavren-mail][crashes] reporter not started', error);
    }
    // Comes after the reporter is set, or a saved yes would find nothing to switch on.
    control.applyPersisted();
  }

  async function lookAfterDumps(): Promise<void> {
    // A failed prune is only logged, so the look at the dumps still happens.
    await pruneCrashDumps(dir).catch((error: unknown) => console.warn('[tavren-mail][crashes] prune failed', error));
    await (reporter ?? discarding)?.look();
  }

  /** One change after another: the last one holds, however long the one before takes. */
  function inTurn<Result>(change: () => Result | Promise<Result>): Promise<Result> {
    const changed = started.then(change);
    // The caller gets the failure through `changed`, while the queue swallows it. If one change
    // fails, the next still runs.
    started = changed.catch(() => {});
    return changed;
  }

  return {
    start(): void {
      // The look runs outside the queue, so a long one does not hold up `getState` or `setOptIn`.
      void inTurn(collect).then(lookAfterDumps);
      timer = setInterval(() => void lookAfterDumps(), LOOK_EVERY_MS);
    },

    // Takes its turn as well, so it answers after the start and after changes asked for earlier.
    getState: () => inTurn(state),

    setOptIn: (optIn: boolean) =>
      inTurn(async () => {
        // Only the step from no to yes empties the queue. A repeated yes leaves reports that are
        // waiting to be sent.
        if (optIn && !control.getState().optIn) {
          // The yes is for what comes. Clocks can be wrong, so these leave the queue.
          for (const dump of await listQueuedDumps(dir)) await setDumpAside(dir, dump);
        }
        // Comes last: if a dump can't be set aside, this throws before the yes is saved or
        // applied.
        control.setOptIn(optIn);
        return state();
      }),

    async askToClear(): Promise<{ removed: number; canceled: boolean }> {
      const canceled = { removed: 0, canceled: true };
      if (isAskingToClear) return canceled;
      isAskingToClear = true;
      try {
        const { response } = await showBox(CLEAR_QUESTION);
        // Awaited inside the `try`, so the guard holds until the deletion is over, not just until
        // the box closes.
        return response === CLEAR ? { removed: await clearCrashDumps(dir), canceled: false } : canceled;
      } finally {
        isAskingToClear = false;
      }
    },

    async stop(): Promise<void> {
      clearInterval(timer);
      // Waits for a start still under way. Otherwise `reporter` could be set after the lines below
      // had found nothing to stop.
      await started;
      discarding?.stop();
      await reporter?.stop();
    },

    async pruneAtQuit(): Promise<void> {
      try {
        await pruneCrashDumps(dir);
      } catch (error) {
        console.warn('[tavren-mail][crashes] quit prune failed', error);
      }
    },
  };
}
