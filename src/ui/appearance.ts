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
  themePreference: 'dark',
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
  const attributes = {
    'data-theme': theme,
    'data-density': density,
    'data-platform': platform,
    'data-reduced-motion': String(reducedMotion || motion === 'reduced'),
    'data-motion': motion,
    dir: direction,
  };
  for (const [name, value] of Object.entries(attributes)) {
    // Written again, even the same direction makes the browser style the whole page anew.
    if (root.getAttribute(name) !== value) root.setAttribute(name, value);
  }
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
