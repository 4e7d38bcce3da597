/** Puts the user's appearance onto the page: once before the first paint, and again at every change. */
import { useEffect, useLayoutEffect, useState } from 'react';
import type {
  Density,
  MotionPreference,
  ResolvedAppearance,
  TextDirection,
  ThemeMode,
} from '../../bridge/appearance.ts';
import { getBridge } from './bridge/bridge.ts';

export interface UseAppearance {
  appearance: ResolvedAppearance;
  setTheme(mode: ThemeMode): Promise<void>;
  setDensity(density: Density): Promise<void>;
  setMotion(motion: MotionPreference): Promise<void>;
  setDirection(direction: TextDirection): Promise<void>;
}

/** What the document and its styles start out with. */
const FIRST_APPEARANCE: ResolvedAppearance = {
  theme: 'dark',
  density: 'comfortable',
  platform: '',
  reducedMotion: false,
  motion: 'system',
  direction: 'ltr',
};

function readAppearance(): ResolvedAppearance {
  try {
    // Absent while the main process has not provided it yet.
    return getBridge().getAppearanceSync() ?? FIRST_APPEARANCE;
  } catch {
    return FIRST_APPEARANCE;
  }
}

export function applyAppearance(appearance: ResolvedAppearance, root: Element): void {
  const { theme, density, platform, reducedMotion, motion, direction } = appearance;
  root.setAttribute('data-theme', theme);
  root.setAttribute('data-density', density);
  root.setAttribute('data-platform', platform);
  root.setAttribute('data-reduced-motion', String(reducedMotion || motion === 'reduced'));
  root.setAttribute('data-motion', motion);
  root.setAttribute('dir', direction);
}

/** The setters settle when the new appearance is in place; a refused change rejects and leaves everything as it was. */
export function useAppearance(): UseAppearance {
  const [appearance, setAppearance] = useState(readAppearance);

  useLayoutEffect(() => applyAppearance(appearance, document.documentElement), [appearance]);
  useEffect(() => getBridge().onAppearanceChanged(setAppearance), []);

  return {
    appearance,
    setTheme: async (mode) => setAppearance(await getBridge().setThemePreference(mode)),
    setDensity: async (density) => setAppearance(await getBridge().setDensity(density)),
    setMotion: async (motion) => setAppearance(await getBridge().settings.appearance.setMotionPreference(motion)),
    setDirection: async (direction) => setAppearance(await getBridge().settings.appearance.setDirection(direction)),
  };
}
