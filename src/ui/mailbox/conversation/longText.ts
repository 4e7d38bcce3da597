/** Long texts are drawn in parts, of which the browser lays out only what is in view. */

const PART_CHARS = 20_000;

/** Whole lines; the line breaks between two parts are left out. Each part is to be a block with the class "text-part". */
export function partsOf(text: string): string[] {
  const parts: string[] = [];
  for (let at = 0; at < text.length;) {
    const lineEnd = text.indexOf('\n', at + PART_CHARS);
    const end = lineEnd < 0 ? text.length : lineEnd;
    parts.push(text.slice(at, end));
    at = end + 1;
  }
  return parts;
}
