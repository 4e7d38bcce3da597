/**
 * Tables as plain text: a line for each row, a gap between its cells. Designed mail is made of tables too; there each
 * cell that holds more than a few words stands on lines of its own.
 */
import type { DomNode, FormatCallback, RecursiveCallback } from 'html-to-text';

type BlockTextBuilder = Parameters<FormatCallback>[2];

const GAP = '  ';
/** Two longer texts side by side are columns of a page, and nobody could read them in one line. */
const MAX_CELL_CHARS = 60;
const SPACED_ELEMENTS = new Set('p h1 h2 h3 h4 h5 h6 ul ol blockquote'.split(' '));

/** Invisible characters fill many a designed letter. */
export const hasWords = (text: string) => /[^\s\p{Cf}\u{34f}]/u.test(text);

/** Writes nodes apart from the rest of the letter, a text for each group. */
function textsOf(groups: DomNode[][], walk: RecursiveCallback, builder: BlockTextBuilder): string[] {
  let texts: string[] = [];
  builder.openTable();
  builder.openTableRow();
  for (const nodes of groups) {
    builder.openTableCell();
    walk(nodes, builder);
    builder.closeTableCell();
  }
  builder.closeTableRow();
  builder.closeTable({
    tableToString([cells = []]) {
      texts = cells.map(({ text }) => text).filter(hasWords);
      return '';
    },
  });
  return texts;
}

function addLines(text: string, lineBreaks: number, builder: BlockTextBuilder): void {
  builder.openTable();
  builder.closeTable({ tableToString: () => text, leadingLineBreaks: lineBreaks, trailingLineBreaks: lineBreaks });
}

const isLarge = (text: string) => text.length > MAX_CELL_CHARS || text.includes('\n');
const isColumn = (text: string) => text.length > MAX_CELL_CHARS && text.includes('\n');

/** What a cell says below its first line stands below the row. */
function besideEachOther(cells: string[]): string {
  const lines = cells.map((text) => text.split('\n'));
  return [lines.map(([first]) => first).join(GAP), ...lines.flatMap((cell) => cell.slice(1))].join('\n');
}

export const formatTable: FormatCallback = (table, walk, builder) =>
  addLines(textsOf([table.children], walk, builder).join(''), 2, builder);

export const formatRow: FormatCallback = (row, walk, builder) => {
  const isCell = ({ name }: DomNode) => name === 'td' || name === 'th';
  const cells = row.children.map((node) => (isCell(node) ? node.children : [node]));
  const texts = textsOf(cells, walk, builder);
  const isPage = texts.some(isColumn) || texts.filter(isLarge).length > 1;
  const isParagraph = texts.length === 1 && cells.flat().some(({ name = '' }) => SPACED_ELEMENTS.has(name));
  addLines(isPage ? texts.join('\n\n') : besideEachOther(texts), isPage || isParagraph ? 2 : 1, builder);
};
