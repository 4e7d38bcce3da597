/** The minute that all times in the window are told by, so that list and message never disagree about "Yesterday". */
import { useEffect, useState } from 'react';

const MINUTE_MS = 60_000;
/** Just past the full minute: a timer may be a little early. */
const AFTER_MS = 50;

/** Null while it is off. */
export function useMinuteClock(isOn: boolean): number | null {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isOn) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(tick, MINUTE_MS - (Date.now() % MINUTE_MS) + AFTER_MS);
    };
    const tick = () => {
      setNow(Date.now());
      wait();
    };
    const followVisibility = () => {
      if (document.visibilityState === 'visible') tick();
    };
    wait();
    document.addEventListener('visibilitychange', followVisibility);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', followVisibility);
    };
  }, [isOn]);
  return isOn ? now : null;
}
