/**
 * Answers within a quote. Enter on an empty line there ends the quote: what follows becomes a quote of its own, and the line
 * between the two is the user's.
 */
import { TextSelection } from '@tiptap/pm/state';
import { liftTarget } from '@tiptap/pm/transform';
import type { EditorView } from '@tiptap/pm/view';

type Cursor = Pick<StaticRange, 'startContainer' | 'startOffset'>;

const BLOCKS = ['blockquote', 'center', 'dd', 'div', 'dt', 'h1', 'h2', 'h3', 'li', 'ol', 'p', 'pre', 'td', 'th', 'ul'];
const LINE_END = `<(?:br|/?(?:${BLOCKS.join('|')}|table|tr))\\b[^<>]*>`;
const NOTHING = `(?:\\s|&nbsp;|<(?!/?(?:img|hr|br|${BLOCKS.join('|')}|table|tr)\\b)[^<>]*>)*`;
const ENDS_WITH_EMPTY_LINE = new RegExp(`(?:^|${LINE_END})${NOTHING}$`, 'i');
const BEGINS_WITH_EMPTY_LINE = new RegExp(`^${NOTHING}(?:$|${LINE_END})`, 'i');

const elementAt = ({ startContainer: at }: Cursor) => (at instanceof Element ? at : at.parentElement!);

export function isOnEmptyLine(cursor: Cursor): boolean {
  const block = elementAt(cursor).closest(BLOCKS.join());
  if (!block) return false;
  const { startContainer, startOffset } = cursor;
  const markupOf = (place: (range: Range) => void) => {
    const range = document.createRange();
    range.selectNodeContents(block);
    place(range);
    const box = document.createElement('div');
    box.append(range.cloneContents());
    return box.innerHTML;
  };
  return (
    ENDS_WITH_EMPTY_LINE.test(markupOf((range) => range.setEnd(startContainer, startOffset))) &&
    BEGINS_WITH_EMPTY_LINE.test(markupOf((range) => range.setStart(startContainer, startOffset)))
  );
}

/** Parts the innermost quote at the cursor. Answers the new line between its halves, or undefined outside of quotes. */
export function partQuote(cursor: Cursor): HTMLElement | undefined {
  const quote = elementAt(cursor).closest('blockquote');
  if (!quote) return undefined;
  const rest = document.createRange();
  rest.setStart(cursor.startContainer, cursor.startOffset);
  rest.setEndAfter(quote);
  const following = rest.extractContents().firstElementChild!;
  const line = document.createElement('div');
  line.append(document.createElement('br'));
  quote.after(line, following);
  trim(quote, 'lastChild');
  trim(following, 'firstChild');
  return line;
}

/** Takes empty lines away at one end, and the quote itself when nothing else is in it. */
function trim(quote: Element, end: 'firstChild' | 'lastChild'): void {
  for (;;) {
    let last: Node = quote;
    while (last[end]) last = last[end];
    if (last.textContent?.trim() || /^(?:IMG|HR|T[DH])$/.test(last.nodeName)) return;
    last.parentNode!.removeChild(last);
    if (last === quote) return;
  }
}

/** The same for a quote that lies in the editor's own document. `isAgain`: the last key was Enter, too. */
export function leaveOwnQuote(view: EditorView, isAgain: boolean): boolean {
  const { selection, schema, tr } = view.state;
  const { $from, empty } = selection;
  if (!empty || $from.depth < 2 || $from.node(-1).type.name !== 'blockquote') return false;
  const isEmptyLine = $from.parent.content.size === 0;
  if (!isEmptyLine && !(isAgain && $from.parentOffset === 0)) return false;
  if (!isEmptyLine) tr.insert($from.before(), schema.nodes['paragraph']!.create());
  const line = $from.before() + 1;
  const range = tr.doc.resolve(line).blockRange();
  const depth = range && liftTarget(range);
  if (!range || depth === null) return false;
  const steps = tr.steps.length;
  tr.lift(range, depth);
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, tr.mapping.slice(steps).map(line))).scrollIntoView());
  return true;
}
