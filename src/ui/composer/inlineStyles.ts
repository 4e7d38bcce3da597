/**
 * Writes a letter's style sheets into the elements that they dress. Sheets can't go along in an answer, where they would
 * dress the words of others too, and without them many a designed letter falls apart.
 */

import { createShapeCount, leaveOutCostlyRules, withoutDeepStyles } from '../../data/render/styleCost.ts';

interface Dressing {
  style: CSSStyleDeclaration;
  /** Of two that say the same, the weightier counts, then the later. */
  weight: number;
}

/** More would hold up the window for longer than a look is worth. */
const MOST_RULES = 2000;
const MOST_COPIED_CHARS = 5_000_000;
/** What it takes to find out who is meant, also by a rule that says nothing. */
const CHARS_OF_A_MATCH = 50;
const FOR_SCREENS = /^\s*(?:all|screen|)\s*$/i;

export function withInlineStyles(html: string): string {
  if (!/<(?:style|html|body)\b/i.test(html)) return html;
  const page = new DOMParser().parseFromString(withoutDeepStyles(html), 'text/html');
  const sheets = [...page.querySelectorAll('style')].flatMap(({ media, textContent }) =>
    FOR_SCREENS.test(media) ? (sheetOf(textContent) ?? []) : [],
  );
  const { shape, add } = createShapeCount();
  for (const element of page.body.querySelectorAll('*')) add(element, element.parentNode!);
  leaveOutCostlyRules(sheets, shape, html);
  // Those for every screen; what only a narrow or a dark one gets has no place in an element.
  const rules = sheets.flatMap(({ cssRules }) => [...cssRules].filter((rule) => rule instanceof CSSStyleRule));
  const dressings = dressingsOf(page, rules.slice(0, MOST_RULES));
  for (const [element, own] of dressings) dress(element, own);
  for (const sheet of page.querySelectorAll('style')) sheet.remove();
  return withoutBody(page.body);
}

function dressingsOf(page: Document, rules: readonly CSSStyleRule[]): Map<HTMLElement, Dressing[]> {
  const dressings = new Map<HTMLElement, Dressing[]>();
  let copied = 0;
  for (const { selectorText, style } of rules) {
    const { length } = style.cssText;
    for (const selector of selectorText.split(/,(?![^(]*\))/)) {
      const weight = weightOf(selector);
      for (const element of findAll(page, selector)) {
        copied += length + CHARS_OF_A_MATCH;
        if (copied > MOST_COPIED_CHARS) return dressings;
        const own = dressings.get(element);
        if (own) own.push({ style, weight });
        else dressings.set(element, [{ style, weight }]);
      }
    }
  }
  return dressings;
}

/** The look of the whole page goes to an element that may stand within another letter. */
function withoutBody(body: HTMLElement): string {
  const [background, color] = ['bgcolor', 'text'].map((name) => body.getAttribute(name));
  const style = body.getAttribute('style');
  const isRightToLeft = (body.dir || body.ownerDocument.dir) === 'rtl';
  if (!background && !color && !style && !isRightToLeft) return body.innerHTML;
  const holder = body.ownerDocument.createElement('div');
  if (isRightToLeft) holder.dir = 'rtl';
  if (background) holder.style.backgroundColor = background;
  if (color) holder.style.color = color;
  if (style) holder.setAttribute('style', `${holder.style.cssText}${style}`);
  holder.append(...body.childNodes);
  return holder.outerHTML;
}

function sheetOf(css: string): CSSStyleSheet | undefined {
  try {
    const sheet = new CSSStyleSheet();
    // Old programs wrap styles into a comment of the markup.
    sheet.replaceSync(css.replace(/<!--|-->/g, ''));
    return sheet;
  } catch {
    return undefined;
  }
}

function findAll(page: Document, selector: string): HTMLElement[] {
  // A link that is pointed at, a first letter: no element is always that.
  if (/::|:(?:hover|active|focus|visited|link|before|after|first-l)/i.test(selector)) return [];
  try {
    return [...page.querySelectorAll<HTMLElement>(selector)];
  } catch {
    return [];
  }
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

const weightOf = (selector: string): number =>
  count(selector, /#[\w-]+/g) * 10_000 +
  count(selector, /\.[\w-]+|\[[^\]]*\]|:[\w-]+/g) * 100 +
  count(selector, /(?:^|[\s>+~])[a-z][\w-]*/gi);

function dress(element: HTMLElement, dressings: readonly Dressing[]): void {
  const own = element.getAttribute('style') ?? '';
  const plain: string[] = [];
  const important: string[] = [];
  for (const { style } of dressings.toSorted((a, b) => a.weight - b.weight)) {
    for (const name of style) {
      const declaration = `${name}:${style.getPropertyValue(name)}`;
      (style.getPropertyPriority(name) ? important : plain).push(declaration);
    }
  }
  // The browser keeps the last word on each property.
  element.setAttribute('style', [...plain, own, ...important].join(';'));
  element.setAttribute('style', element.style.cssText);
}
