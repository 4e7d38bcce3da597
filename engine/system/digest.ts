/*
 * Hashes bytes, or text as UTF-8, into 64 lowercase hex digits.
 */
import { createHash } from 'node:crypto';

export const sha256Hex = (bytes: string | Uint8Array): string => createHash('sha256').update(bytes).digest('hex');
