/**
 * The words of an HTML message, for search and previews: one pass, whatever the input. A full HTML parser needs 8 ms
 * for an ordinary newsletter, which would make the first synchronisation of a mailbox many times longer.
 */

const UNSEEN_ELEMENTS = new Set(['script', 'style', 'title', 'head', 'template']);
const INLINE_ELEMENTS = new Set('a abbr b bdi bdo code em font i mark s small span strong sub sup u wbr'.split(' '));

const LATIN_1 =
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml';

const ENTITIES = new Map([
  ...LATIN_1.split(' ').map((name, index) => [name, String.fromCharCode(160 + index)] as const),
  ...Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    euro: '€',
    hellip: '…',
    bull: '•',
    trade: '™',
  }),
  ...Object.entries({ ndash: '–', mdash: '—', lsquo: '‘', rsquo: '’', sbquo: '‚', ldquo: '“', rdquo: '”', bdquo: '„' }),
  ...Object.entries({ zwnj: '', zwj: '', ensp: ' ', emsp: ' ', thinsp: ' ', OElig: 'Œ', oelig: 'œ', Scaron: 'Š' }),
  ...Object.entries({ scaron: 'š', lsaquo: '‹', rsaquo: '›', larr: '←', rarr: '→', minus: '−' }),
]);

export function htmlText(html: string): string {
  const pieces: string[] = [];
  const unseen = new Set(UNSEEN_ELEMENTS);
  let at = 0;
  while (at < html.length) {
    const open = html.indexOf('<', at);
    pieces.push(html.slice(at, open < 0 ? html.length : open));
    if (open < 0) break;
    if (html.startsWith('<!--', open)) {
      at = after(html, '-->', open + 4);
      continue;
    }
    if (!/[a-z/!?]/i.test(html.charAt(open + 1))) {
      pieces.push('<');
      at = open + 1;
      continue;
    }
    const name = /[a-z][a-z0-9]*/iy;
    const isClosing = html.charAt(open + 1) === '/';
    name.lastIndex = open + (isClosing ? 2 : 1);
    const element = name.exec(html)?.[0].toLowerCase() ?? '';
    at = endOfTag(html, open + 1);
    if (!INLINE_ELEMENTS.has(element)) pieces.push('\n');
    if (isClosing || !unseen.has(element)) continue;
    const end = afterElement(html, element, at);
    // A message may be made of heads that nothing closes: one look to its end has to do for all of them.
    if (end === at) unseen.delete(element);
    at = end;
  }
  return decodeEntities(pieces.join(''))
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n[ \n]*/g, '\n')
    .trim();
}

function after(text: string, needle: string, from: number): number {
  const found = text.indexOf(needle, from);
  return found < 0 ? text.length : found + needle.length;
}

function afterElement(html: string, element: string, from: number): number {
  // A message whose <head> is never closed still shows its body.
  const end = new RegExp(element === 'head' ? '</head|<body' : `</${element}`, 'gi');
  end.lastIndex = from;
  const found = end.exec(html);
  if (!found) return element === 'head' ? from : html.length;
  return found[0].toLowerCase() === '<body' ? found.index : after(html, '>', found.index);
}

/** A ">" inside a quoted attribute does not end the tag. */
function endOfTag(html: string, from: number): number {
  const mark = /["'>]/g;
  mark.lastIndex = from;
  for (let found = mark.exec(html); found; found = mark.exec(html)) {
    if (found[0] === '>') return found.index + 1;
    mark.lastIndex = after(html, found[0], found.index + 1);
  }
  return html.length;
}

function decodeEntities(text: string): string {
  return text.replace(/&(?:#(\d{1,7})|#x([0-9a-f]{1,6})|([a-z]\w{1,7}));?/gi, (whole, decimal, hex, name) => {
    if (name) return ENTITIES.get(name) ?? whole;
    const point = decimal ? Number(decimal) : parseInt(hex, 16);
    return point > 0 && point <= 0x10ffff && (point < 0xd800 || point > 0xdfff) ? String.fromCodePoint(point) : '';
  });
}
