/** Erasing 100,000 conversations in the real window: how long it takes, and whether anybody has to wait meanwhile. */
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { figure, type Figure } from './figure.ts';
import { createMailboxProfile } from './mailboxProfile.ts';
import { buildHost } from './starts.ts';

/** Asks the main process for something small again and again, and notes the longest wait. */
const ASK_ALL_THE_TIME = `globalThis.longestWait = 0;
  (async () => {
    while (!globalThis.erased) {
      const asked = performance.now();
      await tavren.getActiveView('all', 'classic');
      await new Promise((done) => requestAnimationFrame(done));
      longestWait = Math.max(longestWait, performance.now() - asked);
    }
  })(); 0`;

export async function benchErase(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const profile = await createMailboxProfile(host);
  const application = await Application.open({ userData: profile.userData }, host);
  try {
    await application.ready();
    await application.until(`!!document.querySelector('[role=option]')`);
    await application.settled();
    // The call cannot be awaited, because its promise waits for a dialog that is answered further
    // down. Its answer is left in a global instead, and the 0 lets evaluate return at once.
    await application.evaluate(
      `tavren.settings.eraseLocalMailData().then((answer) => (globalThis.erased = answer)); 0`,
    );
    await application.untilAsked(/Erase all mail data/);
    // Begins while the dialog is still open, so the very first moments of the erase are watched
    // too. The global with the answer ends the loop.
    await application.evaluate(ASK_ALL_THE_TIME);
    // The clock starts with the button, so the wait for the dialog is not counted.
    const started = performance.now();
    await application.act({ do: 'answerDialog', button: 'Erase' });
    // A failed erase sets the global as well, and is told apart below by ok.
    const { ok, error } = await application.until<{ ok: boolean; error?: string }>('globalThis.erased');
    const tookMs = performance.now() - started;
    if (!ok) throw new Error(error);
    const waitMs = await application.evaluate<number>('longestWait');
    return [
      figure('erase of 100,000 conversations, until the engine runs again', tookMs / 1000, 's', 5),
      figure('erase of 100,000 conversations: longest wait of the window', waitMs, 'ms', 50),
    ];
  } finally {
    // The profile folder can go once the application no longer uses it.
    await application.quit();
    await profile.remove();
  }
}
