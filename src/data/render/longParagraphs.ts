/**
 * Breaks endless paragraphs into blocks. A browser looks at all of a paragraph for each change of script or direction in it,
 * so one of a million characters can take minutes.
 */

/** In a paragraph. */
export const MOST_CHARS = 20_000;
const PART_CHARS = 10_000;
/** Also knows them again after they were sent, or kept as a draft. */
const PART_STYLE = 'display:block;min-height:1px';
const PART = `[style="${PART_STYLE}"]`;
/** Where they stand, a paragraph ends. */
const BLOCKS =
  'address, article, aside, blockquote, caption, center, col, colgroup, dd, details, dir, div, dl, dt, fieldset, figure, footer, ' +
  'form, h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, style, summary, table, tbody, td, tfoot, th, ' +
  `thead, tr, ul, ${PART}`;
/** Their text is no paragraph, or has an order of its own. */
const LEFT_ALONE = /^(?:math|select|style|svg|textarea)$/i;

/** Only those in view are laid out. What does not fit beside them is cut off, so long lines have to wrap. */
export const PART_CSS = `${PART}{content-visibility:auto;contain-intrinsic-height:auto 2000px}`;

/** Between the cells of a table there may be any number of blanks. */
const lengthOf = (node: Node) => (LEFT_ALONE.test(node.nodeName) ? 0 : (node.textContent?.trim().length ?? 0));
const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE;
const isInLine = (node: Node) => !isElement(node) || !(node.matches(BLOCKS) || node.querySelector(BLOCKS));

/** Answers whether there were any. */
export function shortenParagraphs(holder: Element): boolean {
  if (lengthOf(holder) <= MOST_CHARS) return false;
  let isChanged = false;
  let paragraph: Node[] = [];
  const end = () => {
    const isLong = paragraph.reduce((chars, node) => chars + lengthOf(node), 0) > MOST_CHARS;
    if (isLong) putInParts(paragraph);
    isChanged ||= isLong;
    paragraph = [];
  };
  for (const node of Array.from(holder.childNodes)) {
    if (isInLine(node)) {
      paragraph.push(node);
      continue;
    }
    end();
    if (shortenParagraphs(node as Element)) isChanged = true;
  }
  end();
  return isChanged;
}

function putInParts(paragraph: readonly Node[]): void {
  let part: Element | undefined;
  let room = 0;
  for (const node of paragraph.flatMap((one) => (one.nodeType === one.TEXT_NODE ? piecesOf(one as Text) : one))) {
    const chars = lengthOf(node);
    if (!part || chars > room) {
      part = node.ownerDocument!.createElement('span');
      part.setAttribute('style', PART_STYLE);
      node.parentNode!.insertBefore(part, node);
      room = PART_CHARS;
    }
    part.append(node);
    room -= chars;
    if (isElement(node)) shortenParagraphs(node);
    // Where a line ends anyway, nobody sees the end of a part.
    if (node.nodeName === 'BR' && room < PART_CHARS / 2) part = undefined;
  }
}

/** Each ends with a line or a word where there is one, and never in the middle of a character. */
function piecesOf(text: Text): Text[] {
  const pieces = [text];
  for (let rest = text; rest.length > PART_CHARS; pieces.push(rest)) {
    const [piece] = /^[^]*\n|^[^]*\s|^[^]*[^\ud800-\udbff]/.exec(rest.data.slice(0, PART_CHARS))!;
    rest = rest.splitText(piece.length);
  }
  return pieces;
}
