/** Holds a confirmed letter before the eyes of its writer while it can be taken back. */
import { useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import type { PendingSend } from './send/pendingSend.ts';

const STEP_MS = 200;

export interface SendCountdownProps {
  pending: Pick<PendingSend, 'fire' | 'remainingMs'>;
  onUndo(): void;
}

export function SendCountdown({ pending, onUndo }: SendCountdownProps) {
  const [seconds, setSeconds] = useState(() => Math.ceil(pending.remainingMs() / 1000));
  useEffect(() => {
    const timer = setInterval(() => setSeconds(Math.ceil(pending.remainingMs() / 1000)), STEP_MS);
    return () => clearInterval(timer);
  }, [pending]);
  return (
    <div className="composer-note composer-note--ask composer-countdown">
      <span>
        <strong>Sending in {seconds}s</strong> Undo to make changes.
      </span>
      {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog that had the focus is gone, and this cannot wait */}
      <Button autoFocus size="small" onClick={onUndo}>
        Undo send
      </Button>
      <Button
        size="small"
        look="quiet"
        aria-label="Send now, skipping the undo window"
        onClick={() => void pending.fire()}
      >
        Send now
      </Button>
    </div>
  );
}
