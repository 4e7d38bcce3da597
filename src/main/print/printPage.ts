/**
 * Runs beside the page that is printed. Mail is cleaned by the parser that draws it, and the main process is free while
 * it is. No script of the page itself runs.
 */
import { confineStyles } from './confineStyles.ts';
import { buildDocumentOf, type PrintTarget } from './printDocument.ts';
import { createPrintSanitizer } from './printSanitizer.ts';

const sanitize = createPrintSanitizer({ openWindow: () => window, confineStyles });

/** Between the margins of the narrower of the usual papers. */
const PAPER_WIDTH = '18cm';

/** A letter that is wider than the paper becomes smaller as a whole: what lies beside the paper would be lost. */
function fitWidths() {
  const letters = Array.from(document.querySelectorAll<HTMLElement>('.print-body'));
  Object.assign(document.body.style, { width: PAPER_WIDTH, padding: '0' });
  const zooms = letters.map(({ clientWidth, scrollWidth }) => clientWidth / scrollWidth);
  document.body.removeAttribute('style');
  for (const [index, zoom] of zooms.entries()) if (zoom < 1) letters[index]!.style.zoom = String(zoom);
}

globalThis.makePrintDocument = (target) => ({
  html: buildDocumentOf(JSON.parse(target) as PrintTarget, sanitize),
  onLoaded: fitWidths,
});
