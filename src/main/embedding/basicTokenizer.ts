/** Splits a text into words and punctuation marks, exactly as it was done when the model learned its vocabulary. */

export interface TokenizerConfig {
  /** Also takes the accents away. */
  doLowerCase: boolean;
  /** Each ideograph is a word. */
  tokenizeChineseChars: boolean;
}

const CJK_RE =
  /[\u{4E00}-\u{9FFF}\u{3400}-\u{4DBF}\u{20000}-\u{2A6DF}\u{2A700}-\u{2B73F}\u{2B740}-\u{2B81F}\u{2B820}-\u{2CEAF}\u{F900}-\u{FAFF}\u{2F800}-\u{2FA1F}]/gu;
/** Controls and half characters. One that is newer than this program's tables stays, as a letter that nobody knows. */
const NO_TEXT = /[^\t\n\r\P{Cc}]|[\p{Cf}\p{Co}\p{Cs}\uFFFD]/gu;
const MARKS_AND_RUNS = /[!-/:-@[-`{-~\p{P}]|[^!-/:-@[-`{-~\p{P}]+/gu;

const cleanText = (text: string) => text.replace(NO_TEXT, '').replace(/\s/g, ' ');
const splitChineseChars = (text: string) => text.replace(CJK_RE, ' $& ');
const stripAccents = (text: string) => text.normalize('NFD').replace(/\p{Mn}/gu, '');
/** Letter by letter: a sigma at the end of a word is like any other. */
const lowerCase = (text: string) => text.replaceAll('Σ', 'σ').toLowerCase();

export function basicTokenize(text: string, { doLowerCase, tokenizeChineseChars }: TokenizerConfig): string[] {
  const clean = cleanText(text);
  const spaced = tokenizeChineseChars ? splitChineseChars(clean) : clean;
  return spaced
    .split(/\s+/)
    .flatMap((piece) => (doLowerCase ? stripAccents(lowerCase(piece)) : piece).match(MARKS_AND_RUNS) ?? []);
}
