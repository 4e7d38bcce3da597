/**
 * Plays the user's browser as the program finds it: an `xdg-open` that is first on the PATH. It follows a page to where
 * its redirects end, as one does who says yes everywhere. What the identity provider is told decides who signs in.
 */
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** `follow`: to the end. `twice`: opens the page in two tabs. `ignore`: opens it and leaves it so. `fail`: does not open. */
export type BrowserConduct = 'follow' | 'twice' | 'ignore' | 'fail';

export interface Visit {
  address: string;
  /** Of the page that it ended on; nothing while it is under way or left so. */
  endedOn?: string;
  status?: number;
  text?: string;
  error?: string;
}

export interface Browser {
  /** Goes before the others on the PATH. */
  folder: string;
  conduct(conduct: BrowserConduct): void;
  /** Every address that it was given, in order, then each page that it ended on. */
  visits(): Visit[];
}

export function createBrowser(folder: string): Browser {
  const conductFile = join(folder, 'conduct');
  const visitsFile = join(folder, 'visits');
  const run = `'${process.execPath}' '${import.meta.filename}' '${folder}' "$1"`;
  // Like the real one it returns once the browser runs, not once the page is read.
  const script = `#!/bin/sh
case $(cat '${conductFile}') in
  fail) exit 3 ;;
  twice) ${run} & ${run} & ;;
  *) ${run} & ;;
esac >/dev/null 2>&1
`;
  writeFileSync(join(folder, 'xdg-open'), script, { mode: 0o755 });
  writeFileSync(conductFile, 'follow');
  return {
    folder,
    conduct: (conduct) => writeFileSync(conductFile, conduct),
    visits() {
      if (!existsSync(visitsFile)) return [];
      const lines = readFileSync(visitsFile, 'utf8').trimEnd().split('\n');
      return lines.map((line) => JSON.parse(line) as Visit);
    },
  };
}

/** Follows redirects and keeps cookies. */
async function browse(address: URL, cookies = new Map<string, string>()): Promise<Omit<Visit, 'address'>> {
  const cookie = [...cookies].map((pair) => pair.join('=')).join('; ');
  const response = await fetch(address, { redirect: 'manual', headers: { cookie } });
  for (const line of response.headers.getSetCookie()) {
    const [, name, value] = /^([^=]+)=([^;]*)/.exec(line)!;
    cookies.set(name!, value!);
  }
  const next = response.headers.get('location');
  if (next) return browse(new URL(next, address), cookies);
  return { endedOn: address.href, status: response.status, text: await response.text() };
}

if (import.meta.main) {
  const [, , folder, address] = process.argv as [string, string, string, string];
  const note = (visit: Visit) => appendFileSync(join(folder, 'visits'), `${JSON.stringify(visit)}\n`);
  note({ address });
  if (readFileSync(join(folder, 'conduct'), 'utf8') !== 'ignore') {
    const end = await browse(new URL(address)).catch((error: Error) => ({
      error: `${error.message} ${error.cause instanceof Error ? error.cause.message : ''}`,
    }));
    note({ address, ...end });
  }
}
