/**
 * Names of the files in the folders of unsent letters: a digest or a random id, perhaps of one that was half written. Such
 * a folder may be a link to a place where the user keeps other things, and those are not ours to delete.
 */
const LETTER_FILE = /^\.?[\da-f-]{36,64}(?:\.|$)/;

export const isLetterFile = (name: string): boolean => LETTER_FILE.test(name);
