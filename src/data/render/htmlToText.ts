/** A message's body as plain text, for paper, files and quotations. */
import { compile, convert, type HtmlToTextOptions } from 'html-to-text';
import { formatRow, formatTable } from './tableText.ts';

const OPTIONS: HtmlToTextOptions = {
  wordwrap: false,
  // Deeper markup would exhaust the converter's stack.
  limits: { maxDepth: 500 },
  formatters: { wholeTable: formatTable, tableRow: formatRow },
  selectors: [
    { selector: 'table', format: 'wholeTable' },
    { selector: 'tr', format: 'tableRow' },
    { selector: 'a', options: { linkBrackets: ['(', ')'], hideLinkHrefIfSameAsText: true, noAnchorUrl: true } },
    { selector: 'ul', options: { itemPrefix: '* ' } },
    ...['script', 'style', 'title', 'img'].map((selector) => ({ selector, format: 'skip' })),
    ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6'].map((selector) => ({ selector, options: { uppercase: false } })),
  ],
};

export const htmlToText = (html: string): string => convert(html, OPTIONS).trim();

/** The character that a reference such as "&uuml;" stands for. One that nobody knows stays as it is. */
export const characterOf: (entity: string) => string = compile({ wordwrap: false });
