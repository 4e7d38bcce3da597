/** `npm run check`: what can be told within seconds. */
import { checks } from './checks.ts';
import { program, runSteps } from './steps.ts';

runSteps([...checks, { name: 'unit tests', run: program('vitest', 'run', '--project', 'unit', '--reporter=dot') }]);
