/**
 * Bundles the page. One from a file may load no modules, so its code is classic scripts: one with all that the first
 * picture needs, and one for every `import()` in it, which it loads afterwards.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build, type BuildOptions, type Metafile, type Plugin } from 'esbuild';

const LATER = 'later.js';
/** Makes one function of a script, in the form that a browser compiles whole and beside the page's own thread. */
const WHOLE = { banner: '(function(){"use strict";', footer: '})();' };
/** Stands for `import()`. */
const LOAD = `const tavrenLoad = (part) =>
  (tavrenLoad.script ??= new Promise((done, fail) => {
    const script = document.createElement('script');
    script.src = '${LATER}';
    script.onload = done;
    script.onerror = () => {
      tavrenLoad.script = undefined;
      script.remove();
      fail(new Error('A part of the program could not be read. Please start it again.'));
    };
    document.head.append(script);
  })).then(() => globalThis.tavrenLater[part]);`;
/** The same within that script, where all parts are there already. */
const TAKE = 'const tavrenLoad = async (part) => globalThis.tavrenLater[part];';

export async function buildPage(options: BuildOptions, folder: string): Promise<void> {
  const { outputFiles, metafile } = await build({
    ...options,
    entryPoints: { page: 'src/ui/main.tsx', early: 'src/ui/early.ts' },
    outdir: folder,
    format: 'esm',
    splitting: true,
    chunkNames: '[name]-[hash]',
    write: false,
    metafile: true,
  });
  const files = new Map(outputFiles.map(({ path, contents }) => [basename(path), contents]));
  const modules = modulesOf(metafile);
  const first = withImports('page.js', modules);
  const parts = [...new Set([...modules.values()].flatMap(({ parts: named }) => named))];
  const rest = [...new Set(parts.flatMap((part) => withImports(part, modules)))].filter(
    (name) => !first.includes(name),
  );
  const shared = first.filter((name) => rest.some((one) => modules.get(one)?.imports.includes(name)));

  const scripts: [name: string, code: string, given: string[]][] = [
    ['page.js', `import './page.js'; ${collected('tavrenPage', shared)}`, []],
    [LATER, collected('tavrenLater', parts), shared],
  ];
  const classic = await Promise.all(
    scripts.map(async ([name, contents, given]) => {
      const script = await build({
        ...options,
        stdin: { contents, resolveDir: folder },
        outdir: folder,
        format: 'esm',
        write: false,
        plugins: [fromMemory(files, given)],
      });
      const code = script.outputFiles[0]!.text.replaceAll(/\bimport\(("\.\/[^"]+")\)/g, 'tavrenLoad($1)');
      return [name, `${WHOLE.banner}${name === LATER ? TAKE : LOAD}${code}${WHOLE.footer}`] as const;
    }),
  );

  mkdirSync(folder, { recursive: true });
  for (const [name, contents] of files) if (!modules.has(name)) writeFileSync(join(folder, name), contents);
  const early = `${WHOLE.banner}${Buffer.from(files.get('early.js')!).toString()}${WHOLE.footer}`;
  for (const [name, code] of [...classic, ['early.js', early] as const]) writeFileSync(join(folder, name), code);
}

interface Module {
  imports: string[];
  /** What it loads when it is needed. */
  parts: string[];
}

function modulesOf({ outputs }: Metafile): Map<string, Module> {
  const scripts = Object.entries(outputs).filter(([path]) => path.endsWith('.js'));
  return new Map(
    scripts.map(([path, { imports }]) => {
      const named = (kind: string) => imports.filter((one) => one.kind === kind).map((one) => basename(one.path));
      return [basename(path), { imports: named('import-statement'), parts: named('dynamic-import') }];
    }),
  );
}

function withImports(name: string, modules: Map<string, Module>, found: string[] = []): string[] {
  if (found.includes(name)) return found;
  found.push(name);
  for (const imported of modules.get(name)?.imports ?? []) withImports(imported, modules, found);
  return found;
}

/** Code that leaves the modules, by name, in a global object. */
function collected(place: string, names: string[]): string {
  const imports = names.map((name, number) => `import * as module${number} from './${name}';`).join('');
  return `${imports} globalThis.${place} = { ${names.map((name, number) => `'./${name}': module${number}`).join()} };`;
}

/** Finds modules among the files of the first pass; those that are given, the page has left in its global object. */
function fromMemory(files: Map<string, Uint8Array>, given: string[]): Plugin {
  return {
    name: 'from memory',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^\.\// }, ({ path, kind }) => {
        if (kind === 'dynamic-import') return { path, external: true };
        return { path: basename(path), namespace: given.includes(basename(path)) ? 'given' : 'memory' };
      });
      onLoad({ filter: /./, namespace: 'memory' }, ({ path }) => ({ contents: files.get(path)!, loader: 'js' }));
      onLoad({ filter: /./, namespace: 'given' }, ({ path }) => ({
        contents: `module.exports = globalThis.tavrenPage[${JSON.stringify(`./${path}`)}]`,
        loader: 'js',
      }));
    },
  };
}
