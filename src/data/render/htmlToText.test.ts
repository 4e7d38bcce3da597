/*
 * Checks how `htmlToText` lays out tables, from small lists of data to pages built of nested
 * tables. Markup put together by two helpers is compared with the exact text, blanks and empty
 * lines included.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { htmlToText } from './htmlToText.ts';

/**
 * The line break between the cells is blank space in the markup, and none of it may show in the
 * text.
 */
const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('\n')}</tr>`;
const article = (title: string) => `<h2>${title}</h2><p>There is more to read about it here.</p>`;

/**
 * An empty cell leaves no gap of its own: Marigold, nothing and 1.234,50 come out with a single
 * gap of two blanks.
 */
const tables: { name: string; html: string; text: string }[] = [
  {
    name: 'a line for each row, a gap between its cells',
    html: `<p>Prices:</p><table><thead><tr><th>Boat</th><th>Price</th></tr></thead>${row('<p>Marigold</p>', '', '<p>1.234,50</p>')}</table>`,
    text: 'Prices:\n\nBoat  Price\nMarigold  1.234,50',
  },
  {
    name: 'what a cell says in several lines stands below',
    html: `<table>${row('Lamp<br>Size M', '1', '12 €')}${row('Total', '12 €')}</table>`,
    text: 'Lamp  1  12 €\nSize M\nTotal  12 €',
  },
  {
    name: 'a designed page reads from top to bottom, without gaps for its frames',
    html: `<table>${row('&nbsp;', `<table>${row('<img src="x">')}${row('<p>Dear Ada,</p>')}${row('<p>hello.</p>')}</table>`, '&zwnj;')}
      ${row(article('Left'), article('Right'))}</table>`,
    text: 'Dear Ada,\n\nhello.\n\nLeft\n\nThere is more to read about it here.\n\nRight\n\nThere is more to read about it here.',
  },
];

for (const { name, html, text } of tables) {
  test(`tables as text: ${name}`, () => {
    assert.equal(htmlToText(html), text);
  });
}
