/**
 * Lets a quote be cut here and pasted there as it is. The clipboard carries its markup for other programs; in this one a
 * token brings back the island itself, so that nothing from outside can pass for one.
 */
import type { Node } from '@tiptap/pm/model';
import type { IslandContent } from './IslandView.ts';
import { inertBody } from './markup.ts';

export const COPIED_ISLAND = 'data-letter-island';
const MOST_KEPT = 8;
const copied = new Map<string, IslandContent>();

export function copiedIsland({ attrs }: Node): HTMLElement {
  const token = crypto.randomUUID();
  copied.set(token, { html: String(attrs['html']), kind: attrs['kind'] as IslandContent['kind'] });
  for (const oldest of copied.keys()) if (copied.size > MOST_KEPT) copied.delete(oldest);
  const box = inertBody('<div></div>').firstElementChild as HTMLElement;
  box.setAttribute(COPIED_ISLAND, token);
  box.innerHTML = String(attrs['html']);
  return box;
}

export const recallIsland = (element: Element): IslandContent | undefined =>
  copied.get(element.getAttribute(COPIED_ISLAND) ?? '');
