/** The user's Tavren account: signing in while signed out, and signing out while signed in. Both once the session has ended by itself. */
import { useEffect, useRef, useState } from 'react';
import { shownFailure } from '../shownFailure.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';
import { leaveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { RememberRefusal } from './RememberMeField.tsx';
import { SignInForm, type SignInFormProps } from './SignInForm.tsx';
import { useSignOut } from './SignOut.tsx';
import { isBeingRetried, tavrenSession, useTavrenSession, type TavrenSession } from './tavrenSession.ts';

interface TavrenAccountProps extends Partial<Pick<SignInFormProps, 'suggested'>> {
  session?: TavrenSession;
}

/**
 * The title follows the session, so the dialog stays open when a sign-in succeeds and turns from
 * the form into the account.
 */
export function TavrenAccountDialog({ onClose, session = tavrenSession }: TavrenAccountProps & { onClose(): void }) {
  const { signedIn } = useTavrenSession(session);
  return (
    <Dialog title={signedIn ? 'Tavren account' : 'Sign in to Tavren'} width="narrow" onClose={onClose}>
      <TavrenAccount session={session} />
    </Dialog>
  );
}

/**
 * Being signed in is looked at first, so a lapse that comes with it leads to the account and not
 * to the form. Signed out, a lapse decides what stands below the form: signing out where a session
 * has ended, else only the way to forget a password.
 */
export function TavrenAccount({ session = tavrenSession, suggested = 'password' }: TavrenAccountProps) {
  const { signedIn, probeFailed, sessionLapse } = useTavrenSession(session);
  if (signedIn) return <SignedIn session={session} />;
  return (
    <div className="tavren-account">
      <p className="tavren-step-note">
        {sessionLapse
          ? 'Your session has ended. Sign in again, or sign out.'
          : 'Your mail works without a Tavren account too.'}
      </p>
      {probeFailed && <Banner tone="warning">Couldn’t check whether you are signed in already.</Banner>}
      <SignInForm suggested={suggested} session={session} />
      {sessionLapse ? <Leave session={session} /> : <ForgetPassword session={session} />}
    </div>
  );
}

/** Also while signed out, when a password may still lie here. */
function ForgetPassword({ session }: { session: TavrenSession }) {
  const { remember } = useTavrenSession(session);
  // Kept outside the condition on the button: once the password is forgotten the button vanishes,
  // but the line that confirms it must stay.
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  const forget = async () => {
    try {
      // The feedback is set only when this has settled, so success isn't announced early. A
      // failure keeps its reason, and the button remains as long as the session says that a
      // password is remembered.
      await session.forgetRemembered();
      setFeedback({ isFault: false, text: 'Saved password forgotten.' });
    } catch (error) {
      setFeedback({ isFault: true, text: `Couldn’t forget it: ${shownFailure(error, 'please try again')}` });
    }
  };
  return (
    <>
      {remember.remembered && (
        <Button look="quiet" className="tavren-forget" onClick={() => void forget()}>
          Forget saved password
        </Button>
      )}
      <FeedbackLine feedback={feedback} />
    </>
  );
}

/**
 * Serves the live session and the ended one. While the question is open, the row of buttons gives
 * way to it, together with `ForgetPassword`, as the question has a checkbox for the same. The
 * notice stands outside that condition, so a failure is also seen where no question was asked.
 */
function Leave({ session }: { session: TavrenSession }) {
  const signOut = useSignOut(session);
  return (
    <>
      {signOut.notice}
      {!signOut.isAsking && (
        <div className="tavren-account-actions">
          <ForgetPassword session={session} />
          <Button isBusy={signOut.isBusy} onClick={signOut.begin}>
            Sign out
          </Button>
        </div>
      )}
    </>
  );
}

function SignedIn({ session }: { session: TavrenSession }) {
  // `rememberError` is shown here because a successful sign-in takes the form away, and with it
  // the place beside the checkbox. The lapse gets its note only while it is being retried.
  const { email, rememberError, sessionLapse } = useTavrenSession(session);
  // The paragraph carries `tabIndex={-1}`, without which a script couldn't focus it.
  const statusRef = useRef<HTMLParagraphElement>(null);
  // The form that signed in is gone, and the keyboard would be nowhere.
  useEffect(() => leaveFocus(null, statusRef.current), []);

  // The email may be missing although the user is signed in; then a sentence without it is shown.
  return (
    <div className="tavren-account">
      <p ref={statusRef} className="tavren-account-status" role="status" tabIndex={-1}>
        <TavrenIcon name="status-success" />
        <span>
          {email ? (
            <>
              Signed in as <strong>{email}</strong>
            </>
          ) : (
            'You’re signed in to Tavren.'
          )}
        </span>
      </p>
      {sessionLapse && isBeingRetried(sessionLapse) && (
        <p className="tavren-step-note">Tavren can’t be reached at the moment. You stay signed in.</p>
      )}
      <RememberRefusal error={rememberError} />
      <Leave session={session} />
    </div>
  );
}
