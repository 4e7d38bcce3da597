/** How sure the assistant is, without a number. */
import type { Confidence } from '../../connector/connector.ts';

export const ConfidenceDots = ({ level, title }: { level: Confidence; title?: string }) => (
  <span className="confidence-dots" role="img" aria-label={`confidence: ${level}`} data-level={level} title={title}>
    <i />
    <i />
    <i />
  </span>
);
