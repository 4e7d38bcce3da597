/** Brings the cloud's calendars back to whoever has a session there that ended by itself. An outage ends none. */
import { useRef } from 'react';
import { useFocusHeir } from '../design/focusHeir.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { isBeingRetried, useTavrenSession } from '../tavrenSession/tavrenSession.ts';

/** `heirs` get the keyboard once it is no longer needed. */
export function CalendarSignIn({ heirs }: { heirs: string }) {
  const { sessionLapse } = useTavrenSession();
  return sessionLapse && !isBeingRetried(sessionLapse) && <SignInButton heirs={heirs} />;
}

function SignInButton({ heirs }: { heirs: string }) {
  const ref = useRef<HTMLButtonElement>(null);
  useFocusHeir(ref, heirs);
  return (
    <button ref={ref} type="button" className="text-button" onClick={signInToTavren}>
      Sign in to Tavren
    </button>
  );
}
