/** A summary, or why there is none. What a model wrote is text. */
import { describeError, type Summary } from './threadSummary.ts';

export function SummaryBody({ summary }: { summary: Summary }) {
  switch (summary.kind) {
    case 'loading':
      return (
        <p className="summary-state" role="status">
          Summarising…
        </p>
      );
    case 'ready':
      return summary.answer.summary
        .trim()
        .split(/\n\s*\n/)
        .map((paragraph, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- they never change their order
          <p key={index} className="summary-text" dir="auto">
            {paragraph}
          </p>
        ));
    case 'empty':
      return <p className="summary-state">No summary is available for this thread yet.</p>;
    case 'unavailable':
      return <p className="summary-state">The content of this thread isn’t available to summarise.</p>;
    case 'error':
      return (
        <p className="summary-state" role="alert">
          {describeError(summary.error)}
        </p>
      );
  }
}
