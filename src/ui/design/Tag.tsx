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
export function Badge({ count, what, id }: { count: number; what: string; id?: string }) {
  if (count <= 0) return null;
  return (
    <span id={id} className="tavren-badge" data-drawn={count > 99 ? '99+' : count}>
      <VisuallyHidden>{`${count} ${what}`}</VisuallyHidden>
    </span>
  );
}
