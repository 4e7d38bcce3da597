/** Start-up and the bridge, on the built application beside the browser's bare window. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { IPC } from '../../bridge/channels.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { buildHost, PAINTED, startTimes } from './starts.ts';

const REST_MS = 5000;
export async function benchWindow(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-mail-bench-'));
  try {
    const userData = join(folder, 'profile');
    // The entries are awaited in turn, so `measureBridge` begins after the repeated starts are
    // over and opens the profile they have used.
    return [
      figure('start until the page is painted, times a bare window', await startTimes(userData, host, PAINTED), 'x', 2),
      ...(await measureBridge(folder, host)),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function measureBridge(folder: string, host: string): Promise<Figure[]> {
  const application = await Application.open({ userData: join(folder, 'profile') }, host);
  try {
    await application.ready();
    await sleep(REST_MS);
    // Read after five seconds of rest and before the calls below, whose answers would otherwise
    // count as memory at rest.
    const memory = (await application.act({ do: 'memory' })) as number;
    // The clock runs inside the page, so the way from this process to the page is not part of any
    // time. Each call waits for the one before.
    const calls = await application.evaluate<number[]>(`(async () => {
      const times = [];
      for (let call = 0; call < 1000; call++) {
        const started = performance.now();
        await tavren.getActiveView('acc:nobody@home.example', 'classic');
        times.push(performance.now() - started);
      }
      return times;
    })()`);
    // Has to follow the thousand small calls, because it changes what this same channel answers.
    await application.act({ do: 'answerAlike', channel: IPC.getActiveView, characters: 10_000_000 });
    // A single call, which counts only if all 10,000,000 characters have arrived; a shortened
    // answer fails instead of looking quick.
    const large = await application.evaluate<number>(`(async () => {
      const started = performance.now();
      const answer = await tavren.getActiveView('acc:nobody@home.example', 'classic');
      if (answer.length !== 10_000_000) throw new Error('the answer is not whole');
      return performance.now() - started;
    })()`);
    // The clock gives milliseconds and the memory comes in bytes: 450 ms becomes 0.45 s, and
    // 118,000,000 becomes 118 MB.
    return [
      figure('an answered call across the bridge, median of 1,000', percentile(calls, 0.5), 'ms', 1.5),
      figure('a 10 MB answer', large / 1000, 's', 0.7),
      figure('main process at rest', memory / 1e6, 'MB', 120),
    ];
  } finally {
    await application.quit();
  }
}
