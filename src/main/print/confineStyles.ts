/** Runs in a browser: ties a sender's style sheet to the element that the letter lies in, which it takes for its page. */

/** What was written for a page of its own. */
const PAGE = /(^|[\s,>+~(])(?:html|body|:root)(?![\w-])/gi;
const BODY_OF_PAGE = /(?:html|:root)\s*>?\s*(?=body(?![\w-]))/gi;

const isKept = (rule: CSSRule) => !(rule instanceof CSSPageRule || rule instanceof CSSFontFaceRule);

function confine(rules: CSSRuleList) {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule) {
      rule.selectorText = rule.selectorText.replace(BODY_OF_PAGE, '').replace(PAGE, '$1:scope');
    } else if (rule instanceof CSSGroupingRule) confine(rule.cssRules);
  }
}

export function confineStyles(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  confine(sheet.cssRules);
  // Written anew by the browser, no rule has a brace too many and reaches further. What was escaped no longer is.
  const rules = Array.from(sheet.cssRules).filter(isKept);
  return `@scope{${rules.map(({ cssText }) => cssText.replace(/<(?=[!/a-z])/gi, '\\3c ')).join('\n')}}`;
}
