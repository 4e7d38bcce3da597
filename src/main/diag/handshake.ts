/** The file by which whoever runs as the same user finds the port for diagnostics, and its token. It is there only while that listens. */
import { rmSync } from 'node:fs';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';

export const HANDSHAKE_FILE = 'diag.json';

/** Never into a file that somebody may have put there or holds open. */
export const writeHandshakeFile = (path: string, contents: string): void =>
  writeFileAtomicallySync(path, contents, { mode: 0o600 });

export const removeHandshakeFile = (path: string): void => rmSync(path, { force: true });
