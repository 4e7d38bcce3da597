/** What stands where content would: nothing there, or a read that failed. The two never look alike. */
import type { ReactNode } from 'react';
import { EmptyStateVisual } from '../graphics/EmptyStateVisual.tsx';
import type { EmptyVisualInput } from '../graphics/visualState.ts';
import { Button } from './Button.tsx';

export interface EmptyStateProps {
  title: string;
  hint?: ReactNode;
  /** The view's state; the policy decides whether it has earned a picture. */
  visual?: EmptyVisualInput;
  /** A decoration of the caller's own, in place of the policy's. */
  icon?: ReactNode;
  action?: ReactNode;
  /** Its title is the page's first heading. */
  isWholePage?: boolean;
}

export function EmptyState({ title, hint, visual, icon, action, isWholePage }: EmptyStateProps) {
  return (
    <div className="tavren-empty" role="note" data-in-passing>
      {icon ? <span aria-hidden="true">{icon}</span> : visual && <EmptyStateVisual visual={visual} />}
      <h2 tabIndex={-1} aria-level={isWholePage ? 1 : undefined}>
        {title}
      </h2>
      {hint && <p>{hint}</p>}
      {action && <div className="tavren-empty-action">{action}</div>}
    </div>
  );
}

export interface ReadFailureProps {
  /** What could not be read, as in "your contacts". */
  what: string;
  /** The reason in words, if there is one. */
  message?: string;
  onRetry?(): void;
  /** What helps where another try doesn't. */
  action?: ReactNode;
}

export function ReadFailure({ what, message, onRetry, action }: ReadFailureProps) {
  return (
    <div className="tavren-empty" role="alert" data-in-passing>
      <EmptyStateVisual visual={{ state: 'read_failed' }} />
      <h2 tabIndex={-1}>{`Couldn’t load ${what}`}</h2>
      {message && <p>{message}</p>}
      {(onRetry || action) && (
        <div className="tavren-empty-action">
          {onRetry && (
            <Button icon="refresh" onClick={onRetry}>
              Try again
            </Button>
          )}
          {action}
        </div>
      )}
    </div>
  );
}
