/** Long texts are drawn in parts, of which the browser lays out only what is in view. */

const PART_CHARS = 20_000;

/**
 * Whole lines; the line breaks between two parts are left out. Each part is to be a block with the class "text-part". An
 * endless line ends after a word: where it changes its direction at each, a browser would need minutes for it.
 */
export function partsOf(text: string): string[] {
  const parts: string[] = [];
  const blankOutsideTags = / (?![^<>]*>)/g;
  for (let at = 0; at < text.length;) {
    const lineEnd = text.indexOf('\n', at + PART_CHARS);
    let end = lineEnd < 0 ? text.length : lineEnd;
    if (end - at > 2 * PART_CHARS) {
      blankOutsideTags.lastIndex = at + PART_CHARS;
      end = Math.min(end, blankOutsideTags.exec(text)?.index ?? end);
    }
    parts.push(text.slice(at, end));
    at = end + 1;
  }
  return parts;
}
