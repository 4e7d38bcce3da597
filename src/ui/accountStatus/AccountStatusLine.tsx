/** How one account is doing, with the one thing that its user can do about a fault. */
import { useRef, useState, type ReactNode } from 'react';
import { needsNoPush, plainWords } from '../../engine/failures.ts';
import { shownFailure } from '../shownFailure.ts';
import { reconsentCopy } from '../accounts/connectFailures.ts';
import { beginAccountReconsent, type ReconsentAccount, type ReconsentResult } from '../accounts/reconsent.ts';
import { CONTINUE_IN_BROWSER, signInCopy, useSignInAgain } from '../accounts/useSignInAgain.ts';
import { Button } from '../design/Button.tsx';
import { type Feedback, FeedbackLine } from '../design/FeedbackLine.tsx';
import { useFocusHeir } from '../design/focusHeir.ts';
import { useClock } from '../useClock.ts';
import { accountLabel, pushStateLabel, type AccountHealth, type AccountHealthKind } from './accountHealth.ts';
import { tlsAdvice } from './errorClasses.ts';
import { ACCOUNT_HEALTH_KIND_LABEL, formatLastSynced } from './freshness.ts';

export interface AccountStatusLineProps {
  account: ReconsentAccount;
  health: AccountHealth;
  /** In place of the usual way to sign in. A handler that answers nothing tells the user itself what came of it. */
  onSignInAgain?(account: ReconsentAccount): unknown;
  /** When mail last arrived, where the caller knows it better. */
  syncLine?: ReactNode;
}

/**
 * Typed as a full Record, so a new kind of health doesn't compile until it has a tone here.
 */
const TONES: Record<AccountHealthKind, 'success' | 'active' | 'warning' | 'danger' | 'neutral'> = {
  connected: 'success',
  syncing: 'active',
  stalled: 'warning',
  unconfirmed: 'neutral',
  auth_expired: 'danger',
  tls_error: 'danger',
  offline: 'danger',
  throttled: 'warning',
  config_error: 'danger',
  folders_degraded: 'warning',
};

/**
 * Judges nothing itself: `health` comes with the kind already decided, and this only chooses what
 * to show for it. An expired session gets the sign-in button, and a certificate fault gets the
 * advice and the copy button.
 */
export function AccountStatusLine({ account, health, onSignInAgain, syncLine }: AccountStatusLineProps) {
  const { kind, message, push, retryHint } = health;
  // A missing or empty reason passes through unchanged, and `plainWords` sees only real text.
  const rawReason = health.rawReason && plainWords(health.rawReason);
  const label = ACCOUNT_HEALTH_KIND_LABEL[kind];
  const lastSynced = formatLastSynced(health.lastSyncedAt, useClock());
  // Only null or undefined from the caller falls back to the time in `health`. 'Just now' is put
  // in lower case because it stands inside a sentence here, and without a time there is no such
  // part at all.
  const synced = syncLine ?? (lastSynced && `Last synced ${lastSynced === 'Just now' ? 'just now' : lastSynced}`);
  // What changes every few seconds must not move the page.
  const isShort = kind === 'syncing' || message.startsWith(label);
  const isCertificateFault = kind === 'tls_error';
  // For these kinds the technical reason is shown in full under the message. For the others it
  // stays hidden, even if `health` has one.
  const showsReason = isCertificateFault || kind === 'config_error' || kind === 'folders_degraded';

  // A message that begins with the label goes on the first line without repeating it: label
  // 'Syncing' and message 'Syncing 3 of 9' leave ' 3 of 9' after the bold word. Other messages get
  // a paragraph of their own, except while syncing, where they follow the label after a space.
  return (
    <div className="tavren-status" data-health={kind} role={isCertificateFault ? 'alert' : undefined}>
      <p className="tavren-status-line">
        <span className="tavren-status-dot" data-tone={TONES[kind]} aria-hidden="true" />
        <span>
          <strong>{label}</strong>
          {isShort && message !== label && (message.startsWith(label) ? message.slice(label.length) : ` ${message}`)}
        </span>
        {synced && <span>{synced}</span>}
        {retryHint && <span>{retryHint}</span>}
        {push && !needsNoPush(push.message) && (
          <span className="tavren-status-push" data-tooltip={push.message}>
            {pushStateLabel(push)}
          </span>
        )}
      </p>
      {kind === 'auth_expired' ? (
        <SignInAgain account={account} onSignInAgain={onSignInAgain} />
      ) : (
        !isShort && <p>{message}</p>
      )}
      {isCertificateFault && <p>{tlsAdvice(rawReason ?? '')}</p>}
      {showsReason && rawReason && <code>{rawReason}</code>}
      {isCertificateFault && <CopyDetails account={account} reason={rawReason ?? message} />}
    </div>
  );
}

/**
 * A handler may answer anything. The first two checks must come before `in`, which throws on text,
 * numbers and null.
 */
const isResult = (answer: unknown): answer is ReconsentResult =>
  typeof answer === 'object' && answer !== null && 'ok' in answer;

/**
 * Keeps null as null, so that having nothing to say doesn't become an empty fault.
 */
const faultOf = (text: string | null): Feedback | null => (text === null ? null : { isFault: true, text });

/**
 * Null for an answer that is no result, which leaves the telling to the handler that was passed
 * in.
 */
function feedbackOf(answer: unknown): Feedback | null {
  if (!isResult(answer)) return null;
  if (answer.ok) return { isFault: false, text: signInCopy(answer) };
  // The first two reasons can't be mended by pressing again, because the account itself lacks what
  // a sign-in needs. Their texts therefore lead to Add account.
  switch (answer.reason) {
    case 'unknown_provider':
      return {
        isFault: true,
        text: 'Tavren Mail can’t tell whether this mailbox signs in with Microsoft or Google. Use Add account below and choose its provider to sign in again.',
      };
    case 'missing_email':
      return {
        isFault: true,
        text: 'This account has no email address on record. Use Add account below to sign in again.',
      };
    default:
      return faultOf(reconsentCopy(answer));
  }
}

/**
 * AccountStatusLine passes its own optional handler straight on. When that is undefined, the
 * default takes over and the usual sign-in runs.
 */
function SignInAgain({
  account,
  onSignInAgain = beginAccountReconsent,
}: Pick<AccountStatusLineProps, 'account' | 'onSignInAgain'>) {
  const { isBusy, run } = useSignInAgain();
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  const name = accountLabel(account);
  const buttonRef = useRef<HTMLButtonElement>(null);
  // This button disappears as soon as the session is well again. If it has the focus then, another
  // button takes it over, so that a keyboard user doesn't lose their place.
  useFocusHeir(buttonRef, 'button');

  // Turns a throw or a rejection into a sentence, so `run` gets a feedback either way. `await`
  // also accepts a handler that answers at once.
  const signIn = async () => {
    try {
      return feedbackOf(await onSignInAgain(account));
    } catch (error) {
      return faultOf(`Could not open sign-in: ${shownFailure(error, 'unknown error')}`);
    }
  };
  const begin = () => {
    // Said before the work begins, so that it stands there for as long as the browser page is
    // open.
    setFeedback({ isFault: false, text: CONTINUE_IN_BROWSER });
    void run(signIn, setFeedback);
  };

  return (
    <>
      <p>{`The session for ${name} expired. New mail waits until you sign in again.`}</p>
      <Button ref={buttonRef} size="small" isBusy={isBusy} aria-label={`Sign in again for ${name}`} onClick={begin}>
        Sign in again
      </Button>
      <FeedbackLine feedback={feedback} />
    </>
  );
}

function CopyDetails({ account, reason }: { account: ReconsentAccount; reason: string }) {
  const [feedback, setFeedback] = useState<Feedback | null>(null);

  const copy = async () => {
    try {
      // `||` rather than `??`, so an empty address also gives way to the account id.
      await navigator.clipboard.writeText(`Account: ${account.email || account.accountId}\nReason: ${reason}`);
      setFeedback({ isFault: false, text: 'Copied' });
    } catch {
      setFeedback({ isFault: true, text: 'Could not copy. Select the text above and copy it by hand.' });
    }
  };

  return (
    <>
      <Button
        size="small"
        icon="copy"
        aria-label={`Copy connection security details for ${accountLabel(account)}`}
        onClick={() => void copy()}
      >
        Copy connection security details
      </Button>
      <FeedbackLine feedback={feedback} />
    </>
  );
}
