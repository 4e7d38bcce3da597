/** `npm test`: everything that must hold before a change is shared. */
import { checks } from './checks.ts';
import { program, runSteps } from './steps.ts';

runSteps([...checks, { name: 'tests and journeys', run: program('vitest', 'run') }]);
