/** Letters as mail programs write them when somebody answers between the quoted lines. */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { textOfMarkup } from './markup.ts';
import { foldQuoted } from './quoteFold.ts';

const ADA = 'Ada &lt;<a href="mailto:ada@x.example">ada@x.example</a>&gt;';
/**
 * The last line ends with a break too. Finding it in view shows that the signature was not cut
 * short.
 */
const SIGNATURE = 'Bo Lund<br>Ferries<br>Quay 4<br>+44 1234<br>';
const gmailQuote = (text: string) =>
  `<blockquote class="gmail_quote" style="margin:0px 0px 0px 0.8ex;border-left:1px solid"><div dir="ltr">${text}</div></blockquote>`;
/**
 * What goes `below` lands inside the container, after the attribution, so answers typed between
 * the quotes are in there with them.
 */
const gmail = (top: string, below: string, attribution = `On Mon, 5 Jan 2026 at 09:12, ${ADA} wrote:`) =>
  `<div dir="ltr">${top}</div><br><div class="gmail_quote gmail_quote_container"><div dir="ltr" class="gmail_attr">${attribution}<br></div>${below}</div>`;
const cite = (text: string) => `<blockquote type="cite"><div>${text}</div></blockquote>`;

/**
 * `inView` and `folded` hold words to be met in that order, not whole texts; an empty `folded`
 * means that nothing may be folded. After Nine?, Yes, Bye only Bye goes, as no answer follows it,
 * yet a signature below Bye keeps it in view.
 */
const letters: [program: string, html: string, inView: string, folded: string][] = [
  [
    'Gmail',
    gmail('See below', `${gmailQuote('Nine?')}<div>Yes</div>${gmailQuote('Ten?')}<div>No</div>`),
    'See below Nine? Yes Ten? No',
    '',
  ],
  [
    'Gmail, with more of the letter below the last answer',
    gmail('Hi', `${gmailQuote('Nine?')}<div>Yes</div>${gmailQuote('Bye')}`),
    'Hi Nine? Yes',
    'Bye',
  ],
  [
    'Gmail, in other words',
    gmail('Hei', `${gmailQuote('Ni?')}<div>Ja</div>`, `man. 5. jan. 2026 kl. 09:12 skrev ${ADA}:`),
    'Ni? Ja',
    '',
  ],
  [
    'Gmail, with a signature above the quotation',
    gmail(
      `Hi<br><div><br></div><span class="gmail_signature_prefix">-- </span><br><div dir="ltr" class="gmail_signature">${SIGNATURE}</div>`,
      `${gmailQuote('Nine?')}<div>Yes</div>`,
    ),
    'Hi +44 1234 Nine? Yes',
    '',
  ],
  [
    'Gmail, answered above',
    gmail('Yes', gmailQuote(`Nine?${gmail('', gmailQuote('When?'))}`)),
    'Yes',
    'wrote: Nine? When?',
  ],
  [
    'Gmail, forwarded',
    gmail(
      'FYI',
      `<br>Nine?<br>On Sunday Cy wrote:<br>${gmailQuote('When?')}<div>Ada</div>`,
      `---------- Forwarded message ---------<br>From: ${ADA}<br>Subject: Tides`,
    ),
    'FYI',
    'Forwarded Nine? When? Ada',
  ],
  [
    'citations beside each other',
    `<div>Hi</div><div><br><blockquote type="cite"><div>On 5 Jan 2026, at 09:12, Ada &lt;ada@x.example&gt; wrote:</div><br><div>Nine?</div></blockquote><div>Yes</div>${cite('Ten?')}<div>No</div></div>`,
    'Hi Nine? Yes Ten? No',
    '',
  ],
  [
    'a citation, its writer named in an element of its own',
    `<div>On 05/01/2026 09:12, Ada wrote:<br></div>${cite('Nine?')}<p>Yes</p>${cite('Bye')}<div>-- <br>Bo</div>`,
    'Nine? Yes Bye Bo',
    '',
  ],
  [
    'citations in the wrapper of another program',
    `<div>Hi</div><div class="quote">On Monday, January 5th, 2026 at 09:12, Ada &lt;ada@x.example&gt; wrote:<br>${cite('Nine?')}<div>Yes</div>${cite('Bye')}</div>`,
    'Hi Nine? Yes',
    'Bye',
  ],
];
// The place of the answer decides. Below a block that holds Outlook's headers, Yes keeps that
// block in view. In the last letter the headers stand outside any block, so all from there on is
// history, its Yes included.
letters.push(
  [
    'a mailing list, answered below a letter with a signature',
    `<p>On Monday Ada wrote:</p>${cite(`Nine?<br>-- <br>${SIGNATURE}`)}<p>Yes</p>`,
    'Nine? +44 1234 Yes',
    '',
  ],
  [
    'Outlook, answered below its headers in Gmail',
    gmail('', `${gmailQuote('<b>From:</b> Cy<br><b>Sent:</b> Sunday<br>Nine?')}<div>Yes</div>`),
    'From: Sent: Nine? Yes',
    '',
  ],
  [
    'Outlook, with answers in its history',
    `<p>Noted</p><p><b>From:</b> Cy<br><b>Sent:</b> Sunday<br>Fine</p>${cite('Nine?')}<p>Yes</p>`,
    'Noted',
    'Sent: Fine Nine? Yes',
  ],
);
/**
 * Each search starts where the last hit began, and a miss stays at -1 to the end. In "Hi Nine?
 * Yes" the words "Nine? Yes" are met at 3 and 9. An empty `words` passes for any text.
 */
const isInOrder = (text: string, words: string) =>
  words.split(' ').reduce((at, word) => (at < 0 ? at : text.indexOf(word, at)), 0) >= 0;

for (const [program, html, inView, folded] of letters) {
  test(`${program}: only what nobody answered is folded away`, () => {
    const { fresh, trimmed } = foldQuoted(html);
    const [shown, hidden] = [textOfMarkup(fresh), textOfMarkup(trimmed)];
    assert.ok(isInOrder(shown, inView), shown);
    assert.ok(isInOrder(hidden, folded), hidden);
    // An empty `folded` splits into one empty word, which any text includes, so it is dropped
    // first. Parts of words count as well: a folded "No" would be met in "Noted".
    const strays = folded.split(' ').filter((word) => word && shown.includes(word));
    // The second value catches what `isInOrder` lets pass: text hidden although `folded` is empty.
    assert.deepEqual([strays, hidden !== ''], [[], folded !== '']);
  });
}

test('in a plain text, a long signature above the answers hides none of them', () => {
  const text = `Hi\n-- \n${SIGNATURE.replaceAll('<br>', '\n')}\nOn Monday Ada wrote:\n> Nine?\nYes\n> Bye`;
  const { fresh, trimmed } = foldQuoted(text, 'text');
  assert.ok(fresh.endsWith('> Nine?\nYes'), fresh);
  // Compared whole, so the line break before the quotation may not be left on it.
  assert.equal(trimmed, '> Bye');
});
