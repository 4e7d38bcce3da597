/** Says why there are no windows. Whoever clicked an icon reads no terminal, and the browser cannot be asked. */
import { delimiter, join } from 'node:path';
import { CannotShowWindowsError, hasDisplay, isProgram } from './browser.ts';
import { startProgram } from './programs.ts';

export interface LastWordsPlace {
  platform: NodeJS.Platform;
  /** The folders of PATH. */
  searched: string[];
  isProgram: (path: string) => boolean;
}

const MAC_SCRIPT = `function run([title, message]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.displayAlert(title, { message, as: 'critical' });
}`;

const WINDOWS_SCRIPT = `Add-Type -AssemblyName System.Windows.Forms
$words = $env:TAVREN_REQUEST | ConvertFrom-Json
[void][System.Windows.Forms.MessageBox]::Show($words.message, $words.title, 'OK', 'Error')`;

const NOTIFY = [
  '--dest',
  'org.freedesktop.Notifications',
  '--object-path',
  '/org/freedesktop/Notifications',
  '--method',
  'org.freedesktop.Notifications.Notify',
];

/** The program of the system that shows a sentence. */
export function lastWords(
  title: string,
  message: string,
  { platform, searched, isProgram }: LastWordsPlace,
): { program: string; args: string[]; env?: NodeJS.ProcessEnv } {
  if (platform === 'darwin') {
    return { program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_SCRIPT, title, message] };
  }
  if (platform === 'win32') {
    const env = { TAVREN_REQUEST: JSON.stringify({ title, message }) };
    return { program: 'powershell.exe', args: ['-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT], env };
  }
  const has = (name: string) => searched.some((folder) => isProgram(join(folder, name)));
  if (has('zenity')) {
    return { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${message}`] };
  }
  if (has('kdialog')) return { program: 'kdialog', args: ['--title', title, '--error', message] };
  // A notification that stays until it is closed.
  const [name, text] = [JSON.stringify(title), JSON.stringify(message)];
  const details = [name, '0', '"dialog-error"', name, text, '[]', "{'urgency': <byte 2>}", '0'];
  return { program: 'gdbus', args: ['call', '--session', ...NOTIFY, ...details] };
}

/** Why a start came to nothing, for whoever can do something about it. */
export function refusedStart(reason: unknown, appName: string, folder: string): string {
  if (reason instanceof CannotShowWindowsError) return reason.message;
  const { code = '', message } = reason as NodeJS.ErrnoException;
  if (['EACCES', 'EPERM', 'EROFS'].includes(code)) {
    return `${appName} can’t start, because you may not write in its folder ${folder}. Perhaps it belongs to another user since a start with “sudo”: please make it yours, then start again.`;
  }
  if (['ENOSPC', 'EDQUOT'].includes(code)) {
    return `${appName} can’t start, because the disk is full: please make room, then start again.`;
  }
  return `${appName} can’t start: ${message}`;
}

/** The sentence stays when this process ends, which it may do at once. */
export function sayLastWords(title: string, message: string, platform: NodeJS.Platform, env: NodeJS.ProcessEnv): void {
  if (!hasDisplay(platform, env)) return;
  const searched = (env['PATH'] ?? '').split(delimiter).filter(Boolean);
  const words = lastWords(title, message, { platform, searched, isProgram });
  startProgram(words.program, words.args, { ...env, ...words.env }).catch(() => {});
}
