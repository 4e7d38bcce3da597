/** The licence texts of all that a package of the program contains: each wants to go where the code goes. */
import { globSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'esbuild';

const TEXTS = /^(licen[cs]e|notice|copying|copyright|third-?party)/i;

interface Manifest {
  name: string;
  version: string;
  license?: string;
  author?: string | { name: string };
}

/** Notes the folder of every package that goes into a bundle. */
export function notePackages(folders: Set<string>): Plugin {
  return {
    name: 'packages in use',
    setup({ initialOptions, onEnd }) {
      initialOptions.metafile = true;
      onEnd(({ metafile }) => {
        for (const path of Object.keys(metafile?.inputs ?? {})) {
          const [folder] = /^.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(path) ?? [];
          if (folder) folders.add(join(initialOptions.absWorkingDir ?? '', folder));
        }
      });
    },
  };
}

/** What a native package was compiled from tells whose it is in its own comments alone. */
function notesInSources(folder: string): string[] {
  const sources = globSync('deps/**/*.c', { cwd: folder }).map((path) => readFileSync(join(folder, path), 'utf8'));
  const comments = sources.flatMap((source) => source.match(/\/\*[^]*?\*\//g) ?? []);
  return [...new Set(comments.filter((comment) => /copyright.*\d{4}/i.test(comment)))];
}

/** Throws for a package whose terms nobody can read: somebody has to look them up. */
export function licenceTexts(folders: Iterable<string>): string {
  const texts = [...folders].map((folder) => {
    const { name, version, license, author } = JSON.parse(
      readFileSync(join(folder, 'package.json'), 'utf8'),
    ) as Manifest;
    const files = readdirSync(folder, { withFileTypes: true }).filter((one) => one.isFile() && TEXTS.test(one.name));
    const own = files.map((file) => readFileSync(join(folder, file.name), 'utf8').trim());
    const usual = USUAL_TERMS[license ?? ''];
    const holder = HOLDERS[name] ?? (typeof author === 'string' ? author : author?.name);
    if (own.length === 0 && usual) own.push(`Copyright ${holder ?? `the authors of ${name}`}\n\n${usual}`);
    if (own.length === 0) throw new Error(`${name} comes without the text of its licence (${license})`);
    return `${name} ${version}\n${'='.repeat(60)}\n\n${[...own, ...notesInSources(folder)].join('\n\n')}\n`;
  });
  return texts.sort().join('\n\n');
}

/** Where the author that a package names isn't whose it is. */
const HOLDERS: Record<string, string | undefined> = {
  'onnxruntime-common': 'Microsoft Corporation',
  'onnxruntime-node': 'Microsoft Corporation',
};

/** For packages that name their licence and leave out its text. */
const USUAL_TERMS: Record<string, string | undefined> = {
  MIT: `Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated documentation files (the "Software"), to deal in the Software without restriction, including without limitation the rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`,
  ISC: `Permission to use, copy, modify, and/or distribute this software for any purpose with or without fee is hereby granted, provided that the above copyright notice and this permission notice appear in all copies.

THE SOFTWARE IS PROVIDED "AS IS" AND THE AUTHOR DISCLAIMS ALL WARRANTIES WITH REGARD TO THIS SOFTWARE INCLUDING ALL IMPLIED WARRANTIES OF MERCHANTABILITY AND FITNESS. IN NO EVENT SHALL THE AUTHOR BE LIABLE FOR ANY SPECIAL, DIRECT, INDIRECT, OR CONSEQUENTIAL DAMAGES OR ANY DAMAGES WHATSOEVER RESULTING FROM LOSS OF USE, DATA OR PROFITS, WHETHER IN AN ACTION OF CONTRACT, NEGLIGENCE OR OTHER TORTIOUS ACTION, ARISING OUT OF OR IN CONNECTION WITH THE USE OR PERFORMANCE OF THIS SOFTWARE.`,
};
