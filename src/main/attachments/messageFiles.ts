/** The files that come with messages, put together with the desktop, the engine and the accounts. */
import type { Desktop } from '../../runtime/desktop.ts';
import type { MailAccounts } from '../accounts/mailAccounts.ts';
import type { Channels } from '../channels/channels.ts';
import type { MailEngine } from '../mailEngine.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import { createAttachmentDialogs } from './attachmentDialogs.ts';
import type { ChangedCopies } from './changedCopies.ts';
import { registerAttachmentChannels } from './channels.ts';
import { saveBytesToDownloadsDir, sweepOpenedAttachments } from './openedFiles.ts';

export interface MessageFilesPorts {
  desktop: Pick<Desktop, 'paths' | 'shell'>;
  engine: Pick<MailEngine, 'supervisor' | 'storeKey'>;
  accounts: Pick<MailAccounts, 'isWritable'>;
  changedCopies: Pick<ChangedCopies, 'keep'>;
  showBox: ShowAbortableBox;
}

export function createMessageFiles({ desktop, engine, accounts, changedCopies, showBox }: MessageFilesPorts) {
  const { paths, shell } = desktop;
  return {
    /** Copies that other programs had open stay until the next start or end of this one. */
    sweep(moment: 'start' | 'quit'): void {
      try {
        sweepOpenedAttachments(paths.temp, changedCopies.keep);
      } catch (error) {
        console.error(`[tavren-mail][attachments] ${moment} temp sweep failed`, error);
      }
    },
    registerChannels(channels: Channels): void {
      registerAttachmentChannels(channels, {
        ...createAttachmentDialogs(showBox),
        port: engine.supervisor,
        nextId: () => engine.supervisor.nextRequestId(),
        isEngineAccount: accounts.isWritable,
        cache: { userData: paths.userData, seal: engine.storeKey.sealFor('attachments') },
        tempDir: paths.temp,
        openPath: (path) => shell.openPath(path),
        saveToDownloads: (filename, bytes) => saveBytesToDownloadsDir(paths.downloads, filename, bytes),
      });
    },
  };
}
