/** The files that say what agents did: private, without links, and each row is on the disk before anything goes on. */
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  writeSync,
} from 'node:fs';

/** A pipe in the file's place would hold whoever opens it. Windows has neither flag, which adds nothing there. */
const { O_NOFOLLOW, O_NONBLOCK } = constants;
export const APPEND_TO_JOURNAL = constants.O_RDWR | constants.O_APPEND | O_NOFOLLOW | O_NONBLOCK;

/** `name` is what a failure calls the file, here and below. */
function withFile<Result>(file: string, name: string, flags: number, use: (descriptor: number) => Result): Result {
  const descriptor = openSync(file, flags, 0o600);
  try {
    if (!fstatSync(descriptor).isFile()) throw new Error(`${name} is not a regular file`);
    return use(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Empty where there is none. */
export function readJournal(file: string, name: string): Buffer {
  try {
    return withFile(file, name, constants.O_RDONLY | O_NOFOLLOW | O_NONBLOCK, (descriptor) => readFileSync(descriptor));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0);
    throw error;
  }
}

/** Answers the number of bytes. Of a text that can't be written whole, nothing stays. */
export function appendToJournal(file: string, name: string, text: string): number {
  const bytes = Buffer.from(text);
  withFile(file, name, APPEND_TO_JOURNAL | constants.O_CREAT, (descriptor) => {
    fchmodSync(descriptor, 0o600);
    const { size } = fstatSync(descriptor);
    try {
      for (let at = 0; at < bytes.length;) {
        const written = writeSync(descriptor, bytes, at);
        if (written === 0) throw new Error(`${name} write made no progress`);
        at += written;
      }
      fsyncSync(descriptor);
    } catch (error) {
      ftruncateSync(descriptor, size);
      throw error;
    }
  });
  return bytes.length;
}

export function shortenJournal(file: string, name: string, sizeBytes: number): void {
  withFile(file, name, APPEND_TO_JOURNAL, (descriptor) => {
    ftruncateSync(descriptor, sizeBytes);
    fsyncSync(descriptor);
  });
}
