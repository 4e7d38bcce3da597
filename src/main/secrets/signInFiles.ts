/**
 * All files that hold sign-ins. Nothing may be written over one that cannot be read. While the system's keychain is locked
 * it may still be read later; once its key is gone, or the file is damaged, its user sets it aside and signs in anew.
 */
import type { Unreadable } from './recordVault.ts';
import { writeFailure } from './writeFailure.ts';

export interface SignInFile {
  unreadable(): Unreadable | null;
  setAside(): void;
}

export type SignInFiles = ReturnType<typeof createSignInFiles>;

export function createSignInFiles(files: () => readonly SignInFile[]) {
  const isLost = (file: SignInFile) => file.unreadable() === 'lost';
  return {
    /** Null when all can be read. */
    unreadable(): Unreadable | null {
      if (files().some(isLost)) return 'lost';
      return files().some((file) => file.unreadable()) ? 'locked' : null;
    },
    setAsideLost(): { ok: true } | { ok: false; error: string } {
      try {
        for (const file of files().filter(isLost)) file.setAside();
        return { ok: true };
      } catch (error) {
        return { ok: false, error: `The unreadable sign-ins could not be set aside: ${writeFailure(error)}.` };
      }
    },
  };
}
