/** Shows what is about to leave, as whom and to whom; its "Send…" is the only button that starts a send. Then it says what came of it. */
import { useRef, type MouseEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { localTimeFormat } from '../../../shared/localTime.ts';
import type { OutboxPersistState, SendFailure } from '../../../shared/sending/sendOutcome.ts';
import { describeRejection, STANDINGS } from '../../../shared/sending/sendWords.ts';
import { Button } from '../../design/Button.tsx';
import { moveFocus } from '../../focus.ts';
import type { PlateName } from '../../graphics/names.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { TavrenPlate } from '../../graphics/TavrenPlate.tsx';
import { useFocusTrap } from '../../useFocusTrap.ts';
import { ReviewFields } from './ReviewFields.tsx';
import { isSendUnderWay, type SendGateState } from './sendGate.ts';

export interface IntentPreviewSheetProps {
  state: SendGateState;
  /** How large the files are together, in words. */
  filesSize?: string;
  /**
   * Matters only after a failure. Left out, it counts as 'pending' there, so a caller without an
   * outbox has to say 'idle'.
   */
  outboxPersist?: OutboxPersistState;
  /** Files that the letter is to take along are still being read. */
  isWaiting?: boolean;
  /** Which files and pictures do not come along. */
  missing?: string | null;
  /**
   * Called by the "Send…" button alone; neither Escape nor a click beside the sheet leads here.
   */
  onConfirm(): void;
  /** Back to the letter. */
  onCancel(): void;
  /** After an outcome. */
  onClose(): void;
  /** Makes another letter of the same words; it sends nothing. */
  onSendAsNew?(): void;
}

/**
 * Gives the time in the form the rest of the program uses. Intl formatting throws on an invalid
 * date, while String(date) gives "Invalid Date", so a bad number spoils one line and not the whole
 * sheet.
 */
export function formatSendAt(sendAt: number): string {
  const date = new Date(sendAt);
  try {
    return localTimeFormat({ dateStyle: 'medium', timeStyle: 'short' }).format(date);
  } catch {
    return String(date);
  }
}

/**
 * Sheet is a component of its own so that its focus trap exists only while there is something to
 * show. Going back to 'composing' unmounts it; going from the review to an outcome keeps the same
 * dialog and changes its body.
 */
export function IntentPreviewSheet(props: IntentPreviewSheetProps) {
  return props.state.phase === 'composing' ? null : <Sheet {...props} />;
}

function Sheet(props: IntentPreviewSheetProps) {
  const { state, onCancel, onClose } = props;
  const sheetRef = useRef<HTMLDivElement>(null);
  // Decides what leaving means: back to the letter before an outcome, closing after one.
  const isReview = state.phase === 'previewing' || state.phase === 'confirming';
  // The one way out for Escape and for a click beside the sheet. While a send is under way it does
  // nothing, so the sheet can't vanish before the outcome is known.
  const leave = () => {
    if (!isSendUnderWay(state)) (isReview ? onCancel : onClose)();
  };
  useFocusTrap(sheetRef, { onClose: leave });
  const closeBeside = (event: MouseEvent) => {
    // Clicks inside the dialog bubble up to the scrim too. Only a click on the scrim itself has
    // the same target and currentTarget; without this check, a click on any text would close the
    // sheet.
    if (event.target === event.currentTarget) leave();
  };
  // Drawn at the end of the body, so that no box around the composer can clip or cover it. The
  // dialog's aria-describedby points to the id "review-title", which Frame gives to its heading;
  // the two have to change together.
  return createPortal(
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- Escape does the same
    <div className="tavren-scrim" role="presentation" onClick={closeBeside}>
      <div
        ref={sheetRef}
        className="tavren-dialog tavren-dialog--medium"
        role="dialog"
        aria-modal="true"
        aria-label="Review and send"
        aria-describedby="review-title"
        tabIndex={-1}
      >
        <SheetBody {...props} />
      </div>
    </div>,
    document.body,
  );
}

const EYEBROW = 'Intent preview · nothing sends until you confirm here';

/**
 * The common shape of the review and of each outcome: eyebrow, optional plate, heading, content
 * and a footer of buttons. Its heading carries the id by which the dialog is described.
 */
function Frame({
  plate,
  title,
  children,
  actions,
}: {
  plate?: PlateName;
  title: string;
  children: ReactNode;
  actions: ReactNode;
}) {
  return (
    <>
      <div className="tavren-dialog-content review">
        <p className="review-eyebrow">
          <TavrenIcon name="review-before-send" size={16} />
          {EYEBROW}
        </p>
        {plate && <TavrenPlate name={plate} />}
        <h2 id="review-title">{title}</h2>
        {children}
      </div>
      <footer className="tavren-dialog-actions">{actions}</footer>
    </>
  );
}

function SheetBody(props: IntentPreviewSheetProps) {
  const { state, onClose } = props;
  // Shared by 'sent' and 'scheduled'. The review's buttons are gone once an outcome shows, so
  // moveFocus, as the ref, receives the new button when it mounts; otherwise the focus would be
  // left on nothing in the sheet.
  const done = (
    <Button ref={moveFocus} look="primary" onClick={onClose}>
      Done
    </Button>
  );
  switch (state.phase) {
    // IntentPreviewSheet has already returned null for this phase; the case is here so that the
    // switch covers all of them.
    case 'composing':
      return null;
    case 'previewing':
    case 'confirming':
      // Both phases give the same component in the same place, so React keeps it when the send
      // begins. The narrowed state follows the spread and replaces the wider one in props.
      return <Review {...props} state={state} />;
    case 'sent':
      return (
        <Frame plate="outbox" title="Queued for send" actions={done}>
          <p role="status">
            {STANDINGS.sent.composer} Task <code className="review-task">{state.taskId}</code>.
          </p>
        </Frame>
      );
    case 'scheduled':
      return (
        <Frame title="Scheduled" actions={done}>
          <p role="status">
            It will send at {formatSendAt(state.sendAt)}. Nothing has been sent yet — you can change the time or cancel
            it from Outbox › Scheduled until then.
          </p>
        </Frame>
      );
    case 'rejected':
      // The reason is handed over by itself, because the state in props still has the wide type.
      return <Rejected {...props} reason={state.reason} />;
  }
}

/**
 * The two phases that carry a preview, so Review can read it without asking again.
 */
type ReviewState = Extract<SendGateState, { phase: 'previewing' | 'confirming' }>;

function Review(props: IntentPreviewSheetProps & { state: ReviewState }) {
  const { state, filesSize, isWaiting = false, missing, onConfirm, onCancel } = props;
  const { preview } = state;
  const { recipients, attachmentCount, bodyExcerpt } = preview;
  // True while confirming, and also in a review whose last question is still open. It locks both
  // buttons, as leave is locked in Sheet.
  const isBusy = isSendUnderWay(state);
  // Read from the review phase only, so the "Sends at" row is not there while confirming.
  const sendAt = state.phase === 'previewing' ? state.sendAt : undefined;
  // One attachment with a size of "2 MB" gives "1 file, 2 MB"; three without a known size give "3
  // files".
  const files = `${attachmentCount} ${attachmentCount === 1 ? 'file' : 'files'}${filesSize ? `, ${filesSize}` : ''}`;
  // ReviewFields leaves out a row with an empty list, which is how Cc, Bcc, attachments and the
  // time disappear. The subject is always a list of one, so its row stays even for an empty
  // subject.
  const rows: [label: string, values: readonly string[]][] = [
    ['From', [preview.fromAddress]],
    ['To', recipients.to],
    ['Cc', recipients.cc],
    ['Bcc', recipients.bcc],
    ['Subject', [preview.subject]],
    ['Attachments', attachmentCount > 0 ? [files] : []],
    ['Sends at', sendAt === undefined ? [] : [formatSendAt(sendAt)]],
  ];
  // Files still on their way hold back "Send…" but not the way back, which depends on isBusy
  // alone. A note about missing files only informs; it locks nothing.
  return (
    <Frame
      title={preview.humanSummary}
      actions={
        <>
          {isWaiting && !isBusy && (
            // Beside the buttons, which stay where they are.
            <p role="status" className="review-wait">
              Files are still on their way.
            </p>
          )}
          <Button look="quiet" disabled={isBusy} onClick={onCancel}>
            Back to editing
          </Button>
          <Button look="primary" isBusy={isBusy || isWaiting} onClick={onConfirm}>
            Send…
          </Button>
        </>
      }
    >
      <ReviewFields
        rows={rows}
        message={
          bodyExcerpt && (
            <dd className="review-excerpt" dir="auto">
              {bodyExcerpt}
            </dd>
          )
        }
      />
      {missing && <p role="alert">{missing}</p>}
      {state.phase === 'confirming' && <p role="status">{STANDINGS.leaving.composer}</p>}
    </Frame>
  );
}

/**
 * Tells what came of a failed send. Only a letter that never reached the server can wait in the
 * outbox: 'saved' and 'pending' get the warning plate and a heading of their own, while 'failed'
 * and 'idle' fall through to "not sent", as does any other fate.
 */
function Rejected({
  reason,
  outboxPersist = 'pending',
  onClose,
  onSendAsNew,
}: IntentPreviewSheetProps & { reason: SendFailure }) {
  // Without an Outbox nothing waits, and nothing is promised.
  const isQueued = reason.fate === 'unreached' && outboxPersist !== 'idle';
  // This and isPending are never both true, and a failed saving makes both false. That is why the
  // plate and the heading can end in the plain failure without asking for it.
  const isSaved = isQueued && outboxPersist === 'saved';
  const isPending = isQueued && outboxPersist === 'pending';
  // Offered only when nobody knows whether the letter went and the caller can make a copy. The
  // button that leads back still gets the focus, so a hasty Enter doesn't start a second letter.
  const offersNew = onSendAsNew !== undefined && reason.fate === 'uncertain';
  return (
    <Frame
      plate={isSaved || isPending ? 'status-warning' : 'status-danger'}
      title={isSaved ? STANDINGS.waiting.composer : isPending ? STANDINGS.held.composer : STANDINGS.notSent.composer}
      actions={
        <>
          <Button ref={moveFocus} look="quiet" onClick={onClose}>
            {isSaved ? 'Close' : 'Back to editing'}
          </Button>
          {offersNew && (
            <Button look="primary" onClick={onSendAsNew}>
              Send as a new message
            </Button>
          )}
        </>
      }
    >
      <p role="alert">{describeRejection(reason, outboxPersist)}</p>
      {offersNew && <p>{STANDINGS.uncertain.composer}</p>}
    </Frame>
  );
}
