/** Keeps how the user wants the application to look, and resolves it with the operating system's settings. */
import {
  DEFAULT_DENSITY,
  DEFAULT_DIRECTION,
  DEFAULT_MOTION,
  DEFAULT_THEME,
  DENSITIES,
  MOTION_PREFERENCES,
  TEXT_DIRECTIONS,
  THEME_MODES,
  VIEW_KINDS,
} from '../../../bridge/appearance.ts';
import type {
  Density,
  MotionPreference,
  ResolvedAppearance,
  TextDirection,
  ThemeMode,
  ViewKind,
} from '../../../bridge/appearance.ts';
import { isOneOf } from '../../../bridge/values.ts';
import type { PersistentStore } from './persistentStore.ts';

/** What a window shows until its page has painted. */
export const WINDOW_BACKGROUND = { dark: '#09090B', light: '#F5F5F6' };

/** Whoever removes an account deletes its key. */
export const activeViewKey = (accountId: string) => `view.active.${accountId}`;

/** Stored values outside their set read as the default; values that come in are refused with an error. */
export class AppearanceStore {
  /**
   * Values are read from and written to this store on each call; this class keeps no copy, so two
   * instances over one store see the same choices.
   */
  readonly #store: PersistentStore;
  /**
   * Held as functions, not as values, so that each `resolve()` asks again and follows a system
   * setting changed while the program runs.
   */
  readonly #isDarkMode: () => boolean;
  readonly #prefersReducedMotion: () => boolean;
  readonly #platform: string;

  constructor(
    store: PersistentStore,
    isDarkMode: () => boolean,
    prefersReducedMotion: () => boolean,
    platform: string,
  ) {
    this.#store = store;
    this.#isDarkMode = isDarkMode;
    this.#prefersReducedMotion = prefersReducedMotion;
    this.#platform = platform;
  }

  /**
   * `fallback` serves twice: the store returns it for a missing key, and it replaces a stored
   * value outside `choices`. With 42 stored as the direction, the check fails and the default
   * comes back, while the 42 stays stored until a setter replaces it.
   */
  #read<Choice>(key: string, choices: readonly Choice[], fallback: Choice): Choice {
    const stored = this.#store.get(key, fallback);
    return isOneOf(choices, stored) ? stored : fallback;
  }

  /**
   * The check comes before the store is touched, so a refused value leaves the earlier choice in
   * place. `name` serves only the error text. An error of the store itself passes through to the
   * caller.
   */
  #write(key: string, choices: readonly unknown[], value: unknown, name: string): void {
    if (!isOneOf(choices, value)) throw new Error(`invalid ${name}`);
    this.#store.set(key, value);
  }

  getThemePreference(): ThemeMode {
    return this.#read('appearance.theme', THEME_MODES, DEFAULT_THEME);
  }

  setThemePreference(theme: unknown): void {
    this.#write('appearance.theme', THEME_MODES, theme, 'theme');
  }

  getDensity(): Density {
    return this.#read('appearance.density', DENSITIES, DEFAULT_DENSITY);
  }

  setDensity(density: unknown): void {
    this.#write('appearance.density', DENSITIES, density, 'density');
  }

  getMotionPreference(): MotionPreference {
    return this.#read('appearance.motion', MOTION_PREFERENCES, DEFAULT_MOTION);
  }

  setMotionPreference(motion: unknown): void {
    this.#write('appearance.motion', MOTION_PREFERENCES, motion, 'motion');
  }

  getDirection(): TextDirection {
    return this.#read('appearance.direction', TEXT_DIRECTIONS, DEFAULT_DIRECTION);
  }

  setDirection(direction: unknown): void {
    this.#write('appearance.direction', TEXT_DIRECTIONS, direction, 'direction');
  }

  /**
   * `fallback` is returned without a check at run time, so a caller that got it from a page has to
   * check it first.
   */
  getActiveView(accountId: string, fallback: ViewKind): ViewKind {
    return this.#read(activeViewKey(accountId), VIEW_KINDS, fallback);
  }

  /**
   * `accountId` goes into the key as it is; only `view` is checked here.
   */
  setActiveView(accountId: string, view: unknown): void {
    this.#write(activeViewKey(accountId), VIEW_KINDS, view, 'view');
  }

  /**
   * Preference and result travel together: with 'system' stored and a dark system, `theme` is
   * 'dark' and `themePreference` stays 'system', so a page can show both the colours and the
   * choice. `reducedMotion` is the system's wish and `motion` the user's; they are passed on side
   * by side, not merged into one answer.
   */
  resolve(): ResolvedAppearance {
    const themePreference = this.getThemePreference();
    const systemTheme = this.#isDarkMode() ? 'dark' : 'light';
    return {
      theme: themePreference === 'system' ? systemTheme : themePreference,
      themePreference,
      density: this.getDensity(),
      platform: this.#platform,
      reducedMotion: this.#prefersReducedMotion(),
      motion: this.getMotionPreference(),
      direction: this.getDirection(),
    };
  }
}
