/**
 * Sign-ins that nobody can read any more, because their key has gone from the system's keychain or their file is damaged.
 * Nothing may be written over them, so their user sets them aside and signs in anew.
 */
import { writeFailure } from './writeFailure.ts';

export interface SignInFile {
  isLost(): boolean;
  setAside(): void;
}

export type LostSignIns = ReturnType<typeof createLostSignIns>;

export function createLostSignIns(files: () => readonly SignInFile[]) {
  return {
    isAny: (): boolean => files().some((file) => file.isLost()),
    setAside(): { ok: true } | { ok: false; error: string } {
      try {
        for (const file of files()) if (file.isLost()) file.setAside();
        return { ok: true };
      } catch (error) {
        return { ok: false, error: `The unreadable sign-ins could not be set aside: ${writeFailure(error)}.` };
      }
    },
  };
}
