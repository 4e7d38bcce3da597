/** The settings while they are open, with the mailboxes and calendars of this window. */
import { useSyncExternalStore } from 'react';
import { AccountsOfPage } from '../accountsHub/AccountsView.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { later } from '../later.tsx';
import { settingsPlace } from './settingsPlace.ts';

/**
 * Shows the settings over the window whenever settingsPlace names a section, and nothing while it
 * names none. The overlay and two of the account parts are imported only when they are needed, so
 * the window doesn't load them at its start.
 */
const CalendarAccounts = later(async () => (await import('../accountsHub/CalendarAccounts.tsx')).CalendarAccounts);
const ProviderCapabilityPanel = later(
  async () => (await import('./capabilityGate/ProviderCapabilityPanel.tsx')).ProviderCapabilityPanel,
);
const SettingsOverlay = later(async () => (await import('./SettingsOverlay.tsx')).SettingsOverlay);

export function OpenSettings() {
  // The place is the one source of what is open: closing goes through settingsPlace.close, and no
  // second flag is kept here.
  const section = useSyncExternalStore(settingsPlace.subscribe, settingsPlace.snapshot);
  if (!section) return null;
  return (
    <ErrorBoundary label="Settings">
      <SettingsOverlay
        initialSection={section}
        onClose={settingsPlace.close}
        accountsSection={
          <>
            <AccountsOfPage />
            <CalendarAccounts />
            <ProviderCapabilityPanel capability="calendar" />
          </>
        }
      />
    </ErrorBoundary>
  );
}
