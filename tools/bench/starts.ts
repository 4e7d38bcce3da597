/** How long the built application takes to show something in a window that is really drawn, beside the browser's bare one. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { findBrowser, isProgram, startBrowser } from '../../src/runtime/chromium/browser.ts';
import { Application } from '../application.ts';
import { NODE_PROGRAM } from '../build.ts';
import { startScreen } from '../screen.ts';
import { root } from '../steps.ts';
import { percentile } from './figure.ts';

const STARTS = 5;
/** When the page was first painted, on the clock that all processes share. */
export const PAINTED = `(() => {
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return paint && performance.timeOrigin + paint.startTime;
})()`;

export const LIST = '[aria-label="Message list"] [role=listbox]';
/** When the first row was drawn, on the clock that all processes share. */
export const ROWS_PAINTED = `(globalThis.rowsPainted ??= new Promise((done) => {
  const look = () => {
    if (!document.querySelector('${LIST} [role=option]')) return requestAnimationFrame(look);
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => done(performance.timeOrigin + performance.now());
    port2.postMessage(0);
  };
  requestAnimationFrame(look);
}))`;

const now = () => performance.timeOrigin + performance.now();

/** The application as one file, as users start it. */
export async function buildHost(): Promise<string> {
  const host = join(root, 'dist', 'bench', 'host.js');
  await build({
    ...NODE_PROGRAM,
    entryPoints: { host: 'tools/applicationHost.ts' },
    outdir: dirname(host),
    splitting: true,
    minify: true,
  });
  return host;
}

/**
 * How many times as long as a bare window the application takes until the expression gives a time. The two take turns, so
 * that both meet the same machine.
 */
export async function startTimes(userData: string, host: string, shownAt: string): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-mail-bare-'));
  const screen = await startScreen();
  process.env['DISPLAY'] = screen.display;
  const bare: number[] = [];
  const starts: number[] = [];
  // The first of each is the cold one.
  for (let start = 0; start <= STARTS; start++) {
    bare.push(await paintBareWindow(folder));
    starts.push(await paintApplication({ userData }, host, shownAt));
  }
  delete process.env['DISPLAY'];
  screen.stop();
  rmSync(folder, { recursive: true, force: true });
  const median = (values: number[]) => percentile(values.slice(1), 0.5);
  return median(starts) / median(bare);
}

async function paintBareWindow(folder: string): Promise<number> {
  const page = join(folder, 'bare.html');
  writeFileSync(page, '<!doctype html><title>Bare</title><p>Bare window</p>');
  const { href } = pathToFileURL(page);
  const started = now();
  const place = { platform: process.platform, env: process.env, isPackaged: false, exists: isProgram };
  const browser = await startBrowser({
    program: findBrowser(place),
    profileFolder: join(folder, 'bare'),
    isHeadless: false,
    windowClass: 'bare',
    developmentOrigin: undefined,
    firstWindow: { url: href, bounds: { x: 0, y: 0, width: 1280, height: 800 } },
  });
  const { connection } = browser;
  try {
    for (; ; await sleep(5)) {
      const { targetInfos } = await connection.browser.send('Target.getTargets');
      const targetId = (targetInfos as { targetId: string; url: string }[]).find(({ url }) => url === href)?.targetId;
      if (!targetId) continue;
      const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
      const { result } = await connection.session(sessionId).send('Runtime.evaluate', { expression: PAINTED });
      if (result.value) return result.value - started;
    }
  } finally {
    await browser.end();
  }
}

/** How long a start takes until the expression gives a time. It needs a screen. */
export async function paintApplication(
  start: Parameters<typeof Application.open>[0],
  host: string,
  shownAt: string,
): Promise<number> {
  const started = now();
  const application = await Application.open({ isVisible: true, ...start }, host);
  try {
    return (await application.until<number>(shownAt)) - started;
  } finally {
    await application.quit();
  }
}
