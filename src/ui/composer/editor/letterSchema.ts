/**
 * What the editor itself can hold of a letter: the user's own words with their formats, pictures and tables. Whatever else
 * a letter has, such as the message that it answers, lies in islands.
 */
import { Extension, Mark, Node, type Extensions } from '@tiptap/core';
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table';
import { StarterKit } from '@tiptap/starter-kit';
import { textOfMarkup } from '../../../data/render/markup.ts';
import { directionOf } from '../model/textDirection.ts';
import { canonicalTextAlign, canonicalTextColour, refuseInlineImage } from './bodyRules.ts';
import { copiedIsland, recallIsland, COPIED_ISLAND } from './copiedIslands.ts';
import { FITTED } from './fittedPicture.ts';
import { IslandView, type IslandPorts } from './IslandView.ts';
import { isLinkAddress } from './linkValue.ts';
import { showPicture, type PictureSource } from './pictures.ts';
import { UndoSteps } from './undoSteps.ts';

/** As a browser writes them down, so that a saved table is known again. */
export const TABLE_STYLE = 'border-collapse: collapse;';
export const CELL_STYLE = 'min-width: 60px; padding: 4px 8px; border: 1px solid rgb(160, 160, 160);';

/**
 * Both the parse rule for pictures and whoever checks an address elsewhere rest on this one test.
 * At least one character must follow "cid:", so a bare "cid:" gets no free pass and goes on to
 * refuseInlineImage like any other address.
 */
export const isPictureOfLetter = (src: string): boolean => /^cid:./i.test(src) || refuseInlineImage(src, '') === null;

/** A line without a gap below it. Other programs write most of their text in such. */
const isLine = (element: HTMLElement) =>
  !element.querySelector('p, div, h1, h2, h3, h4, h5, h6, ul, ol, table, blockquote, pre, hr');

const Paragraph = Node.create({
  name: 'paragraph',
  priority: 1000,
  group: 'block',
  content: 'inline*',
  // Chooses the tag in renderHTML and is therefore not written out as an attribute. Without it a
  // line read from a div would be saved as a p and gain a gap.
  addAttributes: () => ({
    isLine: { default: false, parseHTML: (element) => element.tagName === 'DIV', rendered: false },
  }),
  // `isLine(element) && null` gives null, which accepts the div, or false, which turns the rule
  // down. A div around two paragraphs is thus no paragraph itself, and the two inside are read on
  // their own.
  parseHTML: () => [{ tag: 'p' }, { tag: 'div', getAttrs: (element) => isLine(element) && null }],
  renderHTML: ({ node, HTMLAttributes }) => [node.attrs['isLine'] ? 'div' : 'p', HTMLAttributes, 0],
});

const BlockLook = Extension.create({
  name: 'blockLook',
  addGlobalAttributes: () => [
    {
      types: ['paragraph', 'heading'],
      attributes: {
        align: {
          default: null,
          parseHTML: (element) => canonicalTextAlign(element.style.textAlign),
          renderHTML: ({ align }) => (align ? { style: `text-align: ${align}` } : {}),
        },
        // What the words tell themselves need not be kept, and would outlive them.
        dir: {
          default: null,
          // Where directionOf finds "ltr", dir="ltr" becomes null while dir="rtl" is kept. Words
          // that give undefined drop the attribute too, and an empty dir ends as null.
          parseHTML: ({ dir, textContent }) =>
            [dir, undefined].includes(directionOf(textContent)) ? null : dir || null,
        },
      },
    },
    {
      types: ['bulletList', 'orderedList', 'blockquote', 'table'],
      attributes: { dir: { default: 'auto', parseHTML: () => 'auto' } },
    },
  ],
});

const TextColour = Mark.create({
  name: 'colour',
  addAttributes: () => ({
    value: {
      default: null,
      parseHTML: (element) => canonicalTextColour(element.style.color),
      renderHTML: ({ value }) => ({ style: `color: ${value}` }),
    },
  }),
  // With `consuming: false` other rules still get to see the same span, so further formats on it
  // are not lost to the colour.
  parseHTML: () => [
    {
      tag: 'span',
      consuming: false,
      getAttrs: (element) => canonicalTextColour(element.style.color) !== null && null,
    },
  ],
  renderHTML: ({ HTMLAttributes }) => ['span', HTMLAttributes, 0],
});

const pictureNode = (pictures: PictureSource) =>
  Node.create({
    name: 'picture',
    group: 'inline',
    inline: true,
    draggable: true,
    // Of the styles of a picture one thing is kept: any max-width at all becomes FITTED, whatever
    // its value was.
    addAttributes: () => ({
      src: { default: null },
      alt: { default: null },
      title: { default: null },
      width: { default: null },
      height: { default: null },
      style: { default: null, parseHTML: ({ style }) => (style.maxWidth ? FITTED : null) },
    }),
    parseHTML: () => [
      { tag: 'img[src]', getAttrs: (element) => isPictureOfLetter(element.getAttribute('src') ?? '') && null },
    ],
    renderHTML: ({ HTMLAttributes }) => ['img', HTMLAttributes],
    // What is seen while writing. The address that showPicture finds is set on this element alone,
    // so the document and renderHTML keep the "cid:" one.
    addNodeView:
      () =>
      ({ HTMLAttributes }) => {
        // Kept out of the loop below, which would set it as it stands and make the browser fetch
        // it. showPicture decides what the element may load.
        const { src, ...look } = HTMLAttributes as Record<string, string>;
        const image = document.createElement('img');
        image.alt = '';
        // setAttribute would write a null down as the word "null". An alt that is given replaces
        // the empty one from above.
        for (const [name, value] of Object.entries(look)) if (value !== null) image.setAttribute(name, value);
        showPicture(image, src ?? '', pictures);
        return { dom: image };
      },
  });

/** Widths of another program's page mean nothing in this one. */
const WITHOUT_WIDTH = { colwidth: { default: null, parseHTML: () => null, rendered: false } };

const islandNode = (ports: IslandPorts) =>
  Node.create({
    name: 'island',
    group: 'island',
    atom: true,
    isolating: true,
    // An island has no content for the editor: its markup is carried whole in `html`. Neither
    // attribute is rendered, since copiedIsland writes what goes to the clipboard.
    addAttributes: () => ({
      html: { default: '', rendered: false },
      kind: { default: 'text', rendered: false },
    }),
    // Tried before rules of the usual priority 50, which would take the content apart. An element
    // that recallIsland doesn't know is turned down by false.
    parseHTML: () => [
      { tag: `[${COPIED_ISLAND}]`, priority: 100, getAttrs: (element) => recallIsland(element) ?? false },
    ],
    renderHTML: ({ node }) => copiedIsland(node),
    renderText: ({ node }) => textOfMarkup(String(node.attrs['html'])),
    addNodeView:
      () =>
      ({ node, view, getPos }) =>
        new IslandView(node, view, getPos, ports),
  });

/**
 * The kit's own document and paragraph are off because those below take their names. Islands form
 * a group that `doc` alone admits, so none can lie in a quote, a list or a table cell.
 */
export const letterExtensions = (islands: IslandPorts): Extensions => [
  StarterKit.configure({
    document: false,
    paragraph: false,
    codeBlock: false,
    // It would write into every letter that ends with a quote.
    trailingNode: false,
    heading: { levels: [1, 2] },
    link: {
      autolink: false,
      linkOnPaste: false,
      openOnClick: false,
      HTMLAttributes: { target: null, rel: null },
      isAllowedUri: isLinkAddress,
    },
  }),
  Node.create({ name: 'doc', topNode: true, content: '(block | island)+' }),
  Paragraph,
  BlockLook,
  UndoSteps,
  TextColour,
  pictureNode(islands.pictures),
  islandNode(islands),
  Table.extend({ renderHTML: () => ['table', { style: TABLE_STYLE, dir: 'auto' }, ['tbody', 0]], addNodeView: null }),
  TableRow,
  ...[TableCell, TableHeader].map((cell) =>
    cell
      .extend({
        addAttributes() {
          // The order counts: the later `colwidth` replaces the one of the parent, while its other
          // attributes, such as colspan, stay.
          return { ...this.parent?.(), ...WITHOUT_WIDTH };
        },
      })
      .configure({ HTMLAttributes: { style: CELL_STYLE } }),
  ),
];
