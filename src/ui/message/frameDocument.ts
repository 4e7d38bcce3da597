/** The document in which a letter is shown: its policy first, then its surface, then the letter itself. */
import { PART_CSS } from '../../data/render/longParagraphs.ts';
import { textOfMarkup } from '../../data/render/markup.ts';
import { BLOCKED_IMAGE_PLACEHOLDER_CSS } from '../../data/render/remoteImages.ts';
import { LONG_WORDS_CSS } from './letterWords.ts';

export const FRAME_ROOT_CLASS = 'tavren-root';

/** Nothing comes from outside and nothing runs, whatever the application's own document may do. */
export const MAIL_FRAME_CSP = "default-src 'none'; img-src data:; style-src 'unsafe-inline'; form-action 'none'";

export type Theme = 'light' | 'dark';

/**
 * "theme": a letter without colours of its own lies on the application's surface. "light": it has its own, on a plate as
 * its sender saw it. "dark": that plate, turned dark.
 */
export type FrameSurface = 'theme' | 'light' | 'dark';

/** The window's own surfaces, so that letter and page are one sheet. */
export const FRAME_SURFACE: Record<Theme, string> = { light: '#ffffff', dark: '#141019' };
/** Under the filter it turns into the dark surface. */
export const FRAME_DARK_ADAPT_BACKDROP = '#f0ecf5';
export const FRAME_DARK_ADAPT_FILTER = 'invert(1) hue-rotate(180deg)';
const OVERLAY_LAYER = 2147483646;

/** An answer keeps its quote below it by a clip, which would also keep pictures below the pane. This holds it without. */
export const HELD_QUOTE_CSS =
  '[style^="clip-path"][style*="999999px"]{clip-path:none!important;display:flow-root;overflow-y:clip}';

/** Everything is turned round by one pane above the letter; pictures lie above that pane and keep their colours. */
export function frameDarkAdaptCss(isTrimmed = false): string {
  // The letter itself must not fade: its pictures would sink below the pane with it.
  const filter = FRAME_DARK_ADAPT_FILTER + (isTrimmed ? ' brightness(.72)' : '');
  const pane = `content:"";position:fixed;inset:0;z-index:${OVERLAY_LAYER};pointer-events:none;`;
  const lifted = 'img,video,svg,canvas,input[type="image"],[background],[data-tavren-bg],[style*="background-image" i]';
  return (
    `html{background:${FRAME_DARK_ADAPT_BACKDROP}}` +
    `html::before{${pane}backdrop-filter:${filter};-webkit-backdrop-filter:${filter}}` +
    `html::after{${pane}background:${FRAME_SURFACE.dark};mix-blend-mode:lighten}` +
    `${lifted}{position:relative;z-index:2147483647${isTrimmed ? ';opacity:.72' : ''}}${HELD_QUOTE_CSS}` +
    // Drawn in the colour of its text.
    '.tavren-img-ph svg{z-index:auto}'
  );
}

/** On a plate that is turned dark, the light one's colour becomes its counterpart. */
const frameLinkColour = (surface: FrameSurface, theme: Theme) =>
  surface === 'theme' && theme === 'dark' ? '#9db6fa' : '#2b54c4';

function surfaceCss(surface: FrameSurface, theme: Theme, isTrimmed: boolean): string {
  const base = 'margin:0;padding:0;font:14px/1.55 -apple-system,system-ui,sans-serif;';
  const history = isTrimmed && surface !== 'dark' ? 'body{opacity:.72;}' : '';
  if (surface === 'theme') {
    return `:root{color-scheme:${theme}}html,body{${base}background:transparent;}${history}html{color:CanvasText}`;
  }
  const colours = surface === 'light' ? 'html{background:Canvas;color:CanvasText}' : 'html{color:CanvasText}';
  const adapted = surface === 'dark' ? frameDarkAdaptCss(isTrimmed) : '';
  return `:root{color-scheme:light}html,body{${base}}${history}${colours}body{padding:12px 16px}${adapted}`;
}

export interface FrameDocumentOptions {
  surface: FrameSurface;
  theme: Theme;
  /** The history of a message stands back behind its new text. */
  isTrimmed?: boolean;
}

export function buildFrameDocument(body: string, { surface, theme, isTrimmed = false }: FrameDocumentOptions): string {
  return (
    '<!doctype html><html><head><meta charset="utf-8">' +
    `<meta http-equiv="Content-Security-Policy" content="${MAIL_FRAME_CSP}"><base target="_blank"><style>` +
    surfaceCss(surface, theme, isTrimmed) +
    // The frame is as tall as its letter. A bar at its side would come, and sometimes stay, as pictures arrive.
    'html{overflow-y:hidden;scrollbar-width:thin;scrollbar-color:#8888 transparent}' +
    'img{max-width:100%;height:auto}pre{white-space:pre-wrap}' +
    `a{color:${frameLinkColour(surface, theme)}}` +
    'blockquote{margin:0 0 0 .5em;padding-left:.8em;border-left:2px solid rgba(124,58,237,.4)}' +
    `.${FRAME_ROOT_CLASS}{display:flow-root}` +
    '::highlight(tavren-find){background-color:#fde68a;color:#111}' +
    '::highlight(tavren-find-active){background-color:#f59e0b;color:#111}' +
    LONG_WORDS_CSS +
    PART_CSS +
    BLOCKED_IMAGE_PLACEHOLDER_CSS +
    `</style></head><body><div class="${FRAME_ROOT_CLASS}">${body}</div></body></html>`
  );
}

const NO_COLOUR = '(?!transparent|inherit|initial|unset|revert|currentcolor|windowtext|none)';
const INLINE_COLOUR = new RegExp(`\\sstyle="(?:[^"]*?[;\\s-])?(?:color|background)\\s*:\\s*${NO_COLOUR}[^;"\\s]`, 'i');
const RULE_COLOUR = new RegExp(`(?:^|[{;\\s-])(?:color|background)\\s*:\\s*${NO_COLOUR}[^;}\\s]`, 'i');

/** Whether the sender chose colours, on which the letter's words rely. */
export function bodyDeclaresAuthorColours(html: string): boolean {
  if (/<font\b[^>]*\scolor=|\sbgcolor="/i.test(html) || INLINE_COLOUR.test(html)) return true;
  return rulesOf(html).some(
    // Every mail program colours its links; that is no design.
    ({ selector, declarations }) =>
      !/(?:^|[\s,>+~])a(?![\w-])|hyperlink/i.test(selector) && RULE_COLOUR.test(declarations),
  );
}

const rulesOf = (html: string) =>
  Array.from(html.matchAll(/<style\b[^>]*>([^]*?)<\/style>/gi), ([, css]) => css!).flatMap(rulesIn);

/** The innermost rules of a style sheet. */
const rulesIn = (css: string): { selector: string; declarations: string }[] =>
  css
    .split('}')
    .slice(0, -1)
    .flatMap((rule) => {
      const parts = rule.split('{');
      return parts.length > 1 ? [{ selector: parts.at(-2)!, declarations: parts.at(-1)! }] : [];
    });

/** Pictures in a table that holds all of the text: a layout, also without a colour. */
function isPictureLayout(html: string): boolean {
  const from = html.search(/<table\b/i);
  if (from < 0 || !/<img\b/i.test(html)) return false;
  const end = html.toLowerCase().lastIndexOf('</table>');
  return !textOfMarkup(html.slice(0, from) + html.slice(end < 0 ? html.length : end)).trim();
}

export const isDesigned = (html: string): boolean => bodyDeclaresAuthorColours(html) || isPictureLayout(html);

/** Marks what has a picture behind it by the letter's own style sheet, so that the dark plate leaves it its colours. */
export function markBackgroundImageElements(letter: Pick<HTMLElement, 'querySelectorAll'>): void {
  const styles = Array.from(letter.querySelectorAll('style'), ({ textContent }) => textContent);
  const selectors = styles
    .flatMap(rulesIn)
    .filter(({ declarations }) => /background(?:-image)?\s*:[^:;}]*(?:url\(|var\(--tavren)/i.test(declarations))
    .map(({ selector }) => selector.trim());
  for (const selector of selectors) {
    try {
      for (const element of letter.querySelectorAll(selector)) element.setAttribute('data-tavren-bg', '');
    } catch {
      // Selectors of other programs and comments before one
    }
  }
}

/** The end of a letter as it stands there: in the elements that begin above it, and with the styles from there. */
export function endOfLetter(above: string, end: string): string {
  // The only comment: a safe letter has none.
  const body = parseBody(`${above}<!---->${end}`);
  const cut = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_COMMENT).nextNode();
  if (!cut) return parseBody(end).innerHTML;
  const range = body.ownerDocument.createRange();
  range.setStart(body, 0);
  range.setEndAfter(cut);
  body.prepend(...range.extractContents().querySelectorAll('style'));
  return body.innerHTML;
}

function parseBody(html: string): HTMLElement {
  // The styles come first; in front of the body they would be left behind in the head.
  const { body } = new DOMParser().parseFromString(`<body>${html}`, 'text/html');
  return body;
}
