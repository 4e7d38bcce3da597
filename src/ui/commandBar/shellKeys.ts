/** The keys that lead to the window's places, with Cmd on macOS and Ctrl elsewhere. */
import { useEffect, useEffectEvent } from 'react';
import { commandKey } from '../../shared/commandKey.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { rendererPlatform } from '../modifierKey.ts';
import { commandBar } from './commandBarStore.ts';
import type { CommandView } from './commands.ts';

/** Of the views that have a command too. */
export const VIEW_KEYS: Record<CommandView, string> = { cockpit: '1', classic: '2', conversation: 'j', calendar: '4' };

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey'>;

export function shellPlaceOf<Place>(
  event: KeyPress,
  platform: string | null,
  places: Readonly<Record<string, Place>>,
): Place | undefined {
  const { code, metaKey, ctrlKey, altKey } = event;
  const [isHeld, isOther] = platform === 'darwin' ? [metaKey, ctrlKey] : [ctrlKey, metaKey];
  if (!isHeld || isOther || altKey) return undefined;
  // Some keyboards have other signs where most have digits.
  return places[commandKey(event).toLowerCase()] ?? places[/^Digit(\d)$/.exec(code)?.[1] ?? ''];
}

/** What each key does. */
export function useShellKeys(places: Readonly<Record<string, () => void>>): void {
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const go = shellPlaceOf(event, rendererPlatform(), places);
    if (!go || event.defaultPrevented) return;
    event.preventDefault();
    if (event.repeat) return;
    commandBar.close();
    typedAhead.goElsewhere();
    go();
  });
  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, []);
}
