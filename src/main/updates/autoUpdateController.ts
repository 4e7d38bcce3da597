/**
 * Decides when to look for updates, at which of the two origins, what is noted of it and what the user hears. Whoever
 * asks gets one dialog; checks that nobody asked for are silent until they have failed three times in a row.
 */
import { askAtPause, type PatientDialogs } from '../../runtime/askAtPause.ts';
import type { MessageBoxOptions, MessageBoxResult } from '../../runtime/desktop.ts';
import { failureText } from '../../shared/failureText.ts';
import { SYSTEM_TIMERS, type TimerScheduler } from '../pace/timers.ts';
import {
  loadLastUpdateCheck,
  persistLastUpdateCheck,
  setLastUpdateCheck,
  type LastUpdateCheck,
} from './lastUpdateCheck.ts';
import { applyRuntimeAppUpdateConfig, DEFAULT_UPDATE_CHANNEL, isValidChannel } from './updateConfig.ts';
import {
  checkFailedBox,
  downloadFailedBox,
  downloadingBox,
  isRestartWanted,
  isTryWanted,
  restartBox,
  upToDateBox,
} from './updateDialogs.ts';
import { hostOf, resolveSecondaryUpdateFeedUrl } from './updateOrigins.ts';
import type { UpdateInfoLike, UpdaterPort } from './updaterPort.ts';

export const CONSECUTIVE_AUTO_ERROR_DIALOG_THRESHOLD = 3;

export interface AutoUpdateDeps {
  updater: UpdaterPort;
  /** Settles true when the user wants to restart now. */
  promptRestart(info: UpdateInfoLike): Promise<boolean>;
  log(line: string): void;
  /** Hears what became of each check: why it failed, or nothing. */
  noteOutcome?(failure?: string): void;
  scheduler?: TimerScheduler;
  dialog: PatientDialogs;
  userDataDir: string | undefined;
  feedUrl: string;
  /** Without one that of this build; null stands for none. */
  secondaryFeedUrl?: string | null;
  channel?: string;
  appVersion: string;
  initialDelayMs: number;
  checkIntervalMs: number;
  now?(): number;
}

export interface AutoUpdateController {
  start(): void;
  stop(): void;
  /** Settles when the check has ended, and never rejects. */
  checkNow(): Promise<void>;
}

type Origin = 'primary' | 'secondary';

/** What is known of one check. It stays until the next begins, because its download may fail long after. */
interface Check {
  isManual: boolean;
  failures: { origin: Origin; reason: string }[];
  /** Set once the check has gone on to the second origin. */
  failover?: Promise<void>;
  outcome?: LastUpdateCheck['outcome'];
  hasError: boolean;
  hasShownDialog: boolean;
  /** The version of which somebody was told that its download runs. They will be told if it fails. */
  awaited?: string;
}

const newCheck = (isManual: boolean): Check => ({
  isManual,
  failures: [],
  hasError: false,
  hasShownDialog: false,
});

export function createAutoUpdateController(deps: AutoUpdateDeps): AutoUpdateController {
  const { updater, log, scheduler = SYSTEM_TIMERS, userDataDir, appVersion, now = Date.now } = deps;
  const { channel = DEFAULT_UPDATE_CHANNEL } = deps;
  const secondaryUrl = resolveSecondaryUpdateFeedUrl(deps.feedUrl, deps.secondaryFeedUrl, log);

  let activeOrigin: Origin = 'primary';
  let attempt = 0;
  /** One failure may be reported twice. */
  let lastFailedAttempt = 0;
  let check = newCheck(false);
  let running: Promise<void> | undefined;
  let failedInARow = 0;
  let hasShownAutomaticError = false;
  let availableVersion: string | undefined;
  let downloaded: UpdateInfoLike | undefined;
  const offered = new Set<string>();
  const asking = new Set<string>();
  /** Tells that a download runs, and what becomes of that as long as it is open. */
  let downloadBox: { change(to: MessageBoxOptions): Promise<MessageBoxResult> } | undefined;
  let timer: unknown;
  let isStarted = false;
  let wired: Promise<unknown> | undefined;
  let saved = Promise.resolve();

  if (userDataDir) setLastUpdateCheck(loadLastUpdateCheck(userDataDir, log));

  async function select(origin: Origin): Promise<boolean> {
    const feedUrl = origin === 'secondary' && secondaryUrl ? secondaryUrl : deps.feedUrl;
    const path = await applyRuntimeAppUpdateConfig({ updater, userDataDir, feedUrl, channel, log });
    if (path) activeOrigin = origin;
    return path !== undefined;
  }

  function wire(): Promise<unknown> {
    if (wired) return wired;
    if (isValidChannel(channel) && channel !== DEFAULT_UPDATE_CHANNEL) updater.channel = channel;
    updater.on('error', (error) => {
      const reason = failureText(error, 'unknown error');
      log(`[auto-update] error: ${reason}`);
      countFailure(attempt, reason);
    });
    updater.on('checking', () => log('[auto-update] checking for update'));
    updater.on('update-available', ({ version }) => {
      log(`[auto-update] update available: ${version}`);
      availableVersion = version;
      if (downloaded?.version !== version) downloaded = undefined;
      record('update-available', version);
    });
    updater.on('update-not-available', ({ version }) => {
      log('[auto-update] already up to date');
      availableVersion = undefined;
      record('up-to-date', version);
    });
    updater.on('update-downloaded', (info) => {
      log(`[auto-update] downloaded ${info.version}`);
      downloaded = info;
      availableVersion = undefined;
      record('downloaded', info.version);
      offerRestart(info);
    });
    return (wired = select('primary'));
  }

  // ---------------------------------------------------------------------------------- one check

  async function askFeed(): Promise<void> {
    const own = ++attempt;
    try {
      await updater.check();
    } catch (error) {
      const reason = failureText(error, 'unknown error');
      log(`[auto-update] check failed: ${reason}`);
      countFailure(own, reason);
    }
  }

  function countFailure(of: number, reason: string): void {
    if (of <= lastFailedAttempt) return;
    lastFailedAttempt = of;
    check.failures.push({ origin: activeOrigin, reason });
    if (activeOrigin !== 'primary' || !secondaryUrl || check.failover) {
      record('error', failuresOfCheck());
      return;
    }
    const host = hostOf(secondaryUrl);
    log(`[auto-update] primary origin rejected (${reason}) — failing over to secondary ${host}`);
    check.failover = failOver();
    // A download may fail when its check is long over. Whoever asks meanwhile gets the answer of the second origin.
    running ??= untilDone(check.failover);
  }

  async function failOver(): Promise<void> {
    if (await select('secondary')) return askFeed();
    // Never ask one origin and download from the other.
    check.failures.push({ origin: 'secondary', reason: 'secondary update config could not be applied' });
    record('error', failuresOfCheck());
  }

  function failuresOfCheck(): string {
    const { failures } = check;
    if (failures.length === 1) return failures[0]!.reason;
    const hosts = { primary: hostOf(deps.feedUrl), secondary: hostOf(secondaryUrl ?? '') };
    return failures.map(({ origin, reason }) => `${origin} (${hosts[origin]}): ${reason}`).join('; ');
  }

  async function visitOrigins(): Promise<void> {
    await wire();
    if (activeOrigin !== 'primary' && !(await select('primary'))) {
      log('[auto-update] could not re-point at the primary origin — continuing with the current feed');
    }
    await askFeed();
  }

  async function untilDone(work: Promise<void>): Promise<void> {
    try {
      await work;
      await check.failover;
    } catch (error) {
      log(`[auto-update] check ended early: ${failureText(error, 'unknown error')}`);
    }
    if (check.isManual && !check.hasShownDialog) tellWhatIsKnown();
    check.isManual = false;
    running = undefined;
  }

  /** Somebody who asks during a check that nobody asked for gets the answer of that one. */
  function runCheck(isManual: boolean): Promise<void> {
    if (isManual) offered.clear();
    if (running) {
      check.isManual ||= isManual;
      return running;
    }
    check = newCheck(isManual);
    return (running = untilDone(visitOrigins()));
  }

  // ------------------------------------------------------------------- what is noted and what is told

  function record(outcome: LastUpdateCheck['outcome'], found: string): void {
    const isFirst = check.outcome === undefined;
    check.outcome = outcome;
    const rejected = check.failover && outcome !== 'error' ? check.failures[0]?.reason : undefined;
    const detail = rejected ? `${found} (via secondary origin; primary rejected: ${rejected})` : found;
    const entry: LastUpdateCheck = { at: now(), outcome, detail };
    setLastUpdateCheck(entry);
    if (userDataDir) saved = saved.then(() => persistLastUpdateCheck(userDataDir, entry, log));

    deps.noteOutcome?.(outcome === 'error' ? detail : undefined);

    // The second origin may not have what the first one could not deliver.
    const isLost = check.awaited !== undefined && outcome === 'up-to-date';
    if (outcome === 'error' || isLost) {
      if (!check.hasError) tellFailure(isLost ? failuresOfCheck() : detail);
      check.hasError = true;
      return;
    }
    // An update that is announced again and again, and never arrives, is no success.
    if (outcome !== 'update-available') failedInARow = 0;
    if (check.isManual && isFirst && outcome === 'up-to-date') tellWhatIsKnown();
  }

  function tellFailure(failure: string): void {
    const { awaited } = check;
    if (!check.isManual && awaited === undefined) {
      failedInARow += 1;
      if (failedInARow < CONSECUTIVE_AUTO_ERROR_DIALOG_THRESHOLD || hasShownAutomaticError) return;
      hasShownAutomaticError = true;
    }
    check.hasShownDialog = true;
    if (awaited === undefined) {
      return tell(checkFailedBox(failure, check.failover ? [deps.feedUrl, secondaryUrl!] : [deps.feedUrl]));
    }
    const box = downloadFailedBox(awaited, failure);
    (downloadBox?.change(box) ?? show(box))
      .then(async (answer) => {
        if (!isTryWanted(answer)) return;
        // What has just failed may not have come to its end.
        await running;
        await runCheck(true);
      })
      .catch(logUnshown);
  }

  /** The one dialog of a check that somebody asked for, if it has not failed before their eyes. */
  function tellWhatIsKnown(): void {
    check.hasShownDialog = true;
    if (check.outcome === 'error') tellFailure(failuresOfCheck());
    else if (downloaded) offerRestart(downloaded);
    else if (availableVersion) {
      check.awaited = availableVersion;
      tellDownload(availableVersion);
    } else if (check.outcome) tell(upToDateBox(appVersion));
  }

  /** Whoever has not just asked may be typing. */
  const show = (box: MessageBoxOptions): Promise<MessageBoxResult> =>
    check.isManual ? deps.dialog.showMessageBox(box) : askAtPause(deps.dialog, box);

  const tell = (box: MessageBoxOptions): void => void show(box).catch(logUnshown);

  const logUnshown = (error: unknown): void =>
    log(`[auto-update] a dialog could not be shown: ${failureText(error, 'unknown error')}`);

  function tellDownload(version: string): void {
    const { promise: next, resolve } = Promise.withResolvers<MessageBoxOptions>();
    const answered = show({ ...downloadingBox(version), next });
    const own = {
      change(to: MessageBoxOptions) {
        downloadBox = undefined;
        resolve(to);
        return answered;
      },
    };
    downloadBox = own;
    answered.catch(logUnshown).finally(() => {
      if (downloadBox === own) downloadBox = undefined;
    });
  }

  function offerRestart(info: UpdateInfoLike): void {
    const { version } = info;
    if (offered.has(version) || asking.has(version)) return;
    offered.add(version);
    asking.add(version);
    const answered = downloadBox?.change(restartBox(info)).then(isRestartWanted);
    (answered ?? deps.promptRestart(info))
      .then((isWanted) => isWanted && updater.quitAndInstall())
      // Unasked, it is installed at the next quit.
      .catch(() => {})
      .finally(() => asking.delete(version));
  }

  // --------------------------------------------------------------------------------------- schedule

  function schedule(ms: number): void {
    timer = scheduler.setTimer(() => {
      void runCheck(false).then(() => isStarted && schedule(deps.checkIntervalMs));
    }, ms);
  }

  return {
    start() {
      if (isStarted) return;
      isStarted = true;
      if (!secondaryUrl) {
        log(
          '[auto-update] CONFIG ERROR: no valid secondary update origin (tavrenBuild.updateOrigins.secondary) — running single-origin; a release build must fail its check for update origins (tools/feed.ts)',
        );
      }
      void wire();
      schedule(deps.initialDelayMs);
    },
    stop() {
      isStarted = false;
      scheduler.clearTimer(timer);
    },
    checkNow: () => runCheck(true),
  };
}
