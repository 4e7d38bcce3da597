/** How long the settings take to open, and to show another section, in a window with three full mailboxes. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startSampleMailboxes } from '../sampleMailboxes.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, type Figure } from './figure.ts';

const ROUNDS = 8;

export async function benchSettings(): Promise<Figure[]> {
  const [serverFolder, userData] = ['server', 'profile'].map((name) =>
    mkdtempSync(join(tmpdir(), `tavren-mail-settings-${name}-`)),
  );
  const [{ server, accounts }] = await Promise.all([
    startSampleMailboxes(serverFolder!),
    buildApplication({ isPackaged: false }),
  ]);
  const application = await Application.open({ userData: userData! });
  try {
    await application.ready();
    for (const account of accounts) await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)})`);
    await application.settled();
    const page = new BenchedWindow(application);
    await page.prepare();
    const openings: number[] = [];
    const changes: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      openings.push(await page.time('keydown', 'settings', () => application.press('Ctrl+,'), 'Appearance'));
      const sections = await application.evaluate<string[]>(
        `[...document.querySelectorAll('.tavren-settings [role=tab]')].map((tab) => tab.textContent)`,
      );
      for (const section of sections.slice(1)) {
        changes.push(await page.time('keydown', 'settings', () => application.press('ArrowDown'), section));
      }
      await application.press('Escape');
    }
    return [
      figure('settings open, from the key press to the painted section', percentile(openings, 0.95), 'ms', 50),
      figure('another section of the settings', percentile(changes, 0.95), 'ms', 50),
    ];
  } finally {
    await application.quit();
    await server.remove();
    rmSync(userData!, { recursive: true, force: true });
  }
}
