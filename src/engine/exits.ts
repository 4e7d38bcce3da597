/**
 * How an engine that cannot go on tells the main process why: by its exit code and by a line on its error output.
 * Either is enough, because the last line may arrive after the exit.
 */

/** The engine cannot use the store key that it was given. */
export const STORE_KEY_EXIT_CODE = 77;
export const STORE_KEY_STDERR_NEEDLE = 'store key unavailable';

/** A newer version of the program has written the store. */
export const STORE_TOO_NEW_EXIT_CODE = 78;
export const STORE_TOO_NEW_STDERR_NEEDLE = 'newer Tavren Mail';

/** The store could not be opened for a reason that passes: busy, locked, a disk error. Any exit code. */
export const STORE_UNAVAILABLE_STDERR_NEEDLE = 'store unavailable';
