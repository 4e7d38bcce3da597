/** Shows in the letter's place what is about to leave from a domain of the user's own, and then what came of it. */
import { useId, useLayoutEffect, useRef, type KeyboardEvent } from 'react';
import { Button } from '../design/Button.tsx';
import { leaveFocus, moveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { CopyLeft, DomainNotice } from './domainRoute.ts';
import { ReviewFields } from './send/ReviewFields.tsx';

export interface DomainReviewProps {
  notice: Extract<DomainNotice, { kind: 'review' | 'sending' | 'sent' }>;
  onBack(): void;
  onSend(): void;
  /** After it has left. */
  onDone(): void;
}

/** A click or key that comes so soon was for the question before. */
const GLANCE_MS = 700;

function copyNote(copy: CopyLeft, isSent: boolean): string {
  if (copy === 'saving') return 'Being saved to Drafts first…';
  if (copy === 'drafts')
    return `Resend files no copy in your mailbox. Its text ${isSent ? 'stays' : 'will stay'} in Drafts.`;
  return `Resend files no copy in your mailbox, and none ${isSent ? 'was' : 'will be'} left in Drafts: ${copy.none}`;
}

export function DomainReview({ notice, onBack, onSend, onDone }: DomainReviewProps) {
  const { kind, copy } = notice;
  const { from, to, cc, bcc, subject, text, html } = notice.fields;
  const place = useRef<HTMLDivElement>(null);
  const titleId = useId();
  useLayoutEffect(() => moveFocus(place.current), []);
  const sentMs = useRef(0);
  useLayoutEffect(() => {
    if (kind !== 'sent') return;
    sentMs.current = performance.now();
    // A second press of the key that sent it must not close what came of it, unread.
    leaveFocus(place.current, place.current);
  }, [kind]);
  const finish = () => {
    if (performance.now() - sentMs.current > GLANCE_MS) onDone();
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    if (kind === 'review') onBack();
    // While it leaves nothing happens: whoever meant to go back and writes on would do so in the mail.
    else if (kind === 'sent') finish();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape leads back
    <div ref={place} className="domain-review" role="group" aria-labelledby={titleId} tabIndex={-1} onKeyDown={press}>
      <div className="domain-review-content review">
        <h3 id={titleId} role={kind === 'sent' ? 'status' : undefined}>
          {kind === 'sent' && <TavrenIcon name="status-success" />}
          {kind === 'sent' ? 'Handed to Resend' : 'Send this from your domain?'}
        </h3>
        {notice.kind === 'sent' && (
          <p>
            Resend has taken it; whether it was delivered stands in your Resend account. Receipt{' '}
            <code className="review-task">{notice.receiptId}</code>, send{' '}
            <code className="review-task">{notice.sendId}</code>.
          </p>
        )}
        <ReviewFields
          rows={[
            ['From', [from]],
            ['To', to],
            ['Cc', cc],
            ['Bcc', bcc],
            ['Subject', [subject]],
          ]}
          message={
            <dd className="domain-text" dir="auto">
              {text ?? html}
            </dd>
          }
        />
      </div>
      <footer className="tavren-dialog-actions">
        <p className="domain-copy">{copyNote(copy, kind === 'sent')}</p>
        {kind === 'sent' ? (
          <Button look="primary" onClick={finish}>
            Done
          </Button>
        ) : (
          <>
            <Button look="quiet" disabled={kind === 'sending'} onClick={onBack}>
              Back to editing
            </Button>
            <Button look="primary" isBusy={kind === 'sending' || copy === 'saving'} onClick={onSend}>
              Send from my domain
            </Button>
          </>
        )}
      </footer>
    </div>
  );
}
