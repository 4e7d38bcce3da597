/** What engine and main process both know of the files that the engine writes. */

/**
 * Of the store's tables. The main process reads no store of another version, and the engine touches none of a later one.
 * `engine/store/schema.ts` tells what makes a new one.
 */
export const SCHEMA_VERSION = 13;

/** Lies beside the store and outlives it. */
export const QUEUE_FILE = 'tavren-mail-opqueue.sqlite';

/** What the engine writes before an erase waits beside each of its files under this name, until that file is gone. */
export const SURVIVORS_SUFFIX = '.survivors';
