/** A layer that covers the mailbox for a while and goes away again. The mailbox stays mounted underneath. */
import { useId, type KeyboardEvent, type ReactNode } from 'react';
import { IconButton } from '../design/Button.tsx';

export interface SurfacePeekProps {
  label: string;
  peek: 'digest' | 'calendar' | 'attachments';
  /** The shortcut that opens it, such as "⌘3". */
  hotkey?: string;
  onClose(): void;
  children: ReactNode;
}

export function SurfacePeek({ label, peek, hotkey, onClose, children }: SurfacePeekProps) {
  const titleId = useId();

  // React also passes on keys of dialogs that were opened from here but stand elsewhere in the page: those are theirs.
  const closeOnEscape = (event: KeyboardEvent<HTMLElement>) => {
    const isOwnKey = event.target instanceof Node && event.currentTarget.contains(event.target);
    if (event.key !== 'Escape' || event.defaultPrevented || !isOwnKey) return;
    event.preventDefault();
    onClose();
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape from anything inside
    <section
      className="tavren-peek"
      data-peek={peek}
      data-over-mail
      aria-labelledby={titleId}
      tabIndex={-1}
      onKeyDown={closeOnEscape}
    >
      <header>
        <h2 id={titleId}>{label}</h2>
        {hotkey && <kbd>{hotkey}</kbd>}
        <IconButton icon="close" label={`Close ${label}`} shortcut="Esc" onClick={onClose} />
      </header>
      <div className="tavren-peek-body">{children}</div>
    </section>
  );
}
