/** The steps that only say something and lead to a view of their own. */
import { EmptyMailboxCta } from '../accounts/EmptyMailboxCta.tsx';
import { Button } from '../design/Button.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { modKeyHere } from '../modifierKey.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';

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

export function TavrenStep() {
  return <TavrenAccount suggested="browser" />;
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
