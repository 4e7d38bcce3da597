/** A modal dialog of the page. What must be beyond a page's reach is asked by the main process instead. */
import { useId, useRef, type MouseEvent, type ReactNode, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { useFocusTrap } from '../useFocusTrap.ts';
import { IconButton } from './Button.tsx';

export interface DialogProps {
  title: string;
  description?: ReactNode;
  children?: ReactNode;
  /** Buttons, the one that goes ahead last. */
  actions?: ReactNode;
  width?: 'narrow' | 'medium' | 'wide';
  /** It holds nothing but text: the keyboard scrolls it. */
  isForReading?: boolean;
  /** For a question that interrupts; it has no close button, so its actions hold the way back. */
  isAlert?: boolean;
  initialFocus?: RefObject<HTMLElement | null>;
  onClose(): void;
}

export function Dialog({
  title,
  description,
  children,
  actions,
  width = 'medium',
  isForReading = false,
  isAlert = false,
  initialFocus,
  onClose,
}: DialogProps) {
  const dialogRef = useRef<HTMLDivElement>(null);
  const id = useId();
  useFocusTrap(dialogRef, { onClose, initialFocus });

  // A click beside the dialog neither closes it nor takes the focus out of it: typed text would be lost too easily.
  const keepFocus = (event: MouseEvent) => {
    if (event.target === event.currentTarget) event.preventDefault();
  };

  return createPortal(
    <div className="tavren-scrim" role="presentation" onMouseDown={keepFocus}>
      <div
        ref={dialogRef}
        className={`tavren-dialog tavren-dialog--${width}`}
        role={isAlert ? 'alertdialog' : 'dialog'}
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={description ? `${id}-description` : undefined}
        tabIndex={-1}
      >
        <div
          className="tavren-dialog-content"
          {...(isForReading && { role: 'document', 'aria-labelledby': `${id}-title`, tabIndex: 0 })}
        >
          <h2 id={`${id}-title`}>{title}</h2>
          {description && (
            <p className="tavren-dialog-description" id={`${id}-description`}>
              {description}
            </p>
          )}
          <ErrorBoundary label={title}>{children}</ErrorBoundary>
        </div>
        {actions && <footer className="tavren-dialog-actions">{actions}</footer>}
        {/* Last, so that the focus lands on the content first. */}
        {!isAlert && (
          <div className="tavren-dialog-close">
            <IconButton icon="close" label="Close" size="small" hasTooltip={false} onClick={onClose} />
          </div>
        )}
      </div>
    </div>,
    document.body,
  );
}
