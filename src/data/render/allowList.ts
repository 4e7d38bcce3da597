/** Keeps the few elements that a signature or a written body needs, where no document is at hand to ask. */
import { withoutElement } from './markup.ts';

/** Removed with all that they hold. */
const VOID_DANGEROUS_TAGS =
  'script style iframe object title textarea noscript template svg math xmp noembed noframes plaintext'.split(' ');

export const SIGNATURE_ELEMENTS: ReadonlySet<string> = new Set(
  (
    'b strong i em u s a p br div span ul ol li small h3 h4 h5 h6 blockquote img ' +
    'table caption colgroup col thead tbody tfoot tr th td'
  ).split(' '),
);
export const BODY_ELEMENTS: ReadonlySet<string> = new Set([
  ...SIGNATURE_ELEMENTS,
  ...'h1 h2 hr pre code sub sup del ins mark font center'.split(' '),
]);

const ALLOWED_ATTR = new Set(
  (
    'href src alt width height style title dir lang align valign colspan rowspan cellpadding cellspacing border ' +
    'bgcolor color face size start type'
  ).split(' '),
);
const SAFE_IMG_SRC = /^(?:https:\/\/[^\s"'<>]+|data:image\/(?:png|jpe?g|gif|webp|bmp);base64,[a-z\d+/=]+)$/i;
const SAFE_LINK_SCHEME = /^(?:https?|mailto|tel):/i;
/** What fetches, runs, hides behind an escape or leaves its place. */
const DANGEROUS_STYLE =
  /url\s*\(|expression\s*\(|image-set|javascript:|vbscript:|@import|behavior\s*:|-moz-binding|position\s*:\s*(?:fixed|absolute|sticky)|[\\<>]/i;

// oxlint-disable-next-line no-control-regex -- these are the characters to remove
const CONTROL_CHARS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f]/g;
// oxlint-disable-next-line no-control-regex -- the same
const CONTROL_CHARS_AND_TAB = /[\u0000-\u0009\u000b\u000c\u000e-\u001f\u007f-\u009f]/g;

export const withUnixLines = (text: string): string => text.replace(/\r\n?/g, '\n');
export const withoutControls = (text: string): string => text.replace(CONTROL_CHARS, '');
export const withoutControlsAndTabs = (text: string): string => text.replace(CONTROL_CHARS_AND_TAB, '');

const TAG = /<\s*(?:(\/)\s*)?([a-z][a-z\d]*)((?:[^<>"']|"[^"]*"|'[^']*')*)>/iy;
const ATTRIBUTE = /([a-z_:][\w:.-]*)(?:\s*=\s*("[^"]*"|'[^']*'|[^\s"'>]+))?/gi;
/** Each round can only make the markup simpler; what still changes after these is no honest markup. */
const MOST_ROUNDS = 20;

/** What one round takes out may put together something new, so it goes on until nothing changes. */
export function cleanedInRounds(raw: string, cleanedOnce: (markup: string) => string): string {
  let markup = raw;
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const next = cleanedOnce(markup);
    if (next === markup) return markup;
    markup = next;
  }
  return markup.replaceAll('<', '&lt;');
}

export const sanitizeAllowListedHtml = (raw: string, allowedTags: ReadonlySet<string>): string =>
  cleanedInRounds(withoutControls(withUnixLines(raw)), (markup) => sanitizeRound(markup, allowedTags));

function sanitizeRound(markup: string, allowedTags: ReadonlySet<string>): string {
  let rest = markup;
  for (const name of VOID_DANGEROUS_TAGS) {
    if (!rest.toLowerCase().includes(name)) continue;
    rest = withoutElement(rest, name);
    // Behind the last ">" no tag ends.
    const end = rest.lastIndexOf('>') + 1;
    rest = rest.slice(0, end).replace(new RegExp(`<\\s*(?:/\\s*)?${name}\\b[^>]*>`, 'gi'), '') + rest.slice(end);
  }
  const commentsEnd = rest.lastIndexOf('-->') + 3;
  if (commentsEnd > 2) rest = rest.slice(0, commentsEnd).replace(/<!--[^]*?-->/g, '') + rest.slice(commentsEnd);
  let safe = '';
  let at = 0;
  for (let open = rest.indexOf('<'); open >= 0; open = rest.indexOf('<', at)) {
    safe += rest.slice(at, open);
    TAG.lastIndex = open;
    const tag = TAG.exec(rest);
    // What begins no tag here may begin one for a more forgiving reader.
    safe += tag ? keptTag(tag, allowedTags) : '&lt;';
    at = tag ? TAG.lastIndex : open + 1;
  }
  return safe + rest.slice(at);
}

function keptTag([, slash, rawName, attributes]: RegExpExecArray, allowedTags: ReadonlySet<string>): string {
  const name = rawName!.toLowerCase();
  if (!allowedTags.has(name)) return '';
  if (slash) return `</${name}>`;
  const kept = Array.from(attributes!.matchAll(ATTRIBUTE), ([, attribute, value = '']) =>
    sanitizeAttribute(name, attribute!, value.replace(/^(["'])([^]*)\1$/, '$2')),
  );
  return `<${name}${kept.join('')}>`;
}

const NAMED: Record<string, string> = { amp: '&', quot: '"', lt: '<', gt: '>', apos: "'" };

function sanitizeAttribute(tag: string, rawName: string, rawValue: string): string {
  const name = rawName.toLowerCase();
  if (name.startsWith('on') || !ALLOWED_ATTR.has(name)) return '';
  const value = withoutControlsAndTabs(rawValue.replace(/&#(?:x[\da-f]*|\d*);?/gi, ''))
    .trim()
    // Written with references or without, a value comes out the same, however often it is read.
    .replace(/&(amp|quot|lt|gt|apos);/gi, (_, reference: string) => NAMED[reference.toLowerCase()]!);
  if (name === 'src' && !(tag === 'img' && SAFE_IMG_SRC.test(value))) return '';
  if (name === 'href' && !SAFE_LINK_SCHEME.test(value)) return '';
  if (name === 'style' && DANGEROUS_STYLE.test(value)) return '';
  const escaped = value.replace(/[&"<>]/g, (character) =>
    character === '&' ? '&amp;' : character === '"' ? '&quot;' : character === '<' ? '&lt;' : '&gt;',
  );
  return ` ${name}="${escaped}"`;
}
