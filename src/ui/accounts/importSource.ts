/** What a user picked to import: its path, which only the main process can tell, and what kind of mail it seems to be. */
import type { ImportFormat } from './importProgress.ts';

export interface ImportSource {
  path: string;
  format: ImportFormat;
}

export interface PickedSource {
  label: string;
  path: string | null;
  format: ImportFormat;
}

/** A hint for the user: mail programs name their files as they like, and the engine looks at the mail itself. */
export function detectImportFormat(name: string, { isDirectory = false } = {}): ImportFormat {
  if (isDirectory) return 'eml-dir';
  return /\.eml$/i.test(name) ? 'eml' : 'mbox';
}

export type PathOfFile = (file: File) => string;

export function resolveImportFilePath(file: File, getPathForFile?: PathOfFile): string | null {
  try {
    return getPathForFile?.(file) || null;
  } catch {
    return null;
  }
}

export function pickedFile(file: File, getPathForFile?: PathOfFile): PickedSource {
  const { name } = file;
  return { label: name, path: resolveImportFilePath(file, getPathForFile), format: detectImportFormat(name) };
}
