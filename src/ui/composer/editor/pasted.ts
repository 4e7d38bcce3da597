/** What comes in by paste or drop: markup without pictures that would have to be fetched, and files without a text. */
import { refuseInlineImage } from './bodyRules.ts';
import { COPIED_ISLAND } from './copiedIslands.ts';
import { KEPT } from './islandMarkup.ts';
import { inertBody } from './markup.ts';

/** Programs add a picture of the text that they copy. The text is meant then. */
export function pastedFiles(data: DataTransfer): File[] {
  const files = Array.from(data.files);
  return files.length > 0 && !inertBody(data.getData('text/html')).textContent.trim() ? files : [];
}

/** Pictures of the letter itself may be moved within it. Whatever else was pasted stays. */
export function cleanPasted(html: string, isKnown: (cid: string) => boolean): { html: string; refusal: string | null } {
  if (!/<img\b/i.test(html)) return { html, refusal: null };
  const body = inertBody(html);
  let refusal: string | null = null;
  for (const image of Array.from(body.querySelectorAll('img'))) {
    // A whole island comes back as it was, or not at all.
    if (image.closest(`[${COPIED_ISLAND}]`)) continue;
    const src = image.getAttribute(`${KEPT}src`) ?? image.getAttribute('src') ?? '';
    image.setAttribute('src', src);
    const cid = /^cid:(.*)$/i.exec(src)?.[1];
    if (cid !== undefined && isKnown(cid)) continue;
    const reason = refuseInlineImage(src, image.alt);
    if (reason === null) continue;
    refusal ??= reason;
    image.remove();
  }
  return { html: body.innerHTML, refusal };
}
