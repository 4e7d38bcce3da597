/** Tells at the foot of the list that the network, the Tavren cloud or the sign-in there is away. */
import { useEffect, useState } from 'react';
import { deviceNoun } from '../deviceNoun.ts';
import { ListStatus } from '../design/ListStatus.tsx';
import { shownFailure } from '../shownFailure.ts';
import { tavrenSession, useTavrenSession, type TavrenSession } from '../tavrenSession/tavrenSession.ts';
import { bannerStateOf, formatLastTry, type BannerState } from './bannerState.ts';
import { useReadThroughConnection, type ConnectionState } from './readThroughConnection.ts';

export interface ConnectionStatusBannerProps {
  debounceMs?: number;
  /**
   * May be undefined. The sign-in is then not probed, and the hint reads as it does for false.
   */
  hasPlatformAccounts?: boolean;
  /** Without it the stale session is only cleared. */
  onSignInToTavren?(): void | Promise<void>;
  session?: TavrenSession;
}

const LABELS: Record<BannerState, string> = {
  offline: 'Offline',
  reconnecting: 'Reconnecting…',
  unreachable: "Signed in to Tavren, but can't reach it — retrying",
  rejected: 'Signed out of Tavren',
};

/**
 * Has no default case, so a state added to `BannerState` fails the type check here until it gets a
 * hint, as it does in `LABELS`.
 */
function hintFor(state: BannerState, lastTriedAtMs: number | null, hasPlatformAccounts = false): string {
  switch (state) {
    case 'offline':
      return `Mail on ${deviceNoun()} can still be read and written.`;
    case 'reconnecting':
      return 'Mail in the Tavren cloud may be out of date.';
    case 'unreachable':
      // Null means that no try is known, and the label then stands without a time.
      return lastTriedAtMs === null ? '' : `(last try ${formatLastTry(lastTriedAtMs)})`;
    case 'rejected':
      return hasPlatformAccounts
        ? 'Mailboxes linked there get no new mail.'
        : `Mail on ${deviceNoun()} is not affected.`;
  }
}

/** Once the cloud stays away, the main process is asked whether the sign-in is the reason. */
function useSignedOut(session: TavrenSession, connection: ConnectionState, hasPlatformAccounts: boolean | undefined) {
  const { signedIn, hasBeenSignedIn, sessionLapse } = useTavrenSession(session);
  const [isChecked, setChecked] = useState(false);
  // A known lapse needs no probe, and neither does somebody who was never signed in or has no
  // mailbox in the cloud.
  const isInDoubt = connection === 'reconnecting' && hasPlatformAccounts === true && hasBeenSignedIn && !sessionLapse;
  useEffect(() => {
    if (!isInDoubt) return;
    // An answer that arrives after the doubt has ended or the session was exchanged is dropped.
    // The cleanup also resets `isChecked`, so the next doubt waits for its own probe.
    let isCurrent = true;
    void session.reprobe().then(() => isCurrent && setChecked(true));
    return () => {
      isCurrent = false;
      setChecked(false);
    };
  }, [session, isInDoubt]);
  // `isChecked` says only that the probe has finished; its outcome is read from `signedIn`.
  // `isInDoubt` is asked again because the cleanup resets the flag only after a render.
  return isInDoubt && isChecked && !signedIn;
}

export function ConnectionStatusBanner(props: ConnectionStatusBannerProps) {
  const { debounceMs, hasPlatformAccounts, session = tavrenSession } = props;
  // The default also applies when the property is passed as undefined.
  const { onSignInToTavren = () => session.logout(false) } = props;
  const connection = useReadThroughConnection({ debounceMs });
  const { sessionLapse, lastTriedAtMs } = useTavrenSession(session);
  const isSignedOut = useSignedOut(session, connection, hasPlatformAccounts);
  // Shown only in the rejected state, in place of the hint, and kept until the next attempt clears
  // it.
  const [failure, setFailure] = useState<string | null>(null);
  const state = bannerStateOf({ lapse: sessionLapse, connection, hasPlatformAccounts, isSignedOut });
  // Must stay below the hooks, which have to run in the same order in each render, with or without
  // a banner.
  if (!state) return null;

  const signIn = async () => {
    setFailure(null);
    try {
      // Awaited inside the `try`, so both a thrown error and a rejected promise end up as the
      // failure text.
      await onSignInToTavren();
    } catch (error) {
      setFailure(`Couldn’t open sign-in: ${shownFailure(error, 'please try again')}`);
    }
  };
  // These two states may pass without the user and get the milder tone. Offline and rejected are
  // shown as danger.
  const isWaiting = state === 'reconnecting' || state === 'unreachable';
  return (
    <ListStatus
      tone={isWaiting ? 'warning' : 'danger'}
      aria-live="polite"
      data-state={state}
      title={LABELS[state]}
      text={(state === 'rejected' && failure) || hintFor(state, lastTriedAtMs, hasPlatformAccounts)}
    >
      {state === 'rejected' && (
        <button type="button" className="text-button" onClick={() => void signIn()}>
          Sign in
        </button>
      )}
    </ListStatus>
  );
}
