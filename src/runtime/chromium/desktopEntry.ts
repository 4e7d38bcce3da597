/**
 * Makes the program known to a Linux desktop, which then shows it among the others, with its icon. Written at each start,
 * so it leads to the program wherever its folder lies by now.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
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

const needsQuotes = (path: string) => !/^[\w/.+-]+$/.test(path);

/** One argument of a command. */
function asArgument(value: string): string {
  const quoted = needsQuotes(value) ? `"${value.replaceAll(/["`$\\]/g, '\\$&')}"` : value;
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

/** Some readers of entries know no quotes: they would start nothing, and give the program's links to another. */
function withoutQuotes({ id, launcher }: DesktopEntry, applications: string): string {
  const link = join(applications, `${id}.launcher`);
  rmSync(link, { force: true });
  if (!needsQuotes(launcher) || needsQuotes(link)) return launcher;
  mkdirSync(applications, { recursive: true });
  symlinkSync(launcher, link);
  return link;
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
  const launcher = withoutQuotes(entry, applications);
  renew(path, entryText({ ...entry, launcher }, scheme ? `x-scheme-handler/${scheme};` : offered));
  return applications;
}
