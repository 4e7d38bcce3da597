/** Asks the user where a file goes. */
import { accessSync, constants, existsSync, realpathSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import type { Dialogs, OpenDialogOptions, SaveDialogOptions } from '../../runtime/desktop.ts';

export interface ExportDialogs {
  /** The chosen path, or null when the user cancelled. */
  showSaveDialog(options: SaveDialogOptions): Promise<string | null>;
  showOpenDialog(options: OpenDialogOptions): Promise<string[] | null>;
}

export type ChosenPlace =
  | { ok: true; path: string }
  | { ok: false; reason: 'dialog_failed' | 'own_file' }
  | { ok: false; reason: 'canceled'; canceled: true };

/** The user wants to replace a file that this program keeps its own things in. */
class OwnFileChosen extends Error {}

async function chosen(ask: () => Promise<string | null | undefined>): Promise<ChosenPlace> {
  try {
    const path = await ask();
    return path ? { ok: true, path } : { ok: false, reason: 'canceled', canceled: true };
  } catch (error) {
    return { ok: false, reason: error instanceof OwnFileChosen ? 'own_file' : 'dialog_failed' };
  }
}

export const chooseFile = (dialogs: Pick<ExportDialogs, 'showSaveDialog'>, options: SaveDialogOptions) =>
  chosen(() => dialogs.showSaveDialog(options));

export const chooseFolder = (dialogs: Pick<ExportDialogs, 'showOpenDialog'>, title: string) =>
  chosen(async () => (await dialogs.showOpenDialog({ title, files: false, folders: true }))?.[0]);

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Each dialog begins where the last file went, for not every system remembers that. */
export function createExportDialogs(
  dialogs: Pick<Dialogs, 'showSaveDialog' | 'showOpenDialog'>,
  parent: () => Parameters<Dialogs['showSaveDialog']>[1],
  { downloads, userData }: { downloads: string; userData: string },
): ExportDialogs {
  let folder = downloads;
  const isOwn = (path: string) => existsSync(path) && realpathSync(path).startsWith(realpathSync(userData) + sep);
  const remember = (chosenFolder: string) => {
    // Nobody wants to be led back to where nothing could be written.
    if (isWritable(chosenFolder)) folder = chosenFolder;
  };
  return {
    async showSaveDialog(options) {
      const defaultPath = join(folder, options.defaultPath ?? '');
      const path = await dialogs.showSaveDialog({ ...options, defaultPath }, parent());
      if (path && isOwn(path)) throw new OwnFileChosen();
      if (path) remember(dirname(path));
      return path;
    },
    async showOpenDialog(options) {
      const paths = await dialogs.showOpenDialog({ defaultPath: folder, ...options }, parent());
      if (paths?.[0]) remember(paths[0]);
      return paths;
    },
  };
}
