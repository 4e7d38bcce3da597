/** Draws the window's toasts; mounted once in each window. */
import { useCallback, useEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type RefCallback } from 'react';
import { Button, IconButton } from '../design/Button.tsx';
import { leaveFocus, moveFocus } from '../focus.ts';
import { placesAround } from '../useFocusTrap.ts';
import { toasts, useToasts, type Toast } from './toasts.ts';

export function ToastHost() {
  const shown = useToasts();
  const returnPlacesRef = useRef<HTMLElement[]>([]);
  // React's focus events bubble, so this hears every button inside. Moving from one toast to
  // another keeps the places remembered earlier, and so does focus that comes from no element.
  const remember = ({ currentTarget, relatedTarget: from }: FocusEvent) => {
    if (from && !currentTarget.contains(from)) returnPlacesRef.current = placesAround(from);
  };
  // Looks the places up when called, since any of them may have left the page meanwhile. Reading
  // them from a ref keeps this function the same across renders, and with it the ref callback
  // below. A new callback at each render would run the cleanup of toasts that are still shown.
  const returnPlace = useCallback(() => returnPlacesRef.current.findLast(({ isConnected }) => isConnected), []);
  /** The toast that has the keyboard gives it back as it goes. */
  const watchLeaving = useCallback(
    (toast: HTMLElement) => () => {
      // Runs as the cleanup of the toast's ref. Focus that is elsewhere is left alone, so a toast
      // that times out does not pull the user away from their work.
      if (toast.contains(document.activeElement)) leaveFocus(toast, returnPlace(), { preventScroll: true });
    },
    [returnPlace],
  );
  /** Some stay until somebody has dealt with them, and no key of the mail works there. */
  const goBack = (event: KeyboardEvent) => {
    // False for other keys and undefined when no remembered place is left. In both cases the event
    // goes on untouched.
    const place = event.key === 'Escape' && returnPlace();
    if (!place) return;
    event.preventDefault();
    moveFocus(place, { preventScroll: true });
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its buttons have the focus
    <div
      className="tavren-toasts"
      role="region"
      aria-label="Notifications"
      aria-live="polite"
      data-in-passing="always"
      onFocus={remember}
      onKeyDown={goBack}
    >
      {shown.map((toast) => (
        <ToastView key={toast.id} toast={toast} ref={watchLeaving} />
      ))}
    </div>
  );
}

function ToastView({ toast, ref }: { toast: Toast; ref: RefCallback<HTMLElement> }) {
  // The region is polite, so a failure needs its own assertive role to be read out at once. Other
  // toasts add nothing and follow the region.
  const announcement = toast.variant === 'danger' ? ({ role: 'alert', 'aria-live': 'assertive' } as const) : {};
  return (
    <div ref={ref} className="tavren-toast" data-variant={toast.variant} {...announcement}>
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
  // Starts at the creation time, so that the first drawing shows the whole window.
  const [now, setNow] = useState(toast.createdAt);
  const isSticky = toast.expiresAt === Infinity;
  // This clock only redraws the label and does not remove the toast. One without an end has
  // nothing to count and gets no interval.
  useEffect(() => {
    if (isSticky) return;
    const tick = setInterval(() => setNow(Date.now()), COUNTDOWN_TICK_MS);
    return () => clearInterval(tick);
  }, [isSticky]);

  // Rounds up, so with 3500 ms left it reads 4s, and 0s appears only once the time is over. The
  // lower bound covers a tick that comes after the end.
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
