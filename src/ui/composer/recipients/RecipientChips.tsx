/** The recipients of a row. Arrow keys lead from one to the next, so that a long list is one step for the Tab key. */
import type { KeyboardEvent } from 'react';
import { recipientName } from '../../../data/render/senderSignals.ts';
import { moveFocus } from '../../focus.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import type { RecipientChip } from '../draft.ts';

export interface RecipientChipsProps {
  chips: readonly RecipientChip[];
  isDisabled: boolean;
  onRemove(index: number): void;
  /** Turns it back into text. */
  onEdit(index: number): void;
  /** Back to where one types. */
  onLeave(): void;
}

/** One arrives at a chip's name, not at the button that removes it. */
export const focusChip = (people: Element | null | undefined, index: number): void =>
  moveFocus(people?.querySelectorAll<HTMLElement>('.recipient-name')[index]);

export function RecipientChips({ chips, isDisabled, onRemove, onEdit, onLeave }: RecipientChipsProps) {
  const press = (event: KeyboardEvent<HTMLElement>, index: number) => {
    const people = event.currentTarget.closest('.recipient-people');
    const goTo = (next: number) => (next < chips.length ? focusChip(people, Math.max(0, next)) : onLeave());
    switch (event.key) {
      case 'ArrowLeft':
        goTo(index - 1);
        break;
      case 'ArrowRight':
        goTo(index + 1);
        break;
      case 'Home':
        goTo(0);
        break;
      case 'End':
        onLeave();
        break;
      case 'Backspace':
      case 'Delete':
        // The next one moves into its place, and the focus is there already.
        if (event.key === 'Backspace' && index > 0) goTo(index - 1);
        else if (index === chips.length - 1) onLeave();
        onRemove(index);
        break;
      default:
        return;
    }
    event.preventDefault();
  };
  return chips.map((chip, index) => {
    const { email, valid } = chip;
    // Also in a letter that somebody else has begun to write.
    const name = recipientName({ display_name: chip.name ?? null, email }) || undefined;
    const shown = name ?? email;
    return (
      // oxlint-disable-next-line react/no-array-index-key -- the focus stays at its place in the row
      <span key={index} className="recipient" data-invalid={!valid || undefined}>
        <button
          type="button"
          className="recipient-name"
          tabIndex={-1}
          disabled={isDisabled}
          aria-label={valid ? (name ? `${name}, ${email}` : email) : `${shown}, no e-mail address`}
          data-tooltip={valid ? name && email : 'Not an e-mail address. Press Enter to mend it.'}
          onDoubleClick={() => onEdit(index)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return press(event, index);
            event.preventDefault();
            onEdit(index);
          }}
        >
          {!valid && <TavrenIcon name="status-warning" />}
          <bdi>{shown}</bdi>
        </button>
        <button
          type="button"
          tabIndex={-1}
          disabled={isDisabled}
          aria-label={`Remove ${shown}`}
          onClick={() => {
            onRemove(index);
            onLeave();
          }}
        >
          <TavrenIcon name="close" />
        </button>
      </span>
    );
  });
}
