/** Runs the steps of a command one after another and says which failed. */
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

export const root = join(import.meta.dirname, '..');

export interface Step {
  name: string;
  run(): boolean;
}

/** A program of the installed packages, run with the application's own Node.js. */
export function program(name: string, ...args: string[]): () => boolean {
  const file = join(root, 'node_modules', '.bin', process.platform === 'win32' ? `${name}.cmd` : name);
  // Some write colours into files too.
  const env = process.stdout.isTTY ? process.env : { ...process.env, NO_COLOR: '1' };
  return () =>
    spawnSync(file, args, { cwd: root, env, stdio: 'inherit', shell: process.platform === 'win32' }).status === 0;
}

export function runSteps(steps: Step[]): never {
  for (const { name, run } of steps) {
    const started = performance.now();
    if (!run()) {
      console.error(`\n✗ ${name}`);
      process.exit(1);
    }
    console.log(`✓ ${name} (${((performance.now() - started) / 1000).toFixed(1)} s)`);
  }
  process.exit(0);
}
