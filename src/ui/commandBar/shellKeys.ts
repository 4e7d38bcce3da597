/** The keys that lead to the window's places, with Cmd on macOS and Ctrl elsewhere. */
import { useEffect, useEffectEvent } from 'react';
import { rendererPlatform } from '../modifierKey.ts';
import { commandBar } from './commandBarStore.ts';

/** A place that does not exist has no handler, and its key does nothing. */
export interface ShellKeyHandlers {
  onDigest?(): void;
  onMail?(): void;
  onAssistant?(): void;
  onCalendar?(): void;
  onAttachments?(): void;
  onSettings?(): void;
}

const PLACE_OF_KEY: Record<string, keyof ShellKeyHandlers> = {
  '1': 'onDigest',
  '2': 'onMail',
  '3': 'onAssistant',
  j: 'onAssistant',
  '4': 'onCalendar',
  '5': 'onAttachments',
  ',': 'onSettings',
};

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey'>;

export function shellPlaceOf(event: KeyPress, platform: string | null): keyof ShellKeyHandlers | undefined {
  const { key, code, metaKey, ctrlKey, altKey } = event;
  const [isHeld, isOther] = platform === 'darwin' ? [metaKey, ctrlKey] : [ctrlKey, metaKey];
  if (!isHeld || isOther || altKey) return undefined;
  // Some keyboards have other signs where most have digits.
  return PLACE_OF_KEY[key.toLowerCase()] ?? PLACE_OF_KEY[/^Digit(\d)$/.exec(code)?.[1] ?? ''];
}

export function useShellKeys(handlers: ShellKeyHandlers): void {
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const place = shellPlaceOf(event, rendererPlatform());
    const go = place && handlers[place];
    if (!go || event.defaultPrevented) return;
    event.preventDefault();
    if (event.repeat) return;
    commandBar.close();
    go();
  });
  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, []);
}
