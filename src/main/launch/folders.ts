/** Where the application keeps what is the user's, by the customs of each operating system. */
import { posix, win32 } from 'node:path';

export interface FolderFacts {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
}

export interface AppFolders {
  userData: string;
  logs: string;
}

/** Local folders only: a mailbox must not travel with a roaming profile. */
export function appFolders({ platform, env, home }: FolderFacts): AppFolders {
  if (platform === 'win32') {
    const userData = win32.join(env['LOCALAPPDATA'] || win32.join(home, 'AppData', 'Local'), 'Tavren Mail');
    return { userData, logs: win32.join(userData, 'logs') };
  }
  if (platform === 'darwin') {
    return {
      userData: posix.join(home, 'Library', 'Application Support', 'Tavren Mail'),
      logs: posix.join(home, 'Library', 'Logs', 'Tavren Mail'),
    };
  }
  const userData = posix.join(env['XDG_DATA_HOME'] || posix.join(home, '.local', 'share'), 'tavren-mail');
  return { userData, logs: posix.join(userData, 'logs') };
}
