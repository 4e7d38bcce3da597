/** Finds words in the open conversation, in every letter and every plain text, without touching what they are in. */

const MOST_MATCHES = 1000;
const FIND = 'tavren-find';
const FIND_ACTIVE = 'tavren-find-active';
const SHOW_TEXT = 4;

/** A letter can grow when it is made small, and every place after it moves. */
function lowerCased(text: string): { lower: string; placeOf(at: number): number } {
  const lower = text.toLocaleLowerCase();
  if (lower.length === text.length) return { lower, placeOf: (at) => at };
  const places: number[] = [];
  let mapped = '';
  let at = 0;
  for (const character of text) {
    const small = character.toLocaleLowerCase();
    for (let unit = 0; unit < small.length; unit++) places.push(at);
    mapped += small;
    at += character.length;
  }
  return { lower: mapped, placeOf: (place) => places[place] ?? text.length };
}

export function findTextRanges(document: Document, root: Node, query: string): Range[] {
  if (!query.trim()) return [];
  const nodes: Text[] = [];
  const starts: number[] = [];
  let text = '';
  const walker = document.createTreeWalker(root, SHOW_TEXT);
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (node.parentElement?.closest('style, script, title, .tavren-img-ph')) continue;
    nodes.push(node);
    starts.push(text.length);
    text += node.data;
  }
  const { lower, placeOf } = lowerCased(text);
  const wanted = query.toLocaleLowerCase();
  const nodeAt = (place: number) => {
    let from = 0;
    let to = starts.length - 1;
    while (from < to) {
      const middle = (from + to + 1) >>> 1;
      if (starts[middle]! <= place) from = middle;
      else to = middle - 1;
    }
    return from;
  };
  const ranges: Range[] = [];
  for (
    let at = lower.indexOf(wanted);
    at >= 0 && ranges.length < MOST_MATCHES;
    at = lower.indexOf(wanted, at + wanted.length)
  ) {
    const first = placeOf(at);
    const last = placeOf(at + wanted.length - 1);
    const [begin, end] = [nodeAt(first), nodeAt(last)];
    const range = document.createRange();
    range.setStart(nodes[begin]!, first - starts[begin]!);
    range.setEnd(nodes[end]!, Math.min(last - starts[end]! + 1, nodes[end]!.length));
    ranges.push(range);
  }
  return ranges;
}

/** The letters and texts of a conversation, in the order in which they are read. */
function searchableRoots(conversation: Element): [Document, Node][] {
  return Array.from(conversation.querySelectorAll('iframe.msg-frame, .msg-body-text'), (element) => {
    const letter = (element as HTMLIFrameElement).contentDocument;
    return letter?.body ? ([letter, letter.body] as [Document, Node]) : ([document, element] as [Document, Node]);
  });
}

export const findInConversation = (conversation: Element, query: string): Range[] =>
  searchableRoots(conversation).flatMap(([owner, root]) => findTextRanges(owner, root, query));

type HighlightingWindow = Window & {
  CSS?: { highlights?: Map<string, unknown> };
  Highlight?: new (...ranges: Range[]) => unknown;
};

const windowsOf = (conversation: Element): HighlightingWindow[] => [
  window,
  ...Array.from(
    conversation.querySelectorAll<HTMLIFrameElement>('iframe.msg-frame'),
    ({ contentWindow }) => contentWindow,
  )
    .filter((one) => one !== null)
    .map((one) => one as HighlightingWindow),
];

export function clearHighlights(conversation: Element): void {
  for (const { CSS } of windowsOf(conversation)) {
    CSS?.highlights?.delete(FIND);
    CSS?.highlights?.delete(FIND_ACTIVE);
  }
}

/** Marks what was found, and the current one of it. */
export function highlightMatches(conversation: Element, ranges: readonly Range[], active: number): void {
  clearHighlights(conversation);
  const current = ranges[active];
  for (const view of windowsOf(conversation)) {
    const own = ranges.filter(({ startContainer }) => startContainer.ownerDocument?.defaultView === view);
    if (own.length === 0) continue;
    const { Highlight, CSS } = view;
    if (Highlight && CSS?.highlights) {
      CSS.highlights.set(FIND, new Highlight(...own));
      if (current && own.includes(current)) CSS.highlights.set(FIND_ACTIVE, new Highlight(current));
    } else if (current && own.includes(current)) {
      const selection = view.getSelection();
      selection?.removeAllRanges();
      selection?.addRange(current);
    }
  }
}

export const bringIntoView = (match: Range | undefined): void =>
  match?.startContainer.parentElement?.scrollIntoView({ block: 'center' });
