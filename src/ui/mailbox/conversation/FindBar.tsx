/** Searches the open conversation. */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { leaveFocus, selectWords } from '../../focus.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { bringIntoView, clearHighlights, findInConversation, highlightMatches } from './findInMessage.ts';

export interface FindBarProps {
  /**
   * Two effects depend on this function, so the caller should keep its identity stable. A new one
   * at each render would run their cleanups each time and wipe the highlights.
   */
  conversation(): Element | null;
  /** Each new number brings the focus back to the search. */
  request: number;
  onClose(): void;
}

export function FindBar({ conversation, request, onClose }: FindBarProps) {
  const [query, setQuery] = useState('');
  const [matches, setMatches] = useState<readonly Range[]>([]);
  const [active, setActive] = useState(0);
  const inputRef = useRef<HTMLInputElement>(null);

  // It notes the focused element in a layout effect, which runs before the effect below moves the
  // focus into the input. Noted later, it would be the input itself.
  useFocusReturned();
  useEffect(() => {
    selectWords(inputRef.current);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each request asks for the same anew
  }, [request]);
  useEffect(() => {
    // The element is kept for the cleanup, which must clear the one that was highlighted even if
    // `conversation()` has another answer by then.
    const searched = conversation();
    return () => {
      if (searched) clearHighlights(searched);
    };
  }, [conversation]);

  // State and highlights change together here, so the count in the bar and the marked match agree.
  // Scrolling is left to the callers.
  function show(ranges: readonly Range[], index: number): void {
    setMatches(ranges);
    setActive(index);
    const searched = conversation();
    if (searched) highlightMatches(searched, ranges, index);
  }
  // The text comes as an argument because `query` still holds the old value until the next render.
  function search(text: string): void {
    setQuery(text);
    const searched = conversation();
    const found = searched ? findInConversation(searched, text) : [];
    show(found, 0);
    bringIntoView(found[0]);
  }
  const step = (by: number) => {
    if (matches.length === 0) return;
    // Adding the length keeps the remainder from going negative. With 3 matches, a step back from
    // 0 gives (0 - 1 + 3) % 3 = 2, and a step on from 2 gives 0.
    const next = (active + by + matches.length) % matches.length;
    show(matches, next);
    bringIntoView(matches[next]);
  };

  /** What is unfolded or arrives joins, and the reader stays at the same match. */
  const searchAgain = useEffectEvent(() => {
    const searched = conversation();
    if (!searched || !query.trim()) return;
    const found = findInConversation(searched, query);
    const current = matches[active];
    // Each search makes new Range objects, so the old match is recognised by where it starts
    // rather than by identity.
    const at = found.findIndex(
      ({ startContainer, startOffset }) =>
        startContainer === current?.startContainer && startOffset === current.startOffset,
    );
    // If the old match is gone, its index is held within the new list: index 4 with 3 matches
    // becomes 2, and with none it becomes 0. Nothing is scrolled, as the reader didn't ask to
    // move.
    show(found, at < 0 ? Math.max(0, Math.min(active, found.length - 1)) : at);
  });
  useEffect(() => {
    const searched = conversation();
    if (!searched) return undefined;
    const observer = new MutationObserver(searchAgain);
    // Changes of `srcdoc` are watched as well because a frame's new content doesn't show up as
    // child nodes of this tree. `searchAgain` is an effect event, so it sees the current query and
    // matches without the observer being set up anew.
    observer.observe(searched, { subtree: true, childList: true, attributeFilter: ['srcdoc'] });
    return () => observer.disconnect();
  }, [conversation]);

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it from each of its controls
    <div
      className="find-bar"
      role="search"
      data-in-passing
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        onClose();
      }}
    >
      <TavrenIcon name="search" />
      <input
        ref={inputRef}
        type="search"
        aria-label="Find in message"
        placeholder="Find in message"
        value={query}
        onChange={(event) => search(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          // Enter goes to the next match and Shift+Enter to the one before, like the two arrow
          // buttons.
          step(event.shiftKey ? -1 : 1);
        }}
      />
      <span className="reader-find-count" role="status">
        {query.trim() && (matches.length > 0 ? `${active + 1} of ${matches.length}` : 'No matches')}
      </span>
      <IconButton icon="chevron-up" label="Previous match" size="small" onClick={() => step(-1)} />
      <IconButton icon="chevron-down" label="Next match" size="small" onClick={() => step(1)} />
      <IconButton icon="close" label="Close find" size="small" onClick={onClose} />
    </div>
  );
}

/** Whoever searched goes on where they were; the mail stays at what was found. */
function useFocusReturned(): void {
  useLayoutEffect(() => {
    const before = document.activeElement as HTMLElement | null;
    return () => {
      // The cleanup runs while React is still taking the bar away, so the focus is handed back in
      // a microtask after that work. `preventScroll` keeps the page from jumping back to the
      // element that had it.
      queueMicrotask(() => leaveFocus(null, before, { preventScroll: true }));
    };
  }, []);
}
