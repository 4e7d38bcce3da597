/** Why a secret could not be written, in words that cannot hold it: those of a keychain may quote what it was given. */
export function writeFailure(error: unknown): string {
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  return `the file or the system's keychain failed (${typeof code === 'string' ? code : 'unknown error'})`;
}
