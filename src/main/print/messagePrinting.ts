/** Prints a message or a conversation, and makes a PDF of it. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PrintMessageResult } from '../../../bridge/export.ts';
import type { PrintDocument, Printing } from '../../runtime/desktop.ts';
import { parsePrintTarget } from './printDocument.ts';

export type RenderPdfResult = { ok: true; pdf: Buffer } | { ok: false; reason: string };

export type MessagePrinting = ReturnType<typeof createMessagePrinting>;

/**
 * An error with an empty message, or something thrown that is no `Error`, gives `otherwise`, so
 * the reason is never blank.
 */
const reasonOf = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise;

/** `programFolder` holds what `printPage.ts` was built into. */
export function createMessagePrinting(printing: Printing, programFolder: string) {
  /** Undefined for what is no message and no conversation. */
  async function documentFor(payload: unknown): Promise<PrintDocument | undefined> {
    // Comes before the reading, so a payload that is refused costs no file access.
    const target = parsePrintTarget(payload);
    if (!target) return undefined;
    // The message travels as JSON beside the script, not as part of it. The script is read anew
    // for each document.
    return { script: await readFile(join(programFolder, 'print.js'), 'utf8'), data: JSON.stringify(target) };
  }

  return {
    // Doesn't reject: a missing script and a failing printer both end as a reason.
    async print(payload: unknown): Promise<PrintMessageResult> {
      try {
        const page = await documentFor(payload);
        if (!page) return { ok: false, reason: 'bad_payload' };
        const result = await printing.print(page);
        // Only a cancelled print gets the extra flag; all other results pass through unchanged.
        return result.ok || result.reason !== 'canceled' ? result : { ...result, canceled: true };
      } catch (error) {
        return { ok: false, reason: reasonOf(error, 'print_failed') };
      }
    },
    async renderPdf(payload: unknown): Promise<RenderPdfResult> {
      try {
        const page = await documentFor(payload);
        // Unlike `print`, `toPdf` has no result for failure: it rejects, and the catch turns that
        // into a reason.
        return page ? { ok: true, pdf: await printing.toPdf(page) } : { ok: false, reason: 'bad_payload' };
      } catch (error) {
        return { ok: false, reason: reasonOf(error, 'pdf_failed') };
      }
    },
  };
}
