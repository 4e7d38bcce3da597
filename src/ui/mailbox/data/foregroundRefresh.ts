/** Says when mail that announces nothing by itself is worth another look: while someone looks, and when they come back. */
import { useCallback, useEffect, useState } from 'react';

export const FOREGROUND_REFRESH_MS = 60_000;

export function useForegroundRefreshNonce(isActive = true): { nonce: number; refresh(): void } {
  const [nonce, setNonce] = useState(0);
  const refresh = useCallback(() => setNonce((before) => before + 1), []);
  useEffect(() => {
    if (!isActive) return undefined;
    let timer: ReturnType<typeof setInterval> | undefined;
    const keepTime = () => {
      clearInterval(timer);
      timer = document.hidden ? undefined : setInterval(refresh, FOREGROUND_REFRESH_MS);
    };
    const turn = () => {
      keepTime();
      if (!document.hidden) refresh();
    };
    keepTime();
    document.addEventListener('visibilitychange', turn);
    window.addEventListener('focus', refresh);
    window.addEventListener('online', refresh);
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', turn);
      window.removeEventListener('focus', refresh);
      window.removeEventListener('online', refresh);
    };
  }, [isActive, refresh]);
  return { nonce, refresh };
}
