/** Pinned folders, and whether the own ones stand open. They lie in the settings, and show before those are written. */
import { useState } from 'react';
import type { ClassicMailboxPrefs } from '../../../shared/settings/classicPrefs.ts';
import { settingsStore, useSettings } from '../../settingsStore.ts';
import { toggled } from '../../storedList.ts';

const MOST_PINNED = 200;

export function useClassicPrefs(hasAccounts: boolean) {
  const { classicPrefs } = useSettings().settings;
  const [changes, setChanges] = useState<Partial<ClassicMailboxPrefs>>({});
  const shown = { ...classicPrefs, ...changes };
  // What is stored may not be read yet, so the change is made to that, and not to what is shown.
  const change = (partOf: (prefs: ClassicMailboxPrefs) => Partial<ClassicMailboxPrefs>) => {
    setChanges({ ...changes, ...partOf(shown) });
    void settingsStore.update((settings) => ({
      classicPrefs: { ...settings.classicPrefs, ...partOf(settings.classicPrefs) },
    }));
  };
  const isOwnOpen = shown.foldersDisclosure === 'auto' ? hasAccounts : shown.foldersDisclosure === 'open';
  return {
    isOwnOpen,
    pinnedKeys: shown.pinnedFolderKeys,
    toggleOwn: () =>
      change(() => ({ foldersDisclosure: isOwnOpen ? 'closed' : 'open', foldersDisclosureOpen: !isOwnOpen })),
    togglePin: (key: string) =>
      change(({ pinnedFolderKeys }) => ({ pinnedFolderKeys: toggled(pinnedFolderKeys, key, MOST_PINNED) })),
  };
}
