/** Leads from the search to what it found. Where that is nothing, the next words are for the search, and no keys of the list. */
import { useEffect, useEffectEvent, useRef } from 'react';
import { leaveFocus } from '../../focus.ts';
import { focusList, listOfPage } from '../listFocus.ts';

/** `foundCount` is null until the search is over. */
export function useWayToFound(foundCount: number | null): (field: HTMLInputElement) => void {
  /** Left before the search was over. */
  const leftField = useRef<HTMLInputElement>(null);
  const end = useEffectEvent(() => {
    if (foundCount === 0) leaveFocus(listOfPage(), leftField.current);
    leftField.current = null;
  });
  const isOver = foundCount !== null;
  useEffect(() => {
    if (isOver) end();
  }, [isOver]);
  return (field) => {
    if (foundCount === 0) return;
    if (!isOver) leftField.current = field;
    focusList();
  };
}
