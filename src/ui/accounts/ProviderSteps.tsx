/** The steps of connecting a mailbox by signing in with its provider. */
import { useEffect, useState, type FormEvent, type KeyboardEvent, type ReactNode } from 'react';
import type { OAuthProvider } from '../../engine/accounts.ts';
import { isMailboxAddress } from '../../shared/mailboxAddress.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Switch } from '../design/Choice.tsx';
import { TextField } from '../design/Field.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { claimFocus, moveFocus } from '../focus.ts';
import { type AccountSetup, type DirectConnect, PROVIDER_LABELS, type StepNamed } from './accountSetup.ts';
import { usePlace } from '../place.ts';
import { useSettings } from '../settingsStore.ts';
import { unusedWords, useUnusedWords } from '../unusedWords.ts';
import { notConfiguredCopy } from './connectFailures.ts';
import { GoogleGlyph, MicrosoftGlyph, ProtonGlyph } from './glyphs.tsx';
import { Disclosure, StepFrame } from './StepFrame.tsx';

/**
 * `Name` is limited to the steps that `setup.go` accepts, and `step` is narrowed to the one named.
 * `StepProps<'mode'>` thus gives a component the fields of that step without a check at run time.
 */
interface StepProps<Name extends Parameters<AccountSetup['go']>[0]['step']> {
  setup: AccountSetup;
  step: StepNamed<Name>;
}

const ProviderGlyph = ({ provider }: { provider: OAuthProvider }) =>
  provider === 'm365' ? <MicrosoftGlyph /> : <GoogleGlyph />;

/** What is going on, said where a reader hears it. */
function Status({ glyph, isWaiting, children }: { glyph?: ReactNode; isWaiting?: boolean; children: ReactNode }) {
  // Only the paragraph is a live region. The glyph stands outside it, so a change of text is
  // announced without the picture.
  return (
    <div className="tavren-step-status">
      {glyph}
      <p role="status">
        {isWaiting && <Spinner />}
        {children}
      </p>
    </div>
  );
}

/**
 * The key under which typed words are kept, for example `a mailbox at google`. `ModeStep` and
 * `DirectConnectForm` use the same key, so a shared mailbox typed in the first is there in the
 * second. `DirectConnectStep` clears it under this key too, so the three must agree.
 */
const directConnectForm = (provider: OAuthProvider) => `a mailbox at ${provider}`;
const NOTHING_TYPED: DirectConnect = { email: '', displayName: '', sharedMailbox: '' };

/**
 * Asks whether direct sign-in is configured for the provider, and orders and highlights the two
 * main ways by the answer. The shared mailbox typed here goes to the cloud connection as an
 * argument, and reaches the direct form through the kept words.
 */
export function ModeStep({ setup, step: { provider } }: StepProps<'mode'>) {
  // Has three values: undefined until the answer arrives, then true or false. While it is
  // undefined the direct button is disabled, but nothing is called unavailable yet.
  const [isConfigured, setConfigured] = useState<boolean>();
  const { words, change } = useUnusedWords(directConnectForm(provider), NOTHING_TYPED);
  const { sharedMailbox } = words;
  useEffect(() => {
    // Belongs to this run of the effect. If the provider changes or the step is left before the
    // answer comes, the late answer is ignored and cannot describe the wrong provider.
    let isShown = true;
    // Claimed before the question is sent, since the wait lies between the user's last action and
    // the moment when a button can take the focus.
    const { fulfil } = claimFocus();
    void setup.isStandaloneConfigured(provider).then((answer) => isShown && fulfil(() => setConfigured(answer)));
    return () => {
      isShown = false;
    };
  }, [setup, provider]);

  // Compared with `false` and not negated, because an answer still pending would otherwise show
  // the banner and swap the buttons for a moment.
  const isUnavailable = isConfigured === false;
  /** What works comes first. */
  const inOrder = (parts: ReactNode[]) => (isUnavailable ? parts.toReversed() : parts);
  // When direct sign-in is unavailable the two buttons change places, and their keys let React
  // move them instead of rebuilding them. A button's `ref` turns from undefined into `moveFocus`
  // once the answer is known, and React then calls it with the element, so the focus lands on the
  // recommended way.
  return (
    <StepFrame
      actions={
        <Button look="quiet" onClick={() => setup.go({ step: 'pick' })}>
          Back
        </Button>
      }
    >
      {isUnavailable && <Banner tone="info">{notConfiguredCopy(sharedMailbox)}</Banner>}
      {isConfigured && provider === 'google' && (
        <Banner tone="info">Google sign-in on this device is still limited to invited testers.</Banner>
      )}
      <div className="tavren-step-choices">
        {inOrder([
          <Button
            key="direct"
            ref={isConfigured ? moveFocus : undefined}
            look={isUnavailable ? 'plain' : 'primary'}
            disabled={!isConfigured}
            onClick={() => setup.go({ step: 'standalone-email', provider })}
          >
            Connect directly with {PROVIDER_LABELS[provider]}
          </Button>,
          <Button
            key="password"
            ref={isUnavailable ? moveFocus : undefined}
            look={isUnavailable ? 'primary' : 'plain'}
            onClick={() => setup.go({ step: 'imap' })}
          >
            Use IMAP / SMTP instead
          </Button>,
        ])}
      </div>
      <TextField
        label="Shared / delegated mailbox"
        type="email"
        hint="Only if you want a mailbox that isn’t your own."
        value={sharedMailbox}
        onChange={(event) => change({ sharedMailbox: event.target.value })}
      />
      <Disclosure title="Other options">
        <Button onClick={() => void setup.connectThroughCloud(provider, sharedMailbox)}>Connect through Tavren</Button>
        <p className="tavren-step-note">Legacy — mail is read from the Tavren cloud; not available offline</p>
      </Disclosure>
    </StepFrame>
  );
}

/**
 * Collects the addresses for a direct sign-in. What is typed is kept outside the component, so
 * going back and returning, or trying again after an error, finds it still filled in.
 */
export function DirectConnectForm({ setup, step: { provider } }: StepProps<'standalone-email'>) {
  const { words: typed, change } = useUnusedWords(directConnectForm(provider), NOTHING_TYPED);
  /** The field that was left, or that Enter was pressed in: only then is a half-typed address a mistake. */
  const [finished, setFinished] = useState<keyof DirectConnect>();
  // Makes the props that bind one input to one of the typed words. Any keystroke clears
  // `finished`, so an error disappears as soon as the user goes on typing.
  const field = (name: keyof DirectConnect) => ({
    value: typed[name],
    onChange: (event: { target: HTMLInputElement }) => {
      setFinished(undefined);
      change({ [name]: event.target.value });
    },
  });
  // Checked without the surrounding spaces, so a pasted address with a trailing space still
  // passes.
  const isAddress = (name: keyof DirectConnect) => isMailboxAddress(typed[name].trim());
  // Adds the address check to `field`. The error needs three things at once: this field was the
  // last one finished, it is not blank, and its text is no address. `finished` holds one name, so
  // two fields cannot show the error together.
  const addressField = (name: 'email' | 'sharedMailbox') => ({
    ...field(name),
    type: 'email',
    error:
      finished === name && typed[name].trim() && !isAddress(name)
        ? 'Enter the whole address, like name@example.com.'
        : undefined,
    onBlur: () => setFinished(name),
    // Pressing Enter does not blur an input, so without this line a wrong address would stay
    // unexplained. The disabled submit button keeps the browser from submitting the incomplete
    // form.
    onKeyDown: ({ key }: KeyboardEvent) => key === 'Enter' && setFinished(name),
  });
  // The email must be an address, while the shared mailbox may be blank but not wrong. The name is
  // optional and plays no part.
  const isComplete = isAddress('email') && (!typed.sharedMailbox.trim() || isAddress('sharedMailbox'));
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    // `typed` is handed over just as it was entered. The trimming above serves the checks only.
    if (isComplete) void setup.connectDirectly(provider, typed);
  };
  // `noValidate` turns off the browser's own messages for `required` and `type="email"`, which
  // leaves the field errors above as the only ones.
  return (
    <form noValidate onSubmit={submit}>
      <StepFrame
        actions={
          <>
            <Button look="quiet" onClick={() => setup.go({ step: 'mode', provider })}>
              Back
            </Button>
            <Button type="submit" look="primary" disabled={!isComplete}>
              Continue
            </Button>
          </>
        }
      >
        <TextField label="Email address" required {...addressField('email')} />
        <TextField label="Your name (optional)" {...field('displayName')} />
        <TextField
          label="Shared / delegated mailbox"
          hint="Only if you want a mailbox that isn’t your own."
          {...addressField('sharedMailbox')}
        />
      </StepFrame>
    </form>
  );
}

/**
 * Shows one phase of a direct sign-in at a time: waiting for the browser, connected, or failed.
 * The step itself carries the phase, so this component holds no state.
 */
export function DirectConnectStep({ setup, step, onClose }: StepProps<'standalone'> & { onClose(): void }) {
  const { provider, phase, message, connectedLabel } = step;
  // Trying again leads to the form and not straight to another sign-in, so a mistyped address can
  // be corrected first.
  const back = () => setup.go({ step: 'standalone-email', provider });
  // The typed words are dropped only after success. In the other phases they must stay, because
  // `back` returns to the form that shows them.
  useEffect(() => {
    if (phase === 'connected') unusedWords.forget(directConnectForm(provider));
  }, [phase, provider]);
  return (
    <StepFrame
      actions={
        phase === 'connected' ? (
          <Button look="primary" onClick={onClose}>
            Done
          </Button>
        ) : (
          <>
            <Button look="quiet" onClick={() => setup.go({ step: 'pick' })}>
              Back
            </Button>
            {phase === 'connecting' ? (
              <Button onClick={() => void setup.reopenSignIn()}>Open the sign-in page again</Button>
            ) : (
              <Button look="primary" onClick={back}>
                Try again
              </Button>
            )}
          </>
        )
      }
    >
      {phase === 'connecting' && (
        <Status glyph={<ProviderGlyph provider={provider} />} isWaiting>
          Waiting for you to finish signing in with {PROVIDER_LABELS[provider]} in your browser…
        </Status>
      )}
      {phase === 'connected' && (
        <Status glyph={<ProviderGlyph provider={provider} />}>{connectedLabel} is connected.</Status>
      )}
      {phase === 'error' && <Banner tone="danger">{message}</Banner>}
    </StepFrame>
  );
}

interface CloudStepProps {
  onClose(): void;
  onRefresh?(): Promise<void>;
}

/** Ends a connection whose mailbox arrives with the next look at the cloud. */
function CloudActions({
  setup,
  onRetry,
  isWaiting,
  onClose,
  onRefresh,
}: CloudStepProps & { setup: AccountSetup; isWaiting?: boolean; onRetry?(): void }) {
  const [isRefreshing, setRefreshing] = useState(false);
  const enter = usePlace('cloud');
  const finish = async () => {
    // Taken before the refresh begins, so that it can be asked afterwards whether the user is
    // still at this place.
    const isStillThere = enter();
    setRefreshing(true);
    // The periodic look brings the mailbox all the same.
    await onRefresh?.().catch(() => {});
    // The refresh may take a while, and Back works in the meantime. Closing without this check
    // could close a view that the user has since moved on in.
    if (isStillThere()) onClose();
  };
  // With `onRetry` given, Try again takes the place of Done. Callers pass it only in the error
  // phase.
  return (
    <>
      <Button look="quiet" onClick={() => setup.go({ step: 'pick' })}>
        Back
      </Button>
      {onRetry ? (
        <Button look="primary" onClick={onRetry}>
          Try again
        </Button>
      ) : (
        <Button look="primary" disabled={isWaiting} isBusy={isRefreshing} onClick={() => void finish()}>
          {isRefreshing ? 'Refreshing…' : 'Done'}
        </Button>
      )}
    </>
  );
}

/** For whoever has not turned it on yet: the mailbox would be connected, and nowhere to be seen. */
function ShownHere() {
  const { settings, set } = useSettings();
  // Remembers the setting as it was when this first appeared. If the current value were tested
  // instead, the switch would vanish the moment it is turned on, and the user could not turn it
  // back.
  const [wasShown] = useState(settings.ingestionAutoPopulate);
  if (wasShown) return null;
  return (
    <Switch
      label="Show Tavren-linked cloud mailboxes"
      hint="Until this is on, the mailbox is connected in Tavren but not shown here."
      isChecked={settings.ingestionAutoPopulate}
      onChange={(ingestionAutoPopulate) => set({ ingestionAutoPopulate })}
    />
  );
}

/**
 * `host` gathers `onClose` and `onRefresh`, which this step does not use itself but passes on to
 * `CloudActions`.
 */
export function CloudConnectStep({ setup, step, ...host }: StepProps<'oauth'> & CloudStepProps) {
  const { provider, phase, message, sharedMailbox } = step;
  const label = PROVIDER_LABELS[provider];
  // Repeats the attempt with the shared mailbox stored in the step, so nothing has to be typed
  // again.
  const retry = () => void setup.connectThroughCloud(provider, sharedMailbox);
  return (
    <StepFrame actions={<CloudActions setup={setup} onRetry={phase === 'error' ? retry : undefined} {...host} />}>
      {phase === 'connecting' && (
        <Status glyph={<ProviderGlyph provider={provider} />} isWaiting>
          Opening {label} sign-in…
        </Status>
      )}
      {phase === 'opened' && (
        <>
          <Status glyph={<ProviderGlyph provider={provider} />}>
            Continue in your browser to sign in with {label}. This account will appear here once you’re done.
          </Status>
          <p className="tavren-step-note">Legacy cloud path — prefer Connect directly for a full local inbox.</p>
          <ShownHere />
        </>
      )}
      {phase === 'error' && <Banner tone="danger">{message ?? 'Could not start the sign-in.'}</Banner>}
    </StepFrame>
  );
}

export function ProtonStep({ setup, step, ...host }: StepProps<'proton'> & CloudStepProps) {
  // The empty default lets the list be mapped when the step brings no instructions. Each
  // instruction is its own key, so the texts must differ from one another.
  const { phase, message, inboundAlias, nextSteps = [] } = step;
  const retry = () => void setup.connectProton();
  // Done is disabled while connecting, since the alias and the instructions to act on only show in
  // the `needs_more` phase.
  return (
    <StepFrame
      actions={
        <CloudActions
          setup={setup}
          isWaiting={phase === 'connecting'}
          onRetry={phase === 'error' ? retry : undefined}
          {...host}
        />
      }
    >
      {phase === 'connecting' && (
        <Status glyph={<ProtonGlyph />} isWaiting>
          Setting up your Proton connection…
        </Status>
      )}
      {phase === 'needs_more' && (
        <>
          <p className="tavren-step-lead">
            Proton connects by forwarding your mail to a private Tavren address. Add this forwarding rule in Proton
            Mail, then come back:
          </p>
          <code className="tavren-alias">{inboundAlias}</code>
          <ol className="tavren-next-steps">
            {nextSteps.map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ol>
          <p className="tavren-step-note">Proton uses a private Tavren forward alias (not a direct mailbox login).</p>
          <ShownHere />
        </>
      )}
      {phase === 'error' && <Banner tone="danger">{message ?? 'Could not set up the Proton connection.'}</Banner>}
    </StepFrame>
  );
}

interface EditStepProps {
  email: string;
  onClose(): void;
}

interface EditActionsProps {
  /**
   * Taken from both step types, so a phase added to either reaches this component as well.
   */
  phase: StepNamed<'reconnect' | 'switch'>['phase'];
  label: string;
  busyLabel: string;
  onGo(): void;
  onClose(): void;
}

/**
 * Once done, the main button goes and Cancel becomes Close, because there is nothing left to call
 * off. Before that, an error brings back the original label, so the same button serves as the
 * retry.
 */
function EditActions({ phase, label, busyLabel, onGo, onClose }: EditActionsProps) {
  return (
    <>
      <Button look="quiet" onClick={onClose}>
        {phase === 'done' ? 'Close' : 'Cancel'}
      </Button>
      {phase !== 'done' && (
        <Button look="primary" isBusy={phase === 'connecting'} onClick={onGo}>
          {phase === 'connecting' ? busyLabel : label}
        </Button>
      )}
    </>
  );
}

/**
 * Offers a new sign-in for a mailbox that has no server settings to edit. `setup.reconnect` takes
 * no arguments here; the provider in the step is used only for the wording.
 */
export function ReconnectStep({ setup, step, email, onClose }: StepProps<'reconnect'> & EditStepProps) {
  const { provider, phase, message } = step;
  const label = PROVIDER_LABELS[provider];
  return (
    <StepFrame
      actions={
        <EditActions
          phase={phase}
          label={`Sign in again with ${label}`}
          busyLabel="Opening…"
          onGo={() => void setup.reconnect()}
          onClose={onClose}
        />
      }
    >
      <p className="tavren-step-lead">
        {email} signs in with {label} on this device.
      </p>
      <p className="tavren-step-note">
        It has no server address or app password to edit. If it stopped syncing or you changed its password, sign in
        with {label} again to reconnect it.
      </p>
      {phase === 'connecting' && <Status isWaiting>Continue in your browser to sign in with {label}…</Status>}
      {phase === 'done' && <Status>Signed in — reconnecting {email}…</Status>}
      {phase === 'error' && <Banner tone="danger">{message ?? `Couldn’t reconnect with ${label}.`}</Banner>}
    </StepFrame>
  );
}

/**
 * Replaces a cloud connection by one on this device. The phase in `step` drives the view, while
 * the returned account id goes to the host through `onAdded`.
 */
export function SwitchStep({
  setup,
  step: { phase, message },
  email,
  onClose,
  onAdded,
}: StepProps<'switch'> & EditStepProps & { onAdded?(accountId: string): void }) {
  const switchOver = async () => {
    const accountId = await setup.switchToDevice();
    // Null means that there is no account to report, so `onAdded` is not called. The comparison is
    // with null alone, so any string counts as an id.
    if (accountId !== null) onAdded?.(accountId);
  };
  return (
    <StepFrame
      actions={
        <EditActions
          phase={phase}
          label="Switch to on-device"
          busyLabel="Switching…"
          onGo={() => void switchOver()}
          onClose={onClose}
        />
      }
    >
      <p className="tavren-step-lead">
        This mailbox is connected through Tavren: {email} is read from the cloud and can’t be used offline. On this
        device it gets a full local inbox, and the mail that is already here stays.
      </p>
      {phase === 'done' && <Status>Switched {email} to on-device.</Status>}
      {phase === 'error' && <Banner tone="danger">{message}</Banner>}
    </StepFrame>
  );
}
