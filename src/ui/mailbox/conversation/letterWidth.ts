/**
 * Brings a letter into the width of its page. Its long words break; one that was made for a wider page becomes smaller as a
 * whole, as on paper, until its text would be too small.
 */
import { textPxOf, tighten } from '../../message/letterWords.ts';

/** Smaller words are hard to read. */
const SMALLEST_TEXT_PX = 10.5;
const RIGHT_TO_LEFT = '[dir="rtl" i], [style*="rtl" i]';

/** For which width each letter was made smaller or left as it is. */
const fittedWidths = new WeakMap<Element, number>();

/** The width that a part has wherever it stands. */
function statedPx(part: Element): number {
  const styles = part.computedStyleMap();
  const [width, most] = ['width', 'max-width'].map((name) => String(styles.get(name)));
  return width!.endsWith('px') && !most!.endsWith('%') ? Number.parseFloat(width!) : 0;
}

export function createWidthFit(frame: HTMLIFrameElement, root: HTMLElement) {
  const { documentElement: page, body } = root.ownerDocument;
  const styleOf = (element: Element) => frame.contentWindow!.getComputedStyle(element);
  let fittedPx = fittedWidths.get(root) ?? 0;
  let isAlwaysTight = false;
  /** The part that seems to be the widest, until it is laid out. */
  let believed: Element | undefined;

  function isTooWide(): boolean {
    if (page.scrollWidth > fittedPx) return true;
    if (!root.querySelector(RIGHT_TO_LEFT)) return false;
    // That grows to the left, where only a page of the same direction can be scrolled to.
    root.style.direction = styleOf(root).direction;
    body.style.direction = 'rtl';
    if (page.scrollWidth > fittedPx) return true;
    body.style.direction = '';
    return false;
  }

  const paddingPx = (element: Element) => {
    const { paddingLeft, paddingRight } = styleOf(element);
    return Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
  };

  function shrink(pagePx: number, letterPx: number): void {
    const zoom = (pagePx - paddingPx(body)) / letterPx;
    if (zoom < 1) root.style.zoom = String(Math.max(zoom, Math.min(1, SMALLEST_TEXT_PX / textPxOf(root))));
  }

  const isAsStated = (part: Element) =>
    page.scrollWidth <= fittedPx &&
    Math.abs(part.getBoundingClientRect().width - statedPx(part) * Number(root.style.zoom)) < 1;

  return {
    isFitted: () => fittedWidths.has(root),
    /** Before the first layout of a long letter, as a second one would hold up its reader. */
    believe(): void {
      isAlwaysTight = true;
      tighten(root, true);
      let letterPx = 0;
      for (const part of root.querySelectorAll('table, div[style*="width" i]')) {
        const px = statedPx(part);
        if (px > letterPx) [believed, letterPx] = [part, px];
      }
      if (!believed) return;
      for (let cell = believed.parentElement!; cell !== root; cell = cell.parentElement!) letterPx += paddingPx(cell);
      shrink(frame.clientWidth, letterPx);
    },
    fit(): void {
      const isAsWide = page.clientWidth === fittedPx;
      if (root.style.zoom && isAsWide) return;
      fittedPx = page.clientWidth;
      fittedWidths.set(root, fittedPx);
      const isRight = root.style.zoom && believed && isAsStated(believed);
      believed = undefined;
      if (isRight) return;
      if (root.style.zoom) root.style.zoom = '';
      if (!isAsWide) tighten(root, isAlwaysTight);
      if (!isTooWide()) return;
      if (tighten(root, true) && !isTooWide()) return;
      shrink(fittedPx, page.scrollWidth - paddingPx(body) / 2);
    },
  };
}
