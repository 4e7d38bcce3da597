/**
 * Cleans the HTML of a letter that leaves as a file: nothing else guards whoever opens it. Reads tags as browsers do, and
 * leaves what does no harm as its sender wrote it.
 */
import { cleanedInRounds, withoutControls } from '../../data/render/allowList.ts';
import { PLACEHOLDER_PIXEL } from '../../data/render/markup.ts';
import { escapeHtml } from '../escapeHtml.ts';

const REMOVED_WITH_CONTENT = new Set(['script', 'style', 'iframe', 'object']);
/** The last two give other elements their addresses afterwards. */
const REMOVED_TAGS = new Set('embed base meta link frame applet portal fencedframe animate set'.split(' '));
const REMOVED_ATTRIBUTE = /^(?:on[a-z]|(?:image)?srcset$|ping$|xml:base$)/i;
const LEADS_SOMEWHERE = /^(?:(?:xlink:)?href|src|(?:form)?action)$/i;
/** What they say may look like an address, and nothing fetches it. */
const TEXT_ATTRIBUTE = /^(?:alt|title|value|label|placeholder|summary|cite|content|xmlns(?::.*)?|(?:aria|data)-.*)$/i;
/** In drawings, some styles are attributes of their own. */
const STYLE_ATTRIBUTE = /^(?:style|fill|stroke|filter|clip-path|mask|cursor|marker(?:-.*)?)$/i;
/** Their address is asked for only when somebody follows it. */
const LINKS = new Set(['a', 'area']);
const SCRIPT = /^(?:java|vb)script:/i;
const REMOTE = /^(?:(?:https?|ftps?|wss?|file|smb):|[\\/]{2})/i;
/** A backslash can hide all the others. */
const FETCHING_STYLE =
  /\\|url\s*\(|image-set\s*\(|\b(?:src|image)\s*\(|@import|expression\s*\(|behavior\s*:|-moz-binding/i;
/** Browsers take the second for the first. */
const PICTURES = new Set(['img', 'image']);

export const pureSanitizeEmailHtml = (html: string | null | undefined): string =>
  html?.trim() ? cleanedInRounds(withoutControls(html), cleanedOnce) : '';

function cleanedOnce(html: string): string {
  const endOf = elementEnds(html);
  const endOfComment = commentEnds(html);
  let safe = '';
  let at = 0;
  for (let open = html.indexOf('<'); open >= 0; open = html.indexOf('<', at)) {
    safe += html.slice(at, open);
    if (html.startsWith('<!--', open)) {
      at = endOfComment(open);
      continue;
    }
    const tag = readTag(html, open);
    if (tag === 'none') {
      safe += '<';
      at = open + 1;
      continue;
    }
    // Browsers drop all that follows. As text it does no harm, and nobody looks for a tag in it again.
    if (tag === 'endless') return safe + html.slice(open).replaceAll('<', '&lt;');
    at = tag.end;
    if (REMOVED_WITH_CONTENT.has(tag.name)) at = tag.isClosing ? at : endOf(tag);
    else if (!REMOVED_TAGS.has(tag.name)) safe += tag.opening + tag.attributes.map(cleaned(tag)).join('') + tag.closing;
  }
  return safe + html.slice(at);
}

// ------------------------------------------------------------------------------------------- tags

interface Attribute {
  gap: string;
  name: string;
  /** The equals sign with the space around it. */
  equals: string;
  quote: string;
  value: string;
}

interface Tag {
  name: string;
  isClosing: boolean;
  opening: string;
  attributes: Attribute[];
  closing: string;
  end: number;
}

const TAG_NAME = /<(\/?)([a-z][^\t\n\f\r />]*)/iy;
const GAP = /[\t\n\f\r /]*/y;
const ATTRIBUTE_NAME = /[^\t\n\f\r />][^\t\n\f\r />=]*/y;
const EQUALS = /[\t\n\f\r ]*=[\t\n\f\r ]*/y;
const BARE_VALUE = /[^\t\n\f\r >]*/y;

function readTag(html: string, open: number): Tag | 'none' | 'endless' {
  let at = open;
  const take = (pattern: RegExp): string => {
    pattern.lastIndex = at;
    const [text] = pattern.exec(html) ?? [''];
    at += text.length;
    return text;
  };
  const opening = take(TAG_NAME);
  if (!opening) return 'none';
  const attributes: Attribute[] = [];
  for (;;) {
    const gap = take(GAP);
    if (at >= html.length) return 'endless';
    if (html[at] === '>') {
      const isClosing = opening[1] === '/';
      const name = opening.slice(isClosing ? 2 : 1).toLowerCase();
      return { name, isClosing, opening, attributes, closing: `${gap}>`, end: at + 1 };
    }
    const name = take(ATTRIBUTE_NAME);
    const equals = take(EQUALS);
    const first = html[at];
    const quote = equals && (first === '"' || first === "'") ? first : '';
    if (!quote) {
      attributes.push({ gap, name, equals, quote, value: equals && take(BARE_VALUE) });
      continue;
    }
    const end = html.indexOf(quote, at + 1);
    if (end < 0) return 'endless';
    attributes.push({ gap, name, equals, quote, value: html.slice(at + 1, end) });
    at = end + 1;
  }
}

/** Says where an element ends. One that never does loses its tag alone, and its end is looked for once. */
function elementEnds(html: string): (tag: Tag) => number {
  const endless = new Set<string>();
  return ({ name, end }) => {
    if (endless.has(name)) return end;
    const closing = new RegExp(`</${name}(?=[\\t\\n\\f\\r />])`, 'gi');
    closing.lastIndex = end;
    const found = closing.exec(html);
    if (!found) endless.add(name);
    const last = found && readTag(html, found.index);
    return typeof last === 'object' && last ? last.end : end;
  };
}

/** One that never ends loses its beginning alone: other readers would show what follows. */
function commentEnds(html: string): (open: number) => number {
  const comment = /<!--(?:-?>|[^]*?--!?>)/y;
  const last = Math.max(html.lastIndexOf('-->'), html.lastIndexOf('--!>'), html.lastIndexOf('<!-->'));
  return (open) => {
    comment.lastIndex = open;
    return open < last && comment.test(html) ? comment.lastIndex : open + 4;
  };
}

// ------------------------------------------------------------------------------------- attributes

const cleaned =
  ({ name: tagName }: Tag) =>
  ({ gap, name, equals, quote, value }: Attribute): string => {
    if (REMOVED_ATTRIBUTE.test(name) || /["'<`]/.test(name)) return '';
    const written = (text: string, mark: string) => `${gap || ' '}${name}${equals}${mark}${text}${mark}`;
    const plain = withoutReferences(value);
    // What a browser makes of an address
    const target = plain.replace(/[\p{Cc} ]/gu, '');
    if (LEADS_SOMEWHERE.test(name) && SCRIPT.test(target)) return `${gap || ' '}${name}="#"`;
    const isFollowed = LINKS.has(tagName) && /href$/i.test(name);
    if (!isFollowed && !TEXT_ATTRIBUTE.test(name) && (REMOTE.test(target) || SCRIPT.test(target))) {
      const isPicture = PICTURES.has(tagName) && name.toLowerCase() === 'src';
      return isPicture ? written(PLACEHOLDER_PIXEL, quote || '"') : '';
    }
    if (STYLE_ATTRIBUTE.test(name) && FETCHING_STYLE.test(plain)) {
      const harmless = withoutFetches(plain);
      return harmless && written(escapeHtml(harmless), '"');
    }
    // A reader who stands elsewhere in the markup than this one finds no tag inside a value.
    const text = value.replaceAll('<', '&lt;').replaceAll('>', '&gt;');
    return quote || !/["'<=`]/.test(value) ? written(text, quote) : written(text.replaceAll('"', '&quot;'), '"');
  };

/** Judges each declaration by itself. One that is torn apart at a semicolon within it is none any more. */
const withoutFetches = (styles: string): string =>
  styles
    .split(';')
    .filter((declaration) => /^\s*[\w-]+\s*:/.test(declaration) && !FETCHING_STYLE.test(declaration))
    .join(';');

/** All by which an address or a style can be written in another way. */
const REFERENCES = new Map(
  Array.from(
    (
      `amp & AMP & lt < LT < gt > GT > quot " QUOT " apos ' colon : semi ; sol / bsol \\ lpar ( rpar ) comma , ` +
      'period . commat @ num # ast * hyphen - lowbar _ excl ! quest ? equals = percnt % Tab \t NewLine \n'
    ).matchAll(/(\w+) ([^])/g),
    ([, name, character]) => [name!, character!],
  ),
);

const withoutReferences = (value: string): string =>
  value.replace(/&(?:#(\d+);?|#x([\da-f]+);?|([a-z]+);)/gi, (whole, decimal?: string, hex?: string, name = '') => {
    if (name) return REFERENCES.get(name as string) ?? whole;
    const point = decimal ? Number(decimal) : Number.parseInt(hex!, 16);
    return point <= 0x10ffff ? String.fromCodePoint(point) : '';
  });
