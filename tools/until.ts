/**
 * Waits until something is so. Whoever waits in vain learns for what. A busy computer needs many times as long as an idle
 * one, so only a limit that is part of what is tested is given by the test.
 */
import { setTimeout as sleep } from 'node:timers/promises';

export async function until(what: string, isSo: () => unknown, withinMs = 90_000): Promise<void> {
  for (const deadline = Date.now() + withinMs; !(await isSo()); await sleep(10)) {
    if (Date.now() > deadline) throw new Error(`waited in vain until ${what}`);
  }
}
