/** What stands in the list and the reading pane where mail would: grey shapes while it comes, or why it does not. */
import type { ReactNode } from 'react';
import { Button } from '../design/Button.tsx';
import { EmptyStateVisual } from '../graphics/EmptyStateVisual.tsx';

export { EmptyState } from '../design/EmptyState.tsx';

export function ListSkeleton({ rows = 8 }: { rows?: number }) {
  return (
    <div className="thread-skeletons" role="status" aria-label="Loading messages" aria-live="polite">
      {greyRows(rows)}
    </div>
  );
}

/** What is still to be fetched, below what is here or what is said of it. */
export const GreyRows = () => (
  <div className="thread-skeletons thread-skeletons--below" aria-hidden="true">
    {greyRows(8)}
  </div>
);

const greyRows = (count: number) =>
  Array.from({ length: count }, (_, row) => (
    // oxlint-disable-next-line react/no-array-index-key -- grey shapes, all alike
    <div key={row} aria-hidden="true">
      <i />
      <b className="w70" />
      <b className="w90" />
      <b className="w40" />
    </div>
  ));

export function ReaderSkeleton() {
  return (
    <div className="reader-skeleton" role="status" aria-label="Loading message" aria-live="polite">
      <b className="w60 tall" aria-hidden="true" />
      <b className="w40" aria-hidden="true" />
      <b className="block" aria-hidden="true" />
    </div>
  );
}

export interface ErrorStateProps {
  title?: string;
  message: ReactNode;
  onRetry?: () => void;
}

export function ErrorState({ title = 'Couldn’t load this', message, onRetry }: ErrorStateProps) {
  return (
    <div className="tavren-empty" role="alert">
      <EmptyStateVisual visual={{ state: 'read_failed' }} />
      <h2>{title}</h2>
      <p>{message}</p>
      {onRetry && (
        <div className="tavren-empty-action">
          <Button onClick={onRetry}>Try again</Button>
        </div>
      )}
    </div>
  );
}
