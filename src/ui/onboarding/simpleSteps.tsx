/** The steps that only say something and lead to a view of their own. */
import { useImperativeHandle, useRef, useState, type ReactNode, type Ref } from 'react';
import { EmptyMailboxCta } from '../accounts/EmptyMailboxCta.tsx';
import { useClaudeAccount } from '../assistant/claudeAccount.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { modKeyHere } from '../modifierKey.ts';
import { ClaudeAccount } from '../settings/ClaudeSection.tsx';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import type { StepHandle } from './steps.ts';

/**
 * Renders the greeting, the mailbox, Tavren and Claude steps and the closing hints. The first two
 * take `hasMailbox` from the wizard and show the same confirmation once it is true. The Tavren and
 * Claude steps put their account forms into `SecretStep`, which answers the wizard's `finish` for
 * them and holds the user back once over a secret that was typed but not used. The other steps
 * have no handle, so the wizard passes them without asking.
 */
interface MailboxStep {
  hasMailbox: boolean;
  onAddMailbox(): void;
}

const MailboxConnected = () => (
  <p className="tavren-wizard-status" role="status">
    <TavrenIcon name="status-success" />
    Mailbox connected. You&apos;re ready to continue.
  </p>
);

export function WelcomeStep({ hasMailbox, onAddMailbox }: MailboxStep) {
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
      {hasMailbox ? <MailboxConnected /> : <EmptyMailboxCta onAddMailbox={onAddMailbox} />}
    </>
  );
}

/**
 * The filled button is there only without a mailbox. The wizard's `ownNextSteps.connect` states
 * the same condition, so that its footer button gives way.
 */
export function ConnectStep({ hasMailbox, onAddMailbox }: MailboxStep) {
  return (
    <>
      <p className="tavren-wizard-lead">
        Connect a mailbox directly on {deviceNoun()} — Microsoft 365, Gmail, or IMAP. Tokens stay here. Tavren sign-in
        is a later, optional step.
      </p>
      {hasMailbox ? (
        <MailboxConnected />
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
  return (
    <SecretStep
      ref={ref}
      isUsed={signedIn}
      warning="You are not signed in yet. Press “Sign in”, or “Continue” again to go on without."
    >
      <TavrenAccount suggested="browser" />
    </SecretStep>
  );
}

export function ClaudeStep({ ref }: { ref?: Ref<StepHandle> }) {
  // Any state but `present` keeps the form on the page. The wizard makes the same comparison for
  // the look of its footer button.
  const isConnected = useClaudeAccount().status.state === 'present';
  return (
    <SecretStep
      ref={ref}
      isUsed={isConnected}
      warning="Your Claude is not connected yet. Press “Connect”, or “Continue” again to go on without."
    >
      {isConnected ? (
        <p className="tavren-wizard-status" role="status">
          <TavrenIcon name="status-success" />
          Your Claude is connected.
        </p>
      ) : (
        <ClaudeAccount>
          <p className="tavren-wizard-lead">
            With a Claude account of your own, briefs, summaries and drafts work without Tavren too. You can connect it
            later as well.
          </p>
        </ClaudeAccount>
      )}
      <Button look="quiet" className="tavren-wizard-settings" onClick={() => settingsPlace.open('ai-claude')}>
        Open Settings ({modKeyHere()},)
      </Button>
    </SecretStep>
  );
}

interface SecretStepProps {
  ref: Ref<StepHandle> | undefined;
  /**
   * Once true, a secret left in the field no longer matters: `finish` lets the user pass and the
   * banner goes.
   */
  isUsed: boolean;
  /** For whoever goes on with a secret in its field that nobody has taken. Said once. */
  warning: string;
  children: ReactNode;
}

/**
 * Hands the wizard a `finish` that looks at the rendered form at the moment of the press, so the
 * forms inside need not report what is typed.
 */
function SecretStep({ ref, isUsed, warning, children }: SecretStepProps) {
  const placeRef = useRef<HTMLDivElement>(null);
  // Lasts as long as the step is mounted. Whoever comes back to the step later can be told again.
  const [isTold, setTold] = useState(false);
  useImperativeHandle(ref, () => ({
    async finish() {
      // Takes the first input that is a direct child of such a group. If the forms change that
      // markup, nothing is found and `finish` lets the user pass without a warning.
      const secret = placeRef.current?.querySelector<HTMLInputElement>('.tavren-input-group > input');
      // With `lantern` typed and unused, the first call goes on to warn and gives false; the
      // second finds `isTold` and gives true. An empty or absent field passes at once.
      if (isUsed || isTold || !secret?.value) return true;
      setTold(true);
      return false;
    },
  }));
  return (
    <>
      <div ref={placeRef}>{children}</div>
      {isTold && !isUsed && <Banner tone="warning">{warning}</Banner>}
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
