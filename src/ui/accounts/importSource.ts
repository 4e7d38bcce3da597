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

const MAILDIR_CHILDREN = ['cur', 'new', 'tmp'];

/** A hint for the user; the engine looks at the mail itself. */
export function detectImportFormat(
  name: string,
  { isDirectory = false, childNames = [] }: { isDirectory?: boolean; childNames?: readonly string[] } = {},
): ImportFormat {
  if (isDirectory) {
    if (MAILDIR_CHILDREN.some((child) => childNames.includes(child))) return 'maildir';
    return childNames.length === 0 || childNames.some((child) => /\.eml$/i.test(child)) ? 'eml-dir' : 'unknown';
  }
  if (/\.eml$/i.test(name)) return 'eml';
  // Mail programs keep an mbox also under a folder's bare name, such as "Inbox".
  return /\.(mbox|mbx)$/i.test(name) || !name.includes('.') ? 'mbox' : 'unknown';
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
