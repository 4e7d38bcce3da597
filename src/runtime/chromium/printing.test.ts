/*
 * Runs a real browser on a screen of its own and works the system's print dialog with `xdotool`.
 * One long test makes a PDF, cancels a print, prints into a file and cancels a save dialog, then
 * searches all files left in the temporary folder for words from the documents. Display, temporary
 * folder and current folder are set before the desktop is created, and the search comes only after
 * it has quit.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { until } from '../../../tools/until.ts';
import { createChromiumDesktop, type ChromiumDesktop, type ShownDialog } from './chromium.ts';
import { runProgram } from './programs.ts';
import { startScreen, type Screen } from '../../../tools/screen.ts';

const folder = mkdtempSync(join(tmpdir(), 'printing-'));
let screen: Screen;
let desktop: ChromiumDesktop;
/**
 * Settles with the first dialog that the runtime itself shows, which here is the save dialog.
 */
const asked = Promise.withResolvers<ShownDialog>();

beforeAll(async () => {
  screen = await startScreen({ isShort: true });
  process.env['DISPLAY'] = screen.display;
  process.env['TMPDIR'] = folder;
  // The dialog offers to print into a file in the current folder.
  process.chdir(folder);
  desktop = createChromiumDesktop({
    appName: 'Printing Test',
    userDataDir: join(folder, 'data'),
    logsDir: join(folder, 'logs'),
    isPackaged: false,
    bridgeScript: '',
    argv: [],
    keyFile: join(folder, 'key'),
    exitProcess: () => {},
    onDialog: asked.resolve,
  });
  await desktop.whenReady();
});

// The current folder is left before it is removed.
afterAll(async () => {
  await desktop.quit();
  screen.stop();
  process.chdir(tmpdir());
  rmSync(folder, { recursive: true, force: true });
});

/** Waits for the system's print dialog and works it by keyboard. */
async function answerDialog(...keys: string[]) {
  // Holds the window's id once found; an empty search result is falsy, so the wait goes on.
  let dialog = '';
  await until(
    'the print dialog is there',
    async () => {
      const found = await runProgram('xdotool', ['search', '--onlyvisible', '--name', '^Print$']);
      return (dialog = found.output.trim());
    },
    60_000,
  );
  await runProgram('xdotool', ['windowfocus', '--sync', dialog, 'key', '--delay', '200', ...keys]);
  await until('the print dialog is gone', async () => {
    const found = await runProgram('xdotool', ['search', '--onlyvisible', '--name', '^Print$']);
    return found.output === '';
  });
}

/**
 * Folders are dropped, as reading them like files would throw.
 */
const filesIn = (path: string) =>
  readdirSync(path, { recursive: true, encoding: 'utf8' })
    .map((name) => join(path, name))
    .filter((file) => statSync(file).isFile());

test('documents are printed or cancelled in the system dialog, and become PDFs; nothing of them stays behind', async () => {
  const page = (body: string) => `<!doctype html><title>Quagga</title>
    <style>@page { size: 100mm 120mm; margin: 0 }</style><body style="background: #ff0">${body}`;
  // Above the length at which the browser cuts addresses off.
  const long = page(`<script>document.write('<p style="break-before: page">')</script>
    <p>Zanzibar 😀</p><img src="data:image/png;base64,${'A'.repeat(2_500_000)}"><p style="break-before: page">`);

  const pdf = (await desktop.printing.toPdf(long)).toString('latin1');
  // PDF sizes are in points, 72 to the inch: 100 mm are about 283.5 points, and rounding absorbs
  // the remainder.
  const [, width, height] = /\/MediaBox \[0 0 (\S+) (\S+)\]/.exec(pdf)!.map(Number);
  assert.deepEqual([Math.round((width! / 72) * 25.4), Math.round((height! / 72) * 25.4)], [100, 120]);
  // The `\b` keeps `/Type /Pages`, the page tree, out of the count. Two pages come from the break
  // before the last paragraph; the script's own break is not written, since the document's scripts
  // are off.
  assert.deepEqual([/\/Title \((.*?)\)/.exec(pdf)?.[1], pdf.match(/\/Type \/Page\b/g)?.length], ['Quagga', 2]);

  // Not awaited yet: the promise settles only after the dialog has been answered.
  const cancelled = desktop.printing.print(long);
  await answerDialog('Escape');
  assert.deepEqual(await cancelled, { ok: false, reason: 'canceled' });
  assert.equal(existsSync('output.pdf'), false);
  const printed = desktop.printing.print(long + '<p>Zanzibar</p>'.repeat(10_000));
  await answerDialog('Down', 'Return');
  assert.deepEqual(await printed, { ok: true });
  // The print may be reported before the file is complete, so this waits for the PDF's end marker.
  await until('it lies in the file', () => existsSync('output.pdf') && readFileSync('output.pdf').includes('%%EOF'));

  // The suggested name carries one of the searched words into a field of the dialog.
  const saved = desktop.dialogs.showSaveDialog({ defaultPath: join(folder, 'Zanzibar.pdf') });
  const dialog = await asked.promise;
  // By then the browser has written down what fields hold.
  await delay(4000);
  await dialog.press('Escape');
  assert.equal(await saved, null);

  await desktop.quit();
  // This file is meant to remain after printing and may hold the title, so it goes before the
  // search.
  rmSync('output.pdf');
  // Dropping null bytes lets the pattern also find words stored as UTF-16, where each of these
  // letters has a zero byte beside it.
  const kept = filesIn(folder).filter((file) =>
    /Zanzibar|Quagga/.test(readFileSync(file, 'latin1').replaceAll('\0', '')),
  );
  assert.deepEqual(kept, []);
}, 240_000);
