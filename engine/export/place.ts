/** Finds out where a file that the user named really goes, and whether it may. */
import { lstatSync, readdirSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

export class PlaceRefused extends Error {
  override readonly name = 'PlaceRefused';
  readonly reason: 'own_file' | 'not_a_file';

  constructor(reason: PlaceRefused['reason']) {
    super(reason);
    this.reason = reason;
  }
}

const MOST_LINKS = 40;

/** A link stays what it is, and its file, which need not be there yet, is written. */
export function placeOf(path: string, databasePaths: readonly string[]): string {
  let place = path;
  for (let links = 0; links <= MOST_LINKS; links++) {
    place = join(realpathSync(dirname(place)), basename(place));
    if (databasePaths.some((database) => belongsTo(database, place))) throw new PlaceRefused('own_file');
    const found = lstatSync(place, { throwIfNoEntry: false });
    if (!found || found.isFile()) return place;
    if (!found.isSymbolicLink()) throw new PlaceRefused('not_a_file');
    place = resolve(dirname(place), readlinkSync(place));
  }
  throw new PlaceRefused('not_a_file');
}

/** A database has more files beside it, which begin with its name. Any of them may have another name elsewhere. */
function belongsTo(database: string, place: string): boolean {
  const folder = realpathSync(dirname(database));
  const isOwn = (name: string) => name.toLowerCase().startsWith(basename(database).toLowerCase());
  if (dirname(place) === folder && isOwn(basename(place))) return true;
  const found = statSync(place, { throwIfNoEntry: false });
  if (!found) return false;
  return readdirSync(folder)
    .filter(isOwn)
    .some((name) => {
      const own = statSync(join(folder, name), { throwIfNoEntry: false });
      return own?.ino === found.ino && own.dev === found.dev;
    });
}
