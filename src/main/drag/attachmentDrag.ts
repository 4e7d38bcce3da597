/** Files dragged out of a window, put together with the desktop and the accounts. */
import { chmodSync, existsSync, lstatSync, mkdtempSync, readdirSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import type { AccountId } from '../../engine/accounts.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import type { ChangedCopies } from '../attachments/changedCopies.ts';
import { noteCopy, removeCopy, sweepCopies } from '../attachments/givenCopies.ts';
import { applyQuarantine, applySecureMode, isTaken, writeForOwner } from '../attachments/safeWrite.ts';
import type { Channels } from '../channels/channels.ts';
import type { FetchAttachmentBytes } from '../export/attachmentBytes.ts';
import { AttachmentDragStager } from './attachmentDragStager.ts';
import { registerAttachmentDragChannels } from './channels.ts';

const SWEEP_EVERY_MS = 60_000;
/**
 * Both the naming of new folders and the search for leftovers use it. With another prefix, folders
 * from earlier runs would no longer be found.
 */
const FOLDER_PREFIX = 'tavren-mail-drag-';

/** Copies that a program of before could not remove. Another user's folder stays, and so does whatever is no folder. */
function removeLeftCopies(tempDir: string, keep: (path: string) => void): void {
  if (!existsSync(tempDir)) return;
  try {
    for (const name of readdirSync(tempDir).filter((entry) => entry.startsWith(FOLDER_PREFIX))) {
      const folder = join(tempDir, name);
      // lstat does not follow links, so a link to a folder counts as no directory and its target
      // is left alone.
      const found = lstatSync(folder);
      // Where process.getuid does not exist, as on Windows, found.uid is compared with itself and
      // the owner check passes.
      const isOurs = found.isDirectory() && found.uid === (process.getuid?.() ?? found.uid);
      if (isOurs) sweepCopies(folder, keep);
    }
  } catch (error) {
    console.error('[tavren-mail][drag] copies of before could not be removed', error);
  }
}

export interface AttachmentDragPorts {
  desktop: Pick<Desktop, 'paths' | 'platform' | 'startFileDrag'>;
  /** Whether the user has the account here, be it to read alone. */
  isReadable(accountId: AccountId): boolean;
  fetchBytes: FetchAttachmentBytes;
  changedCopies: Pick<ChangedCopies, 'keep'>;
}

export type AttachmentDrag = ReturnType<typeof createAttachmentDrag>;

export function createAttachmentDrag({ desktop, isReadable, fetchBytes, changedCopies }: AttachmentDragPorts) {
  const { paths, platform, startFileDrag } = desktop;
  const keep = (path: string) => changedCopies.keep(path);
  let sweeping: NodeJS.Timeout | undefined;
  const stager = new AttachmentDragStager({
    fetchBytes,
    isAccountOwned: isReadable,
    makeStagingDir() {
      const folder = mkdtempSync(join(paths.temp, FOLDER_PREFIX));
      if (platform !== 'win32') chmodSync(folder, 0o700);
      // The timer starts with the folder, so a run without drags has none, and unref keeps it from
      // holding the process open. The stager is already assigned by then, since it asks for its
      // folder during a drag and not in its constructor.
      sweeping = setInterval(() => stager.sweep(), SWEEP_EVERY_MS).unref();
      return folder;
    },
    writeFile: writeForOwner,
    chmodFile: applySecureMode,
    quarantineFile: (path) => applyQuarantine(path, { platform }),
    platform,
    noteFile: noteCopy,
    removeFile: removeCopy,
    // Goes through sweepCopies instead of a plain recursive delete, so that a copy somebody
    // changed can reach keep.
    removeDir: (path) => void sweepCopies(path, keep),
    existsSync: isTaken,
    joinPath: join,
    resolvePath: resolve,
    sep,
  });
  return {
    // Searches the temp folder by prefix, which this run's own folder matches too, so it belongs
    // before the first drag.
    sweep: () => removeLeftCopies(paths.temp, keep),
    registerChannels: (channels: Channels) => registerAttachmentDragChannels(channels, stager, startFileDrag),
    forget: (accountId?: AccountId) => stager.forget(accountId),
    /** No copy outlives the program, unless somebody changed it. */
    stop(): void {
      // If no drag ever opened a folder the timer is undefined, which clearInterval accepts.
      clearInterval(sweeping);
      stager.dispose();
    },
  };
}
