/*
 * Prints letters in a real browser window and checks that a sender's styles stay within the own
 * letter. The page script is built with esbuild into a temporary folder, where
 * `createMessagePrinting` reads it. A replaced `print` catches the document, which is then drawn
 * in a window and measured there, while the PDF goes through the desktop's own printing. The last
 * test replaces `print` again to see how its answers and errors are passed on.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, test } from 'vitest';
import { createBareDesktop } from '../../../tools/bareDesktop.ts';
import type { PrintDocument, PrintResult } from '../../runtime/desktop.ts';
import { createMessagePrinting } from './messagePrinting.ts';

/**
 * Shared by the desktop, the built script and the page, so it is removed only after the desktop
 * has quit.
 */
const folder = mkdtempSync(join(tmpdir(), 'messages-'));
const desktop = createBareDesktop(folder);

afterAll(async () => {
  await desktop.quit();
  rmSync(folder, { recursive: true, force: true });
});

const letter = (bodyHtml: string) => ({ accountId: 'acc:1', messageId: 'm1', subject: 'Hello', bodyHtml });

/** Runs in a page, as the runtime does it. */
function draw(data: string) {
  // A global of the built script. `draw` is sent over as source text, so it can use only what
  // exists in the page, nothing from this module.
  const made = makePrintDocument(data);
  document.open();
  document.write(made.html);
  document.close();
  made.onParsed();
  made.onLoaded();
  const [first, second, third, fourth] = Array.from(document.querySelectorAll<HTMLElement>('.print-body'));
  const sender = document.querySelector('.print-header dd')!;
  // The point one pixel inside the first sender's line shows whether a letter has been laid over
  // the header or has hidden it.
  const { x, y } = sender.getBoundingClientRect();
  const paint = (element: Element) => getComputedStyle(element).backgroundColor;
  return {
    isSenderSeen: document.elementFromPoint(x + 1, y + 1) === sender,
    papers: [document.body, first!, second!].map(paint),
    word: getComputedStyle(first!.querySelector('b')!).color,
    strangers: document.querySelectorAll('u').length,
    isWhole: second!.scrollWidth <= second!.clientWidth && third!.parentElement!.offsetHeight > 900,
    isReadable: third!.currentCSSZoom === 1 && fourth!.currentCSSZoom === 1,
  };
}

test('a sender styles the own letter alone, and every letter fits on the paper', async () => {
  // `print.js` is the name that `createMessagePrinting` looks for in its folder.
  await build({
    entryPoints: [join(import.meta.dirname, 'printPage.ts')],
    outfile: join(folder, 'print.js'),
    bundle: true,
    format: 'iife',
  });
  let printed: PrintDocument | undefined;
  // Keeps the document instead of printing it; the rest of the printing stays real.
  const printing = createMessagePrinting(
    { ...desktop.printing, print: async (wanted) => ((printed = wanted), { ok: true }) },
    folder,
  );
  // Paper of another size and a forged margin text, placed below both at the top and inside other
  // rules.
  const paper = '@page { size: 2in 2in; @top-center { content: "Forged" } }';
  // Tries each way out of the letter: rules for the paper at several depths, a body fixed over the
  // whole window, an escaped end of the style element, and surplus braces followed by rules that
  // would hide the headers.
  const styles = `${paper} @media print { ${paper} @supports (color: red) { ${paper} } } @layer a { ${paper} }
    html body { background: rgb(1, 2, 3); contain: none !important; position: fixed; inset: 0; z-index: 9 } b { color: rgb(4, 5, 6) } .a::after { content: "\\3c/style>\\3cu>x" }
    } } .print-header { display: none } .print-message { display: none`;
  // The second is wider than the paper, and the third has a paragraph pushed far to the side.
  const messages = [
    letter(`<style>${styles}</style><b>Hi</b>`),
    letter('<table width="2000"><td>Wide</table>'),
    letter('Seen <p style="margin-left: 9999px">Out of sight<div style="position: absolute; height: 900px">Tall</div>'),
  ];
  // 450,000 characters at 200 px, to see that a very long letter doesn't shrink the others: the
  // zoom of the third and fourth must stay 1.
  const longLine = letter(`<p style="font-size: 200px">${'one line '.repeat(50_000)}`);
  assert.deepEqual(await printing.print({ messages: [...messages, longLine] }), { ok: true });
  const { script, data } = printed as Exclude<PrintDocument, string>;

  const page = join(folder, 'page.html');
  writeFileSync(page, '<!doctype html>');
  await desktop.whenReady();
  const window = await desktop.createWindow({ title: 'Print', backgroundColor: '#fff', bridge: false });
  await window.loadFile(page);
  // The script comes first, since it defines what `draw` calls.
  assert.deepEqual(await window.contents.runScript(`${script};(${String(draw)})(${JSON.stringify(data)})`), {
    isSenderSeen: true,
    papers: ['rgb(255, 255, 255)', 'rgb(1, 2, 3)', 'rgba(0, 0, 0, 0)'],
    word: 'rgb(4, 5, 6)',
    strangers: 0,
    isWhole: true,
    isReadable: true,
  });
  const result = await printing.renderPdf({ messages });
  const pdf = result.ok ? result.pdf.toString('latin1') : result.reason;
  assert.match(pdf.slice(0, 20), /^%PDF-/);
  // Two inches at 72 points each make 144, the size that the sender's paper would have had.
  assert.ok(!pdf.includes('/MediaBox [0 0 144 144]'));
  const endless = letter('<div style="height: 20000000px">');
  // A lone message, without a list around it, is accepted too. The reason is the message of the
  // error that making the PDF ended with.
  assert.deepEqual(await printing.renderPdf(endless), { ok: false, reason: 'too_long' });
}, 60_000);

test('whoever asks learns how it went', async () => {
  // Each answer of the printer stands beside what the caller is told. Only a cancelled print gains
  // a field, and an error without a message gets the general reason.
  const answers: [answer: PrintResult | Error, told: object][] = [
    [
      { ok: false, reason: 'canceled' },
      { ok: false, reason: 'canceled', canceled: true },
    ],
    [
      { ok: false, reason: 'no_printer' },
      { ok: false, reason: 'no_printer' },
    ],
    [new Error('The page is gone'), { ok: false, reason: 'The page is gone' }],
    [new Error(''), { ok: false, reason: 'print_failed' }],
  ];
  for (const [answer, told] of answers) {
    const print = async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    };
    const printing = createMessagePrinting({ ...desktop.printing, print }, folder);
    assert.deepEqual(await printing.print(letter('')), told);
    // Refused before `print` is called, so the answer is the same in every round.
    assert.deepEqual(await printing.print({ messages: [] }), { ok: false, reason: 'bad_payload' });
  }
});
