/** Waits until something is so. Whoever waits in vain learns for what. */
import { setTimeout as sleep } from 'node:timers/promises';

export async function until(what: string, isSo: () => unknown, withinMs = 30_000): Promise<void> {
  for (const deadline = Date.now() + withinMs; !(await isSo()); await sleep(10)) {
    if (Date.now() > deadline) throw new Error(`waited in vain until ${what}`);
  }
}
