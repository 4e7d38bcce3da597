/** Asks the user where a file goes. */
import { dirname, join } from 'node:path';
import type { Dialogs, OpenDialogOptions, SaveDialogOptions } from '../../runtime/desktop.ts';

export interface ExportDialogs {
  /** The chosen path, or null when the user cancelled. */
  showSaveDialog(options: SaveDialogOptions): Promise<string | null>;
  showOpenDialog(options: OpenDialogOptions): Promise<string[] | null>;
}

export type ChosenPlace =
  | { ok: true; path: string }
  | { ok: false; reason: 'dialog_failed' }
  | { ok: false; reason: 'canceled'; canceled: true };

async function chosen(ask: () => Promise<string | null | undefined>): Promise<ChosenPlace> {
  try {
    const path = await ask();
    return path ? { ok: true, path } : { ok: false, reason: 'canceled', canceled: true };
  } catch {
    return { ok: false, reason: 'dialog_failed' };
  }
}

export const chooseFile = (dialogs: Pick<ExportDialogs, 'showSaveDialog'>, options: SaveDialogOptions) =>
  chosen(() => dialogs.showSaveDialog(options));

export const chooseFolder = (dialogs: Pick<ExportDialogs, 'showOpenDialog'>, title: string) =>
  chosen(async () => (await dialogs.showOpenDialog({ title, files: false, folders: true }))?.[0]);

/** Each dialog begins where the last file went, for not every system remembers that. */
export function createExportDialogs(
  dialogs: Pick<Dialogs, 'showSaveDialog' | 'showOpenDialog'>,
  parent: () => Parameters<Dialogs['showSaveDialog']>[1],
  firstFolder: string,
): ExportDialogs {
  let folder = firstFolder;
  return {
    async showSaveDialog(options) {
      const defaultPath = join(folder, options.defaultPath ?? '');
      const path = await dialogs.showSaveDialog({ ...options, defaultPath }, parent());
      if (path) folder = dirname(path);
      return path;
    },
    async showOpenDialog(options) {
      const paths = await dialogs.showOpenDialog({ defaultPath: folder, ...options }, parent());
      if (paths?.[0]) folder = paths[0];
      return paths;
    },
  };
}
