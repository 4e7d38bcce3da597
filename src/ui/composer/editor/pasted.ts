/** What comes in by paste or drop: markup without pictures that would have to be fetched, and files without a text. */
import { Slice, type Node as DocumentNode } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { refuseInlineImage } from './bodyRules.ts';
import { COPIED_ISLAND } from './copiedIslands.ts';
import { isInTable } from './islandKeys.ts';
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

/** Whoever goes on typing behind it writes on its last line, which those of a table and a rule are not. */
const endsInLine = (block: DocumentNode | null): boolean =>
  block !== null &&
  (block.isInline || block.isTextblock || (block.type.name !== 'table' && endsInLine(block.lastChild)));

/** Behind a table or a rule there is a line to write on: what follows in the letter may be the message that is answered. */
export function pasteWithLine({ state, dispatch }: EditorView, { content, openStart }: Slice): boolean {
  const { selection, schema, tr } = state;
  const { $from, empty, to } = selection;
  if (content.size === 0 || endsInLine(content.lastChild) || isInTable($from)) return false;
  const pasted = content.addToEnd(schema.nodes['paragraph']!.create());
  const isEmptyLine = empty && $from.depth === 1 && $from.parent.content.size === 0;
  if (isEmptyLine) tr.replaceWith($from.before(), $from.after(), pasted);
  else tr.replaceSelection(new Slice(pasted, openStart, 1));
  tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(to)), -1));
  dispatch(tr.setMeta('paste', true).scrollIntoView());
  // The browser types where the empty line was, until it is told again that this has moved behind what was pasted.
  const cursor = document.getSelection();
  const { anchorNode, anchorOffset = 0 } = cursor ?? {};
  cursor?.removeAllRanges();
  if (anchorNode) cursor?.collapse(anchorNode, anchorOffset);
  return true;
}

/** The first pasted paragraph joins the one with the cursor. Where nothing else stands in that, it takes over its form. */
export function alignLikePasted({ state, dispatch }: EditorView, { content, openStart }: Slice): void {
  const { $from, to } = state.selection;
  const first = content.firstChild;
  const isWhole = $from.parentOffset === 0 && to >= $from.end();
  if (!isWhole || openStart === 0 || first?.type !== $from.parent.type) return;
  // Words without a form of their own take that of their new place.
  if (Object.values(first.attrs).every((value) => value === null)) return;
  dispatch(state.tr.setNodeMarkup($from.before(), undefined, first.attrs));
}
