/**
 * Other mail programs lay out a quoted letter together with its answer. So nothing in it may leave its place, where it would
 * lie over the user's own words, and what it never shows does not leave with them.
 */
import { inertBody } from './editor/markup.ts';

/** Upwards; to its side, letters begin where they like. Also what is only known once it is drawn. */
const BACK = /-[\d.]|\(.*-|var\(|^$/;
const isUpright = (name: string) => /^margin(?!-(?:left|right))/.test(name);

function leavesItsPlace(name: string, value: string): boolean {
  if (/^(?:position|transform|translate|rotate|scale)$/.test(name)) return !/^(?:static|none)$/.test(value);
  return isUpright(name) && BACK.test(value);
}

export function heldInPlace(html: string): string {
  if (!/\s(?:style|hidden)\b/i.test(html)) return html;
  const body = inertBody(html);
  /** Long letters repeat a few looks thousands of times. */
  const harmless = new Set<string>();
  let isChanged = false;
  for (const element of body.querySelectorAll<HTMLElement>('[style], [hidden]')) {
    const look = `${element.hidden} ${element.getAttribute('style')}`;
    if (harmless.has(look)) continue;
    const { style } = element;
    const leaving = Array.from(style).filter((name) => leavesItsPlace(name, style.getPropertyValue(name)));
    for (const name of leaving) {
      style.removeProperty(name);
      // Without any, paragraphs have one of their own.
      if (isUpright(name)) style.setProperty(name, '0');
    }
    // Whatever hides in other ways may be seen elsewhere: by its edges, by what lies in it, on another screen.
    const isUnseen = element.hidden || style.display === 'none';
    if (isUnseen) element.replaceChildren();
    if (leaving.length === 0 && !isUnseen) harmless.add(look);
    else isChanged = true;
  }
  return isChanged ? body.innerHTML : html;
}
