/**
 * Breaks endless paragraphs into blocks. A browser looks at all of a paragraph for each change of script or direction in it,
 * so one of a million characters can take minutes.
 */

const MOST_CHARS = 20_000;
const PART_CHARS = 10_000;
/** Also knows them again after they were sent, or kept as a draft. */
const PART_STYLE = 'display:block;min-height:1px';
const PART = `[style="${PART_STYLE}"]`;
/** All that makes no paragraph of its own. */
const IN_LINE =
  /^(?:a|abbr|acronym|b|bdi|bdo|big|br|cite|code|data|del|dfn|em|font|i|img|ins|kbd|mark|nobr|q|s|samp|small|span|strike|strong|sub|sup|svg|time|tt|u|var|wbr)$/i;
const BLOCKS = `address, article, blockquote, center, div, dl, h1, h2, h3, h4, hr, li, p, pre, section, table, ${PART}`;

/** Only those in view are laid out. What does not fit beside them is cut off, so long lines have to wrap. */
export const PART_CSS = `${PART}{content-visibility:auto;contain-intrinsic-height:auto 2000px}`;

const lengthOf = (node: Node) => node.textContent?.length ?? 0;
const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE;
const isInLine = (node: Node) =>
  !isElement(node) || (IN_LINE.test(node.nodeName) && !node.matches(PART) && !node.querySelector(BLOCKS));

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
    if (isElement(node) && node.nodeName !== 'svg') shortenParagraphs(node);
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
