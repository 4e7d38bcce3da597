/** The link at the cursor, held while its field has the focus. */
import type { Command, Editor } from '@tiptap/core';
import { escapeHtml } from '../../../shared/escapeHtml.ts';
import { moveFocus } from '../../focus.ts';
import type { IslandView } from './IslandView.ts';

/** Under which the text that is meant stays marked while the cursor is elsewhere. */
export const LINK_HIGHLIGHT = 'letter-link';

export interface LinkPlace {
  /** Empty where there is none. */
  href: string;
  /** Null takes the link away. `typed` is inserted where no text is chosen. */
  set(href: string | null, typed: string): void;
  /** Back to the text as it was. */
  leave(): void;
}

function holdHighlight(range: AbstractRange): void {
  if ('highlights' in CSS) CSS.highlights.set(LINK_HIGHLIGHT, new Highlight(range));
}

const releaseHighlight = () => 'highlights' in CSS && CSS.highlights.delete(LINK_HIGHLIGHT);

export function linkInText(editor: Editor): LinkPlace {
  const { view, state } = editor;
  const { from, to, empty } = state.selection;
  const href = String(editor.getAttributes('link')['href'] ?? '');
  const range = document.createRange();
  const [start, end] = [view.domAtPos(from), view.domAtPos(to)];
  range.setStart(start.node, start.offset);
  range.setEnd(end.node, end.offset);
  if (!empty) holdHighlight(range);
  const leave = () => {
    releaseHighlight();
    moveFocus(view);
  };
  return {
    href,
    leave,
    set(next, typed) {
      leave();
      const chain = editor.chain();
      // Whoever types on does so behind it.
      const end: Command = ({ tr, commands }) => commands.setTextSelection(tr.selection.to);
      if (next === null) chain.extendMarkRange('link').unsetLink().command(end).run();
      else if (!empty || href) chain.extendMarkRange('link').setLink({ href: next }).command(end).run();
      else chain.insertContent({ type: 'text', text: typed, marks: [{ type: 'link', attrs: { href: next } }] }).run();
    },
  };
}

export function linkInIsland(island: IslandView): LinkPlace {
  const range = island.range();
  const link = island.closest('a');
  if (range && !range.collapsed) holdHighlight(range);
  const leave = () => {
    releaseHighlight();
    if (range) island.select(range);
  };
  return {
    href: link?.getAttribute('href') ?? '',
    leave,
    set(next, typed) {
      leave();
      if (link) document.getSelection()?.setBaseAndExtent(link, 0, link, link.childNodes.length);
      if (next === null) island.run('unlink');
      else if (link || !range?.collapsed) island.run('createLink', next);
      else island.insert(`<a href="${escapeHtml(next)}">${escapeHtml(typed)}</a>`);
      document.getSelection()?.collapseToEnd();
    },
  };
}
