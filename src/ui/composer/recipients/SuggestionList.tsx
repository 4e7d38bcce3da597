/** Who may be meant by what is typed, the likeliest first. */
import { useEffect, useRef } from 'react';
import type { RecipientSuggestion } from '../../../../bridge/contacts.ts';
import { accountInitials } from '../../accountsHub/accountLooks.ts';

/**
 * The id is also the stem of each option's id, which the field repeats in aria-activedescendant,
 * so both must be built alike. highlighted may be -1, for nobody.
 */
export interface SuggestionListProps {
  id: string;
  label: string;
  suggestions: readonly RecipientSuggestion[];
  highlighted: number;
  onHighlight(index: number): void;
  onChoose(suggestion: RecipientSuggestion): void;
}

/**
 * The keyboard focus stays in the field, and this list keeps no state: the highlight comes in from
 * outside and goes back through onHighlight. In RecipientField that call also holds off the next
 * answer, so the rows do not change under the pointer.
 */
export function SuggestionList({ id, label, suggestions, highlighted, onHighlight, onChoose }: SuggestionListProps) {
  const listRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Rows are the only children of the list, so an index into the suggestions is one into the
    // children too. With -1 there is no such child and nothing scrolls; a row already in sight
    // stays where it is.
    listRef.current?.children[highlighted]?.scrollIntoView?.({ block: 'nearest' });
  }, [highlighted]);
  return (
    <div ref={listRef} id={id} className="tavren-menu recipient-suggestions" role="listbox" aria-label={label}>
      {suggestions.map((suggestion, index) => {
        const { name, email, avatarUrl, source } = suggestion;
        // A name of mere blanks becomes '', and then the address stands in for it, in the initials
        // as well as in the label.
        const shown = name?.trim();
        return (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the field has the keys
          <div
            key={email}
            id={`${id}-${index}`}
            className="tavren-menu-item"
            role="option"
            aria-selected={index === highlighted}
            data-highlighted={index === highlighted ? '' : undefined}
            data-source={source}
            onPointerMove={() => onHighlight(index)}
            // Before the field loses the focus, which would take in what is typed.
            onPointerDown={(event) => {
              event.preventDefault();
              // May end in a refusal: RecipientField then shows the message and leaves the typed
              // text and the list as they are.
              onChoose(suggestion);
            }}
            onMouseDown={(event) => event.preventDefault()}
          >
            <span className="tavren-avatar" aria-hidden="true">
              {/* The page can show no picture that lies elsewhere. */}
              {avatarUrl?.startsWith('data:') ? <img src={avatarUrl} alt="" /> : accountInitials(shown || email)}
            </span>
            <span className="tavren-menu-label">
              {shown && <bdi>{shown}</bdi>}
              <bdi className={shown ? 'tavren-menu-detail' : undefined}>{email}</bdi>
            </span>
          </div>
        );
      })}
    </div>
  );
}
