/** Named events with their listeners, as the windows, the pages and the desktop offer them. */
import type { Unsubscribe } from '../desktop.ts';

export function createEmitter<Events extends Record<keyof Events, unknown[]>>() {
  type Listener<Name extends keyof Events> = (...args: Events[Name]) => unknown;
  const listeners = new Map<keyof Events, Set<{ listener: Listener<never> }>>();

  function on<Name extends keyof Events>(name: Name, listener: Listener<Name>): Unsubscribe {
    const registration = { listener: listener as Listener<never> };
    const all = listeners.get(name) ?? new Set();
    listeners.set(name, all.add(registration));
    return () => void all.delete(registration);
  }

  return {
    on,
    once<Name extends keyof Events>(name: Name, listener: Listener<Name>): Unsubscribe {
      const end = on(name, (...args) => {
        end();
        return listener(...args);
      });
      return end;
    },
    /** Answers what the listeners answered, in the order in which they were added. */
    emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): unknown[] {
      return [...(listeners.get(name) ?? [])].map(({ listener }) => (listener as Listener<Name>)(...args));
    },
    /** For a caller that awaits or guards each one itself. */
    listeners<Name extends keyof Events>(name: Name): Listener<Name>[] {
      return [...(listeners.get(name) ?? [])].map(({ listener }) => listener as Listener<Name>);
    },
  };
}
