/** Signs in to Tavren: with a password, or through the browser or a phone that is signed in already. */
import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef, useState, type FormEvent } from 'react';
import type { RenderableLink } from '../../../bridge/auth.ts';
import { PRODUCT_LINKS } from '../../shared/productLinks.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { PasswordField, TextField } from '../design/Field.tsx';
import { claimFocus, leaveFocus, selectWords } from '../focus.ts';
import { LinkCode } from './LinkCode.tsx';
import { RememberMeField } from './RememberMeField.tsx';
import { SignInNotice } from './SignInNotice.tsx';
import { tavrenSignInErrorCopy } from './signInErrors.ts';
import { tavrenSession, useTavrenSession, type TavrenSession } from './tavrenSession.ts';

export interface SignInFormProps {
  /** The way that is suggested: its button is the filled one. */
  suggested: 'password' | 'browser';
  session?: TavrenSession;
}

/**
 * Stays mounted while the code takes the form's place, so what was typed is still there after a
 * cancelled browser sign-in.
 */
export function SignInForm({ suggested, session = tavrenSession }: SignInFormProps) {
  const { error, remember, isSigningIn } = useTavrenSession(session);
  const { link, isOpening, hasNoBrowser, begin, cancel } = useBrowserSignIn(session);
  // Undefined until something is typed. An emptied field is an empty string and stays empty, where
  // undefined falls back to the remembered address.
  const [typedEmail, setEmail] = useState<string>();
  const [password, setPassword] = useState('');
  // Undefined until the box is clicked; up to then it follows what the session remembers.
  const [choice, setChoice] = useState<boolean>();
  const passwordRef = useRef<HTMLInputElement>(null);
  const browserRef = useRef<HTMLButtonElement>(null);
  const rememberId = useId();
  // A layout effect runs before the browser paints, so an old error doesn't flash up here. The
  // same function is the cleanup, so this form's error doesn't outlive it either. It is passed on
  // unbound and must not rely on `this`.
  useLayoutEffect(() => {
    // Of another form, which may only be hidden, or gone before it failed.
    session.forgetError();
    return session.forgetError;
  }, [session]);
  // Tells a code that has gone from one that never was, so that the first render leaves the focus
  // alone.
  const hadLink = useRef(false);
  useEffect(() => {
    // Back from the code, whose button is gone.
    if (!link && hadLink.current) leaveFocus(null, browserRef.current);
    hadLink.current = link !== null;
  }, [link]);

  const email = typedEmail ?? remember.email ?? '';
  // Where the device can't keep a password this is false, whatever was chosen or remembered
  // before.
  const isRemembered = remember.available && (choice ?? remember.remembered);
  const isBusy = isSigningIn || isOpening;
  // Spaces around the email are dropped here and in the login, but those in a password count: they
  // may belong to it.
  const isComplete = email.trim() !== '' && password !== '';

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The submit button is only marked with `aria-disabled` while a field is empty, and Enter
    // submits too, so an incomplete form has to be stopped here.
    if (isBusy || !isComplete) return;
    const { fulfil } = claimFocus();
    const { ok } = await session.login(email.trim(), password, isRemembered);
    // Only the focus is handled here. The words for a refusal come from the session's `error`,
    // which the banner shows.
    if (!ok) fulfil(() => selectWords(passwordRef.current));
  };

  // Must stay below the hooks, which React needs in the same order at each render.
  if (link) return <LinkCode link={link} onCancel={cancel} />;
  const fault = hasNoBrowser ? 'browser_open_failed' : error;
  const isBrowserFirst = suggested === 'browser';
  // One element that is placed either above the fields or beside the submit button, never both, so
  // `browserRef` has a single owner.
  const byBrowser = (
    <Button
      ref={browserRef}
      look={isBrowserFirst ? 'primary' : 'plain'}
      isBusy={isOpening}
      disabled={isSigningIn}
      onClick={() => void begin()}
    >
      Sign in with browser
    </Button>
  );
  return (
    <form className="tavren-sign-in" noValidate onSubmit={(event) => void submit(event)}>
      <SignInNotice needsKeychain={false} />
      {fault && <Banner tone="danger">{tavrenSignInErrorCopy(fault)}</Banner>}
      {isBrowserFirst && (
        <>
          {byBrowser}
          <p className="tavren-sign-in-or">or with your password</p>
        </>
      )}
      <TextField
        label="Email"
        type="email"
        autoComplete="username"
        value={email}
        readOnly={isSigningIn}
        onChange={(event) => setEmail(event.target.value)}
      />
      <PasswordField
        ref={passwordRef}
        label="Password"
        value={password}
        readOnly={isSigningIn}
        onChange={(event) => setPassword(event.target.value)}
      />
      <RememberMeField
        id={rememberId}
        classPrefix="tavren-sign-in"
        checked={isRemembered}
        available={remember.available}
        disabled={isBusy}
        onChange={setChoice}
      />
      <div className="tavren-sign-in-ways">
        <Button
          type="submit"
          look={isBrowserFirst ? 'plain' : 'primary'}
          aria-disabled={!isComplete || undefined}
          isBusy={isSigningIn}
        >
          Sign in
        </Button>
        {!isBrowserFirst && byBrowser}
      </div>
      <p className="tavren-step-note">
        No account yet?{' '}
        <button
          type="button"
          className="text-button"
          onClick={() => void getBridge().openExternal(PRODUCT_LINKS.signup)}
        >
          Create account
        </button>
      </p>
    </form>
  );
}

/** Shows the code only while the browser's page is there to take it. */
function useBrowserSignIn(session: TavrenSession) {
  const [link, setLink] = useState<RenderableLink | null>(null);
  const [isOpening, setOpening] = useState(false);
  const [hasNoBrowser, setNoBrowser] = useState(false);
  // Refs, not state: `begin` reads them after its waits, when the state of its own render would be
  // out of date.
  const isShownRef = useRef(true);
  const isWaitingRef = useRef(false);

  const cancel = () => {
    // Called by the button and on unmount. Without a running wait there is nothing to cancel, and
    // the flag is lowered first, so a second call does nothing.
    if (!isWaitingRef.current) return;
    isWaitingRef.current = false;
    setLink(null);
    void session.cancelDeviceLink();
  };
  // A code that nobody sees must not sign anybody in.
  const leave = useEffectEvent(cancel);
  useEffect(() => {
    // Set again and not only at the start: in development, React's strict mode runs the cleanup
    // and then the effect once more, which would leave it false.
    isShownRef.current = true;
    return () => {
      isShownRef.current = false;
      leave();
    };
  }, []);

  // A rejected call counts as a page that didn't open, so `begin` has just one kind of failure to
  // handle.
  const openPage = (url: string) =>
    getBridge()
      .openExternal(url)
      .catch(() => false);

  const begin = async () => {
    setOpening(true);
    setNoBrowser(false);
    const begun = await session.startDeviceLink();
    // Stops at the first that fails: no page is opened for a link that wasn't begun, or for a form
    // that has gone meanwhile.
    const isOpened = begun.ok && isShownRef.current && (await openPage(begun.link.verificationUriComplete));
    setOpening(false);
    if (!begun.ok) return;
    // When the form goes while the page is opening, the cleanup cancels nothing, since
    // `isWaitingRef` is still false. So the link is cancelled here, even if the page did open.
    if (!isOpened || !isShownRef.current) {
      setNoBrowser(!isOpened);
      return session.cancelDeviceLink();
    }
    // Raised before the code is shown, so that Cancel and leaving the form work from its first
    // moment.
    isWaitingRef.current = true;
    setLink(begun.link);
    await session.awaitDeviceLink();
    // Lowered once the wait is over, so that a later unmount doesn't cancel a link that has
    // already run its course.
    isWaitingRef.current = false;
    setLink(null);
  };
  return { link, isOpening, hasNoBrowser, begin, cancel };
}
