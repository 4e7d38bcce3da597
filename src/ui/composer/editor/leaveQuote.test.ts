// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isOnEmptyLine, partQuote } from './leaveQuote.ts';

/** With the cursor where `|` stands. */
function open(html: string) {
  const text = document.createElement('div');
  // A comment node survives parsing and marks the exact place, even between a text and its end
  // tag. Only the first `|` is replaced.
  text.innerHTML = html.replace('|', '<!---->');
  const mark = document.createTreeWalker(text, NodeFilter.SHOW_COMMENT).nextNode()!;
  const cursor = {
    startContainer: mark.parentNode!,
    startOffset: Array.from(mark.parentNode!.childNodes).indexOf(mark as ChildNode),
  };
  // Goes only after its index is read. The nodes before it keep their places, so the offset still
  // holds: in `a<br>|<br>b` it is 2.
  mark.parentNode!.removeChild(mark);
  return { text, cursor };
}

/**
 * The attribute shows that both halves keep what the quote had.
 */
const quote = (html: string) => `<blockquote type="cite">${html}</blockquote>`;
const OWN = '<div><br></div>';

/**
 * In "lines", the break before the cursor and the one behind it are trimmed, which leaves `a` and
 * `b<br>`. A half with nothing left in it vanishes, as at the end and the beginning.
 */
const QUOTES: [what: string, html: string, isEmptyLine: boolean, parted: string][] = [
  ['a paragraph', quote('<p>a</p><p>|<br></p><p>b</p>'), true, `${quote('<p>a</p>')}${OWN}${quote('<p>b</p>')}`],
  ['lines', quote('a<br>|<br>b<br>'), true, `${quote('a')}${OWN}${quote('b<br>')}`],
  ['the end', quote('<div>a</div>\n<div>|<br></div>'), true, `${quote('<div>a</div>')}${OWN}`],
  ['the beginning', quote('|<br><b>a</b>'), true, `${OWN}${quote('<b>a</b>')}`],
  [
    'the middle of a line',
    quote('<p>a <i>b|</i> c</p>'),
    false,
    `${quote('<p>a <i>b</i></p>')}${OWN}${quote('<p> c</p>')}`,
  ],
  ['beside a picture', quote('<p><img>|</p>'), false, `${quote('<p><img></p>')}${OWN}`],
  ['one level of two', quote(`a${quote('b<br>|<br>c')}`), true, quote(`a${quote('b')}${OWN}${quote('c')}`)],
];

for (const [what, html, isEmptyLine, parted] of QUOTES) {
  test(`a quote is parted around the user's own line: ${what}`, () => {
    const { text, cursor } = open(html);
    // Asked before the quote is parted, since that moves the nodes to which the cursor refers.
    assert.equal(isOnEmptyLine(cursor), isEmptyLine);
    partQuote(cursor);
    assert.equal(text.innerHTML, parted);
  });
}

test('outside of a quote nothing is parted', () => {
  const { text, cursor } = open(`<p>a</p><p>|<br></p>${quote('b')}`);
  // The array is filled from left to right, so the children are counted after the attempt.
  assert.deepEqual([partQuote(cursor), text.children.length], [undefined, 3]);
});
