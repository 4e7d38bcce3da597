/** Signing out of Tavren. Where a password is kept, its user decides what becomes of that. */
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Checkbox } from '../design/Choice.tsx';
import { moveFocus } from '../focus.ts';
import { shownFailure } from '../shownFailure.ts';
import { type TavrenSession, useTavrenSession } from './tavrenSession.ts';

/**
 * The caller places `notice` and hides its own button while `isAsking`, since the question brings
 * its own buttons.
 */
export interface SignOut {
  isBusy: boolean;
  isAsking: boolean;
  begin(): void;
  /** What there is to decide, and what went wrong. */
  notice: ReactNode;
}

export function useSignOut(session: TavrenSession): SignOut {
  const { remember } = useTavrenSession(session);
  const [isAsking, setAsking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  // A failure becomes text and is not thrown on, so callers may drop the promise. The question
  // stays open then, and its button serves for another try.
  const signOut = async (forget: boolean) => {
    setBusy(true);
    // Takes away the words of the last try, which would otherwise stand beside the new one.
    setFailure(null);
    try {
      await session.logout(forget);
    } catch (error) {
      setFailure(`Couldn’t sign out: ${shownFailure(error, 'please try again')}`);
    }
    // Reached after success and failure alike, because the error is caught above.
    setBusy(false);
  };
  return {
    isBusy,
    isAsking,
    // With no password kept there is nothing to decide, so it signs out at once and forgets
    // nothing.
    begin: () => (remember.remembered ? setAsking(true) : void signOut(false)),
    notice: (
      <>
        {failure && <Banner tone="danger">{failure}</Banner>}
        {isAsking && (
          <SignOutOffer
            isBusy={isBusy}
            onSignOut={(forget) => void signOut(forget)}
            onCancel={() => setAsking(false)}
          />
        )}
      </>
    ),
  };
}

interface SignOutOfferProps {
  isBusy: boolean;
  onSignOut(forget: boolean): void;
  onCancel(): void;
}

/** Whoever signs out mostly wants nothing to stay behind. */
function SignOutOffer({ isBusy, onSignOut, onCancel }: SignOutOfferProps) {
  // Ticked at first, so the password goes unless the user unticks it. Only then does the hint say
  // what keeping it means.
  const [forgets, setForgets] = useState(true);
  const offerRef = useRef<HTMLDivElement>(null);
  // The checkbox is the only input in the offer. Its focus also brings the keyboard inside, where
  // Escape is heard.
  useEffect(() => moveFocus(offerRef.current?.querySelector('input')), []);
  const cancelByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // Marks the key as used, which listeners further out can read from `defaultPrevented`. Other
    // keys pass untouched.
    event.preventDefault();
    onCancel();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys from anything inside
    <div
      ref={offerRef}
      className="tavren-sign-out"
      role="group"
      aria-label="Sign out of Tavren"
      onKeyDown={cancelByKey}
    >
      <Checkbox
        label="Also forget my saved password"
        isChecked={forgets}
        onChange={setForgets}
        hint={forgets ? undefined : 'Tavren will use it to sign you back in automatically.'}
      />
      <div className="tavren-account-actions">
        <Button onClick={onCancel}>Cancel</Button>
        <Button look="primary" isBusy={isBusy} onClick={() => onSignOut(forgets)}>
          Sign out
        </Button>
      </div>
    </div>
  );
}
