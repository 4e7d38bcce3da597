/** A conversation as PDF, as long as the user waits for it: a browser of its own starts for it and ends. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createMessagePrinting } from '../../src/main/print/messagePrinting.ts';
import { createBareDesktop } from '../bareDesktop.ts';
import { buildApplication } from '../build.ts';
import { designedLetter } from './conversationMail.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

const ROUNDS = 5;
/** By then the browser of the round before has ended. */
const PAUSE_MS = 1000;
const MESSAGES = 20;
const LETTER = { letterBytes: 20_000, pictures: 8, messages: MESSAGES };

/** A designed letter, and what was answered. */
const bodyOf = (number: number) =>
  number === 0
    ? designedLetter({ ...LETTER, number })
    : `${'<p>They come on <b>Monday</b>, and the quay is free by then. The ferry waits for whoever is late.</p>'.repeat(8)}
<blockquote>${'<p>Who brings the lanterns, and when does the market begin?</p>'.repeat(number)}</blockquote>`;

export async function benchPrint(): Promise<Figure[]> {
  const { main } = await buildApplication({ isPackaged: false });
  const folder = mkdtempSync(join(tmpdir(), 'tavren-print-'));
  // Beside the browser with the windows, which never opens here.
  const desktop = createBareDesktop(folder, { headless: false });
  const { renderPdf } = createMessagePrinting(desktop.printing, dirname(main));
  const messages = Array.from({ length: MESSAGES }, (_, number) => ({
    accountId: 'acc:1',
    messageId: `message-${number}`,
    subject: 'The harbour in winter',
    from: { email: 'ada@example.org', name: 'Ada Example' },
    to: [{ email: 'bo@example.org' }],
    date: new Date(Date.UTC(2030, 0, 7, 12, number)).toISOString(),
    bodyHtml: bodyOf(number),
  }));
  const tookMs: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round++) {
      await sleep(PAUSE_MS);
      const ms = await timed(async () => {
        const result = await renderPdf({ messages });
        if (!result.ok) throw new Error(`no PDF was made: ${result.reason}`);
      });
      tookMs.push(ms);
    }
  } finally {
    await desktop.quit();
    rmSync(folder, { recursive: true, force: true });
  }
  return [figure('a conversation of 20 messages as PDF', percentile(tookMs, 0.5) / 1000, 's', 2)];
}
