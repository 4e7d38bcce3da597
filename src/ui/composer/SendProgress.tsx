/** What becomes of a confirmed letter, told above its footer: for how long it can be taken back, and why it did not leave. */
import { useEffect, useState, type ReactNode } from 'react';
import { describeRejection, STANDINGS } from '../../shared/sending/sendWords.ts';
import { Button } from '../design/Button.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { LetterProgress } from './letterProgress.ts';
import type { LetterSending } from './letterSending.ts';

const STEP_MS = 200;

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
    case 'posted':
      return null;
    case 'held':
      return (
        <div className="composer-progress" role="group" aria-label={STANDINGS.held.composer} tabIndex={-1}>
          <p>
            {progress.isAwaitingYes ? (
              <>
                <strong>{STANDINGS.held.composer}</strong> You will be asked once more.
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
        <div className="composer-progress" role="status" tabIndex={-1}>
          <p>
            {
              {
                leaving: STANDINGS.leaving.composer,
                left: STANDINGS.sent.composer,
                in_outbox: sending.handOver.snapshot().line,
              }[progress.kind]
            }
          </p>
        </div>
      );
    case 'failed': {
      const { reason } = progress;
      // What may have left from a domain is settled in the Outbox, and not by a further letter.
      const isUncertain = reason.fate === 'uncertain' && reason.cause !== 'domain_unknown';
      return (
        <div className="composer-progress composer-progress--failed" role="alert">
          <TavrenIcon name="status-danger" />
          <p>
            <strong>{STANDINGS.notSent.composer}</strong> {describeRejection(reason, sending.handOver.snapshot().state)}
            {isUncertain && ` ${STANDINGS.uncertain.composer}`}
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
