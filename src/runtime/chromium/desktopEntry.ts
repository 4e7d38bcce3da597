/**
 * Makes the program known to a Linux desktop, which then shows it among the others, with its icon. Written at each start,
 * so it leads to the program wherever its folder lies by now.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

export interface DesktopEntry {
  /** Names the entry and its icon, and is the class of the windows. */
  id: string;
  appName: string;
  /** What users start. */
  launcher: string;
  iconPath: string;
}

/** In a text of an entry a backslash begins a special character. */
const asText = (value: string) => value.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');

/** One argument of a command. Some readers of entries know no quotes, so an ordinary path has none. */
function asArgument(value: string): string {
  const quoted = /^[\w/.+-]+$/.test(value) ? value : `"${value.replaceAll(/["`$\\]/g, '\\$&')}"`;
  return asText(quoted).replaceAll('%', '%%');
}

const entryText = ({ id, appName, launcher }: DesktopEntry, mimeTypes: string) => `[Desktop Entry]
Type=Application
Name=${appName}
GenericName=Mail Client
Comment=Mail, calendars and contacts, kept encrypted on your own computer
Exec=${asArgument(launcher)} %u
TryExec=${asText(launcher)}
Icon=${id}
Terminal=false
Categories=Office;Network;Email;Calendar;
MimeType=${mimeTypes}
StartupNotify=true
StartupWMClass=${id}
`;

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

function renew(path: string, content: string) {
  if (read(path) === content) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/**
 * With a `scheme` the program offers itself for its links, and goes on to do so. A desktop without another program for them
 * opens them here from then on, so nothing is offered unasked. Answers the folder of the entries.
 */
export function installDesktopEntry(entry: DesktopEntry, env: NodeJS.ProcessEnv, scheme?: string): string {
  const shared = env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share');
  const applications = join(shared, 'applications');
  const path = join(applications, `${entry.id}.desktop`);
  const offered = /^MimeType=(.*)$/m.exec(read(path))?.[1] ?? '';
  renew(join(shared, 'icons', 'hicolor', 'scalable', 'apps', `${entry.id}.svg`), readFileSync(entry.iconPath, 'utf8'));
  renew(path, entryText(entry, scheme ? `x-scheme-handler/${scheme};` : offered));
  return applications;
}
