/** Something of today that the assistant thinks is worth a look, and why. */
import { useId } from 'react';
import type { BriefItem, Confidence } from '../../connector/connector.ts';
import { accountInitials } from '../accountsHub/accountLooks.ts';
import { ConfidenceDots } from '../assistant/ConfidenceDots.tsx';
import { Button } from '../design/Button.tsx';

/**
 * The Record type asks for a text for each level, so a new level doesn't compile without one.
 */
export const CONFIDENCE_LABEL: Record<Confidence, string> = {
  high: 'High confidence — Tavren is sure this needs you.',
  medium: 'Medium confidence — likely relevant; a quick look confirms.',
  low: 'Lower confidence — surfaced for awareness, not urgency.',
};

export interface BriefCardProps {
  /**
   * Handed back whole to each callback, so the caller gets the ids along with the texts.
   */
  item: BriefItem;
  /** Shows the draft, and never sends it. */
  onReviewDraft(item: BriefItem): void;
  onCatchMeUp(item: BriefItem): void;
  /** Shows its conversation in the mail. */
  onOpen?: ((item: BriefItem) => void) | undefined;
}

/**
 * Counted in code points, not in UTF-16 units.
 */
const MOST_INITIALS = 3;

export function BriefCard({ item, onReviewDraft, onCatchMeUp, onOpen }: BriefCardProps) {
  // Much of this can be missing. Each part below is drawn only for what is there, so a bare item
  // is a title with its dots.
  const { section, title, why, confidence, sender, senderInitials, snippet, time, threadId, stagedDraftId } = item;
  // Names the article and describes its buttons. "Review draft" and "Catch me up" read the same on
  // each card, and the title tells them apart.
  const titleId = useId();
  // Array.from splits by code point, so the cut can't halve an emoji or a rare letter. Given
  // initials win over those worked out from the sender: "ABCD" becomes "ABC".
  const initials = Array.from(senderInitials ?? accountInitials(sender ?? ''))
    .slice(0, MOST_INITIALS)
    .join('');
  // The initials are hidden from screen readers where the sender's name follows them, and read out
  // where they are all there is. The title is a button only with both a thread and onOpen, while
  // "Catch me up" needs just the thread. dir="auto" lets each text from the mail run in its own
  // direction.
  return (
    <article className="brief-card" aria-labelledby={titleId} data-section={section} data-confidence={confidence}>
      {(sender || senderInitials) && (
        <p className="brief-sender">
          <span className="tavren-avatar" aria-hidden={sender !== undefined}>
            {initials}
          </span>
          {sender}
        </p>
      )}
      <p className="brief-card-end">
        {time && <time>{time}</time>}
        <ConfidenceDots level={confidence} title={CONFIDENCE_LABEL[confidence]} />
      </p>
      <h4 id={titleId} dir="auto">
        {threadId && onOpen ? (
          <button type="button" onClick={() => onOpen(item)}>
            {title}
          </button>
        ) : (
          title
        )}
      </h4>
      {why && (
        <p className="brief-why" dir="auto">
          {why}
        </p>
      )}
      {snippet && (
        <p className="brief-snippet" dir="auto">
          {snippet}
        </p>
      )}
      {(stagedDraftId || threadId) && (
        <div className="card-actions">
          {stagedDraftId && (
            <Button look="primary" size="small" aria-describedby={titleId} onClick={() => onReviewDraft(item)}>
              Review draft
            </Button>
          )}
          {threadId && (
            <Button look="quiet" size="small" aria-describedby={titleId} onClick={() => onCatchMeUp(item)}>
              Catch me up
            </Button>
          )}
          {stagedDraftId && <small>Tavren staged a draft — nothing sends without you.</small>}
        </div>
      )}
    </article>
  );
}
