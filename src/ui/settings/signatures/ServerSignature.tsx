/** The copy of a signature that the provider keeps for one sender address. */
import { useEffect, useRef, useState } from 'react';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { accountsHub } from '../../accountsHub/accountsHub.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { toasts } from '../../toast/toasts.ts';
import { MailboxGate } from '../capabilityGate/MailboxGate.tsx';
import { askMailbox } from '../capabilityGate/mailboxQuestions.ts';
import {
  noServerSignatureReason,
  readBackPhase,
  serverIdentityOf,
  serverSignatureFeedback,
  type ServerIdentity,
  type ServerSignaturePhase,
} from './serverSignature.ts';
import type { SigTarget } from './signatureTargets.ts';

export interface ServerSignatureProps {
  account: AccountSummary;
  /**
   * The default signature belongs to no single sender address, so there is no provider copy to
   * make of it.
   */
  target: Exclude<SigTarget, { kind: 'default' }>;
  /**
   * The stored text, not the draft. This is what gets sent, which is why the button is disabled
   * while there are unsaved changes.
   */
  savedHtml: string;
  hasUnsavedChanges: boolean;
}

/**
 * What is remembered of the latest click on the button.
 */
interface Push {
  isRunning: boolean;
  /**
   * Compared with the saved text of later renders: once another text is saved, the outcome of this
   * push is no longer shown.
   */
  sent: string;
  /**
   * The signatureRef at the time of the click, kept so that the one read back afterwards can be
   * held against it.
   */
  before: string | undefined;
  /**
   * Null while the push runs as well as after a success, so `isRunning` has to be looked at first.
   */
  refusal: string | null;
}

/**
 * Goes from the narrowest answer to the widest: nothing without a sender identity, a reason where
 * the mailbox has no such feature, and otherwise the gate with the copy inside. The state lives in
 * SignatureCopy, so no hook stands behind these early returns.
 */
export function ServerSignature(props: ServerSignatureProps) {
  const { account, target } = props;
  const identity = serverIdentityOf(account, target);
  if (!identity) return null;
  const unavailable = noServerSignatureReason(account);
  if (unavailable) {
    return (
      <>
        <p>Not available for this mailbox</p>
        <p className="tavren-field-note">{unavailable}</p>
      </>
    );
  }
  return (
    <MailboxGate account={account} capabilityLabel="server-side signatures">
      {() => <SignatureCopy {...props} identity={identity} />}
    </MailboxGate>
  );
}

type SignatureCopyProps = Omit<ServerSignatureProps, 'target'> & { identity: ServerIdentity };

function SignatureCopy({ account, identity, savedHtml, hasUnsavedChanges }: SignatureCopyProps) {
  const [push, setPush] = useState<Push>();
  const { address, signatureRef } = identity;
  // A ref and not state, because `start` has to read the present value after its awaits, not that
  // of the render it was begun in.
  const isOpen = useRef(false);
  useEffect(() => {
    // Set here and not just as the initial value: in development, React's StrictMode runs the
    // cleanup and then the effect again, which would otherwise leave it false.
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);

  const start = async () => {
    const sent = savedHtml;
    const started: Push = { isRunning: true, sent, before: signatureRef, refusal: null };
    setPush(started);
    const answer = await askMailbox(
      { command: 'set_signature', account_id: account.accountId, identity: address, html: sent },
      'task_result',
    );
    const refusal = answer.ok ? null : answer.error;
    // Comes before the push is marked as finished, so that phaseOf judges by accounts that were
    // read after the change. Until then the button stays busy. A refusal has changed nothing to
    // read again.
    if (refusal === null) await accountsHub.refreshAccounts();
    // Spreading `started` keeps `sent` and `before` from the time of the click, whatever the props
    // are by now.
    setPush({ ...started, isRunning: false, refusal });
    // Whoever has left the section meanwhile hears of it too.
    if (refusal === null || isOpen.current) return;
    toasts.danger(`The signature of ${address} was not copied to its provider: ${refusal}`, { durationMs: 15_000 });
  };

  return (
    <>
      {!signatureRef && <p className="tavren-field-note">{`Your provider has no signature for ${address} yet.`}</p>}
      <div className="tavren-settings-actions">
        <Button disabled={hasUnsavedChanges} isBusy={push?.isRunning ?? false} onClick={() => void start()}>
          {signatureRef ? 'Update the server copy' : 'Use this signature on the server too'}
        </Button>
        {hasUnsavedChanges ? (
          <span className="tavren-field-note">Save your signature first</span>
        ) : (
          // Of an earlier text nobody asks any more.
          push?.sent === savedHtml && (
            <FeedbackLine feedback={serverSignatureFeedback(phaseOf(push, signatureRef), push.refusal ?? '')} />
          )
        )}
      </div>
    </>
  );
}

/**
 * An accepted command does not yet count as a copy: readBackPhase decides by the text sent and by
 * the reference before and after. A refusal skips that comparison.
 */
function phaseOf({ isRunning, sent, before, refusal }: Push, signatureRef: string | undefined): ServerSignaturePhase {
  if (isRunning) return 'pushing';
  return refusal === null ? readBackPhase(sent, before, signatureRef) : 'error';
}
