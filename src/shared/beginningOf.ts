/** The beginning of a text that is too long, which never ends within a character: a family or a flag is made of several. */
const CHARACTERS = new Intl.Segmenter();

export function beginningOf(text: string, mostUnits: number): string {
  if (text.length <= mostUnits) return text;
  // What follows decides where a character ends.
  const { index: end = 0 } = CHARACTERS.segment(text.slice(0, mostUnits + 2)).containing(mostUnits) ?? {};
  return text.slice(0, end);
}
