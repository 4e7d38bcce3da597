/**
 * Draws a long text piece after piece, one a frame. Laid out at once, it would hold up the cursor and the first keys for a
 * tenth of a second, and a very long one for more than a second.
 */

/** Is laid out within a frame. */
const PIECE_CHARS = 30_000;
/** An element takes as long as so much text. */
const ELEMENT_CHARS = 50;

export interface GradualDrawing {
  /** Puts in at once what is still missing. */
  finish(): void;
  stop(): void;
}

/** The first frame is left to the cursor. */
export function drawGradually(place: Element, draw: () => DocumentFragment): GradualDrawing {
  const pieces = (function* () {
    yield;
    yield* growing(place, draw());
  })();
  const drawNext = () => {
    if (!pieces.next().done) frame = requestAnimationFrame(drawNext);
  };
  let frame = requestAnimationFrame(drawNext);
  const stop = () => cancelAnimationFrame(frame);
  return {
    stop,
    finish() {
      stop();
      while (!pieces.next().done);
    },
  };
}

/** Moves what is in the fragment over, in its order, and stops after each piece. */
function* growing(place: Element, text: DocumentFragment): Generator<void, void> {
  let room = PIECE_CHARS;
  function* grow(into: Element, nodes: readonly Node[]): Generator<void, void> {
    for (const node of nodes) {
      const chars = lengthOf(node);
      if (chars > PIECE_CHARS && isHolder(node)) {
        const held = Array.from(node.childNodes);
        node.replaceChildren();
        into.append(node);
        yield* grow(node, held);
        continue;
      }
      into.append(node);
      room -= chars;
      if (room > 0) continue;
      yield;
      room = PIECE_CHARS;
    }
  }
  yield* grow(place, Array.from(text.childNodes));
}

const lengthOf = (node: Node): number =>
  (node.textContent ?? '').length +
  (node instanceof Element ? ELEMENT_CHARS * node.getElementsByTagName('*').length : 0);

/** A line that grew would be broken anew each time. */
const isHolder = (node: Node): node is Element =>
  node instanceof Element &&
  Array.from(node.childNodes).every((child) =>
    child instanceof Element ? child.tagName !== 'BR' : !child.textContent?.trim(),
  );
