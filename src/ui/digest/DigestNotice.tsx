/** Stands in the brief's place and says why there is none. */
import { useId, type ReactNode } from 'react';
import { EmptyStateVisual } from '../graphics/EmptyStateVisual.tsx';
import type { EmptyVisualInput } from '../graphics/visualState.ts';

export interface DigestNoticeProps {
  title: string;
  children: ReactNode;
  visual?: EmptyVisualInput;
  actions?: ReactNode;
  isFailure?: boolean;
}

/**
 * A failure is announced as an alert, which interrupts a screen reader, and other notices as a
 * status, which waits. The spread comes after view, so a view given in visual would win over
 * 'digest'. Without actions no empty wrapper is left behind.
 */
export function DigestNotice({ title, children, visual, actions, isFailure = false }: DigestNoticeProps) {
  const titleId = useId();
  return (
    <section className="tavren-empty" role={isFailure ? 'alert' : 'status'} aria-labelledby={titleId}>
      {visual && <EmptyStateVisual visual={{ view: 'digest', ...visual }} />}
      <h2 id={titleId}>{title}</h2>
      <p>{children}</p>
      {actions && <div className="tavren-empty-action">{actions}</div>}
    </section>
  );
}
