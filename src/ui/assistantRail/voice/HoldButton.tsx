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
/** Wherever they happen: the button may be out of sight by then. */
const ENDS = ['keyup', 'pointerup', 'pointercancel', 'lostpointercapture', 'visibilitychange'] as const;
const ENDS_OF_WINDOW = ['blur', 'pagehide'] as const;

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
  const letGo = useEffectEvent((event: Event) => {
    if (!('key' in event) || HOLDS.has(event.key as string)) end();
  });
  useEffect(() => {
    const listener = (event: Event) => letGo(event);
    for (const type of ENDS) document.addEventListener(type, listener, true);
    for (const type of ENDS_OF_WINDOW) window.addEventListener(type, listener);
    return () => {
      for (const type of ENDS) document.removeEventListener(type, listener, true);
      for (const type of ENDS_OF_WINDOW) window.removeEventListener(type, listener);
    };
  }, []);

  const takePointer = ({ button, pointerId, currentTarget }: PointerEvent) => {
    if (button !== 0) return;
    // Whoever speaks for a while may slip off the button, and even out of the window.
    currentTarget.setPointerCapture(pointerId);
    start();
  };
  const press = (event: KeyboardEvent) => {
    if (!HOLDS.has(event.key)) return;
    event.preventDefault();
    if (!event.repeat) start();
  };
  return (
    <span className="voice-hold" onPointerDown={takePointer}>
      <Button
        look="quiet"
        icon="mic"
        isBusy={isBusy}
        aria-pressed={isOn}
        onKeyDown={press}
        onBlur={end}
        onContextMenu={(event) => event.preventDefault()}
      >
        {label}
      </Button>
    </span>
  );
}
