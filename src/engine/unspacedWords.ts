/**
 * Chinese, Japanese, Thai and their neighbours write no spaces, so the search index takes a whole sentence for one
 * word. These are the pieces of such sentences, short enough to be what somebody looks for.
 */
const LETTER =
  '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}ー\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}]';
const UNSPACED = new RegExp(`${LETTER}{2,}`, 'gu');
const BEGINS_AS_PIECES = new RegExp(`^${LETTER}(?: |$)`, 'u');
const BEGINS_UNSPACED = new RegExp(`^${LETTER}`, 'u');
const LONGEST_PIECE = 5;
/** As in some forty pages. Signs in no order would grow to many times their length, and hold up the whole engine. */
const MOST_PIECES = 100_000;

export const isUnspaced = (word: string): boolean => BEGINS_UNSPACED.test(word);

export function unspacedWords(text: string): string {
  const pieces = new Set<string>();
  for (const [run] of text.matchAll(UNSPACED)) {
    const letters = Array.from(run);
    for (let at = 0; at < letters.length && pieces.size < MOST_PIECES; at++) {
      const longest = Math.min(LONGEST_PIECE, letters.length - 1, letters.length - at);
      for (let length = 1; length <= longest; length++) pieces.add(letters.slice(at, at + length).join(''));
    }
  }
  return [...pieces].join(' ');
}

/** What was written, of a text that got its pieces as a last line. One without such sentences got none. */
export function withoutUnspacedWords(text: string): string {
  const end = text.lastIndexOf('\n');
  if (!BEGINS_AS_PIECES.test(text.slice(end + 1))) return text;
  const written = text.slice(0, Math.max(0, end));
  return written.search(UNSPACED) < 0 ? text : written;
}
