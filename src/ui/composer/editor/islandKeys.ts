/** Leads the cursor from the user's own words into the islands beside them. */
import { GapCursor } from '@tiptap/pm/gapcursor';
import { NodeSelection, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { IslandView } from './IslandView.ts';

type Islands = Iterable<IslandView>;

function islandAt(view: EditorView, at: number, islands: Islands): IslandView | undefined {
  const drawn = view.nodeDOM(at);
  for (const island of islands) if (island.dom === drawn) return island;
  return undefined;
}

/** The one that is chosen as a whole. */
export const chosenIsland = (view: EditorView, islands: Islands): IslandView | undefined =>
  view.state.selection instanceof NodeSelection ? islandAt(view, view.state.selection.from, islands) : undefined;

const ARROWS = { ArrowUp: 'up', ArrowDown: 'down', ArrowLeft: 'left', ArrowRight: 'right' } as const;

/** Answers whether the key has done its work. */
export function enterIsland(view: EditorView, event: KeyboardEvent, islands: Islands): boolean {
  const arrow = ARROWS[event.key as keyof typeof ARROWS];
  if (!arrow || event.shiftKey || event.altKey || event.ctrlKey || event.metaKey) return false;
  const isForward = arrow === 'down' || arrow === 'right';
  const chosen = chosenIsland(view, islands);
  if (chosen) {
    chosen.enter(isForward ? 'start' : 'end');
    return true;
  }
  const { selection, doc } = view.state;
  const { $head } = selection;
  if (selection instanceof TextSelection) {
    if (!selection.empty || !view.endOfTextblock(arrow)) return false;
    // Within a list or a table only the outermost line lies beside the island.
    for (let depth = 1; depth < $head.depth; depth++) {
      const isOutermost = isForward
        ? $head.indexAfter(depth) >= $head.node(depth).childCount - 1
        : $head.index(depth) === 0;
      if (!isOutermost) return false;
    }
  } else if (!(selection instanceof GapCursor)) return false;
  const edge = $head.depth === 0 ? $head.pos : isForward ? $head.after(1) : $head.before(1);
  const beside = isForward ? doc.resolve(edge).nodeAfter : doc.resolve(edge).nodeBefore;
  const island = beside && islandAt(view, isForward ? edge : edge - beside.nodeSize, islands);
  island?.enter(isForward ? 'start' : 'end');
  return island !== undefined && island !== null;
}
