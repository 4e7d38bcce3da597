/**
 * Remembers where the main window stood and how it looked, so that the browser can bring it up there at once while
 * the application is still starting. What the application asks for later holds.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow, Rectangle, WindowOptions } from '../desktop.ts';
import type { FirstWindow } from './browser.ts';
import { firstWindow } from './targets.ts';
import { DEFAULT_SIZE } from './windows.ts';

/** What the system wishes of all its programs. */
export interface SystemLook {
  isDark: boolean;
  isReducedMotion: boolean;
}

interface FirstPlace {
  bounds?: Rectangle;
  backgroundColor: string;
  system?: SystemLook;
}

const isRectangle = (value: unknown): value is Rectangle =>
  typeof value === 'object' &&
  value !== null &&
  ['x', 'y', 'width', 'height'].every((name) => Number.isInteger((value as Record<string, unknown>)[name]));

const isSystemLook = (value: unknown): value is SystemLook =>
  typeof value === 'object' &&
  value !== null &&
  ['isDark', 'isReducedMotion'].every((name) => typeof (value as Record<string, unknown>)[name] === 'boolean');

function read(file: string): FirstPlace {
  try {
    const { bounds, backgroundColor, system } = JSON.parse(readFileSync(file, 'utf8')) as Partial<FirstPlace>;
    if (typeof backgroundColor === 'string') {
      return {
        backgroundColor,
        ...(isRectangle(bounds) ? { bounds } : {}),
        ...(isSystemLook(system) ? { system } : {}),
      };
    }
  } catch {
    // The first start, or a damaged file: the window opens where the system puts it.
  }
  return { backgroundColor: '#09090B' };
}

export function createFirstPlace(profileFolder: string, title: string, system: () => SystemLook) {
  const file = join(profileFolder, 'first-window.json');
  let followed: AppWindow | undefined;
  let backgroundColor = '';
  const save = (window: AppWindow) => {
    const place: FirstPlace = { bounds: window.bounds(), backgroundColor, system: system() };
    writeFileSync(file, JSON.stringify(place), { mode: 0o600 });
  };
  return {
    window(): FirstWindow {
      const { bounds, backgroundColor: lastColor } = read(file);
      const place = { title, backgroundColor: lastColor, size: bounds ?? DEFAULT_SIZE, position: bounds };
      return firstWindow(profileFolder, place);
    },
    /** As it was when the window stood there last. The page tells what has changed since. */
    lastSystemLook: () => read(file).system,
    systemLookChanged() {
      if (followed && !followed.isDestroyed()) save(followed);
    },
    follow(window: AppWindow, options: WindowOptions, placed: Promise<void>) {
      followed = window;
      backgroundColor = options.backgroundColor;
      void placed.then(() => save(window));
      window.on('bounds-changed', () => save(window));
    },
    recolor(window: AppWindow, color: string) {
      if (window !== followed || color === backgroundColor) return;
      backgroundColor = color;
      save(window);
    },
  };
}
