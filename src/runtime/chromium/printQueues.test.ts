/*
 * Prints through a desktop whose `lpstat` and `lp` are small shell scripts, found first on the
 * path. Each case rewrites the scripts, sets `work` to act on the dialog where one is expected,
 * and compares the result of `print`. The scripts can change between prints because the queues are
 * read anew for each one.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, test } from 'vitest';
import { createBareDesktop } from '../../../tools/bareDesktop.ts';
import type { ShownDialog } from './dialogs.ts';

const folder = mkdtempSync(join(tmpdir(), 'queues-'));
const programs = join(folder, 'bin');
const taken = join(folder, 'taken');
/**
 * Read only when a dialog opens, so it has to be set before the print that needs it.
 */
let work: (dialog: ShownDialog) => Promise<void>;

process.env['PATH'] = [programs, process.env['PATH']].join(delimiter);
const desktop = createBareDesktop(folder, { appName: 'Queue Test', onDialog: (dialog) => void work(dialog) });

afterAll(async () => {
  await desktop.quit();
  rmSync(folder, { recursive: true, force: true });
});

function setUpPrinters(names: string[], lp: string) {
  mkdirSync(programs, { recursive: true });
  // With `-e` it lists one name per line; otherwise it names the last one as default, here
  // `Front_Desk` of two.
  const lpstat = `case $1 in -e) printf '%s' '${names.map((name) => `${name}\n`).join('')}';; *) echo "system default destination: ${names.at(-1)}";; esac`;
  for (const [name, script] of Object.entries({ lpstat, lp })) {
    writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
}

test('where the system has no print dialog, one over its print queues stands in', async () => {
  const print = () => desktop.printing.print('<title>Secret</title><p>Hello');

  // Without queues no dialog opens, so `work` may still be unset.
  setUpPrinters([], 'exit 1');
  assert.deepEqual(await print(), { ok: false, reason: 'no_printer' });

  setUpPrinters(['Attic', 'Front_Desk'], `{ echo "$@"; cat; } > ${taken}`);
  work = (dialog) => dialog.click('Cancel');
  assert.deepEqual(await print(), { ok: false, reason: 'canceled' });

  // Focus starts on the printer. Tab and 3 set the copies, then "2-" is invalid and the first
  // Enter does nothing; 4 completes "2-4" and the second Enter prints.
  work = async (dialog) => {
    // What is no range of pages cannot be printed.
    for (const key of ['Tab', '3', 'Tab', '2', '-', 'Enter', '4', 'Enter']) await dialog.press(key);
  };
  assert.deepEqual(await print(), { ok: true });
  // The title is the application's name, not the document's "Secret".
  assert.match(readFileSync(taken, 'latin1').slice(0, 100), /^-d Front_Desk -n 3 -t Queue Test -P 2-4\n%PDF-/);

  setUpPrinters(['Attic'], 'echo "lp: out of order" >&2; exit 1');
  work = (dialog) => dialog.click('Print');
  assert.deepEqual(await print(), { ok: false, reason: 'print_failed' });
}, 60_000);
