/** The checks that need no running program. */
import { forbiddenImports } from './imports.ts';
import { program, root, type Step } from './steps.ts';

export const checks: Step[] = [
  {
    name: 'imports',
    run() {
      const faults = forbiddenImports(root);
      for (const fault of faults) console.error(fault);
      return faults.length === 0;
    },
  },
  { name: 'types', run: program('tsc', '-p', '.') },
  { name: 'lint', run: program('oxlint', '--quiet') },
  // Last, because it alone can wait until the work is done.
  { name: 'format', run: program('oxfmt', '--check') },
];
