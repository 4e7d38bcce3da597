/** Looks for what keeps people out who can't see a page, or have no mouse: with the rules of axe, in the real window. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Application } from './application.ts';

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** Each fault with the place where it is. Letters are left out: their senders wrote them. */
export async function accessibilityFaults(application: Application): Promise<string[]> {
  if (!(await application.evaluate('typeof axe === "object"'))) await application.evaluate(`${AXE};0`);
  // What fades in has no contrast yet. Whatever turns for as long as something is awaited never ends.
  await application.until(`document.getAnimations().every(({ playState, effect }) =>
    playState !== 'running' || effect.getComputedTiming().endTime === Infinity)`);
  return application.evaluate(`axe.run({ iframes: false, resultTypes: ['violations'] }).then(({ violations }) =>
    violations.flatMap(({ id, nodes }) => nodes.map(({ target, html }) => id + ': ' + target + ' ' + html.slice(0, 200))))`);
}
