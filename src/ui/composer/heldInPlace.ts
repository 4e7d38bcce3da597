/**
 * Other mail programs lay out a quoted letter together with its answer. So nothing in it may leave its place, where it would
 * lie over the user's own words, and no words may leave with it that the composer does not show.
 */
import { inertBody } from './editor/markup.ts';

/** Also what is only known once it is drawn. */
const BACK = /-[\d.]|\(|^$/;
/** Lists and tables of honest letters begin a little to the left of their place. */
const FAR_BACK = /-(?:\d{3}|\d\d+(?:\.\d+)?(?![\d.]|p[xt]))|\(|^$/;

function leavesItsPlace(name: string, value: string): boolean {
  if (/^(?:position|transform|translate|rotate|scale)$/.test(name)) return !/^(?:static|none)$/.test(value);
  if (/^(?:text-indent|margin-(?:left|right))$/.test(name)) return FAR_BACK.test(value);
  return name.startsWith('margin') && BACK.test(value);
}

const NOTHING = /^(?:0(?:\.0\d*)?(?:[a-z]+|%)?|1px)$/;
const UNREADABLE = /^(?:0(?:\.0\d*)?(?:[a-z]+|%)?|[12](?:\.\d+)?p[xt])$/;
const RELATIVE = /[^r]em$|%$|^(?:inherit|larger|smaller)$/;
/** Parts of a table grow with what they hold, whatever their size. */
const GROWS = /^T(?:ABLE|BODY|D|FOOT|H|HEAD|R)$/;

function isHidden({ tagName, hidden, style }: HTMLElement): boolean {
  const { display, visibility, opacity, overflow, height, maxHeight, width } = style;
  const isCut = /hidden|clip/.test(overflow) && !GROWS.test(tagName);
  return (
    Boolean(hidden) ||
    display === 'none' ||
    /^(?:hidden|collapse)$/.test(visibility) ||
    [opacity, ...(isCut ? [height, maxHeight, width] : [])].some((size) => NOTHING.test(size))
  );
}

/** Letters of no size close the gaps between pictures. What lies within may have a size of its own. */
function unreadableWords(element: HTMLElement): Text[] {
  return Array.from(element.childNodes).flatMap((node) => {
    if (node.nodeType === node.TEXT_NODE) return (node as Text).data.trim() ? [node as Text] : [];
    if (node.nodeType !== node.ELEMENT_NODE) return [];
    const inner = node as HTMLElement;
    const { fontSize } = inner.style;
    const isAsAround = !fontSize || (RELATIVE.test(fontSize) && !UNREADABLE.test(fontSize));
    return isAsAround && !inner.hasAttribute('size') ? unreadableWords(inner) : [];
  });
}

export function heldInPlace(html: string): string {
  if (!/\s(?:style|hidden)\b/i.test(html)) return html;
  const body = inertBody(html);
  /** Long letters repeat a few looks thousands of times. */
  const harmless = new Set<string>();
  let isChanged = false;
  for (const element of body.querySelectorAll<HTMLElement>('[style], [hidden]')) {
    const look = `${element.tagName} ${element.hidden} ${element.getAttribute('style')}`;
    if (harmless.has(look)) continue;
    const { style } = element;
    const leaving = Array.from(style).filter((name) => leavesItsPlace(name, style.getPropertyValue(name)));
    for (const name of leaving) style.removeProperty(name);
    const isUnseen = isHidden(element);
    const isUnreadable = UNREADABLE.test(style.fontSize);
    if (leaving.length === 0 && !isUnseen && !isUnreadable) harmless.add(look);
    const unseen = isUnseen ? Array.from(element.childNodes) : isUnreadable ? unreadableWords(element) : [];
    for (const node of unseen) node.remove();
    isChanged ||= leaving.length > 0 || unseen.length > 0;
  }
  return isChanged ? body.innerHTML : html;
}
