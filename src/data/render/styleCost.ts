/**
 * Keeps a letter's style sheets from holding up its reader. A browser asks each element whether each rule means it, and
 * some rules look through all elements beside, above or below it for the answer. Runs in a browser, whose own parser
 * tells what the rules are.
 */

/** How a letter is built: what there is to look through. */
export interface LetterShape {
  elementCount: number;
  /** For all elements together, how many each lies in and how many stand before it in the same place. */
  ancestorCount: number;
  elderSiblingCount: number;
  mostAncestors: number;
  mostElderSiblings: number;
}

/** Counts elements, each after those that it lies in and that stand before it. */
export function createShapeCount() {
  const depths = new WeakMap<Node, number>();
  const childCounts = new WeakMap<Node, number>();
  const shape = { elementCount: 0, ancestorCount: 0, elderSiblingCount: 0, mostAncestors: 0, mostElderSiblings: 0 };
  return {
    shape: shape as Readonly<LetterShape>,
    add(element: Node, parent: Node): void {
      const ancestors = (depths.get(parent) ?? 0) + 1;
      const elderSiblings = childCounts.get(parent) ?? 0;
      depths.set(element, ancestors);
      childCounts.set(parent, elderSiblings + 1);
      shape.elementCount++;
      shape.ancestorCount += ancestors;
      shape.elderSiblingCount += elderSiblings;
      shape.mostAncestors = Math.max(shape.mostAncestors, ancestors);
      shape.mostElderSiblings = Math.max(shape.mostElderSiblings, elderSiblings);
    },
  };
}

/** A step takes about 4 ns, so these are a third of a second. Honest letters need a tenth of them. */
const MOST_STEPS = 80_000_000;
const STEPS = { ask: 4, lookInside: 100, count: 10 };
/** To find out for an element whether what holds it has the size or the style that a rule asks for. */
const CONTAINER_STEPS = 150;
/** Rules within rules repeat those around them, so that few characters can mean millions. */
const LONGEST_SELECTOR = 20_000;
const MOST_REPEATED = 1_000_000;
/** Of rules within rules. */
const MOST_DEPTH = 20;

interface Reach {
  ancestors: number;
  elderSiblings: number;
}

interface SelectorCost {
  /** For each element that is asked. */
  steps: number;
  /** Classes, names and tags without which an element is not asked at all. */
  names: string[];
}

/** A selector as the browser writes it, in parts: an escaped sign, a text, an attribute, a function's name, a name, a sign. */
const PART = /\\.|"(?:\\.|[^"\\])*"|\[(?:"(?:\\.|[^"\\])*"|\\.|[^\]"\\])*\]|::?[\w-]+\(?|[.#]?[\w-]+|[^]/g;

/** The costs of each selector in a list. */
function costsOfSelectors(list: string, usual: Reach, most: Reach): SelectorCost[] {
  const parts = list.match(PART) ?? [];
  const hasEscapes = list.includes('\\');
  let at = 0;
  /** Within brackets every element may be asked, also the deepest, so `most` holds there. */
  const readList = (reach: Reach): SelectorCost[] => {
    const costs: SelectorCost[] = [];
    /** From left to right; `before` is the sign that leads from the next one back to this. */
    let links: { steps: number; before: string }[] = [];
    let steps = 0;
    let names: string[] = [];
    const finish = () => {
      let total = STEPS.ask + steps;
      const times = { ' ': 1, '~': 1 };
      for (const link of links.toReversed()) {
        // The browser gives up once all places of one kind were looked through.
        if (link.before === ' ') times[' '] = Math.max(1, reach.ancestors);
        if (link.before === '~') times['~'] = Math.max(1, reach.elderSiblings);
        total += times[' '] * times['~'] * (1 + link.steps);
      }
      costs.push({ steps: total, names });
      [links, steps, names] = [[], 0, []];
    };
    for (; at < parts.length && parts[at] !== ')'; at++) {
      const part = parts[at]!;
      if (part === ',') {
        finish();
        if (parts[at + 1] === ' ') at++;
      } else if (/^[ >+~]$/.test(part)) {
        const isSpaced = part === ' ' && /^[>+~]$/.test(parts[at + 1] ?? '');
        links.push({ steps, before: isSpaced ? parts[++at]! : part });
        if (parts[at + 1] === ' ') at++;
        [steps, names] = [0, []];
      } else if (/^:.*\($/.test(part)) {
        at++;
        steps += readList(most).reduce((sum, inner) => sum + inner.steps, 0);
        if (part === ':has(') steps += STEPS.lookInside;
        if (part.startsWith(':nth-')) steps += STEPS.count;
      } else if (/^:(?:first|last|only)-/.test(part)) {
        steps += STEPS.count;
      } else if (/^[.#]?[\w-]+$/.test(part) && !hasEscapes) {
        names.push(part.replace(/^[.#]/, '').toLowerCase());
      }
    }
    finish();
    return costs;
  };
  return readList(usual);
}

/** How often each word stands in the letter: no more elements can bear it as their name. */
function countWords(html: string): Map<string, number> {
  const counts = new Map<string, number>();
  for (const [word] of html.toLowerCase().matchAll(/[\w-]+/g)) counts.set(word, (counts.get(word) ?? 0) + 1);
  return counts;
}

type RuleOwner = CSSStyleSheet | CSSGroupingRule | CSSStyleRule;
type StepsOf = (selector: string) => number;

function costsIn(sheet: CSSStyleSheet, stepsOf: StepsOf): { rule: CSSRule; steps: number }[] {
  let repeated = 0;
  const costsOf = (owner: RuleOwner, around: string, depth: number): { rule: CSSRule; steps: number }[] =>
    Array.from(owner.cssRules).flatMap((rule) => {
      // To find out what lies between two elements, all others may be looked through. No mail program but a browser can.
      if (depth > MOST_DEPTH || rule.constructor.name === 'CSSScopeRule') return [{ rule, steps: Infinity }];
      if (!(rule instanceof CSSStyleRule)) {
        if (!('cssRules' in rule)) return [];
        const inner = costsOf(rule as CSSGroupingRule, around, depth + 1);
        if (!(rule instanceof CSSContainerRule)) return inner;
        return inner.map((one) => ({ ...one, steps: one.steps + stepsOf('*') * CONTAINER_STEPS }));
      }
      const { selectorText } = rule;
      const inner = !around || selectorText.includes('&') ? selectorText : `& ${selectorText}`;
      const length = inner.length + around.length * (inner.split('&').length - 1);
      const isTooLong = length > LONGEST_SELECTOR || repeated > MOST_REPEATED;
      if (isTooLong) return [{ rule, steps: Infinity }];
      const selector = around ? inner.replaceAll('&', () => `:is(${around})`) : inner;
      if (around) repeated += selector.length;
      return [{ rule, steps: stepsOf(selector) }, ...costsOf(rule, selector, depth + 1)];
    });
  return costsOf(sheet, '', 0);
}

/** What hides brackets, and brackets. */
const BRACKET =
  /\\[^]|\/\*[^]*?(?:\*\/|$)|"(?:\\[^]|[^"\\\n])*"?|'(?:\\[^]|[^'\\\n])*'?|url\(\s*(?![\s"'])(?:\\[^]|[^)\\])*\)?|[()[\]{}]/gi;
const CLOSING: Record<string, string> = { '(': ')', '[': ']', '{': '}' };
const MOST_BRACKETS = 100;

/** Of styles that lie in each other thousands of times a browser dies. */
function nestsTooDeeply(css: string): boolean {
  const open: string[] = [];
  for (const [bracket] of css.matchAll(BRACKET)) {
    if (bracket === open.at(-1)) open.pop();
    else if (CLOSING[bracket] && open.push(CLOSING[bracket]) > MOST_BRACKETS) return true;
  }
  return false;
}

const STYLES = /(<style\b[^>]*(?:>|$))([^]*?)(?=<\/style|$)|(\sstyle\s*=\s*)("[^"]*"|'[^']*'|[^\s>]+)/gi;
const BRACKET_REFERENCES = /&(?:#0*(\d+)|#x0*([\da-f]+)|lpar|lbrace|lcub|lbrack|lsqb);?/gi;

/** Markup without such styles. A browser reads styles as soon as it reads the markup, so that comes first. */
export function withoutDeepStyles(html: string): string {
  const isDeep = (css: string) => {
    if (css.length <= MOST_BRACKETS) return false;
    const plain = css.replace(BRACKET_REFERENCES, (name, decimal?: string, hex?: string) => {
      const point = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : undefined;
      if (point === undefined) return /par/i.test(name) ? '(' : /lbrace|lcub/i.test(name) ? '{' : '[';
      return point < 128 ? String.fromCharCode(point) : ' ';
    });
    return nestsTooDeeply(plain);
  };
  return html.replace(STYLES, (whole, tag?: string, css?: string, name?: string, value?: string) => {
    if (tag !== undefined) return isDeep(css!) || isDeep(css!.replace(/<[^>]*>/g, '')) ? tag : whole;
    return isDeep(value!.replace(/^["']|["']$/g, '')) ? `${name}""` : whole;
  });
}

/** Words without which none of these is in a style. */
const MAY_BE_COSTLY = /column|filter|shadow|text-wrap|position-try|dasharray|content\s*:|\\/i;
const COSTLY_IN_HEAPS = /animation|float/i;
const MOST_SHADOWS = 8;
/** A rule writes it anew into each element that it means. */
const LONGEST_CONTENT = 1000;
/** Letters that move have some dozens of elements, and those that are laid out by floats some hundreds. */
const MOST_MOVING = 500;
const MOST_FLOATING = 5000;
/** Movements that are over at once, and what they change, each element's own counted: about a second. */
const MOST_ENDED = 50_000;
const MOST_CHANGED = 100_000;

/**
 * Takes out what looks harmless and holds a browser up for minutes once it lies in itself or covers itself: columns, lines of
 * even length, places to try, blurs and heaps of shadows, dashes of no length, and what moves or floats in a letter of so many
 * elements. Answers whether there was any.
 */
export function leaveOutCostlyLooks(style: CSSStyleDeclaration, elementCount: number): boolean {
  const isCostly = {
    columns: () => true,
    'column-count': () => true,
    'column-width': () => true,
    'text-wrap': (value: string) => /balance|pretty|var/i.test(value),
    'text-wrap-style': () => true,
    'position-try-fallbacks': () => true,
    filter: (value: string) => /blur|shadow|url|var/i.test(value),
    'backdrop-filter': () => true,
    'box-shadow': (value: string) => /var\(/i.test(value) || value.split(/,(?![^(]*\))/).length > MOST_SHADOWS,
    'text-shadow': (value: string) => /var\(/i.test(value) || value.split(/,(?![^(]*\))/).length > MOST_SHADOWS,
    'stroke-dasharray': () => true,
    content: (value: string) => /var\(/i.test(value) || value.length > LONGEST_CONTENT,
    // Without these it is over at once: words that are faded in are there.
    'animation-duration': () => elementCount > MOST_MOVING,
    'animation-delay': () => elementCount > MOST_MOVING,
    'animation-timeline': () => elementCount > MOST_MOVING,
    'animation-name': (value: string) =>
      elementCount > MOST_MOVING && (/var\(/i.test(value) || value.split(',').length * elementCount > MOST_ENDED),
    float: () => elementCount > MOST_FLOATING,
  };
  const costly = Object.entries(isCostly).filter(([name, judge]) => {
    const value = style.getPropertyValue(name);
    return value !== '' && !/^(?:auto(?: auto)?|none)$/.test(value) && judge(value);
  });
  for (const [name] of costly) style.removeProperty(name);
  return costly.length > 0;
}

const mayBeCostly = (text: string, elementCount: number) =>
  MAY_BE_COSTLY.test(text) || (elementCount > MOST_MOVING && COSTLY_IN_HEAPS.test(text));

/** The same for an element's own style. It is read beside the element: a form answers with its fields instead. */
export function calmStyle(element: Element, elementCount: number): void {
  element.removeAttribute('stroke-dasharray');
  const own = element.getAttribute('style');
  if (!own || !mayBeCostly(own, elementCount)) return;
  const { style } = element.ownerDocument.createElement('p');
  style.cssText = own;
  if (leaveOutCostlyLooks(style, elementCount)) element.setAttribute('style', style.cssText);
}

function keepEndOnly(movement: CSSKeyframesRule, elementCount: number): void {
  const frames = Array.from(movement.cssRules) as CSSKeyframeRule[];
  const end = frames.findLast(({ keyText }) => /(?:^|\s)100%/.test(keyText))?.style;
  for (const { keyText } of frames.toReversed()) movement.deleteRule(keyText);
  if (end && end.length * elementCount <= MOST_CHANGED) movement.appendRule(`to{${end.cssText}}`);
}

const calmRules = (owner: RuleOwner, elementCount: number): boolean =>
  Array.from(owner.cssRules, (rule) => {
    const isMovement = elementCount > MOST_MOVING && 'appendRule' in rule;
    if (isMovement) keepEndOnly(rule as CSSKeyframesRule, elementCount);
    const isChanged = 'style' in rule && leaveOutCostlyLooks(rule.style as CSSStyleDeclaration, elementCount);
    return ('cssRules' in rule && calmRules(rule as CSSGroupingRule, elementCount)) || isMovement || isChanged;
  }).includes(true);

function leaveOut(dropped: ReadonlySet<CSSRule>, owner: RuleOwner): void {
  for (let index = owner.cssRules.length - 1; index >= 0; index--) {
    const rule = owner.cssRules[index]!;
    if (dropped.has(rule)) owner.deleteRule(index);
    else if ('cssRules' in rule) leaveOut(dropped, rule as CSSGroupingRule | CSSStyleRule);
  }
}

/** As the browser writes it, what was escaped no longer is, and an address stands in quotes. */
const textOfSheet = (sheet: CSSStyleSheet) =>
  Array.from(sheet.cssRules, ({ cssText }) => cssText)
    .join('\n')
    .replace(/<(?=[!/a-z])/gi, '\\3c ')
    .replace(/url\("(tavren-blocked:\d+)"\)/g, 'url($1)');

const ENTITIES: Record<string, string> = { '&gt;': '>', '&lt;': '<', '&amp;': '&' };

const STYLE_BLOCK = /(<style\b[^>]*>)([^]*?)(?=<\/style>)/gi;

/** Leaves the costliest rules out of a letter's sheets until the rest takes no more than a moment. False if all can stay. */
export function leaveOutCostlyRules(sheets: readonly CSSStyleSheet[], shape: LetterShape, html: string): boolean {
  const { elementCount } = shape;
  const isCalmed =
    mayBeCostly(html, elementCount) && sheets.map((sheet) => calmRules(sheet, elementCount)).includes(true);
  const usual = {
    ancestors: shape.ancestorCount / elementCount,
    elderSiblings: shape.elderSiblingCount / elementCount,
  };
  const most = { ancestors: shape.mostAncestors, elderSiblings: shape.mostElderSiblings };
  const costsWith = (askedCount: (names: string[]) => number) => {
    const stepsOf = (selector: string) =>
      costsOfSelectors(selector, usual, most).reduce((sum, { steps, names }) => sum + steps * askedCount(names), 0);
    return sheets.flatMap((sheet) => costsIn(sheet, stepsOf));
  };
  const atMost = costsWith(() => elementCount).reduce((sum, { steps }) => sum + steps, 0);
  if (elementCount === 0 || atMost <= MOST_STEPS) return isCalmed;

  const words = countWords(html.replace(STYLE_BLOCK, ''));
  const costs = costsWith((names) => Math.min(elementCount, ...names.map((name) => words.get(name) ?? 0)));
  let total = 0;
  const dropped = new Set<CSSRule>();
  for (const { rule, steps } of costs.toSorted((one, other) => one.steps - other.steps)) {
    total += steps;
    if (total > MOST_STEPS) dropped.add(rule);
  }
  for (const sheet of sheets) leaveOut(dropped, sheet);
  return isCalmed || dropped.size > 0;
}

/** Markup whose styles take no more than a moment. Most letters stay as they are. */
export function withoutCostlyStyles(html: string, shape: LetterShape): string {
  const blocks = Array.from(html.matchAll(STYLE_BLOCK), ([, , css]) => css!);
  if (blocks.length === 0 || typeof globalThis.CSSStyleSheet?.prototype.replaceSync !== 'function') return html;
  const sheets = blocks.map((css) => {
    const sheet = new CSSStyleSheet();
    // The styles of a drawing are written like its words.
    sheet.replaceSync(css.replace(/&(?:gt|lt|amp);/g, (entity) => ENTITIES[entity]!));
    return sheet;
  });
  if (!leaveOutCostlyRules(sheets, shape, html)) return html;
  let next = 0;
  return html.replace(STYLE_BLOCK, (_, tag: string) => tag + textOfSheet(sheets[next++]!));
}
