/** Runs in a browser: ties a sender's style sheet to the element that the letter lies in, which it takes for its page. */

/** What was written for a page of its own. */
const PAGE = /(^|[\s,>+~(])(?:html|body|:root)(?![\w-])/gi;
const BODY_OF_PAGE = /(?:html|:root)\s*>?\s*(?=body(?![\w-]))/gi;

/** What speaks of elements alone. All else, as paper, counters and fonts, would hold for the letters of others too. */
const KEPT_RULES = new Set([
  'CSSStyleRule',
  'CSSNestedDeclarations',
  'CSSMediaRule',
  'CSSSupportsRule',
  'CSSContainerRule',
  'CSSLayerBlockRule',
  'CSSScopeRule',
]);

function confine(owner: CSSStyleSheet | CSSGroupingRule | CSSStyleRule) {
  for (let index = owner.cssRules.length - 1; index >= 0; index--) {
    const rule = owner.cssRules[index]!;
    if (!KEPT_RULES.has(rule.constructor.name)) {
      owner.deleteRule(index);
      continue;
    }
    if (rule instanceof CSSStyleRule) {
      rule.selectorText = rule.selectorText.replace(BODY_OF_PAGE, '').replace(PAGE, '$1:scope');
    }
    if ('cssRules' in rule) confine(rule as CSSGroupingRule | CSSStyleRule);
  }
}

export function confineStyles(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  confine(sheet);
  // Written anew by the browser, no rule has a brace too many and reaches further. What was escaped no longer is.
  const rules = Array.from(sheet.cssRules, ({ cssText }) => cssText.replace(/<(?=[!/a-z])/gi, '\\3c '));
  return `@scope{${rules.join('\n')}}`;
}
