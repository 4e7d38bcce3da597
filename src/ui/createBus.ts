/** Tells whoever listens at that moment. Nothing is kept for later. */
export function createBus<Event>() {
  const listeners = new Set<(event: Event) => void>();
  return {
    publish(event: Event): void {
      // Who comes or goes meanwhile hears of the next one.
      const present = [...listeners];
      for (const listener of present) listener(event);
    },
    subscribe(listener: (event: Event) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    clear: () => listeners.clear(),
  };
}
