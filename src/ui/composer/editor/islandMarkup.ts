/** Draws markup that the browser edits, and writes it down again. What it names elsewhere stays named, and is not fetched. */
import { PART_CSS } from '../../../data/render/longParagraphs.ts';
import { neutralizeCss } from '../../../data/render/neutralizeCss.ts';
import { HELD_QUOTE_CSS } from '../../message/frameDocument.ts';
import { FITTED } from './fittedPicture.ts';
import { inertBody } from './markup.ts';
import { BLANK_PICTURE, showPicture, type PictureSource } from './pictures.ts';

/** Begins the attributes that keep what an element would fetch. */
export const KEPT = 'data-letter-';
const FETCHING = ['src', 'srcset', 'background', 'poster', 'style'];
/** Of a picture without a description a screen reader would read the address. */
const UNNAMED = `${KEPT}unnamed`;
const FETCHES = '[src]:not([src^="data:"]), [srcset], [background], [poster], [style*="("], [style*="\\\\"]';

const PICTURES = 'img, video, svg, [background], [style*="background-image"]';

/**
 * Nothing of the application's look comes in, and nothing gets out. Designed mail relies on a light page. In a dark window a
 * pane above it turns that page dark, and pictures lie above the pane. From a picture that is put in, the browser takes the
 * style that a rule gives it anyway, and it would leave without. The lines of a "pre" are wider than the part that they are in.
 */
export const ISLAND_CSS = `
:host { display: block; overflow-x: auto; contain: content; }
.sheet { all: initial; display: block; color: var(--color-text); color-scheme: inherit;
  font: var(--text-reading, 14px) / var(--line-reading, 1.6) var(--font-interface, sans-serif); }
.text { outline: none; overflow-wrap: anywhere; min-height: 1lh; }
.text > :first-child { margin-top: 0; }
.text > :last-child { margin-bottom: 0; }
a { color: var(--color-accent-text); }
blockquote { margin: 0 0 0 2px; padding-inline-start: 12px; border-inline-start: 2px solid #8886; }
img:not([style="${FITTED}"]) { max-width: 100%; height: auto; }
img[src="${BLANK_PICTURE}"] { background: #8883; border-radius: 4px; }
img[src="${BLANK_PICTURE}"]:not([width], [height], [style]) { width: 48px; height: 32px; }
::highlight(letter-link) { background: #7a9df566; }
.sheet--designed { position: relative; isolation: isolate; min-width: min-content; color: #000; color-scheme: light;
  background: var(--letter-page); }
.sheet--designed a { color: #2b54c4; }
.sheet--designed::before, .sheet--designed::after { position: absolute; inset: 0; z-index: 1; pointer-events: none; }
.sheet--designed::before { content: var(--letter-pane); backdrop-filter: invert(1) hue-rotate(180deg); }
.sheet--designed::after { content: var(--letter-pane); background: var(--color-surface); mix-blend-mode: lighten; }
.sheet--designed :is(${PICTURES}) { position: relative; z-index: 2; }
${HELD_QUOTE_CSS}
${PART_CSS}
pre * { content-visibility: visible !important; }
`;

export function drawIsland(html: string, pictures: PictureSource): DocumentFragment {
  const body = inertBody(html);
  for (const element of Array.from(body.querySelectorAll(FETCHES))) keepAside(element);
  for (const image of Array.from(body.querySelectorAll('img:not([alt])'))) {
    image.setAttribute('alt', '');
    image.setAttribute(UNNAMED, '');
  }
  showPictures(body, pictures);
  const drawn = document.createDocumentFragment();
  drawn.append(...body.childNodes);
  return drawn;
}

function keepAside(element: Element): void {
  for (const name of FETCHING) {
    const value = element.getAttribute(name);
    if (value === null) continue;
    const still = name === 'style' ? stillStyle(value) : null;
    if (still === value) continue;
    element.setAttribute(KEPT + name, value);
    if (still === null) element.removeAttribute(name);
    else element.setAttribute(name, still);
  }
}

/** An address can be written in many ways. */
const stillStyle = (css: string) => (neutralizeCss(css).css ?? '').replace(/url\([^)]*\)/gi, 'none');

/** Those that are not shown yet. */
export function showPictures(root: HTMLElement, pictures: PictureSource): void {
  for (const image of Array.from(root.querySelectorAll<HTMLImageElement>(`img[${KEPT}src]`))) {
    const isShown = image.hasAttribute('src') && image.getAttribute('src') !== BLANK_PICTURE;
    if (!isShown) showPicture(image, image.getAttribute(`${KEPT}src`)!, pictures);
  }
}

export function writeIsland(text: HTMLElement): string {
  const selector = [UNNAMED, ...FETCHING.map((name) => KEPT + name)].map((name) => `[${name}]`).join();
  if (!text.querySelector(selector)) return text.innerHTML;
  const copy = inertBody('').ownerDocument.importNode(text, true);
  for (const element of Array.from(copy.querySelectorAll(selector))) {
    if (element.hasAttribute(UNNAMED)) element.removeAttribute('alt');
    element.removeAttribute(UNNAMED);
    for (const name of FETCHING) {
      const value = element.getAttribute(KEPT + name);
      if (value === null) continue;
      element.setAttribute(name, value);
      element.removeAttribute(KEPT + name);
    }
  }
  return copy.innerHTML;
}
