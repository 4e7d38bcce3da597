/**
 * What the main process keeps in a profile that only the store's key opens. As long as any of it is there, no new key is made:
 * nobody could read it any more.
 */

/** What each message is about, for the search by meaning. */
export const EMBEDDINGS_FILE = 'tavren-mail-embeddings.sqlite';

export const KEPT_DRAFTS_FOLDER = 'composer-drafts';
export const STAGED_FILES_FOLDER = 'composer-files';
export const OUTBOX_LETTERS_FOLDER = 'outbox-letters';
export const PENDING_SENDS_FOLDER = 'pending-sends';

/** Letters of the user's own and what became of them, which lie nowhere else. */
export const LETTER_FOLDERS = [KEPT_DRAFTS_FOLDER, STAGED_FILES_FOLDER, OUTBOX_LETTERS_FOLDER, PENDING_SENDS_FOLDER];
