/** What becomes of a confirmed letter, told above its footer: for how long it can be taken back, and why it did not leave. */
import { useEffect, useState, type ReactNode } from 'react';
import { Button } from '../design/Button.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { LetterProgress } from './letterProgress.ts';
import type { LetterSending } from './letterSending.ts';
import { isUncertainDelivery, MAY_HAVE_ARRIVED, refusalText } from './send/sendGate.ts';

const STEP_MS = 200;

export const ON_ITS_WAY = 'Your message is on its way.';
export const STILL_SENDING = 'Still sending …';
export const NOT_SENT_YET = 'Not sent yet';
export const IN_OUTBOX = 'Saved to your Outbox';
export const NOT_COMPLETED = 'Send not completed';

const secondsOf = (pending: LetterSending['pending']) => Math.ceil(pending.remainingMs() / 1000);

/** The seconds that are left, for a text that changes with them. */
export function useSecondsLeft({ pending }: Pick<LetterSending, 'pending'>): number {
  const [seconds, setSeconds] = useState(() => secondsOf(pending));
  useEffect(() => {
    const timer = setInterval(() => setSeconds(secondsOf(pending)), STEP_MS);
    return () => clearInterval(timer);
  }, [pending]);
  return seconds;
}

/** The same two answers wherever a letter counts down. */
export function HeldActions({ onUndo, onSendNow }: { onUndo(): void; onSendNow(): void }) {
  return (
    <>
      <Button size="small" onClick={onUndo}>
        Undo send
      </Button>
      <Button size="small" look="quiet" aria-label="Send now, skipping the undo window" onClick={onSendNow}>
        Send now
      </Button>
    </>
  );
}

export interface SendProgressProps {
  progress: LetterProgress;
  sending: LetterSending;
  onUndo(): void;
  onBackToEditing(): void;
}

export function SendProgress({ progress, sending, onUndo, onBackToEditing }: SendProgressProps): ReactNode {
  switch (progress.kind) {
    case 'written':
      return null;
    case 'held':
      return (
        <div className="composer-progress">
          <p>
            {progress.isAwaitingYes ? (
              <>
                <strong>{NOT_SENT_YET}</strong> You will be asked once more.
              </>
            ) : (
              <Countdown sending={sending} />
            )}
          </p>
          <HeldActions onUndo={onUndo} onSendNow={() => void sending.pending.fire()} />
        </div>
      );
    case 'leaving':
    case 'left':
    case 'in_outbox':
      return (
        <div className="composer-progress" role="status">
          <p>
            {{ leaving: STILL_SENDING, left: ON_ITS_WAY, in_outbox: sending.handOver.snapshot().line }[progress.kind]}
          </p>
        </div>
      );
    case 'failed': {
      const { reason } = progress;
      const isUncertain = isUncertainDelivery(reason);
      return (
        <div className="composer-progress composer-progress--failed" role="alert">
          <TavrenIcon name="status-danger" />
          <p>
            <strong>{NOT_COMPLETED}</strong> {refusalText(reason, sending.handOver.snapshot().state)}
            {isUncertain && ` ${MAY_HAVE_ARRIVED}`}
          </p>
          <Button size="small" onClick={onBackToEditing}>
            Back to editing
          </Button>
          {isUncertain && (
            <Button size="small" onClick={sending.sendAsNew}>
              Send as a new message
            </Button>
          )}
        </div>
      );
    }
  }
}

function Countdown({ sending }: { sending: LetterSending }) {
  return (
    <>
      <strong>Sending in {useSecondsLeft(sending)}s</strong> Undo to make changes.
    </>
  );
}
