/** The files that come with messages, put together with the desktop, the engine and the accounts. */
import { existsSync } from 'node:fs';
import type { AccountId } from '../../engine/accounts.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import type { Channels } from '../channels/channels.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import { createAttachmentDialogs } from './attachmentDialogs.ts';
import type { ChangedCopies } from './changedCopies.ts';
import { openAttachment, registerAttachmentChannels, type AttachmentChannelPorts } from './channels.ts';
import type { EngineOpenRequest } from './engineAttachments.ts';
import { removeCopy } from './givenCopies.ts';
import { saveBytesToDownloadsDir, sweepOpenedAttachments } from './openedFiles.ts';

export interface MessageFilesPorts extends Pick<AttachmentChannelPorts, 'cloudFiles' | 'isReadable'> {
  desktop: Pick<Desktop, 'paths' | 'shell'>;
  engine: Pick<MailEngine, 'supervisor' | 'storeKey'>;
  changedCopies: Pick<ChangedCopies, 'keep'>;
  showBox: ShowAbortableBox;
}

export type MessageFiles = ReturnType<typeof createMessageFiles>;

export function createMessageFiles(given: MessageFilesPorts) {
  const { desktop, engine, changedCopies, showBox, cloudFiles, isReadable } = given;
  const { paths, shell } = desktop;
  const openedFrom = new Map<string, AccountId>();
  const ports: AttachmentChannelPorts = {
    ...createAttachmentDialogs(showBox),
    port: engine.supervisor,
    nextId: () => engine.supervisor.nextRequestId(),
    isReadable,
    cloudFiles,
    cache: { userData: paths.userData, seal: engine.storeKey.sealFor('attachments') },
    tempDir: paths.temp,
    openPath(path, accountId) {
      openedFrom.set(path, accountId);
      return shell.openPath(path);
    },
    saveToDownloads: (filename, bytes) => saveBytesToDownloadsDir(paths.downloads, filename, bytes),
  };
  return {
    /** Copies that other programs had open stay until the next start or end of this one. */
    sweep(moment: 'start' | 'quit'): void {
      try {
        sweepOpenedAttachments(paths.temp, changedCopies.keep);
      } catch (error) {
        console.error(`[tavren-mail][attachments] ${moment} temp sweep failed`, error);
      }
    },
    /** The mail goes that copies came with: of one account, or all. Throws once the rest is gone when one can't be removed. */
    forget(accountId?: AccountId): void {
      const failures: unknown[] = [];
      for (const [path, from] of openedFrom) {
        if (accountId !== undefined && from !== accountId) continue;
        try {
          if (existsSync(path)) removeCopy(path);
          openedFrom.delete(path);
        } catch (error) {
          failures.push(error);
        }
      }
      if (failures.length > 0) throw failures[0];
    },
    open: (request: EngineOpenRequest) => openAttachment(ports, request),
    registerChannels: (channels: Channels) => registerAttachmentChannels(channels, ports),
  };
}
