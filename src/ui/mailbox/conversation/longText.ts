/** Long texts are drawn in parts, of which the browser lays out only what is in view. */

const PART_CHARS = 20_000;
const BLANK_OUTSIDE_TAGS = / (?![^<>]*>)/g;
const LINK_END = '</a>';

/**
 * Whole lines; the line breaks between two parts are left out. Each part is to be a block with the class "text-part". An
 * endless line ends after a word: where it changes its direction at each, a browser would need minutes for it.
 */
export function partsOf(text: string): string[] {
  const parts: string[] = [];
  for (let at = 0; at < text.length;) {
    const lineEnd = text.indexOf('\n', at + PART_CHARS);
    let end = lineEnd < 0 ? text.length : lineEnd;
    if (end - at > 2 * PART_CHARS) end = Math.min(end, endOfWord(text, at + PART_CHARS));
    parts.push(text.slice(at, end));
    at = /[ \n]/.test(text.charAt(end)) ? end + 1 : end;
  }
  return parts;
}

/** An endless word ends anywhere, but not within a link, nor in the middle of a character. */
function endOfWord(text: string, from: number): number {
  const latest = from + PART_CHARS;
  BLANK_OUTSIDE_TAGS.lastIndex = from;
  const blank = BLANK_OUTSIDE_TAGS.exec(text)?.index ?? Infinity;
  if (blank < latest) return blank;
  const linkEnd =
    text.lastIndexOf('<a ', latest) > text.lastIndexOf(LINK_END, latest) ? text.indexOf(LINK_END, latest) : -1;
  if (linkEnd >= 0) return linkEnd + LINK_END.length;
  const [begun = ''] = /(?:&[#\w]{0,9}|[\ud800-\udbff])$/.exec(text.slice(from, latest)) ?? [];
  return latest - begun.length;
}
