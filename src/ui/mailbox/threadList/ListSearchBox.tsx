/** Looks through the mail of the open list. Below it stands where that was. */
import { useEffect, useEffectEvent, useState, type KeyboardEvent, type Ref } from 'react';
import { announce } from '../../design/Announcer.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { moveFocus } from '../../focus.ts';
import { SavedSearchDialog } from '../folders/SavedSearchDialog.tsx';
import { isMeaningfulQuery, useSavedSearches } from '../folders/savedSearches.ts';

export interface ListSearchBoxProps {
  ref?: Ref<HTMLInputElement>;
  term: string;
  onChange(term: string): void;
  /** The search is typed; the keyboard goes on in the list. */
  onDone?(field: HTMLInputElement): void;
}

export function ListSearchBox({ ref, term, onChange, onDone }: ListSearchBoxProps) {
  function handleKey(event: KeyboardEvent<HTMLInputElement>): void {
    const isDone = event.key === 'Enter' || event.key === 'ArrowDown' || (event.key === 'Escape' && !term);
    if (event.key === 'Escape' && term) onChange('');
    else if (isDone) onDone?.(event.currentTarget);
    else return;
    event.preventDefault();
  }
  return (
    <div className="list-search">
      <DirectedIcon name="search" />
      <input
        ref={ref}
        type="search"
        placeholder="Search mail in this view"
        aria-label="Search mail in this view"
        autoComplete="off"
        spellCheck={false}
        value={term}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={handleKey}
      />
      {term && (
        <button
          type="button"
          aria-label="Clear search"
          onClick={({ currentTarget }) => {
            onChange('');
            moveFocus(currentTarget.parentElement?.querySelector('input'));
          }}
        >
          <DirectedIcon name="close" />
        </button>
      )}
    </div>
  );
}

export interface SearchScopeLineProps {
  term: string;
  scopeLine: string | null;
  warning: string | null;
  /** Null until the search is over. */
  foundCount: number | null;
}

/** In the middle of a word nobody is to hear of each letter's search. */
const TOLD_AFTER_MS = 700;

/** Who can't see the list hears how the search ended. */
function useToldOutcome(term: string, foundCount: number | null): void {
  const tell = useEffectEvent(() => {
    if (foundCount === 0) announce(`No results for “${term}”`);
    else announce(foundCount === 1 ? '1 conversation found' : `${foundCount} conversations found`);
  });
  // Another search is news, and so is one that finds something at last. What joins or leaves its rows later is not.
  const news = foundCount === null ? null : `${foundCount === 0} ${term}`;
  useEffect(() => {
    const timer = news === null ? undefined : setTimeout(tell, TOLD_AFTER_MS);
    return () => clearTimeout(timer);
  }, [news]);
}

export function SearchScopeLine({ term, scopeLine, warning, foundCount }: SearchScopeLineProps) {
  const { list } = useSavedSearches();
  const [naming, setNaming] = useState<string | null>(null);
  useToldOutcome(term.trim(), foundCount);
  if (scopeLine === null) return null;
  const query = term.trim();
  const isSaved = list.some((saved) => saved.query === query);
  return (
    <div className="search-scope" data-in-passing>
      <p role="status">
        {scopeLine}
        {warning && <small>{warning}</small>}
      </p>
      {isMeaningfulQuery(query) && (
        <button
          type="button"
          className="text-button"
          aria-disabled={isSaved}
          onClick={() => !isSaved && setNaming(query)}
        >
          {isSaved ? 'Saved' : 'Save search…'}
        </button>
      )}
      {naming !== null && <SavedSearchDialog search={{ query: naming }} onClose={() => setNaming(null)} />}
    </div>
  );
}
