/** Automatic updates, put together for the running program. There are none where something is missing, and one line says what. */
import { join } from 'node:path';
import type { FailureLog } from '../../engine/failureLog.ts';
import { askAtPause } from '../../runtime/askAtPause.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { readBuildConfig } from '../build/buildConfig.ts';
import { createAutoUpdateController } from './autoUpdateController.ts';
import { findInstallation } from './installation.ts';
import { platformName } from './offer.ts';
import { createUpdateClient, type UpdateClientPorts } from './updateClient.ts';
import { isRestartWanted, restartBox } from './updateDialogs.ts';
import { factsOfUpdateFailure } from './updateFailure.ts';
import { resolveUpdateFeedUrl } from './updateOrigins.ts';
import { workOnThread } from './workThread.ts';

/** The start has all of the computer's attention for itself. */
const FIRST_CHECK_AFTER_MS = 30_000;
/**
 * Four hours, or 14,400,000 ms.
 */
const CHECK_EVERY_MS = 4 * 60 * 60_000;

export interface AutoUpdaterPorts {
  desktop: Pick<Desktop, 'dialogs' | 'isPackaged' | 'paths' | 'platform' | 'quit' | 'relaunch'>;
  /** The folder of the main program. */
  programFolder: string;
  version: string;
  env: NodeJS.ProcessEnv;
  failures: FailureLog;
  /** Asks about letters that can still be taken back. */
  mayQuit(): Promise<boolean>;
  /** Without one that of this build. */
  publicKey?: string | undefined;
  /**
   * Spread last into the client's ports, so what is given here replaces the worker thread or the
   * trial start.
   */
  client?: Partial<Pick<UpdateClientPorts, 'tryOut' | 'work'>>;
}

export type AutoUpdater = NonNullable<ReturnType<typeof initAutoUpdater>>;

/**
 * Only the exact value `1` switches updates off; `0` or `true` leaves them on.
 */
export const isAutoUpdateEnabled = (env: NodeJS.ProcessEnv, isPackaged: boolean): boolean =>
  isPackaged && env['TAVREN_MAIL_DISABLE_AUTO_UPDATE'] !== '1';

/**
 * Returns null without a word when updates are switched off, and after one warning when the folder
 * can't be written or the client can't be created. Otherwise checks are already scheduled on
 * return, and the caller must run `install` at the end of a quit.
 */
export function initAutoUpdater(ports: AutoUpdaterPorts) {
  const { desktop, programFolder, version, env, failures, mayQuit, publicKey = readBuildConfig().updateKey } = ports;
  if (!isAutoUpdateEnabled(env, desktop.isPackaged)) return null;
  const log = (line: string) => console.warn(`[tavren-mail]${line}`);
  const installation = findInstallation(programFolder);
  // Shared by `quitAndInstall`, which sets it, and `install`, which reads it to tell a wanted
  // restart from an ordinary quit.
  let isRestarting = false;

  async function quitAndInstall(): Promise<void> {
    // A refusal leaves the flag false, so a later ordinary quit installs without starting the
    // program again.
    if (!(await mayQuit())) return;
    // Must be set before the quit begins, since `install` runs during it.
    isRestarting = true;
    await desktop.quit();
  }

  // Throws where updates are impossible; the caller turns the error's text into the one warning.
  function createClient() {
    if (!publicKey) throw new Error('tavrenBuild.updateKey is missing from package.json');
    if (!installation.isInstalled()) throw new Error('the program does not lie where updates could replace it');
    const client = createUpdateClient({
      installation,
      platform: platformName(desktop.platform, process.arch),
      publicKey,
      work: workOnThread(join(programFolder, 'updateThread.js')),
      quitAndInstall: () => void quitAndInstall(),
      ...ports.client,
    });
    const feedUrl = resolveUpdateFeedUrl(env, (line) => console.warn(line));
    client.setFeed?.({ provider: 'generic', url: feedUrl });
    return { client, feedUrl };
  }

  // Comes before the client is created, so that an installation managed by system packages gets
  // this reason and not a later one.
  if (!installation.canWrite()) {
    console.warn(
      '[tavren-mail][auto-update][folder-not-writable] the system’s own packages update this program: its folder can’t be written',
    );
    return null;
  }
  // Declared outside so that the `try` covers the client alone; an error from the controller is
  // not mistaken for an unavailable client.
  let created: ReturnType<typeof createClient>;
  try {
    created = createClient();
  } catch (error) {
    console.warn(`[tavren-mail][auto-update] update client unavailable — auto-update disabled: ${String(error)}`);
    return null;
  }
  const { client, feedUrl } = created;
  const controller = createAutoUpdateController({
    updater: client,
    promptRestart: async (info) => isRestartWanted(await askAtPause(desktop.dialogs, restartBox(info))),
    log,
    // An undefined failure means that the trouble is over and ends the noted one.
    noteOutcome: (failure) =>
      failure === undefined ? failures.over('update') : failures.note('update', factsOfUpdateFailure(failure)),
    dialog: desktop.dialogs,
    userDataDir: desktop.paths.userData,
    feedUrl,
    appVersion: version,
    initialDelayMs: FIRST_CHECK_AFTER_MS,
    checkIntervalMs: CHECK_EVERY_MS,
  });
  controller.start();
  // Not awaited, and a failure is only logged, as leftovers don't keep the program from running.
  // It also removes a leftover `next` folder, where new versions are made ready, so it starts now,
  // ahead of the delayed first check.
  installation.sweep().catch((error: unknown) => log(`[auto-update] an earlier version stays: ${String(error)}`));

  return {
    ...controller,
    /** The last thing of a quit, when nothing of the running version is needed any more. */
    async install(): Promise<void> {
      // The relaunch stands in `finally` because a user who chose to restart expects the program
      // back even if installing fails; the error still reaches the caller. It must follow the
      // installation, or the version that `current` named before would start.
      try {
        if (await client.install()) log('[auto-update] the new version is in place');
      } finally {
        if (isRestarting) await desktop.relaunch();
      }
    },
  };
}
