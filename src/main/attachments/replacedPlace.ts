/** Finds out which file is replaced when the user saves over something. */
import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** What lies there is a device, a pipe or a folder: it neither takes a file's content nor gives way to one. */
export class NotAFile extends Error {
  override readonly name = 'NotAFile';
}

const MOST_LINKS = 40;

/** A link leads to its file, which need not be there yet. Throws where no file can be written. */
export function replacedPlace(path: string): string {
  let place = path;
  for (let links = 0; links <= MOST_LINKS; links++) {
    place = join(realpathSync(dirname(place)), basename(place));
    const found = lstatSync(place, { throwIfNoEntry: false });
    if (!found || found.isFile()) return place;
    if (!found.isSymbolicLink()) throw new NotAFile();
    place = resolve(dirname(place), readlinkSync(place));
  }
  throw new NotAFile();
}
