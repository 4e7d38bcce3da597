/** Stands where an assistant's work would show while no assistant is connected. It never shows sample data. */
import { useId, type ReactNode } from 'react';
import { EmptyStateVisual } from '../graphics/EmptyStateVisual.tsx';
import type { ResolvedState } from '../graphics/visualState.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';

export interface AiGatedStateProps {
  /** The view that it stands in for. */
  surface: string;
  heading?: string;
  /** A heading of its own gets no picture unless its state is named too. */
  state?: ResolvedState;
  action?: ReactNode;
}

export function AiGatedState({ surface, heading, state, action }: AiGatedStateProps) {
  const headingId = useId();
  const shownState = state ?? (heading === undefined ? 'ai_signed_out' : undefined);
  return (
    <section className="tavren-empty" role="status" aria-labelledby={headingId} data-surface={surface}>
      {shownState && <EmptyStateVisual visual={{ state: shownState }} />}
      <h2 id={headingId}>{heading ?? 'Connect Tavren to enable AI'}</h2>
      <p>
        Tavren’s intelligence isn’t connected yet. Once it is, this surface shows your real brief — never demonstration
        data.
      </p>
      {action && <div className="tavren-empty-action">{action}</div>}
    </section>
  );
}

/** The same in one line, inside another panel. */
export function AiGatedInline({ children }: { children: ReactNode }) {
  return (
    <p className="tavren-ai-gated-inline" role="status">
      <TavrenIcon name="ai-marker" />
      {children}
    </p>
  );
}
