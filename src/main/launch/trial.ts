/**
 * A new version proves that it runs before it takes the place of the old one: started with this switch, it opens a window
 * that nobody sees, on a folder that was empty, and ends. It touches nothing of the user's.
 */
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Desktop } from '../../runtime/desktop.ts';

export const TRIAL_SWITCH = '--trial=';
const LONGEST_TRIAL_MS = 90_000;

/** Page, bridge, main process, mail engine and store have all had their part in this answer. */
const PROOF = `document.body.innerText.trim() !== '' && tavren.live.listOfflineOps().then(({ ok }) => ok)`;

/** The profile of a trial; undefined in an ordinary start. Throws for a folder that may be somebody's. */
export function trialProfile(argv: readonly string[]): string | undefined {
  const folder = argv.find((argument) => argument.startsWith(TRIAL_SWITCH))?.slice(TRIAL_SWITCH.length);
  if (folder === undefined) return undefined;
  if (readdirSync(folder).length > 0) throw new Error(`${folder} is not empty`);
  // Whoever wanted the trial may be gone by then, and nobody sees one that hangs.
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  setTimeout(() => process.exit(1), LONGEST_TRIAL_MS).unref();
  // The start clears what an earlier one has left among the temporary files. Those of the running version are its own.
  const temporary = join(folder, 'temp');
  mkdirSync(temporary);
  process.env['TMPDIR'] = temporary;
  process.env['TAVREN_MAIL_DISABLE_AUTO_UPDATE'] = '1';
  return join(folder, 'profile');
}

/** Ends the process: with 0 only after the window has shown that everything works. */
export async function endTrial(desktop: Pick<Desktop, 'quit' | 'windows'>): Promise<void> {
  for (;;) {
    const answer = await desktop
      .windows()[0]
      ?.contents.runScript(PROOF)
      .catch(() => false);
    if (answer === true) return desktop.quit();
    await sleep(100);
  }
}
