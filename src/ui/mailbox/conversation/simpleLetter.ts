/**
 * Tells letters whose form any browser lays out at once, however often their parts lie in each other. Many forms hold one up
 * for minutes then, and new ones come with each version, so only known ones count. Honest letters have hardly any others.
 */

const STYLES = /<style\b[^>]*>([^]*?)<\/style|\sstyle="([^"]*)"/gi;
const DECLARATION = /([-\w]+)\s*:([^;{}]*)(?=[;}]|$)/g;
/** With all that begin so, as "border-top". */
const SIMPLE =
  /^(?:background|border|bottom|box-sizing|clear|color|cursor|direction|display|float|font|height|left|letter-spacing|line-height|list-style|margin|max-height|max-width|min-height|min-width|mso|-ms-text-size-adjust|opacity|outline|overflow|padding|position|right|table-layout|text-(?:align|decoration|indent|overflow|transform)|top|vertical-align|visibility|-webkit-(?:font-smoothing|text-size-adjust)|white-space|width|word-(?:break|spacing|wrap)|z-index)(?:-(?!area|try|anchor)|$)/;
const SIMPLE_DISPLAY = /^\s*(?:block|inherit|initial|inline|inline-block|list-item|none|table|table-[a-z-]+)\s*(?:!|$)/;
const OTHER_FORMS = /<(?:math|r[tub]|svg)|\sstyle=(?!")/i;

export function isSimpleLetter(html: string): boolean {
  if (OTHER_FORMS.test(html)) return false;
  for (const [, sheet, own] of html.matchAll(STYLES)) {
    const css = (sheet ?? own!).toLowerCase();
    if (css.includes('\\')) return false;
    for (const [, name, value] of css.replace(/&quot;/g, "'").matchAll(DECLARATION)) {
      if (!SIMPLE.test(name!) || (name === 'display' && !SIMPLE_DISPLAY.test(value!))) return false;
    }
  }
  return true;
}
