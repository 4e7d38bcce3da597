/** How pages look: the preferences that the user chooses from, and what they come to on this computer now. */

export const THEME_MODES = ['light', 'dark', 'system'] as const;
export const DENSITIES = ['comfortable', 'compact'] as const;
export const MOTION_PREFERENCES = ['system', 'reduced'] as const;
export const TEXT_DIRECTIONS = ['ltr', 'rtl'] as const;
export const VIEW_KINDS = ['cockpit', 'classic', 'conversation'] as const;

export type ThemeMode = (typeof THEME_MODES)[number];
export type Density = (typeof DENSITIES)[number];
export type MotionPreference = (typeof MOTION_PREFERENCES)[number];
export type TextDirection = (typeof TEXT_DIRECTIONS)[number];
export type ViewKind = (typeof VIEW_KINDS)[number];

export interface ResolvedAppearance {
  theme: 'light' | 'dark';
  /** What the user chose; "system" has come to one of the two above. */
  themePreference: ThemeMode;
  density: Density;
  platform: string;
  /** The operating system's own setting, whatever `motion` says. */
  reducedMotion: boolean;
  motion: MotionPreference;
  direction: TextDirection;
}

export const DEFAULT_THEME: ThemeMode = 'dark';
export const DEFAULT_DENSITY: Density = 'comfortable';
export const DEFAULT_MOTION: MotionPreference = 'system';
export const DEFAULT_DIRECTION: TextDirection = 'ltr';
