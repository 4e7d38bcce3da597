/** A framed group of rows, and a row: something to the left, two lines of text, something to the right. */
import type { ReactNode } from 'react';

export function Card({ label, children }: { label?: string; children: ReactNode }) {
  return (
    <section className="tavren-card" aria-label={label}>
      {children}
    </section>
  );
}

export interface ListRowProps {
  title: ReactNode;
  detail?: ReactNode;
  start?: ReactNode;
  end?: ReactNode;
  isSelected?: boolean;
  /** Makes the row a button; then `end` may hold no controls. */
  onClick?(): void;
}

export function ListRow({ title, detail, start, end, isSelected, onClick }: ListRowProps) {
  const content = (
    <>
      {start}
      <span className="tavren-row-text">
        <span className="tavren-row-title">{title}</span>
        {detail && <span className="tavren-row-detail">{detail}</span>}
      </span>
      {end}
    </>
  );
  if (!onClick) return <div className="tavren-row">{content}</div>;
  return (
    <button type="button" className="tavren-row" aria-current={isSelected || undefined} onClick={onClick}>
      {content}
    </button>
  );
}
