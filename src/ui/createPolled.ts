/** For what nobody tells of: it is looked at again and again, while someone is shown what was found. */
import { createStore } from './createStore.ts';

export type Polled<Value> = ReturnType<typeof createPolled<Value>>;

/** `read` never rejects. Undefined until it has answered. */
export function createPolled<Value>(read: () => Promise<Value>, everyMs: number) {
  const { snapshot, subscribe, set } = createStore<Value | undefined>(undefined);
  let lastLook = 0;

  async function look(): Promise<void> {
    const own = ++lastLook;
    const found = await read();
    if (own === lastLook) set(found);
  }

  return {
    snapshot,
    look,
    /** For what is known before the next look. */
    set,
    subscribe(listener: () => void): () => void {
      const leave = subscribe(listener);
      void look();
      const timer = setInterval(() => void look(), everyMs);
      return () => {
        clearInterval(timer);
        leave();
      };
    },
  };
}
