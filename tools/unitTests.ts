import { globSync } from 'node:fs';
import { root } from './steps.ts';

export const UNIT_TESTS = '{bridge,engine,src,tools}/**/*.test.{ts,tsx}';

/** Those whose file or folder bears the name. */
export function unitTestsNamed(name: string): string[] {
  const paths = globSync(UNIT_TESTS, { cwd: root }).map((path) => path.replaceAll('\\', '/'));
  return paths.filter((path) => path.toLowerCase().includes(name.toLowerCase()));
}
