/** Tells whoever counts the letters of the outbox that this window has changed something there. Nobody else tells of it. */
const listeners = new Set<() => void>();

export const tellOutboxChanged = (): void => listeners.forEach((listener) => listener());

export function onOutboxChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
