/** Where the user's downloads, pictures and so on lie. On Linux the desktop says so: by language, or as the user likes. */
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const NAMES = {
  Desktop: 'XDG_DESKTOP_DIR',
  Documents: 'XDG_DOCUMENTS_DIR',
  Downloads: 'XDG_DOWNLOAD_DIR',
  Pictures: 'XDG_PICTURES_DIR',
};
export type UserFolder = keyof typeof NAMES;

export interface UserFolderPlace {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
}

const here = (): UserFolderPlace => ({ platform: process.platform, env: process.env, home: homedir() });

/** The home folder where there is none of its own. */
export function userFolder(folder: UserFolder, place = here()): string {
  const usual = join(place.home, folder);
  return [namedFolder(NAMES[folder], place), usual].find((path) => path && isFolder(path)) ?? place.home;
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** The file is written as a shell would read it: `XDG_DOWNLOAD_DIR="$HOME/Hämtningar"`. */
function namedFolder(name: string, { platform, env, home }: UserFolderPlace): string | undefined {
  if (platform !== 'linux') return undefined;
  let text: string;
  try {
    text = readFileSync(join(env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
  } catch {
    return undefined;
  }
  const value = [...text.matchAll(new RegExp(`^\\s*${name}="(\\$HOME)?(/(?:[^"\\\\]|\\\\.)*)"`, 'gm'))].at(-1);
  return value && join(value[1] ? home : '/', value[2]!.replace(/\\(.)/g, '$1'));
}
