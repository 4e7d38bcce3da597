/** Hands addresses and files to the operating system, and asks it who handles a scheme. */
import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import type { ProtocolClients, SystemShell } from '../desktop.ts';
import { startProgram, type RunProgram } from './programs.ts';

export interface SystemPorts {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  run: RunProgram;
}

const OPEN_TIMEOUT_MS = 20_000;

/** The program that opens something with its usual application. `explorer` takes the text as one argument. */
export function openerFor(platform: NodeJS.Platform, target: string): [program: string, args: string[]] {
  if (platform === 'darwin') return ['open', [target]];
  if (platform === 'win32') return ['explorer.exe', [target]];
  return ['xdg-open', [target]];
}

export function createSystemShell({ platform, env }: Omit<SystemPorts, 'run'>): SystemShell {
  // The packaged program's launcher narrows the search path; the user's own applications need all of it.
  const userEnv = { ...env, PATH: env['TAVREN_USER_PATH'] ?? env['PATH'] };

  /** The refusal as text, or the empty string. Some openers run until the application that they started ends. */
  async function open(target: string): Promise<string> {
    const [program, args] = openerFor(platform, target);
    try {
      const exitCode = await startProgram(program, args, userEnv);
      // Explorer ends with 1 even when it has opened the thing.
      const isOpen = exitCode === null || exitCode === 0 || (platform === 'win32' && exitCode === 1);
      return isOpen ? '' : 'The system knows no application for it';
    } catch {
      return `The program "${program}", which opens links and files, is missing`;
    }
  }

  return {
    async openExternal(url) {
      // Parsed and written again: what starts with a scheme is never taken for a switch of the program.
      const refusal = await open(new URL(url).href);
      if (refusal) throw new Error(refusal);
    },
    async openPath(path) {
      if (!existsSync(path)) return 'The file is not there any more';
      return open(platform === 'win32' ? path : pathToFileURL(path).href);
    },
  };
}

/**
 * Only Linux lets a program that is not installed by the system's own means become the one for a scheme. Asked for that,
 * `xdg-settings` would on some desktops make it the web browser as well.
 */
export function createProtocolClients(
  { platform, run }: Omit<SystemPorts, 'env'>,
  desktopFile: string,
  /** Answers the folder of the desktop's entries; undefined for a program that has none there. */
  offerFor: (scheme: string) => string | undefined,
): ProtocolClients {
  const mime = (...args: string[]) => run('xdg-mime', args, { timeoutMs: OPEN_TIMEOUT_MS });
  const typeOf = (scheme: string) => `x-scheme-handler/${scheme}`;
  async function isDefaultFor(scheme: string) {
    if (platform !== 'linux') return false;
    const { exitCode, output } = await mime('query', 'default', typeOf(scheme));
    return exitCode === 0 && output.trim() === desktopFile;
  }
  return {
    isDefaultFor,
    async setDefaultFor(scheme, isDefault) {
      // There is no way back but to name another application, which is the user's choice.
      if (!isDefault) return !(await isDefaultFor(scheme));
      const entries = platform === 'linux' ? offerFor(scheme) : undefined;
      if (!entries) return false;
      await run('update-desktop-database', [entries], { timeoutMs: OPEN_TIMEOUT_MS });
      const { exitCode } = await mime('default', desktopFile, typeOf(scheme));
      return exitCode === 0 && isDefaultFor(scheme);
    },
  };
}
