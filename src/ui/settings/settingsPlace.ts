/** Which section of the settings is open, if any. */
import { createStore } from '../createStore.ts';
import type { SettingsSectionId } from './settingsSections.tsx';

const openSection = createStore<SettingsSectionId | null>(null);

export const settingsPlace = {
  snapshot: openSection.snapshot,
  subscribe: openSection.subscribe,
  open: (section: SettingsSectionId = 'appearance') => openSection.set(section),
  close: () => openSection.set(null),
};
