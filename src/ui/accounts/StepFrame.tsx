/** One step of a dialog: what it says, and its buttons, which stay in sight while the rest scrolls. */
import { useLayoutEffect, useRef, type ReactNode } from 'react';

export interface StepFrameProps {
  children: ReactNode;
  /** The way back first, the one that goes ahead last. */
  actions: ReactNode;
}

export function StepFrame({ children, actions }: StepFrameProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const focusedRef = useRef<Element>(null);
  // The control that had the focus may go away, at the latest with its step. Without this the keyboard would leave the
  // dialog, and a screen reader would not hear of the new step.
  useLayoutEffect(() => {
    const frame = frameRef.current;
    if (!frame || document.activeElement !== document.body || focusedRef.current?.isConnected) return;
    (frame.querySelector<HTMLElement>('input:enabled, .tavren-row') ?? frame).focus();
  });
  return (
    <div
      ref={frameRef}
      className="tavren-step"
      tabIndex={-1}
      onFocus={(event) => {
        focusedRef.current = event.target;
      }}
    >
      {children}
      <footer className="tavren-step-actions">{actions}</footer>
    </div>
  );
}

/** A part that most users never need. */
export function Disclosure({ title, detail, isOpen, onToggle, children }: DisclosureProps) {
  return (
    <details className="tavren-disclosure" open={isOpen} onToggle={(event) => onToggle?.(event.currentTarget.open)}>
      <summary>
        {title}
        {detail && <span>{detail}</span>}
      </summary>
      {children}
    </details>
  );
}

export interface DisclosureProps {
  title: string;
  detail?: string;
  isOpen?: boolean;
  onToggle?(isOpen: boolean): void;
  children: ReactNode;
}
