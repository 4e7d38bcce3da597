/**
 * `npm run check`: what can be told within a minute, so without the tests that start servers. `npm run check -- NAME` runs all
 * tests of what bears that name.
 */
import { checks } from './checks.ts';
import { program, runSteps } from './steps.ts';
import { unitTestsNamed } from './unitTests.ts';

const name = process.argv.slice(2).join(' ');
if (!name) {
  runSteps([...checks, { name: 'unit tests', run: program('vitest', 'run', '--project', 'unit') }]);
}
const files = unitTestsNamed(name);
if (files.length === 0) {
  console.error(`No test lies in a file or folder that bears the name "${name}".`);
  process.exit(1);
}
// In this order, because one wants to try what is not finished yet.
runSteps([{ name: 'tests', run: program('vitest', 'run', ...files) }, ...checks]);
