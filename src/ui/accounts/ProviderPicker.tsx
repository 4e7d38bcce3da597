/** The first step: with which provider the mailbox is. */
import type { ReactNode } from 'react';
import { PROTON_BRIDGE_PRESET_ID } from '../../shared/providerPresets.ts';
import { Button } from '../design/Button.tsx';
import { Card, ListRow } from '../design/ListRow.tsx';
import { DirectedIcon } from '../graphics/direction.tsx';
import type { AccountSetup } from './accountSetup.ts';
import { GoogleGlyph, ImapGlyph, MicrosoftGlyph, ProtonGlyph } from './glyphs.tsx';
import { StepFrame } from './StepFrame.tsx';

/**
 * Holds what a row shows together with what choosing it does, so `ProviderPicker` needs no branch
 * per provider.
 */
export interface ProviderOption {
  id: string;
  name: string;
  subtitle: string;
  glyph: ReactNode;
  /**
   * Receives `setup` at the click, which lets the options live in a constant outside any
   * component.
   */
  pick(setup: AccountSetup): void;
}

/**
 * The rows appear in this order. `id` serves as the React key, so it must be unique in the list.
 */
export const PROVIDER_OPTIONS: readonly ProviderOption[] = [
  {
    id: 'm365',
    name: 'Microsoft 365 / Outlook',
    subtitle: 'Sign in with Microsoft',
    glyph: <MicrosoftGlyph />,
    // Goes to the mode step first, where the choice between signing in directly, IMAP and the
    // cloud is made.
    pick: (setup) => setup.go({ step: 'mode', provider: 'm365' }),
  },
  {
    id: 'google',
    name: 'Google Workspace / Gmail',
    subtitle: 'Sign in with Google',
    glyph: <GoogleGlyph />,
    pick: (setup) => setup.go({ step: 'mode', provider: 'google' }),
  },
  {
    id: 'proton',
    name: 'Proton Mail',
    subtitle: 'Connect via Proton forwarding',
    glyph: <ProtonGlyph />,
    // Starts connecting at once instead of naming a step to go to. `void` drops the promise, so
    // nothing here waits for it or handles its failure.
    pick: (setup) => void setup.connectProton(),
  },
  {
    id: 'proton-bridge',
    name: 'Proton Bridge (IMAP)',
    subtitle: 'Use the Bridge app on this computer',
    glyph: <ProtonGlyph />,
    // Shares the `imap` step with the last option. The difference is the preset id, which that
    // option leaves out.
    pick: (setup) => setup.go({ step: 'imap', presetId: PROTON_BRIDGE_PRESET_ID }),
  },
  {
    id: 'imap',
    name: 'Other (IMAP / SMTP)',
    subtitle: 'Manual server, port & app password',
    glyph: <ImapGlyph />,
    pick: (setup) => setup.go({ step: 'imap' }),
  },
];

/**
 * Only chooses: each row passes `setup` to its option's `pick`, while Cancel leaves through
 * `onClose` without touching `setup`.
 */
export function ProviderPicker({ setup, onClose }: { setup: AccountSetup; onClose(): void }) {
  return (
    <StepFrame actions={<Button onClick={onClose}>Cancel</Button>}>
      <p className="tavren-step-lead">How would you like to connect?</p>
      <Card>
        {PROVIDER_OPTIONS.map((option) => (
          <ListRow
            key={option.id}
            title={option.name}
            detail={option.subtitle}
            start={
              <span className="tavren-provider-glyph" aria-hidden="true">
                {option.glyph}
              </span>
            }
            end={<DirectedIcon name="chevron-end" />}
            onClick={() => option.pick(setup)}
          />
        ))}
      </Card>
      <p className="tavren-step-note">
        Connect Microsoft or Google directly on this device for a full local inbox. IMAP works too. Tavren sign-in is
        separate — for AI and actions, not to host your mail.
      </p>
    </StepFrame>
  );
}
