/** Open and save dialogs of the operating system: which program shows them, and how its answer is read. */
import { join } from 'node:path';
import type { FileFilter, OpenDialogOptions, SaveDialogOptions } from '../desktop.ts';
import type { Outcome } from './programs.ts';

/**
 * The argument builders check `kind` before they read `multiple` or `files`, which belong to an
 * open request.
 */
export type FileRequest = ({ kind: 'open' } & OpenDialogOptions) | ({ kind: 'save' } & SaveDialogOptions);

/**
 * The reader travels with the program because a cancel looks different from one to the next: exit
 * code 1 from zenity and kdialog, 2 from the PowerShell script, and an error text with -128 from
 * osascript.
 */
export interface DialogCommand {
  program: string;
  args: string[];
  /**
   * Set for Windows alone, where it carries the request as JSON to the script.
   */
  env?: NodeJS.ProcessEnv;
  /** The paths, or null when the user cancelled; throws when the dialog could not be shown. */
  read(outcome: Outcome): string[] | null;
}

/** No file name holds it, and every program can print it. */
const SEPARATOR = '\n';

/**
 * Takes both kinds of line break, so 'a\r\nb\n' gives ['a', 'b']. Empty output gives an empty
 * list, not the null that stands for a cancel.
 */
const linesOf = (text: string) =>
  text
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .filter(Boolean);

/**
 * Any code but 0 and the cancel code throws, with the program's own error text or, if that is
 * blank, the exit code.
 */
function readExit(cancelCode: number) {
  return ({ exitCode, output, errorText }: Outcome) => {
    if (exitCode === 0) return linesOf(output);
    if (exitCode === cancelCode) return null;
    throw new Error(`The file dialog could not be shown: ${errorText.trim() || `exit code ${exitCode}`}`);
  };
}

/**
 * The extensions png and jpg become '*.png *.jpg'; a lone '*' stays as it is, since '*.*' would
 * leave out names without a dot.
 */
const patterns = ({ extensions }: FileFilter) =>
  extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(' ');

function zenity(request: FileRequest): string[] {
  // The paths come back one per line, as linesOf expects them.
  const args = ['--file-selection', `--separator=${SEPARATOR}`];
  if (request.title) args.push(`--title=${request.title}`);
  if (request.defaultPath) args.push(`--filename=${request.defaultPath}`);
  for (const filter of request.filters ?? []) args.push(`--file-filter=${filter.name} | ${patterns(filter)}`);
  if (request.kind === 'save') args.push('--save', '--confirm-overwrite');
  else {
    if (request.multiple) args.push('--multiple');
    if (!request.files) args.push('--directory');
  }
  return args;
}

/**
 * kdialog takes the start and the filter by position, after the name of the dialog. A filter for
 * pictures reads 'Pictures (*.png *.jpg)', with one filter per line.
 */
function kdialog(request: FileRequest): string[] {
  const args = request.title ? ['--title', request.title] : [];
  // The start cannot be left out, or the filter would move into its place.
  const start = request.defaultPath ?? '.';
  const filter = (request.filters ?? []).map((one) => `${one.name} (${patterns(one)})`).join('\n');
  if (request.kind === 'save') return [...args, '--getsavefilename', start, filter];
  if (!request.files) return [...args, '--getexistingdirectory', start];
  // Without --separate-output, several paths would come on one line and be read as a single one.
  const more = request.multiple ? ['--multiple', '--separate-output'] : [];
  return [...args, ...more, '--getopenfilename', start, filter];
}

// The request reaches both scripts as data, never as part of their text.
const MAC_SCRIPT = `
function run(argv) {
  const request = JSON.parse(argv[0]);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const options = {};
  if (request.message || request.title) options.withPrompt = request.message || request.title;
  if (request.folder) options.defaultLocation = Path(request.folder);
  if (request.kind === 'save') {
    if (request.name) options.defaultName = request.name;
    return app.chooseFileName(options).toString();
  }
  if (request.multiple) options.multipleSelectionsAllowed = true;
  if (request.files && request.types.length > 0) options.ofType = request.types;
  const chosen = request.files ? app.chooseFile(options) : app.chooseFolder(options);
  return [].concat(chosen).map(String).join('\\n');
}`;

/**
 * A cancel ends with 2 because PowerShell itself ends with 1 after an error that stops the script,
 * and the reader must tell the two apart. The output is set to UTF-8 so that names beyond ASCII
 * survive. The topmost owner keeps the dialog in front of other windows.
 */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$request = $env:TAVREN_REQUEST | ConvertFrom-Json
if ($request.kind -eq 'save') { $dialog = New-Object System.Windows.Forms.SaveFileDialog }
elseif ($request.files) { $dialog = New-Object System.Windows.Forms.OpenFileDialog; $dialog.Multiselect = [bool]$request.multiple }
else { $dialog = New-Object System.Windows.Forms.FolderBrowserDialog }
if ($request.kind -eq 'save' -or $request.files) {
  if ($request.title) { $dialog.Title = $request.title }
  if ($request.folder) { $dialog.InitialDirectory = $request.folder }
  if ($request.name) { $dialog.FileName = $request.name }
  if ($request.filter) { $dialog.Filter = $request.filter }
} elseif ($request.title) { $dialog.Description = $request.title }
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -ne 'OK') { exit 2 }
if ($dialog.FileNames) { $dialog.FileNames } elseif ($dialog.FileName) { $dialog.FileName } else { $dialog.SelectedPath }`;

/** The start folder and the proposed name, which some systems want apart. */
export function splitStart(
  request: FileRequest,
  isFolder: (path: string) => boolean,
): { folder?: string; name?: string } {
  const { defaultPath } = request;
  if (!defaultPath) return {};
  if (isFolder(defaultPath)) return { folder: defaultPath };
  // Either slash counts. For '/home/a/report.pdf' the last one is at 7, which gives the folder
  // '/home/a' and the name 'report.pdf'.
  const at = Math.max(defaultPath.lastIndexOf('/'), defaultPath.lastIndexOf('\\'));
  // For a bare 'report.pdf' the position is -1. Without the lower bound of 0, the slice would cut
  // off the last letter and take the rest for a folder.
  const folder = defaultPath.slice(0, Math.max(at, 0));
  // A folder that does not exist is left out, and the name is still proposed.
  return { name: defaultPath.slice(at + 1), ...(folder && isFolder(folder) ? { folder } : {}) };
}

/**
 * The file system is asked through these functions alone, so the choice of a dialog depends on
 * nothing but the arguments.
 */
export interface DialogPrograms {
  platform: NodeJS.Platform;
  /** The folders of PATH. */
  searched: string[];
  isProgram: (path: string) => boolean;
  isFolder: (path: string) => boolean;
}

/** Undefined where the runtime draws the dialog itself. */
export function systemFileDialog(request: FileRequest, programs: DialogPrograms): DialogCommand | undefined {
  const { platform, searched, isProgram, isFolder } = programs;
  const filters = request.filters ?? [];
  const details = { ...request, ...splitStart(request, isFolder) };
  if (platform === 'darwin') {
    // macOS takes one list of types instead of named filters, so all filters flow together. A '*'
    // in any of them empties the list, and the script then sets no restriction.
    const types = filters.flatMap(({ extensions }) => extensions);
    const data = JSON.stringify({ ...details, types: types.includes('*') ? [] : types });
    // The script's own error for "User canceled" also ends with 1.
    const read = (outcome: Outcome) => (outcome.errorText.includes('-128') ? null : readExit(-1)(outcome));
    return { program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_SCRIPT, data], read };
  }
  if (platform === 'win32') {
    // Windows wants names and patterns in turn, all divided by bars: 'Pictures|*.png;*.jpg|All
    // files|*'.
    const filter = filters.map((one) => `${one.name}|${patterns(one).replaceAll(' ', ';')}`).join('|');
    return {
      program: 'powershell.exe',
      args: ['-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT],
      env: { TAVREN_REQUEST: JSON.stringify({ ...details, filter }) },
      read: readExit(2),
    };
  }
  // Neither program lets the user choose files and folders in one dialog.
  if (request.kind === 'open' && request.files && request.folders) return undefined;
  // The order is the preference: kdialog is looked for only when no folder of PATH has zenity.
  for (const [name, argsOf] of [
    ['zenity', zenity],
    ['kdialog', kdialog],
  ] as const) {
    const program = searched.map((folder) => join(folder, name)).find(isProgram);
    if (program) return { program, args: argsOf(request), read: readExit(1) };
  }
  return undefined;
}
