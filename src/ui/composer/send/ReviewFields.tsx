/** What a review says of a letter, whichever way it leaves: all of it, and nothing shortened. */
import type { ReactNode } from 'react';

export interface ReviewFieldsProps {
  /** One without a value isn't there. */
  rows: readonly [label: string, values: readonly string[]][];
  /** The letter's own words. */
  message: ReactNode;
}

export function ReviewFields({ rows, message }: ReviewFieldsProps) {
  return (
    <dl>
      {rows.map(
        ([label, values]) =>
          values.length > 0 && (
            <div key={label}>
              <dt>{label}</dt>
              <dd>
                {[...new Set(values)].map((value) => (
                  <span key={value} className="review-value" dir="auto">
                    {value}
                  </span>
                ))}
              </dd>
            </div>
          ),
      )}
      {message && (
        <div>
          <dt>Message</dt>
          {message}
        </div>
      )}
    </dl>
  );
}
