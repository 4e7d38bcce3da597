/** For a letter whose review is asked for before it can leave: it says why, and opens the review if that passes by itself. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { claimFocus, type FocusClaim } from '../focus.ts';
import { hintOf, type LetterStanding } from './letterStanding.ts';

/** With which one goes on from a review to its question. Whoever sends by habit has pressed them before they read that it waits. */
const HABIT = ['Tab', 'Enter'];
const HABIT_MS = 1000;

/** `missing` tells of files and pictures that do not come along. */
export function useAskedReview(standing: LetterStanding, missing: string | null, review: () => void) {
  const hint = hintOf(standing);
  /** No answer any more once something else is in the way, or nothing. */
  const [explained, setExplained] = useState<string | null>(null);
  const wanted = useRef<{ claim: FocusClaim; missing: string | null }>(null);
  const habit = useRef({ pressed: 0, sinceMs: -Infinity });
  const isWaiting = standing.obstacle?.kind === 'coming';
  const goOn = useEffectEvent(() => {
    const asked = wanted.current;
    wanted.current = null;
    if (!asked?.claim.holds()) return;
    asked.claim.resume();
    // What did not arrive is to be read before anything is confirmed.
    if (standing.obstacle === null && missing === asked.missing) review();
  });
  useEffect(() => {
    if (!isWaiting) goOn();
  }, [isWaiting]);
  return {
    /** Null until somebody has tried. */
    explanation: explained === hint ? hint : null,
    explain(): void {
      setExplained(hint);
      habit.current = { pressed: 0, sinceMs: performance.now() };
      if (isWaiting) wanted.current = { claim: claimFocus(), missing };
    },
    /** The key was meant for the review that did not open, and would take a file away or write in the text. */
    isOfHabit(key: string): boolean {
      const { pressed, sinceMs } = habit.current;
      const isMeant = performance.now() - sinceMs < HABIT_MS && key === HABIT[pressed];
      habit.current = isMeant ? { pressed: pressed + 1, sinceMs } : { pressed: 0, sinceMs: -Infinity };
      return isMeant;
    },
  };
}
