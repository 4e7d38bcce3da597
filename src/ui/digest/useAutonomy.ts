/** The stop of the dial: it holds at once, and is stored. Where that fails, the stored one is shown again. */
import { useRef, useState } from 'react';
import type { DialStop } from '../../connector/autonomyGate.ts';
import { settingsStore, type SettingsView } from '../settingsStore.ts';

/** What can't be read may have been the strictest. */
export const storedAutonomy = ({ settings, isStored }: Pick<SettingsView, 'settings' | 'isStored'>): DialStop =>
  isStored ? settings.autonomyDefault : 'observe';

export function useAutonomy(stored: DialStop) {
  const [stop, setStop] = useState(stored);
  const [known, setKnown] = useState(stored);
  const [isStoring, setStoring] = useState(false);
  const [failure, setFailure] = useState<string>();
  const choices = useRef(0);
  // It was changed elsewhere, as in the settings. While own choices are on their way it is only an earlier one of them.
  if (known !== stored) {
    setKnown(stored);
    if (!isStoring) setStop(stored);
  }

  async function choose(wanted: DialStop): Promise<void> {
    const own = ++choices.current;
    setStop(wanted);
    setStoring(true);
    setFailure(undefined);
    const isStored = (await settingsStore.set({ autonomyDefault: wanted })) !== undefined;
    if (own !== choices.current) return;
    const now = settingsStore.snapshot();
    setStoring(false);
    setStop(storedAutonomy(now));
    if (isStored) return;
    settingsStore.forgetWriteFailure();
    setFailure(now.writeFailure);
  }
  return { stop, failure, choose: (wanted: DialStop) => void choose(wanted) };
}
