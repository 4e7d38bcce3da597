/** What its reader sees of a letter. Hidden words would speak to nobody but the assistant that reads in their place. */
import { withoutElement } from '../../data/render/markup.ts';
import { hasWords } from '../../data/render/tableText.ts';
import { withInlineStyles } from '../composer/inlineStyles.ts';

/** Longer letters hold designs; reading one of them would hold up the page. */
const MAX_READ_CHARS = 200_000;
const PICTURE = /data:image\/[\w.+-]+;base64,[\w+/=%\s]{100,}/gi;

interface Look {
  sizePx: number;
  isVisible: boolean;
}
const USUAL: Look = { sizePx: 16, isVisible: true };
const LEAST_READABLE_PX = 3;

/** Markup without what nobody sees. Empty where no word is left. */
export function seenMarkup(html: string): string {
  const letter = html.replace(PICTURE, '');
  const isLong = letter.length > MAX_READ_CHARS;
  const beginning = isLong ? withoutElement(letter, 'style').slice(0, MAX_READ_CHARS) : letter;
  const { body } = new DOMParser().parseFromString(withInlineStyles(beginning), 'text/html');
  const looks = new Map<Element | null, Look>([[body, USUAL]]);
  for (const element of body.querySelectorAll<HTMLElement>('*')) {
    const above = looks.get(element.parentElement);
    // It went with what it lay in.
    if (!above) continue;
    if (isGone(element)) {
      element.remove();
      continue;
    }
    const look = lookOf(element, above);
    looks.set(element, look);
    if (look.isVisible && look.sizePx >= LEAST_READABLE_PX) continue;
    const words = Array.from(element.childNodes).filter((node) => node.nodeType === node.TEXT_NODE);
    for (const node of words) node.remove();
  }
  return hasWords(body.textContent) ? body.innerHTML : '';
}

const NO_TEXT = /^(?:script|style|noscript|template|title)$/i;
/** Cells, and words within a line, take the room that they need. */
const BOX = /^(?:div|p|section|article|header|footer|center|blockquote|[uod]l|li|h\d)$/i;
/** Off the page. */
const FAR = /^-\d{4}/;

/** With all that lies in it, whatever that looks like. */
function isGone({ hidden, style, tagName }: HTMLElement): boolean {
  const { display, opacity, overflow, position, textIndent } = style;
  if (NO_TEXT.test(tagName) || (display || (hidden && 'none')) === 'none' || Number.parseFloat(opacity) === 0)
    return true;
  if (FAR.test(textIndent) || (position === 'absolute' && (FAR.test(style.left) || FAR.test(style.top)))) return true;
  const isBox = display ? !/^(?:inline|table.*|contents)$/.test(display) : BOX.test(tagName);
  const sizes = [style.maxHeight, style.height, style.maxWidth, style.width];
  return isBox && /hidden|clip/.test(overflow) && sizes.some((size) => Number.parseFloat(size) === 0);
}

function lookOf(element: HTMLElement, above: Look): Look {
  const { visibility, fontSize } = element.style;
  const size = fontSize || (element.matches('font[size]') ? 'medium' : 'inherit');
  return {
    sizePx: sizeOf(size, above.sizePx),
    isVisible: /^(?:inherit|unset)?$/.test(visibility) ? above.isVisible : visibility === 'visible',
  };
}

/** Near enough to tell whether anybody can read it. */
function sizeOf(value: string, abovePx: number): number {
  if (/^(?:inherit|unset|smaller|larger)$/.test(value)) return abovePx;
  const [, number, unit] = /^(?:calc\()?([\d.]+(?:e-?\d+)?)(px|pt|%|em|ex|ch)?/.exec(value) ?? [];
  const count = Number(number ?? 1);
  switch (unit) {
    case undefined:
      return count * USUAL.sizePx;
    case 'px':
    case 'pt':
      return count;
    default:
      return (count * abovePx) / (unit === '%' ? 100 : 1);
  }
}
