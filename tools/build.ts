/**
 * `npm run build`: bundles the three programs. `dist/` is what a checkout runs; with `--packaged`, `packaged/` is the
 * folder that an installer ships: the same programs with their own Node.js, and with the stricter rules of a release.
 * Each version lies there in a folder of its own, so that an update can put another one beside it.
 */
import { chmodSync, cpSync, existsSync, globSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build, type BuildOptions, type Plugin } from 'esbuild';
import { PACKED_CLIENTS_FILE } from '../src/main/accounts/oauth/clientConfig.ts';
import { CURRENT_FILE, LAUNCHER } from '../src/main/updates/installation.ts';
import { licenceTexts, notePackages } from './licences.ts';
import { packedClientsFrom } from './packedClients.ts';
import { buildPage } from './pageBuild.ts';
import { root } from './steps.ts';

/** These carry machine code of their own and are loaded from `node_modules`. */
const NATIVE_PACKAGES = ['better-sqlite3-multiple-ciphers', '@napi-rs/keyring'];
const MODEL_RUNTIME = 'onnxruntime-node';
const MODEL_RUNTIME_CODE = join('bin', 'napi-v6', process.platform, process.arch);

/** How a program for Node.js is bundled. */
export const NODE_PROGRAM: BuildOptions = {
  absWorkingDir: root,
  bundle: true,
  logLevel: 'warning',
  platform: 'node',
  format: 'esm',
  target: 'node24',
  external: [...NATIVE_PACKAGES, MODEL_RUNTIME],
  // Bundled CommonJS packages ask for Node.js modules through `require`, which an ES module lacks.
  banner: {
    js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
  },
};

interface Manifest {
  name: string;
  productName: string;
  version: string;
  tavrenBuild: object;
}

const readManifest = () => JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as Manifest;
/** The letters that nearly every line is made of come with the styles, so that no text is laid out twice. */
const ownFont: Plugin = {
  name: 'own font',
  setup({ onLoad }) {
    onLoad({ filter: /inter-latin-wght-normal\.woff2$/ }, ({ path }) => ({
      contents: readFileSync(path),
      loader: 'dataurl',
    }));
  },
};

const OS_SUFFIX: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

/** Where the packaged program lies, without what picks its version. */
export const packagedVersion = () => join(root, 'packaged', readManifest().version);

export async function buildApplication({ isPackaged }: { isPackaged: boolean }): Promise<{ main: string }> {
  const packaged = packagedVersion();
  // Before anything is replaced: a build with half an application signs nobody in.
  const clients = isPackaged ? packedClientsFrom(process.env) : undefined;
  const app = isPackaged ? join(packaged, 'app') : join(root, 'dist');
  // A running application reads its files from `dist/`, so they are replaced one by one.
  if (isPackaged) rmSync(join(root, 'packaged'), { recursive: true, force: true });
  const packages = new Set<string>();
  const plugins = isPackaged ? [notePackages(packages)] : [];
  const shared: BuildOptions = {
    plugins,
    absWorkingDir: root,
    bundle: true,
    logLevel: 'warning',
    minify: true,
    legalComments: 'none',
    define: { TAVREN_PACKAGED: String(isPackaged), 'process.env.NODE_ENV': '"production"' },
  };
  const program = { ...NODE_PROGRAM, ...shared };
  const engine = isPackaged ? join(packaged, 'resources', 'engine') : join(root, 'engine', 'target', 'release');
  await Promise.all([
    build({
      ...program,
      entryPoints: ['src/main/main.ts', ...(isPackaged ? ['src/main/updates/updateThread.ts'] : [])],
      entryNames: '[name]',
      outdir: join(app, 'main'),
      splitting: true,
    }),
    // By itself: what it shared with the main program would be one more file to read at the start.
    build({ ...program, entryPoints: ['src/main/embedding/inferenceProgram.ts'], outdir: join(app, 'main') }),
    build({
      ...shared,
      // Both run beside a page.
      entryPoints: { bridge: 'bridge/entry.ts', print: 'src/main/print/printPage.ts' },
      outdir: join(app, 'main'),
      format: 'iife',
    }),
    buildPage(
      {
        ...shared,
        jsx: 'automatic',
        target: 'chrome120',
        loader: { '.woff2': 'file', '.svg': 'file' },
        plugins: [ownFont, ...plugins],
      },
      join(app, 'renderer'),
    ),
    buildEngine(program, engine, isPackaged),
  ]);
  for (const file of ['index.html', 'icon.svg']) cpSync(join(root, 'src', 'ui', file), join(app, 'renderer', file));
  if (isPackaged) shipRuntime(app, packages);
  if (clients) writeFileSync(join(packaged, 'resources', PACKED_CLIENTS_FILE), `${JSON.stringify(clients, null, 2)}\n`);
  return { main: join(app, 'main', 'main.js') };
}

/** The engine is started as a program of its own: a launcher beside its bundle picks the right Node.js. */
async function buildEngine(program: BuildOptions, folder: string, isPackaged: boolean): Promise<void> {
  await build({
    ...program,
    entryPoints: { engine: 'engine/main.ts' },
    outdir: folder,
    outExtension: { '.js': '.mjs' },
  });
  const name = isPackaged ? `tavren-mail-engined-${OS_SUFFIX[process.platform] ?? 'linux'}` : 'tavren-mail-engined';
  const launcher = join(folder, name);
  const node = isPackaged ? '../../node' : '../../../node_modules/node/bin/node';
  // Its parsing threads make much short-lived data: small nurseries and few arenas keep it from piling up unused.
  const thrift = { environment: 'MALLOC_ARENA_MAX=2', options: '--max-semi-space-size=2 --max-old-space-size=512' };
  writeFileSync(
    launcher,
    `#!/bin/sh
here=$(dirname "$0")
${thrift.environment} exec "$here/${node}" ${thrift.options} "$here/engine.mjs" "$@"
`,
  );
  chmodSync(launcher, 0o755);
}

function shipRuntime(app: string, bundled: ReadonlySet<string>): void {
  const packaged = dirname(app);
  cpSync(join(root, 'node_modules', 'node', 'bin', 'node'), join(packaged, 'node'));
  const copied = copyNativePackages(join(packaged, 'node_modules'));
  const texts = licenceTexts([...bundled, ...copied, join(root, 'node_modules', 'node')]);
  writeFileSync(join(packaged, 'LICENSES.txt'), texts);
  cpSync(join(root, 'resources'), join(packaged, 'resources'), { recursive: true });
  const { name, productName, version, tavrenBuild } = readManifest();
  writeFileSync(
    join(app, 'package.json'),
    `${JSON.stringify({ name, productName, version, type: 'module', tavrenBuild }, null, 2)}\n`,
  );
  writeFileSync(join(packaged, LAUNCHER), PACKAGED_LAUNCHER, { mode: 0o755 });
  writeFileSync(join(packaged, '..', CURRENT_FILE), `${version}\n`);
  writeFileSync(join(packaged, '..', LAUNCHER), VERSION_LAUNCHER, { mode: 0o755 });
}

/** What users start, also through a link or a shell. No update replaces it. */
const VERSION_LAUNCHER = `#!/bin/sh
self="$0"
while
  case "$self" in */*) here="\${self%/*}" ;; *) here=. ;; esac
  [ -L "$self" ]
do
  link=$(PATH=/usr/bin:/bin readlink "$self")
  case "$link" in /*) self="$link" ;; *) self="$here/$link" ;; esac
done
read -r version < "$here/${CURRENT_FILE}" || exit 1
exec "$here/$version/${LAUNCHER}" "$@"
`;

/** Decides what Node.js and the packages would obey before the program's own launch policy has judged it. */
const PACKAGED_LAUNCHER = `#!/bin/sh
# Empty, it does nothing. The program itself refuses to start with it, where everybody sees why.
[ "\${NODE_OPTIONS+set}" ] && export NODE_OPTIONS=
# Each names a file from which foreign code would be loaded.
unset OPENSSL_CONF NODE_COMPILE_CACHE NAPI_RS_NATIVE_LIBRARY_PATH
# The program runs the system's own programs. What the user opens from it still finds the user's.
export TAVREN_USER_PATH="$PATH"
export PATH=/usr/local/bin:/usr/bin:/bin:/snap/bin
here=$(dirname "$0")
exec "$here/node" "$here/app/main/main.js" "$@"
`;

/**
 * What is loaded of the packages with machine code. They bring it for every platform, with its sources and with packages that
 * only their installation needs.
 */
const NATIVE_PARTS: Record<string, string[]> = {
  'better-sqlite3-multiple-ciphers': [
    'lib',
    `prebuilds/${process.platform}-${process.arch}.node`,
    // Where none was brought, the installation has made it.
    'build/Release/better_sqlite3.node',
  ],
  '@napi-rs/keyring': ['index.js'],
  'onnxruntime-common': ['dist/cjs'],
  [MODEL_RUNTIME]: ['dist', MODEL_RUNTIME_CODE],
};

/** Answers where the packages lie whose parts were copied. */
function copyNativePackages(target: string): string[] {
  const source = join(root, 'node_modules');
  // The keychain's machine code is a package of its own for each platform.
  const keychains = globSync('@napi-rs/keyring-*', { cwd: source });
  // There is no model for some computers. They search by words.
  const hasModel = existsSync(join(source, MODEL_RUNTIME, MODEL_RUNTIME_CODE));
  const names = Object.keys(NATIVE_PARTS).filter((name) => hasModel || !name.startsWith('onnxruntime'));
  for (const name of [...names, ...keychains]) {
    const parts = NATIVE_PARTS[name];
    for (const part of parts ? ['package.json', ...parts] : ['']) {
      const from = join(source, name, part);
      if (existsSync(from)) cpSync(from, join(target, name, part), { recursive: true });
    }
  }
  return [...names, ...keychains].map((name) => join(source, name));
}

if (import.meta.main) {
  const { main } = await buildApplication({ isPackaged: process.argv.includes('--packaged') });
  console.log(`built ${main}`);
}
