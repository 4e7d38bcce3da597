/** What keys do where the user's own words and an island meet. */
import { GapCursor } from '@tiptap/pm/gapcursor';
import type { ResolvedPos } from '@tiptap/pm/model';
import { NodeSelection, Selection, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { IslandView } from './IslandView.ts';

type Islands = Iterable<IslandView>;

export function isInTable($place: ResolvedPos): boolean {
  for (let { depth } = $place; depth > 0; depth--) if ($place.node(depth).type.name === 'table') return true;
  return false;
}

/** Between two islands, and at the letter's ends, there is a gap in which a line can begin. */
export function placeBeside($edge: ResolvedPos, direction: 1 | -1): Selection {
  const neighbour = direction > 0 ? $edge.nodeAfter : $edge.nodeBefore;
  return neighbour && !neighbour.isAtom ? Selection.near($edge, direction) : new GapCursor($edge);
}

function islandAt(view: EditorView, at: number, islands: Islands): IslandView | undefined {
  const drawn = view.nodeDOM(at);
  for (const island of islands) if (island.dom === drawn) return island;
  return undefined;
}

/** The one that is chosen as a whole. */
export const chosenIsland = (view: EditorView, islands: Islands): IslandView | undefined =>
  view.state.selection instanceof NodeSelection ? islandAt(view, view.state.selection.from, islands) : undefined;

/** The one next to the block in which the cursor stands, and its place. */
function islandBeside(view: EditorView, direction: 1 | -1, islands: Islands) {
  const { doc, selection } = view.state;
  const { $head, empty } = selection;
  const isForward = direction > 0;
  if (!(selection instanceof TextSelection && empty) && !(selection instanceof GapCursor)) return undefined;
  // Of a list or a table only the outermost line lies beside it.
  for (let depth = 1; depth < $head.depth; depth++) {
    const last = $head.node(depth).childCount - 1;
    if ($head.index(depth) !== (isForward ? last : 0)) return undefined;
  }
  const edge = $head.depth === 0 ? $head.pos : isForward ? $head.after(1) : $head.before(1);
  const at = isForward ? edge : edge - 1;
  const island = at >= 0 && at < doc.content.size ? islandAt(view, at, islands) : undefined;
  return island && { island, at };
}

const ARROWS = { ArrowUp: 'up', ArrowDown: 'down', ArrowLeft: 'left', ArrowRight: 'right' } as const;
const isArrow = (key: string): key is keyof typeof ARROWS => key in ARROWS;

/** Answers whether the key has done its work. */
export function pressBesideIsland(view: EditorView, event: KeyboardEvent, islands: Islands): boolean {
  const { key } = event;
  if (event.altKey || event.ctrlKey || event.metaKey) return false;
  const chosen = chosenIsland(view, islands);
  if (chosen && key.length === 1) {
    // Who goes on typing doesn't mean to write over a whole message.
    const { doc, selection, tr } = view.state;
    view.dispatch(tr.setSelection(new GapCursor(doc.resolve(selection.to))));
    return false;
  }
  if (event.shiftKey) return false;
  if (isArrow(key)) {
    const direction = key === 'ArrowDown' || key === 'ArrowRight' ? 1 : -1;
    const isAtEdge = view.state.selection.$head.depth === 0 || view.endOfTextblock(ARROWS[key]);
    const beside = isAtEdge ? islandBeside(view, direction, islands) : undefined;
    if (!chosen && beside && direction > 0 && isInTable(view.state.selection.$head)) return beginLine(view, beside.at);
    const island = chosen ?? beside?.island;
    island?.enter(direction > 0 ? 'start' : 'end');
    return island !== undefined;
  }
  return (key === 'Backspace' || key === 'Delete') && deleteTowards(view, key === 'Delete' ? 1 : -1, islands);
}

/** Whoever leaves a table goes on writing below it, and not in the message that is answered. */
function beginLine({ state, dispatch }: EditorView, at: number): true {
  const { tr, schema } = state;
  tr.insert(at, schema.nodes['paragraph']!.create());
  dispatch(tr.setSelection(TextSelection.create(tr.doc, at + 1)).scrollIntoView());
  return true;
}

/** The first press takes an empty line away, or chooses the island. Only the next one deletes it. */
function deleteTowards(view: EditorView, direction: 1 | -1, islands: Islands): boolean {
  const { doc, selection, tr } = view.state;
  const { $head } = selection;
  const isAtEdge = $head.parentOffset === (direction > 0 ? $head.parent.content.size : 0);
  const beside = isAtEdge && $head.depth > 0 ? islandBeside(view, direction, islands) : undefined;
  if (!beside) return false;
  if ($head.depth === 1 && $head.parent.content.size === 0) {
    view.dispatch(tr.delete($head.before(), $head.after()));
    beside.island.enter(direction > 0 ? 'start' : 'end');
  } else view.dispatch(tr.setSelection(NodeSelection.create(doc, beside.at)));
  return true;
}
