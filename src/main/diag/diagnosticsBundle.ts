/** The one document in which a user hands over what the application knows about itself, without mail or secrets. */
import { lstat, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { listCrashDumps } from '../crashReporting/crashDumps.ts';
import { writeFileAtomically } from '../files/atomicWrite.ts';
import { scrubDiagnosticText } from '../logs/scrubDiagnosticText.ts';

export const DIAGNOSTICS_DUMP_LIMIT = 3;

export const DIAGNOSTICS_CONSENT =
  '“Copy diagnostics” puts the application’s logs, its version and the last update check on the clipboard. ' +
  'It does not include crash dumps. “Save diagnostics…” writes the same to a file and adds the newest crash dumps, ' +
  'which can hold fragments of your mail. Addresses, links and passwords are taken out of the logs. ' +
  'Nothing is sent: you decide who gets it.';

const LOG_NAMES = ['engined.log', 'main.log'];

export interface DiagnosticsBundleInput {
  logsDir: string;
  crashesDir: string;
  version: string;
  /** What draws the windows: its name in lower case becomes the field's name. */
  runtime: { name: string; version: string };
  platform: string;
  /** The record of the last update check, or null when none was made. */
  updateState: unknown;
  consentAccepted: boolean;
  includeCrashDumps?: boolean;
}

/** The engine's first line names its store, which lies below the user's own name. */
const withoutHome = (text: string): string => text.replaceAll(homedir(), '~');

async function readLog(path: string): Promise<string | { unavailable: string }> {
  try {
    // Without following links: one could make the bundle carry any file.
    if (!(await lstat(path)).isFile()) throw new Error('log path is not a regular file');
    return scrubDiagnosticText(withoutHome(await readFile(path, 'utf8')));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { unavailable: 'log file does not exist' };
    throw error;
  }
}

async function readNewestDumps(dir: string) {
  const dumps = await listCrashDumps(dir);
  const newest = dumps.sort((one, other) => other.mtimeMs - one.mtimeMs).slice(0, DIAGNOSTICS_DUMP_LIMIT);
  return Promise.all(
    newest.map(async ({ path }) => ({
      name: relative(dir, path).split(sep).join('/'),
      bytesBase64: (await readFile(path)).toString('base64'),
    })),
  );
}

export async function buildDiagnosticsBundle(input: DiagnosticsBundleInput): Promise<string> {
  if (input.consentAccepted !== true) throw new Error('diagnostics consent is required');
  const logs = await Promise.all(
    LOG_NAMES.map(async (name) => [name, await readLog(join(input.logsDir, name))] as const),
  );
  const bundle = {
    format: 'tavren-mail-diagnostics-v1',
    consentText: DIAGNOSTICS_CONSENT,
    versions: {
      app: input.version,
      [input.runtime.name]: input.runtime.version || 'unavailable',
      platform: input.platform,
    },
    updateState: input.updateState
      ? scrubDiagnosticText(JSON.stringify(input.updateState))
      : { unavailable: 'no update check recorded' },
    logs: Object.fromEntries(logs),
    crashDumps: input.includeCrashDumps === false ? [] : await readNewestDumps(input.crashesDir),
  };
  return JSON.stringify(bundle, null, 2);
}

export const writeDiagnosticsBundleFile = (filePath: string, bundle: string): Promise<void> =>
  writeFileAtomically(filePath, bundle, { mode: 0o600 });
