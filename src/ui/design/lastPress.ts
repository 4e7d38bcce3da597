/**
 * For a switch or a choice whose change takes a while. What was pressed last shows at once, and holds in the end: while one
 * press is carried out, the last one after it waits.
 */
import { useRef, useState } from 'react';

interface Press<Value> {
  value: Value;
  /** As it was at that moment: the place may show something else by now. */
  carryOut(value: Value): unknown;
}

/** `carryOut` answers a promise where it takes a while. */
export function useLastPress<Value>(value: Value, carryOut: (value: Value) => unknown) {
  const [shown, setShown] = useState<Press<Value> | null>(null);
  const last = useRef<Press<Value> | null>(null);

  async function follow(work: Promise<unknown>, begun: Press<Value>): Promise<void> {
    try {
      await work;
      for (let done = begun; last.current && last.current.value !== done.value;) {
        done = last.current;
        await done.carryOut(done.value);
      }
    } finally {
      last.current = null;
      setShown(null);
    }
  }

  return {
    shown: shown ? shown.value : value,
    isBusy: shown !== null,
    press(wanted: Value): void {
      const next = { value: wanted, carryOut };
      if (!last.current) {
        const work = carryOut(wanted);
        if (!(work instanceof Promise)) return;
        void follow(work, next);
      }
      last.current = next;
      setShown(next);
    },
  };
}
