/** A button that means something only while it is held down, by the pointer or by Space or Enter. */
import { useEffect, useEffectEvent, useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { Button } from '../../design/Button.tsx';

export interface HoldButtonProps {
  label: string;
  /** What it is held for has begun. */
  isOn: boolean;
  isBusy: boolean;
  onStart(): void;
  onEnd(): void;
}

const HOLDS: ReadonlySet<string> = new Set([' ', 'Enter']);

export function HoldButton({ label, isOn, isBusy, onStart, onEnd }: HoldButtonProps) {
  const isHeld = useRef(false);
  const start = () => {
    if (isHeld.current || isBusy) return;
    isHeld.current = true;
    onStart();
  };
  const end = () => {
    if (!isHeld.current) return;
    isHeld.current = false;
    onEnd();
  };
  const endWithWindow = useEffectEvent(end);
  useEffect(() => {
    const lose = () => endWithWindow();
    const events = ['blur', 'pagehide', 'visibilitychange'] as const;
    for (const event of events) window.addEventListener(event, lose, true);
    return () => {
      for (const event of events) window.removeEventListener(event, lose, true);
    };
  }, []);

  const takePointer = ({ button, pointerId, currentTarget }: PointerEvent) => {
    if (button !== 0) return;
    // Whoever speaks for a while may slip off the button. Wherever the pointer is let go, this hears of it.
    currentTarget.setPointerCapture(pointerId);
    start();
  };
  const press = (event: KeyboardEvent) => {
    if (!HOLDS.has(event.key)) return;
    event.preventDefault();
    if (!event.repeat) start();
  };
  return (
    <span className="voice-hold" onPointerDown={takePointer} onPointerUp={end} onLostPointerCapture={end}>
      <Button
        look="quiet"
        icon="mic"
        isBusy={isBusy}
        aria-pressed={isOn}
        onKeyDown={press}
        onKeyUp={end}
        onBlur={end}
        onContextMenu={(event) => event.preventDefault()}
      >
        {label}
      </Button>
    </span>
  );
}
