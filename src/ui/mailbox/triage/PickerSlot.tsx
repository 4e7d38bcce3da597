/** Where a picker hangs from its bar. When it closes, the focus is where it was before. */
import { useRef, type ReactNode } from 'react';
import { useFocusReturn } from './useFocusReturn.ts';

export function PickerSlot({ className, children }: { className: string; children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null);
  useFocusReturn(ref);
  return (
    <div ref={ref} className={className}>
      {children}
    </div>
  );
}
