/** Whether this is somebody's first time here. */
import { useEffect, useState } from 'react';
import type { UseAccounts } from '../accountsHub/accountsHub.ts';
import { settingsStore, useSettings } from '../settingsStore.ts';

/** Unknown until both the settings and the mailboxes are read. */
export type FirstRun = 'unknown' | 'running' | 'over';

export function useFirstRun({ accounts, accountsLoadState }: Pick<UseAccounts, 'accounts' | 'accountsLoadState'>) {
  const { settings, loading, isStored } = useSettings();
  const [firstRun, setFirstRun] = useState<FirstRun>('unknown');
  const hasMailbox = accounts.length > 0;
  if (firstRun === 'unknown' && !loading) {
    const { kind } = accountsLoadState;
    // What cannot be read tells nothing, and the window works without the introduction.
    if (!isStored || settings.onboardingCompleted || hasMailbox || kind === 'failed') setFirstRun('over');
    else if (kind === 'ready') setFirstRun('running');
  }
  // Whoever has mailboxes since before there was an introduction needs none later either.
  const isLongHere = firstRun === 'over' && isStored && hasMailbox && !settings.onboardingCompleted;
  useEffect(() => {
    if (isLongHere) void settingsStore.set({ onboardingCompleted: true });
  }, [isLongHere]);
  return { firstRun, endFirstRun: () => setFirstRun('over') };
}
