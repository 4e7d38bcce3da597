/** A layer that covers the mailbox for a while and goes away again. The mailbox stays mounted underneath. */
import { useId, type KeyboardEvent, type ReactNode } from 'react';
import { IconButton } from '../design/Button.tsx';

export interface SurfacePeekProps {
  label: string;
  /** For styles of its own. */
  peek: string;
  /** The shortcut that opens it, such as "⌘3". */
  hotkey?: string;
  onClose(): void;
  /** Keys that came before anything within could take them. */
  onKey?: ((event: KeyboardEvent<HTMLElement>) => void) | undefined;
  children: ReactNode;
}

export function SurfacePeek({ label, peek, hotkey, onClose, onKey, children }: SurfacePeekProps) {
  const titleId = useId();

  // React also passes on keys of dialogs that were opened from here but stand elsewhere in the page: those are theirs.
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event;
    const isOwnKey = target instanceof Node && currentTarget.contains(target);
    if (event.defaultPrevented || !isOwnKey) return;
    if (target === currentTarget) onKey?.(event);
    if (key !== 'Escape') return;
    event.preventDefault();
    onClose();
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys from anything inside
    <section
      className="tavren-peek"
      data-peek={peek}
      data-over-mail
      aria-labelledby={titleId}
      tabIndex={-1}
      onKeyDown={handleKey}
    >
      <header data-in-passing>
        <h2 id={titleId}>{label}</h2>
        {hotkey && <kbd>{hotkey}</kbd>}
        <IconButton icon="close" label={`Close ${label}`} shortcut="Esc" onClick={onClose} />
      </header>
      <div className="tavren-peek-body">{children}</div>
    </section>
  );
}
