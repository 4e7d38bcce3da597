/** Whether the command bar is open, and the key that opens it from everywhere. */
import { useEffect, useSyncExternalStore } from 'react';
import { commandKey } from '../../shared/commandKey.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { createStore } from '../createStore.ts';

const isOpen = createStore(false);

export const commandBar = {
  isOpen: isOpen.snapshot,
  subscribe: isOpen.subscribe,
  open: () => isOpen.set(true),
  close: () => isOpen.set(false),
  toggle: () => isOpen.set(!isOpen.snapshot()),
};

const handle = { open: commandBar.open, close: commandBar.close, toggle: commandBar.toggle };

export const useCommandBar = () => handle;

export const useCommandBarState = (): boolean => useSyncExternalStore(isOpen.subscribe, isOpen.snapshot);

/** A writer's own use of the key ends there: it doesn't let the key through to the window. */
export function useCommandBarHotkey(): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (commandKey(event).toLowerCase() !== 'k' || !(event.metaKey || event.ctrlKey)) return;
      event.preventDefault();
      if (event.repeat) return;
      commandBar.toggle();
      if (commandBar.isOpen()) typedAhead.await();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
