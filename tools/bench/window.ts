/** Start-up and the bridge, on the built application beside the browser's bare window. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { IPC } from '../../bridge/channels.ts';
import { findBrowser, isProgram, startBrowser } from '../../src/runtime/chromium/browser.ts';
import { Application } from '../application.ts';
import { buildApplication, NODE_PROGRAM } from '../build.ts';
import { root } from '../steps.ts';
import { figure, percentile, type Figure } from './figure.ts';

const STARTS = 5;
const REST_MS = 5000;
/** When the page was first painted, on the clock that all processes share. */
const PAINTED = `(() => {
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return paint && performance.timeOrigin + paint.startTime;
})()`;

const now = () => performance.timeOrigin + performance.now();

export async function benchWindow(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = join(root, 'dist', 'bench', 'host.js');
  await build({
    ...NODE_PROGRAM,
    entryPoints: { host: 'tools/applicationHost.ts' },
    outdir: dirname(host),
    splitting: true,
    minify: true,
  });
  const folder = mkdtempSync(join(tmpdir(), 'tavren-mail-bench-'));
  try {
    const bare: number[] = [];
    const starts: number[] = [];
    // The first of each is the cold one.
    for (let start = 0; start <= STARTS; start++) {
      bare.push(await paintBareWindow(folder));
      starts.push(await paintApplication(folder, host));
    }
    const median = (values: number[]) => percentile(values.slice(1), 0.5);
    return [
      figure('start until the page is painted', median(starts) / 1000, 's', median(bare) / 1000 + 0.5),
      ...(await measureBridge(folder, host)),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function paintBareWindow(folder: string): Promise<number> {
  const page = join(folder, 'bare.html');
  writeFileSync(page, '<!doctype html><title>Bare</title><p>Bare window</p>');
  const started = now();
  const place = { platform: process.platform, env: process.env, isPackaged: false, exists: isProgram };
  const browser = await startBrowser({
    program: findBrowser(place),
    profileFolder: join(folder, 'bare'),
    isHeadless: true,
    windowClass: 'bare',
    developmentOrigin: undefined,
    firstWindow: [],
  });
  const { connection } = browser;
  const { targetId } = await connection.browser.send('Target.createTarget', { url: pathToFileURL(page).href });
  const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
  try {
    for (;;) {
      const { result } = await connection.session(sessionId).send('Runtime.evaluate', { expression: PAINTED });
      if (result.value) return result.value - started;
      await sleep(5);
    }
  } finally {
    await browser.end();
  }
}

async function paintApplication(folder: string, host: string): Promise<number> {
  const started = now();
  const application = await Application.open({ userData: join(folder, 'profile') }, host);
  try {
    return (await application.until<number>(PAINTED)) - started;
  } finally {
    await application.quit();
  }
}

async function measureBridge(folder: string, host: string): Promise<Figure[]> {
  const application = await Application.open({ userData: join(folder, 'profile') }, host);
  try {
    await application.ready();
    await sleep(REST_MS);
    const memory = (await application.act({ do: 'memory' })) as number;
    const calls = await application.evaluate<number[]>(`(async () => {
      const times = [];
      for (let call = 0; call < 1000; call++) {
        const started = performance.now();
        await tavren.getActiveView('acc:nobody@home.example', 'classic');
        times.push(performance.now() - started);
      }
      return times;
    })()`);
    await application.act({ do: 'answerAlike', channel: IPC.getActiveView, characters: 10_000_000 });
    const large = await application.evaluate<number>(`(async () => {
      const started = performance.now();
      const answer = await tavren.getActiveView('acc:nobody@home.example', 'classic');
      if (answer.length !== 10_000_000) throw new Error('the answer is not whole');
      return performance.now() - started;
    })()`);
    return [
      figure('an answered call across the bridge, median of 1,000', percentile(calls, 0.5), 'ms', 1.5),
      figure('a 10 MB answer', large / 1000, 's', 0.7),
      figure('main process at rest', memory / 1e6, 'MB', 120),
    ];
  } finally {
    await application.quit();
  }
}
