/**
 * Something that opens within a page's content, such as a question or a small form. Escape closes it alone, and the
 * keyboard then goes back to whatever opened it.
 */
import { useEffect, useEffectEvent, useRef, type ReactNode, type RefObject } from 'react';
import { useOwnEscape } from './useOwnEscape.ts';
import { leaveFocus, moveFocus } from '../focus.ts';

export interface InsetProps {
  label: string;
  className?: string;
  /** Its first control, unless another is named. */
  initialFocus?: RefObject<HTMLElement | null>;
  children: ReactNode;
  onClose(): void;
}

export function Inset({ label, className, initialFocus, children, onClose }: InsetProps) {
  const ref = useRef<HTMLDivElement>(null);
  const land = useEffectEvent(() => {
    const landing = initialFocus?.current ?? ref.current?.querySelector<HTMLElement>('input, button');
    moveFocus(landing);
  });
  useOwnEscape(ref, onClose);
  useEffect(() => {
    const own = ref.current;
    const opener = document.activeElement;
    land();
    return () => {
      if (opener instanceof HTMLElement && opener.isConnected) leaveFocus(own, opener);
    };
  }, []);
  return (
    <div ref={ref} role="group" aria-label={label} className={className}>
      {children}
    </div>
  );
}
