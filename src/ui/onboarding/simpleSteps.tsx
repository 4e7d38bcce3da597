/** The steps that only say something and lead to a view of their own. */
import { useImperativeHandle, useRef, useState, type Ref } from 'react';
import { EmptyMailboxCta } from '../accounts/EmptyMailboxCta.tsx';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { modKeyHere } from '../modifierKey.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import type { StepHandle } from './steps.ts';

export function WelcomeStep({ onAddMailbox }: { onAddMailbox(): void }) {
  const device = deviceNoun();
  return (
    <>
      <p className="tavren-wizard-lead">
        <strong>
          Add your mailbox on <span>{device} —</span> Gmail, Microsoft 365, or any IMAP.
        </strong>{' '}
        <span>
          Your mail stays on {device} and stays readable with no Tavren session — reading it does not need a Tavren
          account. Sign in to Tavren later if you want AI drafting, briefs, or cross-device sync.
        </span>
      </p>
      <EmptyMailboxCta onAddMailbox={onAddMailbox} />
    </>
  );
}

export function ConnectStep({ hasMailbox, onAddMailbox }: { hasMailbox: boolean; onAddMailbox(): void }) {
  return (
    <>
      <p className="tavren-wizard-lead">
        Connect a mailbox directly on {deviceNoun()} — Microsoft 365, Gmail, or IMAP. Tokens stay here. Tavren sign-in
        is a later, optional step.
      </p>
      {hasMailbox ? (
        <p className="tavren-wizard-status" role="status">
          <TavrenIcon name="status-success" />
          Mailbox connected. You&apos;re ready to continue.
        </p>
      ) : (
        <Button look="primary" onClick={onAddMailbox}>
          Connect an email account
        </Button>
      )}
    </>
  );
}

export function TavrenStep({ ref }: { ref?: Ref<StepHandle> }) {
  const { signedIn } = useTavrenSession();
  const placeRef = useRef<HTMLDivElement>(null);
  const [isTold, setTold] = useState(false);
  useImperativeHandle(ref, () => ({
    async finish() {
      const password = placeRef.current?.querySelector<HTMLInputElement>('.tavren-input-group > input');
      if (signedIn || isTold || !password?.value) return true;
      setTold(true);
      return false;
    },
  }));
  return (
    <>
      <div ref={placeRef}>
        <TavrenAccount suggested="browser" />
      </div>
      {isTold && !signedIn && (
        <Banner tone="warning">
          You are not signed in yet. Press “Sign in”, or “Continue” again to go on without.
        </Banner>
      )}
    </>
  );
}

export function DoneStep() {
  const key = modKeyHere();
  return (
    <ul className="tavren-wizard-hints">
      <li>
        Press <kbd>{key}K</kbd> any time to search or do anything.
      </li>
      <li>
        Change what you chose here from Settings (<kbd>{key},</kbd>).
      </li>
    </ul>
  );
}
