/**
 * Files of a letter lie in the main process under their digest. In the text of a message that a page writes, a mark stands
 * where a file's Base64 belongs; the main process puts the file there before anybody confirms, saves or sends it.
 */

/** What one file and all files of a letter may take in a message, in Base64 characters. */
export const MAX_ATTACHMENT_B64_BYTES = 25 * 1024 * 1024;
export const MAX_ATTACHMENTS_TOTAL_B64_BYTES = 30 * 1024 * 1024;

/** The largest file that fits. */
export const MAX_ATTACHMENT_BYTES = (MAX_ATTACHMENT_B64_BYTES / 4) * 3;

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

export const base64Length = (sizeBytes: number): number => Math.ceil(sizeBytes / 3) * 4;

/** No Base64 holds a colon, and texts travel as Base64: so nobody can write a mark by chance or on purpose. */
export const stagedFileMark = (sha256: string): string => `tavren-staged-file:${sha256}`;

/** Undefined for what is no mark. */
export const digestInMark = (text: string): string | undefined => /^tavren-staged-file:([0-9a-f]{64})$/.exec(text)?.[1];

/** A mark is the whole body of its part. */
export const STAGED_FILE_MARKS = /(?<=\r\n\r\n)tavren-staged-file:([0-9a-f]{64})(?=\r\n)/g;

/** In a letter for the cloud, which takes pictures within the markup, a mark is the whole content of a picture. */
export const STAGED_PICTURE_MARKS = /(?<=\ssrc="data:image\/[\w.+-]+;base64,)tavren-staged-file:([0-9a-f]{64})(?=")/g;
