/**
 * Turns a letter's markup into the editor's document and back. The user's own words become text of the editor; what it could
 * not hold without loss becomes islands, whose markup comes out again word for word.
 */
import {
  DOMParser as DocumentParser,
  DOMSerializer,
  Fragment,
  type Node as DocumentNode,
  type Schema,
} from '@tiptap/pm/model';
import { directionOf } from '../model/textDirection.ts';
import { canonicalTextAlign, canonicalTextColour } from './bodyRules.ts';
import { FITTED } from './fittedPicture.ts';
import type { IslandContent } from './IslandView.ts';
import { CELL_STYLE, isPictureOfLetter, TABLE_STYLE } from './letterSchema.ts';
import { isLinkAddress } from './linkValue.ts';
import { inertBody } from './markup.ts';

/** Longer ones stay out of the editor's document, so that typing beside them stays quick. */
const LONGEST_OWN_BLOCK = 30_000;

type Check = (value: string, element: HTMLElement) => boolean;
const always: Check = () => true;
const withStyle =
  (wanted: string): Check =>
  (value) =>
    sortedStyle(value) === sortedStyle(wanted);
const sortedStyle = (style: string) =>
  style.toLowerCase().replace(/\s/g, '').split(';').filter(Boolean).sort().join(';');
/** One declaration and no other. */
const onlyStyle =
  (name: 'color' | 'textAlign', isKnown: (value: string) => boolean): Check =>
  (value, { style }) =>
    /^[^;]*;?\s*$/.test(value) && isKnown(style[name]);

const block = { dir: always, style: onlyStyle('textAlign', (value) => canonicalTextAlign(value) !== null) };
const CELL_ALIGN = /;?\s*text-align:\s*(?:left|center|right)(?=\s*(?:;|$))/i;
const cell = {
  colspan: always,
  rowspan: always,
  style: (value: string) => sortedStyle(value.replace(CELL_ALIGN, '')) === sortedStyle(CELL_STYLE),
};
const link = { href: isLinkAddress, target: always, rel: always, title: always };
const picture = {
  src: isPictureOfLetter,
  alt: always,
  title: always,
  width: always,
  height: always,
  style: withStyle(FITTED),
};

/** What the editor can hold, with the attributes that it keeps. */
const INLINE: Record<string, Record<string, Check>> = {
  A: link,
  B: {},
  BR: {},
  CODE: {},
  DEL: {},
  EM: {},
  I: {},
  IMG: picture,
  S: {},
  SPAN: { style: onlyStyle('color', (value) => canonicalTextColour(value) !== null) },
  STRIKE: {},
  STRONG: {},
  U: {},
};
const LINES: typeof INLINE = { P: block, DIV: block, H1: block, H2: block };
const HOLDERS: typeof INLINE = {
  BLOCKQUOTE: { dir: always },
  HR: {},
  LI: {},
  OL: { dir: always, start: always, type: always },
  TABLE: { dir: always, style: withStyle(TABLE_STYLE) },
  TBODY: {},
  TD: cell,
  TH: cell,
  TR: {},
  UL: { dir: always },
};

function isHeld(element: Element, isInLine = false): boolean {
  const inline = INLINE[element.tagName];
  const kept = inline ?? (isInLine ? undefined : (LINES[element.tagName] ?? HOLDERS[element.tagName]));
  if (!kept) return false;
  const isWithinLine = isInLine || inline !== undefined || element.tagName in LINES;
  return (
    Array.from(element.attributes).every(({ name, value }) => kept[name]?.(value, element as HTMLElement)) &&
    Array.from(element.children).every((child) => isHeld(child, isWithinLine))
  );
}

function islandKindOf(element: Element): IslandContent['kind'] | undefined {
  if (element.classList.contains('tn-signature')) return 'signature';
  if (element.hasAttribute('data-source-date')) return 'quote';
  const isOwn = (element.textContent ?? '').length <= LONGEST_OWN_BLOCK && isHeld(element);
  if (isOwn) return undefined;
  return element.tagName === 'BLOCKQUOTE' ? 'quote' : 'text';
}

const BLOCK =
  /^(?:address|article|aside|blockquote|center|details|div|dl|fieldset|figure|footer|form|h[1-6]|header|hr|main|nav|ol|p|pre|section|table|ul)$/i;
const isInline = (node: Node) => !BLOCK.test(node.nodeName);
const isBlank = (node: Node) => node.nodeType !== node.ELEMENT_NODE && /^[ \t\r\n]*$/.test(node.textContent ?? '');

/** The letter's blocks. Words that stand in none get one that `isAdded`. */
function blocksOf(body: HTMLElement): { element: Element; isAdded: boolean }[] {
  const blocks: { element: Element; isAdded: boolean }[] = [];
  let line: Element | undefined;
  for (const node of Array.from(body.childNodes)) {
    if (!isInline(node)) {
      blocks.push({ element: node as Element, isAdded: false });
      line = undefined;
    } else if (line || !isBlank(node)) {
      if (!line) blocks.push({ element: (line = body.ownerDocument.createElement('div')), isAdded: true });
      line.append(node);
    }
  }
  return blocks;
}

/** Without islands, what the editor can't hold loses its look and keeps its words. */
export function openLetter(html: string, schema: Schema, withIslands = true): DocumentNode {
  const parser = DocumentParser.fromSchema(schema);
  const blocks: DocumentNode[] = [];
  let own: Element[] = [];
  const settleOwn = () => {
    if (own.length === 0) return;
    const box = own[0]!.ownerDocument.createElement('div');
    box.append(...own);
    dropLastBreaks(box);
    blocks.push(...parser.parse(box).children.map(freeLastSpace));
    own = [];
  };
  for (const { element, isAdded } of blocksOf(inertBody(html))) {
    const kind = withIslands && islandKindOf(element);
    if (!kind) {
      own.push(element);
      continue;
    }
    settleOwn();
    const before = blocks.at(-1);
    const markup = isAdded ? element.innerHTML : element.outerHTML;
    // Blocks that belong together stay one text, through which the cursor can run.
    if (kind === 'text' && before?.attrs['kind'] === 'text') {
      blocks[blocks.length - 1] = before.type.create({ kind, html: String(before.attrs['html']) + markup });
    } else blocks.push(schema.nodes['island']!.create({ kind, html: markup }));
  }
  settleOwn();
  if (blocks.length === 0) blocks.push(schema.nodes['paragraph']!.create());
  return schema.topNodeType.create(null, Fragment.fromArray(blocks));
}

/** A break at the end of a block shows nothing, or stands for an empty line, which the editor shows without it. */
function dropLastBreaks(root: Element): void {
  for (const lineBreak of Array.from(root.querySelectorAll('br'))) {
    let end: Element = lineBreak;
    while (!followerOf(end) && end.parentElement && isInline(end.parentElement) && end.parentElement !== root) {
      end = end.parentElement;
    }
    const follower = followerOf(end);
    if (!follower || !isInline(follower)) lineBreak.remove();
  }
}

/** It was kept at the end of its block, where the next word may follow now. */
function freeLastSpace(node: DocumentNode): DocumentNode {
  if (!node.isTextblock) return node.copy(Fragment.fromArray(node.children.map(freeLastSpace)));
  const last = node.lastChild;
  if (!last?.text?.endsWith('\u{a0}')) return node;
  const text = node.type.schema.text(`${last.text.slice(0, -1)} `, last.marks);
  return node.copy(node.content.replaceChild(node.childCount - 1, text));
}

function followerOf(element: Element): ChildNode | null {
  let next = element.nextSibling;
  while (next && isBlank(next)) next = next.nextSibling;
  return next;
}

/** `htmlOf` answers the markup of an island as it is now. */
export function writeLetter(letter: DocumentNode, htmlOf: (island: DocumentNode) => string): string {
  const serializer = DOMSerializer.fromSchema(letter.type.schema);
  const { ownerDocument } = inertBody('');
  const written = letter.children.map((node) => {
    if (node.type.name === 'island') return htmlOf(node);
    const element = serializer.serializeNode(node, { document: ownerDocument }) as HTMLElement;
    const box = ownerDocument.createElement('div');
    box.append(element);
    writeDirections(box);
    keepBreaks(box);
    tighten(box);
    keepSpaces(box);
    return box.innerHTML;
  });
  return written.join('');
}

/** Only where a block runs otherwise than the page around it, which begins at the left. */
function writeDirections(root: Element): void {
  for (const block of Array.from(root.querySelectorAll('p, div, h1, h2, ul, ol, blockquote, table'))) {
    const around = block.parentElement?.closest('[dir]')?.getAttribute('dir') ?? 'ltr';
    const given = block.getAttribute('dir');
    const own = given && given !== 'auto' ? given : (directionOf(block.textContent) ?? around);
    if (own === around) block.removeAttribute('dir');
    else block.setAttribute('dir', own);
  }
}

/** Without a break an empty line would vanish, and so would one after the last break. */
function keepBreaks(root: Element): void {
  for (const line of Array.from(root.querySelectorAll('p, div, h1, h2'))) {
    let last: Node = line;
    while (last.lastChild) last = last.lastChild;
    if (last === line || last.nodeName === 'BR') line.append(root.ownerDocument.createElement('br'));
  }
}

/** Mail programs put a gap around each paragraph, which nobody wants between the points of a list or in a table. */
function tighten(root: Element): void {
  for (const paragraph of Array.from(root.querySelectorAll('li > p:first-child, :is(td, th) > p:only-child'))) {
    const next = paragraph.nextElementSibling;
    const isAlone = !next || /^[UO]L$/.test(next.tagName);
    if (isAlone && paragraph.attributes.length === 0) paragraph.replaceWith(...paragraph.childNodes);
  }
}

/** Of several spaces a mail program shows one, and none at the beginning of a line or at the end of a block. */
function keepSpaces(root: Element): void {
  const walker = root.ownerDocument.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  let before = ' ';
  let last: Text | undefined;
  const endBlock = () => {
    if (last?.data.endsWith(' ')) last.data = `${last.data.slice(0, -1)}\u{a0}`;
    last = undefined;
  };
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node.nodeType === node.ELEMENT_NODE) {
      const { tagName } = node as Element;
      if (tagName === 'BR' || !isInline(node)) before = ' ';
      else if (tagName === 'IMG') before = '';
      if (!isInline(node)) endBlock();
      else if (tagName === 'BR' || tagName === 'IMG') last = undefined;
      continue;
    }
    const text = node as Text;
    const kept = Array.from(text.data.replaceAll('\t', '    '), (character) => {
      before = character === ' ' && before === ' ' ? '\u{a0}' : character;
      return before;
    }).join('');
    if (kept !== text.data) text.data = kept;
    last = text;
  }
  endBlock();
}
