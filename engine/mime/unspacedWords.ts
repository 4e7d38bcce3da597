/**
 * Chinese, Japanese, Thai and their neighbours write no spaces, so the search index takes a whole sentence for one
 * word. These are the pieces of such sentences, short enough to be what somebody looks for.
 */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]{2,}/gu;
const LONGEST_PIECE = 5;

export function unspacedWords(text: string): string {
  const pieces = new Set<string>();
  for (const [run] of text.matchAll(UNSPACED)) {
    const letters = Array.from(run);
    for (let length = 1; length <= Math.min(LONGEST_PIECE, letters.length - 1); length++) {
      for (let at = 0; at + length <= letters.length; at++) pieces.add(letters.slice(at, at + length).join(''));
    }
  }
  return [...pieces].join(' ');
}
