import { createHash } from 'node:crypto';

/** A file's name for an id: not every file system takes the id itself. */
export const hashedName = (id: string): string => createHash('sha256').update(id).digest('hex').slice(0, 40);
