/** For a letter whose review is asked for before it can leave: it says why, and opens the review if that passes by itself. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { claimFocus, type FocusClaim } from '../focus.ts';
import { hintOf, type LetterStanding } from './letterStanding.ts';

export function useAskedReview(standing: LetterStanding, review: () => void) {
  const hint = hintOf(standing);
  /** No answer any more once something else is in the way, or nothing. */
  const [explained, setExplained] = useState<string | null>(null);
  const wanted = useRef<FocusClaim>(null);
  const isWaiting = standing.obstacle?.kind === 'coming';
  const goOn = useEffectEvent(() => {
    const claim = wanted.current;
    wanted.current = null;
    if (!claim?.holds()) return;
    claim.resume();
    if (standing.obstacle === null) review();
  });
  useEffect(() => {
    if (!isWaiting) goOn();
  }, [isWaiting]);
  return {
    /** Null until somebody has tried. */
    explanation: explained === hint ? hint : null,
    explain(): void {
      setExplained(hint);
      if (isWaiting) wanted.current = claimFocus();
    },
  };
}
