/**
 * The program's entry, and the one file that names what draws the windows. The launch policy judges the command line
 * and the environment before any other module of the program loads, hence the imports further down.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { launchRefusal } from './launch/launchPolicy.ts';

/** Set by the build, so that no environment can pass a packaged application off as a development one. */
declare const TAVREN_PACKAGED: boolean;
const isPackaged = typeof TAVREN_PACKAGED !== 'undefined' && TAVREN_PACKAGED;

const { argv, env, execArgv, platform } = process;

const refusal = launchRefusal({
  isPackaged,
  env,
  argv: [...execArgv, ...argv],
  hasSwitch: (name) => execArgv.includes(`--${name}`),
});
if (refusal) {
  process.stderr.write(`${refusal}\n`);
  const { sayLastWords } = await import('../runtime/chromium/lastWords.ts');
  sayLastWords('Tavren Mail', refusal, platform, env);
  process.exit(1);
}

const [{ appFolders }, { resolveCrashDumpsDir }, { endTrial, trialProfile }, { resolveRendererEntry }, host] =
  await Promise.all([
    import('./launch/folders.ts'),
    import('./crashReporting/crashDumps.ts'),
    import('./launch/trial.ts'),
    import('./window/rendererEntry.ts'),
    import('../runtime/chromium/chromium.ts'),
  ]);

const programFolder = import.meta.dirname;
const page = { env, isPackaged, indexHtmlPath: join(programFolder, '..', 'renderer', 'index.html') };
const entry = resolveRendererEntry(page);

/** The try-out and the tests work in a folder of their own, unseen, with a file in place of the keychain. */
const { TAVREN_USER_DATA, TAVREN_HEADLESS, TAVREN_KEY_FILE } = isPackaged ? {} : env;
const trial = isPackaged ? trialProfile(argv) : undefined;
const ownFolder = trial ?? TAVREN_USER_DATA;
const folders = ownFolder
  ? { userData: ownFolder, logs: join(ownFolder, 'logs') }
  : appFolders({ platform, env, home: homedir() });

const desktop = host.createChromiumDesktop({
  appName: 'Tavren Mail',
  userDataDir: folders.userData,
  logsDir: folders.logs,
  crashDumpsDir: resolveCrashDumpsDir(folders.userData),
  resourcesDir: isPackaged ? join(programFolder, '..', '..', 'resources') : undefined,
  iconPath: join(programFolder, '..', 'renderer', 'icon.svg'),
  isPackaged,
  launcher: isPackaged ? join(programFolder, '..', '..', '..', 'tavren-mail') : undefined,
  isTrial: trial !== undefined,
  bridgeScript: readFileSync(join(programFolder, 'bridge.js'), 'utf8'),
  argv: argv.slice(2),
  headless: trial !== undefined || TAVREN_HEADLESS === '1' ? true : undefined,
  developmentOrigin: entry.kind === 'url' ? entry.origin : undefined,
  keyFile: trial === undefined ? TAVREN_KEY_FILE : join(trial, 'key'),
});

// Whoever read the output may be gone, and a line that nobody reads must not end the application.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
// One mistake in a listener or a forgotten promise must not end the process while somebody writes a message.
for (const kind of ['uncaughtException', 'unhandledRejection'] as const) {
  process.on(kind, (error: unknown) => console.error('[tavren-mail][main] unhandled error', error));
}

try {
  await desktop.startEarly();
  const { bootstrap } = await import('./start.ts');
  await bootstrap(desktop, { programFolder, page, argv: argv.slice(2) });
  if (trial !== undefined) await endTrial(desktop);
} catch (error) {
  desktop.sayWhy(error);
  desktop.exit(1);
}
