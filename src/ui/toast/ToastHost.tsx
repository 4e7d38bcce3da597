/** Draws the window's toasts; mounted once in each window. */
import { useEffect, useState } from 'react';
import { Button, IconButton } from '../design/Button.tsx';
import { toasts, useToasts, type Toast } from './toasts.ts';

export function ToastHost() {
  const shown = useToasts();
  return (
    <div className="tavren-toasts" role="region" aria-label="Notifications" aria-live="polite" data-in-passing>
      {shown.map((toast) => (
        <ToastView key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function ToastView({ toast }: { toast: Toast }) {
  const announcement = toast.variant === 'danger' ? ({ role: 'alert', 'aria-live': 'assertive' } as const) : {};
  return (
    <div className="tavren-toast" data-variant={toast.variant} {...announcement}>
      <span className="tavren-toast-dot" aria-hidden="true" />
      <span className="tavren-toast-message">{toast.message}</span>
      {toast.undo && <UndoButton toast={toast} />}
      {toast.action && (
        <Button look="quiet" size="small" onClick={() => toasts.act(toast.id)}>
          {toast.action.label}
        </Button>
      )}
      <IconButton
        icon="close"
        label="Dismiss notification"
        size="small"
        hasTooltip={false}
        onClick={() => toasts.dismiss(toast.id)}
      />
    </div>
  );
}

const COUNTDOWN_TICK_MS = 250;

function UndoButton({ toast }: { toast: Toast }) {
  const [now, setNow] = useState(toast.createdAt);
  const isSticky = toast.expiresAt === Infinity;
  useEffect(() => {
    if (isSticky) return;
    const tick = setInterval(() => setNow(Date.now()), COUNTDOWN_TICK_MS);
    return () => clearInterval(tick);
  }, [isSticky]);

  const secondsLeft = Math.max(0, Math.ceil((toast.expiresAt - now) / 1000));
  return (
    <Button
      look="quiet"
      size="small"
      aria-label={isSticky ? 'Undo, available until dismissed' : 'Undo, available for a few seconds'}
      onClick={() => toasts.undo(toast.id)}
    >
      {/* Hidden, or the live region would read out every second. */}
      <span aria-hidden="true">{isSticky ? 'Undo' : `Undo · ${secondsLeft}s`}</span>
    </Button>
  );
}
