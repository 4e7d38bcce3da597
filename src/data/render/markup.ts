/** Reads markup as text, without a document. */

/** Stands in for a picture that has not been loaded: one pixel that shows nothing. */
export const PLACEHOLDER_PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/** Elements whose content is no markup. */
const RAW_TEXT_ELEMENTS = new Set(
  'style script xmp iframe noembed noframes noscript textarea title plaintext'.split(' '),
);

/**
 * One byte a character: 1 where a reader of the markup stands between tags, 0 inside a tag, an attribute, a comment or
 * raw text. The "<" that opens a tag still counts as between.
 */
export function dataStateMask(html: string): Uint8Array {
  const mask = new Uint8Array(html.length);
  const after = (end: string, from: number) => {
    const at = html.indexOf(end, from);
    return at < 0 ? html.length : at + end.length;
  };
  let lower: string | undefined;
  for (let at = 0; at < html.length;) {
    mask[at] = 1;
    if (html[at] !== '<') {
      at++;
      continue;
    }
    if (html[at + 1] === '!') {
      if (html.startsWith('<!--', at)) at = after('-->', at + 4);
      else if (html.startsWith('<![CDATA[', at)) at = after(']]>', at + 9);
      else at = after('>', at + 2);
      continue;
    }
    if (html[at + 1] === '?') {
      at = after('>', at + 2);
      continue;
    }
    const isEnd = html[at + 1] === '/';
    const nameAt = at + (isEnd ? 2 : 1);
    if (!/[a-z]/i.test(html[nameAt] ?? '')) {
      at++;
      continue;
    }
    let end = nameAt;
    while (end < html.length && !/[\s/>]/.test(html[end]!)) end++;
    const name = html.slice(nameAt, end).toLowerCase();
    at = endOfTag(html, end);
    if (isEnd || !RAW_TEXT_ELEMENTS.has(name)) continue;
    if (name === 'plaintext') break;
    lower ??= html.toLowerCase();
    const close = lower.indexOf(`</${name}`, at);
    at = close < 0 ? html.length : close;
  }
  return mask;
}

/** Just after the ">" that ends the tag; one inside a quoted value does not. */
function endOfTag(html: string, from: number): number {
  for (let at = from; at < html.length; at++) {
    const character = html[at]!;
    if (character === '>') return at + 1;
    if (character !== '"' && character !== "'") continue;
    at = html.indexOf(character, at + 1);
    if (at < 0) return html.length;
  }
  return html.length;
}

/** A reference to a character that shows nothing. */
const BLANK_REFERENCE = /&(?:nbsp|zwnj|zwj|#160|#xa0|#8203|#8204|#847|#65279);$/i;

/** After this position only markup and white space follow. */
export function endOfVisibleText(html: string, mask: Uint8Array): number {
  for (let at = html.length - 1; at >= 0; at--) {
    if (!mask[at] || html[at] === '<' || /[\s\u{200b}-\u{200d}\u{feff}]/u.test(html[at]!)) continue;
    const reference = html[at] === ';' ? BLANK_REFERENCE.exec(html.slice(Math.max(0, at - 8), at + 1)) : null;
    if (!reference) return at + 1;
    at -= reference[0].length - 1;
  }
  return 0;
}

/** Takes out elements with all that they hold. One that never ends stays, and its end is looked for once. */
export function withoutElement(html: string, name: string): string {
  const opening = new RegExp(`<\\s*${name}\\b`, 'gi');
  const closing = new RegExp(`<\\s*/\\s*${name}\\b[^>]*(?:>|$)`, 'gi');
  let kept = '';
  let at = 0;
  while (opening.test(html)) {
    const start = opening.lastIndex;
    closing.lastIndex = start;
    if (!closing.test(html)) break;
    kept += html.slice(at, html.lastIndexOf('<', start - 1));
    opening.lastIndex = at = closing.lastIndex;
  }
  return kept + html.slice(at);
}

const ENTITIES: Record<string, string> = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&apos;': "'",
  '&zwnj;': '',
  '&zwj;': '',
};

/**
 * What someone would read, a line for each block. Markup that a document has written names no other characters than those
 * above; for a letter as it came, `characterOf` has to know the rest.
 */
export function textOfMarkup(html: string, characterOf = (entity: string) => entity): string {
  return html
    .replace(/<!--[^]*?(?:-->|$)/g, '')
    .replace(/<(style|script|title|head|xmp|noscript|textarea)\b[^]*?(?:<\/\1\s*>|$)/gi, '')
    .replace(/<br\b[^>]*(?:>|$)|<\/(?:p|div|li|tr|h[1-6]|blockquote|table|pre)\s*>/gi, '\n')
    .replace(/<\/t[dh]\s*>/gi, ' ')
    .replace(/<(?:[!?]|\/?[a-z])[^>]*(?:>|$)/gi, '')
    .replace(/&(?:#(\d+)|#x([\da-f]+)|[a-z][a-z\d]*);/gi, (entity, decimal?: string, hex?: string) => {
      const point = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : undefined;
      // Old programs number quotes and dashes as Windows does, where Unicode has control characters.
      const isWindows = point !== undefined && point >= 0x80 && point < 0xa0;
      if (point === undefined || isWindows) return ENTITIES[entity.toLowerCase()] ?? characterOf(entity);
      return point > 0 && point <= 0x10ffff ? String.fromCodePoint(point) : '';
    });
}
