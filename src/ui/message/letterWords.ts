/**
 * A web address or a key in a letter can be longer than the page. Such a word breaks where it meets an edge. A table would
 * rather grow, so where a letter has no room, its long words let their columns become narrower than they are.
 */

const LONG_WORD = 'tavren-long-word';
/** A line of dashes between two parts. */
const RULE = 'tavren-rule';
const TIGHT = 'tavren-tight';

export const LONG_WORDS_CSS =
  // It has no blanks, so it may break whatever is said of its line.
  `.${LONG_WORD}{overflow-wrap:break-word;white-space:pre-wrap}` +
  // What there is no room for would begin another line.
  `.${RULE}{display:inline-block;max-width:100%;height:1lh;overflow:hidden;vertical-align:bottom}` +
  `.${TIGHT} .${LONG_WORD}{overflow-wrap:anywhere}` +
  // Without a height it moves nothing, and no column becomes one character wide.
  `.${TIGHT} .${LONG_WORD}::before{content:"";float:left;width:16ch}`;

const SHOW_TEXT = 4;
const NO_WORDS = 'style, svg, math, select, textarea';
const TEXTS_LOOKED_AT = 100;
/** Rules out nearly all of a letter in little time. */
const MAYBE_LONG = /[\S\u00a0]{30}/;
/** Scripts without small letters need no blanks to break, or have no words of that length. */
const LONG_RUN = /[^\s\p{Lo}]{30,}/gu;
const REPEATED = /^([^\p{L}\p{N}]{1,2})\1+.?$/u;
/** Some editors write a blank that holds its neighbours together between all words. */
const HELD_TOGETHER = /[\S\u00a0]{80,}/u;
const HOLDING_BLANK = /(?<=\S)\u00a0(?=\S)/gu;

function* textsOf(letter: Element): Generator<Text> {
  const walker = letter.ownerDocument.createTreeWalker(letter, SHOW_TEXT);
  for (let text = walker.nextNode() as Text | null; text; text = walker.nextNode() as Text | null) yield text;
}

/** Once for each document. */
export function markLongWords(letter: Element): void {
  const found: [Text, RegExpExecArray[]][] = [];
  for (const text of textsOf(letter)) {
    if (!MAYBE_LONG.test(text.data) || text.parentElement?.closest(NO_WORDS)) continue;
    if (HELD_TOGETHER.test(text.data)) text.data = text.data.replace(HOLDING_BLANK, ' ');
    const words = [...text.data.matchAll(LONG_RUN)];
    if (words.length > 0) found.push([text, words]);
  }
  for (const [text, words] of found) {
    // From the last one on, so that the others stay in their places.
    for (const { index, 0: word } of words.toReversed()) {
      const long = text.splitText(index);
      long.splitText(word.length);
      const mark = letter.ownerDocument.createElement('span');
      mark.className = REPEATED.test(word) ? `${LONG_WORD} ${RULE}` : LONG_WORD;
      long.replaceWith(mark);
      mark.append(long);
    }
  }
}

/** Answers whether that can change anything. */
export function tighten(letter: Element, isTight: boolean): boolean {
  letter.classList.toggle(TIGHT, isTight);
  return letter.querySelector(`.${LONG_WORD}`) !== null;
}

/** The size in which most of a letter's beginning is written. */
export function textPxOf(letter: Element): number {
  const chars = new Map<number, number>();
  let looked = 0;
  for (const { data, parentElement } of textsOf(letter)) {
    const length = data.trim().length;
    if (length === 0 || !parentElement || parentElement.closest(NO_WORDS)) continue;
    const px = Number.parseFloat(letter.ownerDocument.defaultView!.getComputedStyle(parentElement).fontSize);
    chars.set(px, (chars.get(px) ?? 0) + length);
    if (++looked === TEXTS_LOOKED_AT) break;
  }
  const [most] = [...chars].toSorted(([, one], [, other]) => other - one);
  return most?.[0] ?? 0;
}
