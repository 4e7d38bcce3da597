/** The Outbox: everything between "Send" and its arrival. It sends nothing by itself, and nothing is written here. */
import { useRef } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from '../design/Button.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { useFocusTrap } from '../useFocusTrap.ts';
import { OutboxView } from './OutboxView.tsx';
import { useLastingFocus } from './useLastingFocus.ts';
import './outbox.css';

export function OutboxOverlay({ onClose }: { onClose(): void }) {
  const dialogRef = useRef<HTMLDivElement>(null);
  const closeRef = useRef<HTMLButtonElement>(null);
  /** A time that is being typed is given up first, by its own field. */
  const leave = () => {
    if (!document.activeElement?.matches('.outbox input')) onClose();
  };
  useFocusTrap(dialogRef, { onClose: leave, initialFocus: closeRef });
  useLastingFocus(dialogRef);
  return createPortal(
    <div
      className="tavren-scrim"
      role="presentation"
      onMouseDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <div
        ref={dialogRef}
        className="tavren-dialog tavren-dialog--wide outbox"
        role="dialog"
        aria-modal="true"
        aria-label="Outbox"
        tabIndex={-1}
      >
        <div className="outbox-header">
          <h2 tabIndex={-1}>Outbox</h2>
          <IconButton
            ref={closeRef}
            icon="close"
            label="Close outbox"
            size="small"
            hasTooltip={false}
            onClick={onClose}
          />
        </div>
        <ErrorBoundary label="Outbox">
          <OutboxView />
        </ErrorBoundary>
      </div>
    </div>,
    document.body,
  );
}
