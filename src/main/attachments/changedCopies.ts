/**
 * Copies of mailed files that the user changed in another program. The system clears its temporary folder, so they go to
 * the downloads, and the next start says so: while the program ends, nobody can be told any more.
 */
import { copyFileSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Desktop } from '../../runtime/desktop.ts';
import { createPathNotice } from '../settings/pathNotice.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import { uniqueDownloadPath } from './openedFiles.ts';

export interface ChangedCopiesPorts {
  desktop: Pick<Desktop, 'dialogs' | 'paths'>;
  settings: PersistentStore;
}

export type ChangedCopies = ReturnType<typeof createChangedCopies>;

export function createChangedCopies({ desktop, settings }: ChangedCopiesPorts) {
  const notice = createPathNotice(
    { dialogs: desktop.dialogs, settings },
    {
      setting: 'attachments.changedCopies',
      title: 'Changed files were kept',
      message: 'You changed files that you had opened from messages. They are kept here:',
    },
  );

  function moveToDownloads(path: string, name: string): string {
    const { downloads } = desktop.paths;
    const place = uniqueDownloadPath(downloads, name);
    try {
      renameSync(path, place);
    } catch {
      // It lies on another disk. A copy that breaks off must not pass for the file.
      const unfinished = join(downloads, `.${basename(place)}.part`);
      try {
        copyFileSync(path, unfinished);
        renameSync(unfinished, place);
      } finally {
        rmSync(unfinished, { force: true });
      }
      rmSync(path);
    }
    return place;
  }

  return {
    keep(path: string, name = basename(path)): void {
      let place = path;
      try {
        place = moveToDownloads(path, name);
      } catch (error) {
        console.error('[tavren-mail][attachments] a changed copy stays where it was', error);
      }
      // A start may find it again, and move it then.
      notice.remove(path);
      notice.add(place);
    },
    tell: notice.tell,
  };
}
