/** Shows a fault of one surface in its place, and leaves everything around it working. */
import { Component, type ReactElement, type ReactNode } from 'react';
import { Button } from './Button.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';

export interface ErrorBoundaryState {
  /**
   * Kept apart from the message, because an error may have an empty one and still has to show the
   * card.
   */
  caught: boolean;
  message: string;
}

export const ERROR_BOUNDARY_INITIAL: ErrorBoundaryState = { caught: false, message: '' };

/**
 * Anything can be thrown, `null` included, so the value is tested before it is read.
 */
export function deriveErrorState(thrown: unknown): ErrorBoundaryState {
  if (thrown instanceof Error) return { caught: true, message: thrown.message };
  return { caught: true, message: typeof thrown === 'string' ? thrown : 'Unknown render error' };
}

export interface ErrorBoundaryProps {
  /** Names the guarded surface to the user. */
  label: string;
  fullPage?: boolean;
  /** Unsent text that the surface holds, kept within reach when it fails. */
  draftText?: string | (() => string);
  /** What the surface shows. A fault lasts as long as that. */
  shown?: string | undefined;
  children?: ReactNode;
}

/**
 * The state remembers the `shown` it belongs to, as React hands no earlier props to
 * `getDerivedStateFromProps`.
 */
type ShownState = ErrorBoundaryState & Pick<ErrorBoundaryProps, 'shown'>;

export class ErrorBoundary extends Component<ErrorBoundaryProps, ShownState> {
  /**
   * React merges the result into the state, so the remembered `shown` stays as it was.
   */
  static getDerivedStateFromError = deriveErrorState;

  /**
   * Runs before each render, also the one that follows a caught fault, so it may reset only when
   * `shown` differs. After a fault in 'bad', the same 'bad' gives null and the card stays; 'good'
   * clears it. A caller that never passes `shown` leaves the user's retry as the way out.
   */
  static getDerivedStateFromProps({ shown }: ErrorBoundaryProps, before: ShownState): ShownState | null {
    return shown === before.shown ? null : { ...ERROR_BOUNDARY_INITIAL, shown };
  }

  override state: ShownState = ERROR_BOUNDARY_INITIAL;

  override render(): ReactNode {
    if (!this.state.caught) return this.props.children;
    return (
      <RecoveryCard
        {...this.props}
        message={this.state.message}
        onRetry={() => this.setState(ERROR_BOUNDARY_INITIAL)}
      />
    );
  }
}

/**
 * Passes on neither draft nor `shown`, so a fault here lasts until the user tries again or the
 * boundary is unmounted.
 */
export function withErrorBoundary(element: ReactElement, { label }: { label: string }): ReactElement {
  return <ErrorBoundary label={label}>{element}</ErrorBoundary>;
}

interface RecoveryCardProps extends ErrorBoundaryProps {
  message: string;
  onRetry(): void;
}

function RecoveryCard({ label, fullPage = false, draftText, message, onRetry }: RecoveryCardProps) {
  // A function is called only once the card renders, so it gives the text as it stands after the
  // fault. An empty text leaves out the whole block.
  const unsent = typeof draftText === 'function' ? draftText() : draftText;
  return (
    <div className={`tavren-recovery${fullPage ? ' tavren-recovery--page' : ''}`}>
      <section className="tavren-recovery-card" role="alert">
        <TavrenIcon name="refresh" size={24} />
        <h2>{label} stopped unexpectedly</h2>
        <p>The mail stored on your computer is not affected. Try again; if it keeps happening, restart Tavren Mail.</p>
        {unsent && (
          <details open>
            <summary>Your unsent text</summary>
            <pre>{unsent}</pre>
          </details>
        )}
        <code>{message}</code>
        <Button look="primary" onClick={onRetry}>
          Try again
        </Button>
      </section>
    </div>
  );
}
