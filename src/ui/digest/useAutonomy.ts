/** The stop of the dial: it holds at once, and is stored. Where that fails, the stored one is shown again. */
import { useRef, useState } from 'react';
import type { DialStop } from '../../connector/autonomyGate.ts';
import { settingsStore } from '../settingsStore.ts';

export function useAutonomy(stored: DialStop) {
  const [stop, setStop] = useState(stored);
  const [known, setKnown] = useState(stored);
  const [failure, setFailure] = useState<string>();
  const choices = useRef(0);
  // It was changed elsewhere, as in the settings.
  if (known !== stored) {
    setKnown(stored);
    setStop(stored);
  }

  async function choose(wanted: DialStop): Promise<void> {
    const own = ++choices.current;
    setStop(wanted);
    setFailure(undefined);
    const isStored = (await settingsStore.set({ autonomyDefault: wanted })) !== undefined;
    if (isStored || own !== choices.current) return;
    const { settings, writeFailure } = settingsStore.snapshot();
    settingsStore.forgetWriteFailure();
    setStop(settings.autonomyDefault);
    setFailure(writeFailure);
  }
  return { stop, failure, choose: (wanted: DialStop) => void choose(wanted) };
}
