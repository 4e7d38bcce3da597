/** Turns the sending of crash reports on and off. What the user chose is saved before anything may leave. */
import { rmSync } from 'node:fs';
import type { CrashReportingState } from '../../../bridge/settings.ts';
import { failureText } from '../../shared/failureText.ts';
import { readBuildConfig } from '../build/buildConfig.ts';
import {
  crashUploadChoicePath,
  readCrashUploadOptIn,
  resolveCrashSubmitUrl,
  writeCrashUploadOptIn,
} from './uploadChoice.ts';

export interface UploadSwitch {
  /** Throws when it could not be done. */
  setUploadToServer(isOn: boolean): void;
}

export interface CrashUploadControlPorts {
  userDataDir: string;
  /** Null where dumps are not collected, or the reporter could not be started. */
  reporter(): UploadSwitch | null;
  /** In place of the build's own. */
  submitUrl?: string | null;
  log?(line: string): void;
}

export type CrashUploadState = Omit<CrashReportingState, 'disclosure'>;
export function createCrashUploadControl({
  userDataDir,
  reporter,
  submitUrl: givenUrl,
  log = (line) => console.warn(line),
}: CrashUploadControlPorts) {
  const submitUrl = resolveCrashSubmitUrl(
    givenUrl === undefined ? (readBuildConfig().crashSubmitUrl ?? null) : givenUrl,
  );
  let optIn = readCrashUploadOptIn(userDataDir, log);
  let uploading = false;

  const getState = (): CrashUploadState => ({ optIn, uploadAvailable: submitUrl !== null, uploading });

  function apply(isWanted: boolean): void {
    const running = reporter();
    const isOn = isWanted && submitUrl !== null && running !== null;
    try {
      running?.setUploadToServer(isOn);
      uploading = isOn;
    } catch (error) {
      log(`[crash-reporting] setUploadToServer(${isOn}) failed: ${failureText(error, 'unknown error')}`);
      uploading = false;
      // Whoever said no must hear that it could not be made sure of.
      if (!isOn) throw error;
    }
  }

  function saveOff(): void {
    try {
      writeCrashUploadOptIn(userDataDir, false);
    } catch (error) {
      try {
        // An absent choice is a no as well, and the old yes must not hold at the next start.
        rmSync(crashUploadChoicePath(userDataDir), { force: true });
      } catch {
        const reason = failureText(error, 'unknown error');
        throw new Error(`crash-report upload is off for this session but the setting could not be saved: ${reason}`);
      }
    }
  }

  return {
    /** Null where this build has nowhere to send reports. */
    submitUrl,
    getState,

    applyPersisted(): CrashUploadState {
      apply(optIn);
      return getState();
    },

    setOptIn(next: boolean): CrashUploadState {
      if (next) {
        writeCrashUploadOptIn(userDataDir, true);
        optIn = true;
        apply(true);
      } else {
        optIn = false;
        try {
          apply(false);
        } finally {
          saveOff();
        }
      }
      return getState();
    },
  };
}
