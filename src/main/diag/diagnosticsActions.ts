/** "Copy Diagnostics" and "Reveal Logs" of the Help menu. Every failure is told in a dialog. */
import { mkdir } from 'node:fs/promises';
import type { Desktop } from '../../runtime/desktop.ts';
import { failureText } from '../../shared/failureText.ts';
import { resolveCrashDumpsDir } from '../crashReporting/crashDumps.ts';
import { buildDiagnosticsBundle, DIAGNOSTICS_CONSENT, writeDiagnosticsBundleFile } from './diagnosticsBundle.ts';

const CANCEL = 0;
const COPY = 1;

export interface DiagnosticsPorts {
  desktop: Pick<Desktop, 'clipboard' | 'dialogs' | 'host' | 'paths' | 'platform' | 'shell'>;
  version: string;
  lastUpdateCheck(): unknown;
}

export function createDiagnosticsActions({ desktop, version, lastUpdateCheck }: DiagnosticsPorts) {
  const { clipboard, dialogs, host, paths, platform, shell } = desktop;

  async function reportFailure(message: string, error: unknown): Promise<void> {
    await dialogs.showMessageBox({
      type: 'error',
      message,
      detail: failureText(error, 'Unknown error'),
      buttons: ['OK'],
      cancelId: 0,
    });
  }

  async function copyOrSave(choice: number): Promise<void> {
    const bundle = await buildDiagnosticsBundle({
      logsDir: paths.logs,
      crashesDir: resolveCrashDumpsDir(paths.userData),
      version,
      runtime: host,
      platform,
      updateState: lastUpdateCheck(),
      consentAccepted: true,
      includeCrashDumps: choice !== COPY,
    });
    if (choice === COPY) return clipboard.writeText(bundle);
    const filePath = await dialogs.showSaveDialog({
      defaultPath: 'tavren-mail-diagnostics.json',
      filters: [{ name: 'JSON', extensions: ['json'] }],
    });
    if (filePath) await writeDiagnosticsBundleFile(filePath, bundle);
  }

  return {
    async offerDiagnosticsBundle(): Promise<void> {
      const { response } = await dialogs.showMessageBox({
        type: 'warning',
        title: 'Diagnostics bundle',
        message: 'Copy logs, or save a file that also includes crash dumps?',
        detail: DIAGNOSTICS_CONSENT,
        buttons: ['Cancel', 'Copy diagnostics', 'Save diagnostics…'],
        defaultId: CANCEL,
        cancelId: CANCEL,
      });
      if (response === CANCEL) return;
      try {
        await copyOrSave(response);
      } catch (error) {
        console.error('[tavren-mail][diagnostics] bundle failed', error);
        await reportFailure('Could not create diagnostics', error);
      }
    },

    async revealLogsFolder(): Promise<void> {
      try {
        await mkdir(paths.logs, { recursive: true });
        const refusal = await shell.openPath(paths.logs);
        if (refusal) throw new Error(refusal);
      } catch (error) {
        console.error('[tavren-mail][diagnostics] reveal logs failed', error);
        await reportFailure('Could not open logs folder', error);
      }
    },
  };
}
