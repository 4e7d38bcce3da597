/** Brings the cloud's calendars back to whoever has a session there that ended by itself. */
import { useRef } from 'react';
import { useFocusHeir } from '../design/focusHeir.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';

/** `heirs` get the keyboard once it is no longer needed. */
export function CalendarSignIn({ heirs }: { heirs: string }) {
  const ref = useRef<HTMLButtonElement>(null);
  useFocusHeir(ref, heirs);
  return (
    <button ref={ref} type="button" className="text-button" onClick={signInToTavren}>
      Sign in to Tavren
    </button>
  );
}
