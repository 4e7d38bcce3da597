import { globSync, readFileSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import { root } from './steps.ts';

export const UNIT_TESTS = '{bridge,engine,src,tools}/**/*.test.{ts,tsx}';

const unitTests = () => globSync(UNIT_TESTS, { cwd: root }).map((path) => path.replaceAll('\\', '/'));

/** Those whose file or folder bears the name. */
export const unitTestsNamed = (name: string): string[] =>
  unitTests().filter((path) => path.toLowerCase().includes(name.toLowerCase()));

/** What tests start beside the program, and then wait for. */
const SERVERS: ReadonlySet<string> = new Set([
  'tools/calendarServers.ts',
  'tools/engineProcess.ts',
  'tools/gmail/gmailServer.ts',
  'tools/mailServer.ts',
  'tools/providers/providers.ts',
  'tools/screen.ts',
]);
const IMPORT = /^(?:import|export) (?!type )[^'"]*?from '(\.[^']+)'/gm;

/** Those that wait for servers, which takes them most of the time of all. */
export function testsWithServers(): string[] {
  const known = new Map<string, boolean>();
  const startsServers = (path: string): boolean => {
    if (SERVERS.has(path)) return true;
    const answer = known.get(path);
    if (answer !== undefined) return answer;
    // Also for a file that imports itself on a long way round.
    known.set(path, false);
    const imports = [...readFileSync(join(root, path), 'utf8').matchAll(IMPORT)].map(([, target]) =>
      normalize(join(dirname(path), target!)).replaceAll('\\', '/'),
    );
    const found = imports.some((target) => /^(?:tools|test)\//.test(target) && startsServers(target));
    known.set(path, found);
    return found;
  };
  return unitTests().filter(startsServers);
}
