/** Small marks beside a text: a tag names something, a badge counts. */
import type { ReactNode } from 'react';
import { VisuallyHidden } from './VisuallyHidden.tsx';

export interface TagProps {
  tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger';
  children: ReactNode;
}

export function Tag({ tone = 'neutral', children }: TagProps) {
  return <span className={`tavren-tag tavren-tag--${tone}`}>{children}</span>;
}

/** `what` says in words what is counted, such as "unread". Nothing is drawn for zero. */
export function Badge({ count, what }: { count: number; what: string }) {
  if (count <= 0) return null;
  return (
    <span className="tavren-badge">
      <span aria-hidden="true">{count > 99 ? '99+' : count}</span>
      <VisuallyHidden>{`${count} ${what}`}</VisuallyHidden>
    </span>
  );
}
