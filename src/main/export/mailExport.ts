/** Mail on its way out of the program, put together with the desktop and the engine. */
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { IPC, type ContractPushes } from '../../../bridge/channels.ts';
import type { AppWindow, Desktop } from '../../runtime/desktop.ts';
import { messageIdFromThreadId } from '../../shared/cloudIds.ts';
import { engineFetchRaw } from '../attachments/engineFetch.ts';
import { applyQuarantine, applySecureMode, isTaken, writeForOwner } from '../attachments/safeWrite.ts';
import type { Channels } from '../channels/channels.ts';
import type { CloudFiles } from '../cloudMail/cloudFiles.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import type { MessagePrinting } from '../print/messagePrinting.ts';
import { engineFetchBytes, routeAttachmentBytes } from './attachmentBytes.ts';
import { registerExportIpc, registerMessageExportIpc } from './channels.ts';
import { createExportDialogs } from './exportDialogs.ts';
import type { ExportIpcDeps } from './mailboxExport.ts';
import type { MessageExportIpcDeps } from './messageExport.ts';
import { createSavesUnderWay } from './savesUnderWay.ts';

export interface MailExportPorts {
  desktop: Pick<Desktop, 'dialogs' | 'paths' | 'platform' | 'windows'>;
  engine: Pick<MailEngine, 'supervisor'>;
  mainWindow(): AppWindow | null;
  printing: MessagePrinting;
  cloudFiles: CloudFiles;
}

const RESTART_MS = 15_000;
const LOOK_EVERY_MS = 200;

/**
 * Waits only while the phase is `starting` or `backoff`; every other phase answers at once, with
 * true for `running` alone. At 200 ms a turn it looks 75 times and then gives up with false. Only
 * the sleeps are counted, so the real wait can be a little longer.
 */
async function engineReturns(supervisor: MailEngine['supervisor']): Promise<boolean> {
  for (let waitedMs = 0; waitedMs < RESTART_MS; waitedMs += LOOK_EVERY_MS) {
    const { phase } = supervisor.status();
    if (phase !== 'starting' && phase !== 'backoff') return phase === 'running';
    await sleep(LOOK_EVERY_MS);
  }
  return false;
}

export function createMailExport({ desktop, engine, mainWindow, printing, cloudFiles }: MailExportPorts) {
  const { supervisor } = engine;
  const nextId = () => supervisor.nextRequestId();
  const fromEngine = engineFetchBytes(supervisor, nextId);
  // Cloud files are asked first, and what they do not have goes to the engine.
  const fetchBytes = routeAttachmentBytes(() => fromEngine, cloudFiles);
  // The window is looked up for each dialog, since it may be closed or replaced after this runs.
  // Null becomes undefined, which stands for a dialog without a parent.
  const dialog = createExportDialogs(desktop.dialogs, () => mainWindow() ?? undefined, desktop.paths);
  const page = (): ContractPushes | undefined => mainWindow()?.contents;
  const saves = createSavesUnderWay((files) => {
    // Every window hears which files are being saved, whereas export progress further down goes to
    // the main window only.
    for (const { contents } of desktop.windows()) (contents as ContractPushes).send(IPC.filesBeingSaved, files);
  });
  return {
    /** The one source of files for whatever leaves the program. */
    fetchBytes,
    saves,
    registerChannels(channels: Channels): void {
      const messageDeps: MessageExportIpcDeps = {
        dialog,
        printing,
        fetchBytes,
        async fetchRaw(accountId, messageId) {
          // The engine is not asked for the raw form of a cloud message: the refusal comes before
          // any request is sent.
          const isInCloud = messageIdFromThreadId(accountId, messageId) !== null;
          if (isInCloud) return { ok: false, reason: 'raw_unavailable_platform' };
          return engineFetchRaw(supervisor, nextId, accountId, messageId);
        },
        writeFile: writeForOwner,
        chmodFile: applySecureMode,
        quarantineFile: (path) => applyQuarantine(path, { platform: desktop.platform }),
        platform: desktop.platform,
        existsSync: isTaken,
        joinPath: join,
        dirname,
      };
      registerMessageExportIpc(channels, messageDeps, saves);
      const mailboxDeps: ExportIpcDeps = {
        // Read anew at each call, so that after a restart the next request finds the engine again.
        // In every phase but `running` callers get undefined and must deal with having no engine.
        enginePort: () => (supervisor.status().phase === 'running' ? supervisor : undefined),
        engineEnded: () => supervisor.ended(),
        engineReturns: () => engineReturns(supervisor),
        dialog,
        // With no main window the progress is dropped and the export goes on.
        sendProgress: (progress) => page()?.send(IPC.exportProgress, progress),
      };
      registerExportIpc(channels, mailboxDeps, saves);
    },
  };
}
