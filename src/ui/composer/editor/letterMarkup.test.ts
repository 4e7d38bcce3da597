// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { getSchema } from '@tiptap/core';
import { test } from 'vitest';
import { plainTextToEditorHtml } from '../model/plainText.ts';
import { cleanForSending } from '../outgoingMarkup.ts';
import { drawIsland, writeIsland } from './islandMarkup.ts';
import { openLetter, writeLetter } from './letterMarkup.ts';
import { CELL_STYLE, letterExtensions, TABLE_STYLE } from './letterSchema.ts';
import { endOfOwnWords, openPlainLetter } from './ownWords.ts';

/**
 * Passed for each callback that these tests must never reach, so a call fails the test at once
 * instead of going unnoticed.
 */
const unused = () => assert.fail('nothing is drawn');
const schema = getSchema(
  letterExtensions({
    pictures: { pictureOf: unused },
    islands: new Set(),
    onInput: unused,
    onSelect: unused,
    stepBack: unused,
    takeIn: unused,
  }),
);
/**
 * Islands are on by default here, so markup the editor can't hold shows up as an island instead of
 * losing its look.
 */
const open = (html: string) => openLetter(html, schema);
/**
 * An island's `html` attribute still has the markup that `openLetter` stored, so comparing the
 * result with the source checks it word for word.
 */
const write = (letter: ReturnType<typeof open>) => writeLetter(letter, (island) => String(island.attrs['html']));
/** The user's own blocks by name, and islands by what they are. */
const shapeOf = (html: string) =>
  open(html)
    .children.map(({ type, attrs }) => (type.name === 'island' ? `[${attrs['kind']}]` : type.name))
    .join(' ');

/**
 * The empty second cell makes a full round: its break is dropped on opening, `keepBreaks` adds one
 * to the empty paragraph, and `tighten` takes that paragraph away again.
 */
const table = `<table style="${TABLE_STYLE}"><tbody><tr><td style="${CELL_STYLE}">a</td><td style="${CELL_STYLE}"><br></td></tr></tbody></table>`;
/**
 * Each entry is already in the form that `writeLetter` gives, since it must come back character
 * for character. In `first<br>second<br><br>` the last break is dropped on opening and added again
 * on writing, because a line that ends in a break needs one more to show. A `dir` stands only
 * where a block differs from what surrounds it: `b` in the right-to-left list keeps its paragraph
 * because of that attribute, while its neighbour is unwrapped.
 */
const OWN = [
  '<p>Hello <strong>there</strong>, <em>you</em> <u>and</u> <s>him</s></p><p><br></p><p>Bye</p>',
  '<h1 style="text-align: center;">Title</h1><p style="text-align: right;">Leeds</p><p dir="rtl">שלום</p>',
  '<p dir="rtl">א, Google</p><p>050</p><ul dir="rtl"><li>א</li><li><p dir="ltr">b</p></li></ul><blockquote dir="rtl"><p>א</p></blockquote>',
  '<p><span style="color: rgb(220, 38, 38);">red</span> <a href="https://a.example/x">link</a></p>',
  '<ul><li>one<ul><li>two</li></ul></li><li><br></li></ul><ol start="3"><li>three</li></ol>',
  '<blockquote><p>wise</p></blockquote><hr>',
  '<p>first<br>second<br><br></p>',
  '<p>two &nbsp;spaces</p>',
  '<p>going on&nbsp;</p><ul><li>and <em>on&nbsp;</em></li></ul>',
  '<p><img src="cid:tn-1@tavren-mail" alt="x" width="20" style="max-width: 100%; height: auto;"></p>',
  '<div>a line</div><div><br></div><div>of another program</div>',
  table,
];

// `shapeOf` puts islands in brackets, so a bracket would mean that the user's own words could no
// longer be edited.
for (const html of OWN) {
  test(`the editor holds and writes ${html.slice(0, 50)}`, () => {
    assert.equal(write(open(html)), html);
    // Also when the draft comes back from its mailbox
    for (const markup of [html, cleanForSending(html)]) assert.doesNotMatch(shapeOf(markup), /\[/);
  });
}

// The paragraph sits in a quote to show that `freeLastSpace` goes down into nested blocks.
// `keepSpaces` makes the space non-breaking again on writing.
test('whoever goes on behind a last space finds an ordinary one', () => {
  assert.equal(open('<blockquote><p>going on&nbsp;</p></blockquote>').textContent, 'going on ');
});

// CSS function names ignore case and may contain escapes, and `image-set` takes an address without
// `url()`, so looking for the literal text `url(` would not be enough.
test('a quoted letter fetches nothing, however its styles name it, and leaves as it came', () => {
  const ways = [
    `url(a.png)`,
    `URL(a/b.png)`,
    String.raw`\0075\0072\006C(a.png)`,
    `image-set('https://a.example/b.png' 1x)`,
  ];
  // Drawing may change the style, but writing must give back the source string, background
  // included. `unused` fails the test if drawing asks for a picture.
  for (const way of ways) {
    const html = `<div style="color: red; background-image: ${way}">a</div>`;
    const place = document.createElement('div');
    place.append(drawIsland(html, { pictureOf: unused }));
    assert.doesNotMatch(place.firstElementChild!.getAttribute('style')!, /a\.|\\/, way);
    assert.equal(writeIsland(place), html);
  }
});

// The `>` in a value and the `<form>` in a title are there because they look like tags but are
// only attribute text, which must survive. The form and button are unwrapped, and the input goes
// entirely.
test('a quoted form leaves its words, and nothing to press', () => {
  const form = '<form><label>Size</label><input value="x>y"><button type="submit"><b>Order</b></button></form>';
  assert.equal(
    cleanForSending(`<p title="<form>">a</p>${form}`),
    '<p title="&lt;form&gt;">a</p><label>Size</label><b>Order</b>',
  );
});

// A pair gives the markup and what leaves; a single entry must leave unchanged. A hidden element
// loses its content but stays in place, and a rule from a style sheet is judged like an inline
// one.
test('what is quoted keeps to its place, and what nobody sees of it does not leave', () => {
  const cases = [
    ['<p style="position: absolute; top: 0px; color: red;">a</p>', '<p style="top: 0px; color: red;">a</p>'],
    ['<p style="margin-top: -130px !important;">a</p>', '<p style="margin-top: 0px;">a</p>'],
    ['<style>p { margin-bottom: -9px }</style><p>a</p>', '<p style="margin-bottom: 0px;">a</p>'],
    ['<p style="margin-left:40mm;text-indent:-40mm;mso-list:l0">a</p>'],
    ['<div style="display:none">a</div>b', '<div style="display:none"></div>b'],
    // Both are seen.
    ['<div style="width:1px;min-width:100%;overflow:hidden">a</div>'],
    ['<div style="height:0;padding-bottom:50%;overflow:hidden">a</div>'],
  ] as const;
  // A single entry has no second element, so `clean` falls back to `html`.
  for (const [html, clean = html] of cases) assert.equal(cleanForSending(html), clean);
});

/**
 * The table's `width` is not among the attributes held for a table, so any block around it becomes
 * an island.
 */
const newsletter = '<div style="background: #fff"><table width="600"><tbody><tr><td>x</td></tr></tbody></table></div>';
const KEPT: [what: string, html: string, shape: string][] = [
  [
    'an answer keeps signature and quote apart from the words',
    `<p><br></p><div class="tn-signature">Nora</div><p>Ada wrote:</p><blockquote data-source-date="x">${newsletter}</blockquote>`,
    'paragraph [signature] paragraph [quote]',
  ],
  ['a quote of another program', `<p>Yes</p><blockquote type="cite">${newsletter}</blockquote>`, 'paragraph [quote]'],
  ['designed blocks stay one text', `<p>Hi</p>${newsletter}<p style="margin: 0">x</p>`, 'paragraph [text]'],
  ['a long quote of plain paragraphs', `<blockquote>${'<p>word</p>'.repeat(8000)}</blockquote>`, '[quote]'],
  ['words without a block around them', 'one <font color="red">red</font> word', '[text]'],
  ['a picture from elsewhere is named, not lost', '<p>Logo <img src="https://a.example/logo.png"></p>', '[text]'],
  ['a colour that is not in the palette', '<p><span style="color: #123456">x</span></p>', '[text]'],
];

// The long quote has 8000 × 4 = 32,000 characters, above the limit of 30,000, so it becomes an
// island although its paragraphs could be held. Neighbouring text islands are merged, hence a
// single `[text]` for the designed blocks. Loose words get a `div` only for handling, and its
// inner markup is what is stored.
for (const [what, html, shape] of KEPT) {
  test(`word for word: ${what}`, () => {
    assert.equal(shapeOf(html), shape);
    assert.equal(write(open(html)), html);
  });
}

// `false` turns islands off, so the column widths are lost while the words and alignment stay. The
// alignment joins the cell's fixed style, and `CELL_ALIGN` takes it out before the comparison;
// otherwise the reopened table would be an island.
test('a table of a spreadsheet stays a table when its draft comes back', () => {
  const cells = '<td width="64" style="height: 15pt; text-align: right">12</td><th align="center">b</th>';
  const written = write(
    openLetter(`<table><colgroup><col width="64"></colgroup><tr>${cells}</tr></table>`, schema, false),
  );
  assert.match(written, /text-align: right;.*text-align: center;/);
  for (const markup of [written, cleanForSending(written)]) assert.equal(shapeOf(markup), 'table');
});

// The first paragraph begins with Latin letters, so its direction has to be stored. The second
// gets its direction from its own words and stores `null`, so it can change with them.
test('a direction lasts as long as the words that have it', () => {
  const words = '<p dir="rtl">Google א</p><p dir="rtl">א</p>';
  assert.deepEqual(
    open(words).children.map(({ attrs }) => attrs['dir']),
    ['rtl', null],
  );
  // The second `dir` is worked out anew from the words, as it differs from the left-to-right page.
  assert.equal(write(open(words)), words);
});

/**
 * `before` is the text ahead of the cursor, with nothing between blocks, as in `Yes.And`. The line
 * that introduces a quote is not part of the own words. Between two quotes the cursor goes behind
 * `Mine`, so the earlier quote counts as text before it.
 */
const PLACES: [what: string, html: string, before: string][] = [
  ['a new letter', '<p></p><div class="tn-signature">Nora</div>', ''],
  ['an answer', '<p></p><p>Ada wrote:</p><blockquote data-source-date="x">Hi</blockquote>', ''],
  [
    'an answer to a forward',
    '<p>a</p><p>Ada wrote:</p><blockquote data-source-date="x">---------- Forwarded message</blockquote>',
    'a',
  ],
  ['a saved answer', '<p>Yes.</p><p>And</p><p>Ada wrote:</p><blockquote><p>Hi</p></blockquote>', 'Yes.And'],
  ['a saved forward', '<p>See:</p><div><p>---------- Forwarded message ----------<br>x</p>y</div>', 'See:'],
  [
    'an answer between quotes',
    '<blockquote><p>a</p></blockquote><p>Mine</p><blockquote><p>b</p></blockquote>',
    'aMine',
  ],
  ['a letter that says nothing of others', '<p>One</p><ul><li>two</li></ul>', 'Onetwo'],
];

for (const [what, html, before] of PLACES) {
  test(`one goes on writing at the end of the own words: ${what}`, () => {
    const letter = open(html);
    assert.equal(letter.textBetween(0, endOfOwnWords(letter).head), before);
  });
}

/**
 * In `shown`, the bar marks the cursor. A blank line separates it from a signature, quote or
 * forward below, even when nothing has been written yet.
 */
const ANSWERED = 'On Monday, Ada wrote:\n\n> Hi';
const PLAIN: [what: string, text: string, shown: string][] = [
  ['nothing yet', '', '|'],
  ['a signature alone', 'Nora\nFeldt', '|\n\nNora\nFeldt'],
  ['words with a signature', 'see you.\n\nNora\nFeldt', 'see you.|\n\nNora\nFeldt'],
  ['words that end with a blank', 'see you ', 'see you |'],
  ['an answer', `Nora\nFeldt\n\n${ANSWERED}`, `|\n\nNora\nFeldt\n\n${ANSWERED}`],
  ['a saved answer', `Yes\n\n${ANSWERED}`, `Yes|\n\n${ANSWERED}`],
  ['a forward', '---------- Forwarded message ----------\nx', '|\n\n---------- Forwarded message ----------\nx'],
];

// The same signature is passed each time, also where the saved text lacks it, and it must not be
// added then.
for (const [what, saved, shown] of PLAIN) {
  test(`plain text opens with the cursor apart from what is below: ${what}`, () => {
    const { text, cursor } = openPlainLetter(plainTextToEditorHtml(saved), 'Nora\nFeldt');
    assert.equal(`${text.slice(0, cursor)}|${text.slice(cursor)}`, shown);
  });
}

// Empty markup yields no blocks, so `openLetter` creates a paragraph itself; the cursor would
// otherwise have no line to stand in.
test('nothing at all becomes a line to write in', () => {
  assert.equal(shapeOf(''), 'paragraph');
  assert.equal(shapeOf('<p></p>'), 'paragraph');
});
