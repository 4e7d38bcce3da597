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
/** Smaller, nobody could read it. */
const LEAST_ZOOM = 0.3;
/** The browser draws nothing of a text that would be some million pixels long in one line. */
const MOST_TEXT_LENGTH = 50_000;

const lettersOf = () => Array.from(document.querySelectorAll<HTMLElement>('.print-letter'));

/** How far the letter reaches to the right. What begins beyond `most` was put out of sight. */
function reachOf(letter: HTMLElement, most: number): number {
  const texts = document.createRange();
  texts.selectNodeContents(letter);
  const elements = Array.from(letter.querySelectorAll('*'), (element) => element.getBoundingClientRect());
  const { left: start } = letter.getBoundingClientRect();
  return [...texts.getClientRects(), ...elements].reduce(
    (reach, { left, right }) => (left - start < most ? Math.max(reach, Math.floor(right - start)) : reach),
    letter.clientWidth,
  );
}

function zoomOf(letter: HTMLElement): number {
  const { clientWidth, scrollWidth } = letter;
  const zoom = clientWidth / scrollWidth;
  return zoom >= LEAST_ZOOM ? zoom : Math.max(LEAST_ZOOM, clientWidth / reachOf(letter, clientWidth / LEAST_ZOOM));
}

/**
 * A letter that is wider than the paper becomes smaller as a whole, and one that hangs out below gets the room: what lies
 * outside would be lost.
 */
function fitOnPaper(letters: readonly HTMLElement[]) {
  Object.assign(document.body.style, { width: PAPER_WIDTH, padding: '0' });
  const zooms = letters.map(zoomOf);
  for (const [index, zoom] of zooms.entries()) if (zoom < 1) letters[index]!.style.zoom = String(zoom);
  const hanging = letters.map(({ clientHeight, scrollHeight }) => scrollHeight - clientHeight);
  for (const [index, height] of hanging.entries()) letters[index]!.style.paddingBottom = `${height}px`;
  document.body.removeAttribute('style');
}

function splitTexts(letter: HTMLElement) {
  const texts = document.createTreeWalker(letter, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.length <= MOST_TEXT_LENGTH) continue;
    const isWithinSign = /[\udc00-\udfff]/.test(text.data[MOST_TEXT_LENGTH]!);
    text.splitText(isWithinSign ? MOST_TEXT_LENGTH - 1 : MOST_TEXT_LENGTH);
  }
}

globalThis.makePrintDocument = (target) => ({
  html: buildDocumentOf(JSON.parse(target) as PrintTarget, sanitize),
  onParsed: () => lettersOf().forEach(splitTexts),
  onLoaded: () => fitOnPaper(lettersOf()),
});
