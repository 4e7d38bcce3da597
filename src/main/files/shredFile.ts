/** Deletes files that hold mail in the clear: their old bytes are written over first. */
import { closeSync, fstatSync, fsyncSync, lstatSync, openSync, rmSync, writeSync } from 'node:fs';

const CHUNK_BYTES = 1024 * 1024;

/** Leaves alone whatever is no file of its own, such as a link. */
export function shredFile(path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isFile()) return;
  const file = openSync(path, 'r+');
  try {
    const { size } = fstatSync(file);
    const zeros = new Uint8Array(Math.min(size, CHUNK_BYTES));
    for (let at = 0; at < size;) at += writeSync(file, zeros, 0, Math.min(zeros.length, size - at), at);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  rmSync(path);
}
