/** Files dragged out of a window, put together with the desktop and the accounts. */
import { chmodSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import type { Desktop } from '../../runtime/desktop.ts';
import type { MailAccounts } from '../accounts/mailAccounts.ts';
import { applyQuarantine, applySecureMode, writeForOwner } from '../attachments/safeWrite.ts';
import type { Channels } from '../channels/channels.ts';
import type { FetchAttachmentBytes } from '../export/attachmentBytes.ts';
import { AttachmentDragStager } from './attachmentDragStager.ts';
import { registerAttachmentDragChannels } from './channels.ts';

const SWEEP_EVERY_MS = 60_000;

export interface AttachmentDragPorts {
  desktop: Pick<Desktop, 'paths' | 'platform' | 'startFileDrag'>;
  accounts: Pick<MailAccounts, 'isWritable'>;
  fetchBytes: FetchAttachmentBytes;
}

export function createAttachmentDrag({ desktop, accounts, fetchBytes }: AttachmentDragPorts) {
  const { paths, platform, startFileDrag } = desktop;
  let sweeping: NodeJS.Timeout | undefined;
  const stager = new AttachmentDragStager({
    fetchBytes,
    isAccountOwned: accounts.isWritable,
    makeStagingDir() {
      const folder = mkdtempSync(join(paths.temp, 'tavren-mail-drag-'));
      if (platform !== 'win32') chmodSync(folder, 0o700);
      sweeping = setInterval(() => stager.sweep(), SWEEP_EVERY_MS).unref();
      return folder;
    },
    writeFile: writeForOwner,
    chmodFile: applySecureMode,
    quarantineFile: (path) => applyQuarantine(path, { platform }),
    platform,
    removeFile: (path) => rmSync(path, { force: true }),
    removeDir: (path) => rmSync(path, { recursive: true, force: true }),
    existsSync,
    joinPath: join,
    resolvePath: resolve,
    sep,
  });
  return {
    registerChannels: (channels: Channels) => registerAttachmentDragChannels(channels, stager, startFileDrag),
    /** No copy outlives the program. */
    stop(): void {
      clearInterval(sweeping);
      stager.dispose();
    },
  };
}
