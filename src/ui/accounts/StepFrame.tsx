/** One step of a dialog: what it says, and its buttons, which stay in sight while the rest scrolls. */
import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { isTypingOn, leaveFocus } from '../focus.ts';
import { markWaiting } from '../unusedWords.ts';

export interface StepFrameProps {
  children: ReactNode;
  /** The way back first, the one that goes ahead last. */
  actions: ReactNode;
}

export function StepFrame({ children, actions }: StepFrameProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const focusedRef = useRef<Element>(null);
  /** Nothing is there to go on with yet. What comes first has the focus then, so that Enter goes on. */
  const isWaitingRef = useRef(false);
  // The control that had the focus may go away, at the latest with its step. Without this the keyboard would leave the
  // dialog, and a screen reader would not hear of the new step.
  useLayoutEffect(() => {
    const frame = frameRef.current;
    const isLost = document.activeElement === document.body && !focusedRef.current?.isConnected;
    if (!frame || !(isLost || (isWaitingRef.current && document.activeElement === frame))) return;
    const button = '.tavren-step-actions .tavren-button--primary:enabled';
    const next =
      frame.querySelector<HTMLElement>('input:enabled, .tavren-row') ??
      (isTypingOn() ? null : frame.querySelector<HTMLElement>(button));
    isWaitingRef.current = !next;
    if (next || isLost) leaveFocus(document.activeElement, next ?? frame);
    markWaiting(next);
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
