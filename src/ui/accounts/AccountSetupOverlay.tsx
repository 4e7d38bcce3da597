/** The one dialog that connects a mailbox, and in which a connected one is edited. */
import { useState, useSyncExternalStore } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { Dialog } from '../design/Dialog.tsx';
import { createAccountSetup, type EditedAccount, PROVIDER_LABELS, type SetupStep } from './accountSetup.ts';
import { ImapForm } from './ImapForm.tsx';
import { SignInNotice } from '../tavrenSession/SignInNotice.tsx';
import { ProviderPicker } from './ProviderPicker.tsx';
import {
  CloudConnectStep,
  DirectConnectForm,
  DirectConnectStep,
  ModeStep,
  ProtonStep,
  ReconnectStep,
  SwitchStep,
} from './ProviderSteps.tsx';

/**
 * The callbacks reach the steps through `CurrentStep`; a step that isn't given one can't report
 * that way.
 */
export interface AccountSetupOverlayProps {
  onClose(): void;
  /** Reports a mailbox that was added or has moved to this device. */
  onAdded?(accountId: string): void;
  /** Reads the accounts anew, for a mailbox that arrives without the engine's saying so. */
  onRefresh?(): Promise<void>;
  /** Opens the dialog on this mailbox, for as long as it is open. */
  editAccount?: EditedAccount;
}

export function AccountSetupOverlay(props: AccountSetupOverlayProps) {
  const { onClose, editAccount } = props;
  // The initialiser runs once per mount. Called directly in the body, `createAccountSetup` would
  // start over at each render and lose the step reached.
  const [setup] = useState(() => createAccountSetup(getBridge(), editAccount));
  // Both functions are passed without their object, so they must not rely on `this`. The snapshot
  // has to stay the same value until the step changes, or React would keep rendering.
  const step = useSyncExternalStore(setup.subscribe, setup.snapshot);
  return (
    <Dialog title={titleOf(step, editAccount !== undefined)} onClose={onClose}>
      <SignInNotice />
      <CurrentStep {...props} setup={setup} step={step} />
    </Dialog>
  );
}

function titleOf(step: SetupStep, isEdit: boolean): string {
  switch (step.step) {
    case 'pick':
      return 'Add an account';
    case 'imap':
      return isEdit ? 'Edit mailbox' : 'Add an account';
    case 'proton':
      return 'Connect Proton Mail';
    case 'reconnect':
      return 'Reconnect mailbox';
    case 'switch':
      return 'Switch to on-device';
    // Covers `mode`, `standalone-email`, `standalone` and `oauth`, all of which carry a provider.
    // A step without one needs its own case.
    default:
      return `Connect with ${PROVIDER_LABELS[step.provider]}`;
  }
}

interface CurrentStepProps extends AccountSetupOverlayProps {
  setup: ReturnType<typeof createAccountSetup>;
  step: SetupStep;
}

/**
 * Draws the step the setup is on. There is no default, so a new kind of step needs a case here
 * even if `titleOf` already covers it.
 */
function CurrentStep({ setup, step, onClose, onAdded, onRefresh, editAccount }: CurrentStepProps) {
  switch (step.step) {
    case 'pick':
      return <ProviderPicker setup={setup} onClose={onClose} />;
    case 'mode':
      return <ModeStep setup={setup} step={step} />;
    case 'standalone-email':
      return <DirectConnectForm setup={setup} step={step} />;
    case 'standalone':
      return <DirectConnectStep setup={setup} step={step} onClose={onClose} />;
    case 'oauth':
      // The cloud and Proton steps get `onRefresh` where the form and the switch get `onAdded`,
      // which needs an account id to report.
      return <CloudConnectStep setup={setup} step={step} onClose={onClose} onRefresh={onRefresh} />;
    case 'proton':
      return <ProtonStep setup={setup} step={step} onClose={onClose} onRefresh={onRefresh} />;
    case 'imap':
      // An edit has no picker behind it, so going back closes the dialog; an add returns to
      // `pick`.
      return (
        <ImapForm
          initialPresetId={step.presetId}
          editAccount={editAccount}
          onClose={onClose}
          onAdded={onAdded}
          onBack={editAccount ? onClose : () => setup.go({ step: 'pick' })}
        />
      );
    case 'reconnect':
      // The address comes from the mailbox being edited, not from the step.
      return <ReconnectStep setup={setup} step={step} email={editAccount?.email ?? ''} onClose={onClose} />;
    case 'switch':
      return (
        <SwitchStep setup={setup} step={step} email={editAccount?.email ?? ''} onClose={onClose} onAdded={onAdded} />
      );
  }
}
