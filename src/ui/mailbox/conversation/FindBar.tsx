/** Searches the open conversation. */
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { clearHighlights, findInConversation, highlightMatches } from './findInMessage.ts';

export interface FindBarProps {
  conversation(): Element | null;
  onClose(): void;
}

export function FindBar({ conversation, onClose }: FindBarProps) {
  const [query, setQuery] = useState('');
  const [matches, setMatches] = useState<readonly Range[]>([]);
  const [active, setActive] = useState(0);
  const inputRef = useRef<HTMLInputElement>(null);

  useEffect(() => inputRef.current?.focus(), []);
  useEffect(() => {
    const searched = conversation();
    return () => {
      if (searched) clearHighlights(searched);
    };
  }, [conversation]);

  function show(ranges: readonly Range[], index: number): void {
    setMatches(ranges);
    setActive(index);
    const searched = conversation();
    if (searched) highlightMatches(searched, ranges, index);
  }
  function search(text: string): void {
    setQuery(text);
    const searched = conversation();
    show(searched ? findInConversation(searched, text) : [], 0);
  }
  const step = (by: number) => {
    if (matches.length > 0) show(matches, (active + by + matches.length) % matches.length);
  };

  return (
    <div className="find-bar" role="search">
      <TavrenIcon name="search" />
      <input
        ref={inputRef}
        type="search"
        aria-label="Find in message"
        placeholder="Find in message"
        value={query}
        onChange={(event) => search(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter') step(event.shiftKey ? -1 : 1);
          else if (event.key === 'Escape') onClose();
          else return;
          event.preventDefault();
          event.stopPropagation();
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
