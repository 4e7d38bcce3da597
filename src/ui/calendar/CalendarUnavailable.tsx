/** Neither the cloud nor this computer could tell of any event. Whoever is signed out can sign in here. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { RenderableLink } from '../../../bridge/auth.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { LinkCode } from '../tavrenSession/LinkCode.tsx';
import { tavrenSession, type TavrenSession } from '../tavrenSession/tavrenSession.ts';
import { calendarErrorCopy, isSignedOut } from './calendarWords.ts';

/**
 * `link` exists just while waiting and `message` just after a failure, so the compiler refuses to
 * draw a code or an error in a state that has none.
 */
type SignIn =
  | { kind: 'idle' }
  | { kind: 'busy' }
  | { kind: 'waiting'; link: RenderableLink }
  | { kind: 'error'; message: string };

/**
 * `begin` carries one sign-in from start to answer. `cancel` leaves the state alone: it only tells
 * the session, and the answer `canceled` that `begin` then awaits brings the buttons back.
 */
function useSignIn(session: TavrenSession, onSignedIn: () => void) {
  const [signIn, setSignIn] = useState<SignIn>({ kind: 'idle' });
  // A ref, because `cancel` has to see the present value also when the component goes, and
  // changing it need not draw anything.
  const isWaiting = useRef(false);
  const cancel = () => {
    if (isWaiting.current) void session.cancelDeviceLink();
  };
  const leave = useEffectEvent(cancel);
  // A code that nobody sees must not sign anybody in.
  useEffect(() => () => leave(), []);

  const begin = async () => {
    setSignIn({ kind: 'busy' });
    try {
      const begun = await session.startDeviceLink();
      if (!begun.ok) {
        return setSignIn({ kind: 'error', message: `Couldn’t start sign-in: ${begun.reason}` });
      }
      setSignIn({ kind: 'waiting', link: begun.link });
      // Set before the answer is awaited. Otherwise Cancel, and leaving the calendar, would find
      // nothing to cancel while the code is on the screen.
      isWaiting.current = true;
      openPage(begun.link);
      const answer = await session.awaitDeviceLink();
      isWaiting.current = false;
      // Whoever cancels knows why it ended, so that reason gets no message. Other refusals do.
      if (answer.ok || answer.reason === 'canceled') setSignIn({ kind: 'idle' });
      else setSignIn({ kind: 'error', message: `Sign-in didn’t complete: ${answer.reason}` });
      // Only a completed sign-in loads the calendar again; after a cancellation the same `reason`
      // would just come back.
      if (answer.ok) onSignedIn();
    } catch {
      setSignIn({ kind: 'error', message: 'Sign-in is unavailable on this build (auth bridge missing).' });
    }
  };
  return { signIn, begin, cancel };
}

/**
 * Nobody awaits it, so a browser that is slow or refuses to open does not hold up the wait for the
 * answer.
 */
function openPage({ verificationUriComplete }: RenderableLink): void {
  getBridge()
    .openExternal(verificationUriComplete)
    .catch(() => {
      // Its address stands on the screen.
    });
}

export interface CalendarUnavailableProps {
  reason: string;
  onRetry(): void;
  session?: TavrenSession;
}

/**
 * `reason` picks the text and decides whether sign-in is offered. If it is, "Try again" turns
 * quiet beside it. While a code waits, `LinkCode` replaces both buttons, so no second sign-in can
 * be begun from here.
 */
export function CalendarUnavailable({ reason, onRetry, session = tavrenSession }: CalendarUnavailableProps) {
  const { signIn, begin, cancel } = useSignIn(session, onRetry);
  return (
    <div className="tavren-empty" role="alert">
      <h2>Calendar unavailable</h2>
      <p>{calendarErrorCopy(reason)}</p>
      {signIn.kind === 'error' && <p>{signIn.message}</p>}
      {signIn.kind === 'waiting' ? (
        <LinkCode link={signIn.link} onCancel={cancel} />
      ) : (
        <div className="tavren-empty-action">
          {isSignedOut(reason) && (
            <Button isBusy={signIn.kind === 'busy'} onClick={() => void begin()}>
              Sign in to Tavren
            </Button>
          )}
          <Button look={isSignedOut(reason) ? 'quiet' : 'plain'} onClick={onRetry}>
            Try again
          </Button>
        </div>
      )}
    </div>
  );
}
