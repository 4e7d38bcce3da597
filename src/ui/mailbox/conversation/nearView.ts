/** A letter that was opened together with many others is drawn when it comes near what is in view. */
import { useEffect, useState, type RefObject } from 'react';
import { drawInTurn } from './pacedWork.ts';

/** So far below and above the pane a letter is there before anybody can scroll to it. */
const MARGIN = '100%';

/** Whether it is drawn; from then on it stays so. `isMissed` wants it wherever it is. */
export function useNearView(ref: RefObject<Element | null>, mayWait: boolean, isMissed: boolean): boolean {
  const [isDrawn, setDrawn] = useState(!mayWait);
  useEffect(() => {
    const place = ref.current;
    if (isDrawn || !place) return undefined;
    const draw = () => setDrawn(true);
    if (isMissed || typeof IntersectionObserver === 'undefined') return drawInTurn(draw);
    let takeBack = () => {};
    const look = (seen: IntersectionObserverEntry[]) => {
      if (!seen.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      takeBack = drawInTurn(draw);
    };
    const observer = new IntersectionObserver(look, {
      root: place.closest('.conversation'),
      rootMargin: `${MARGIN} 0px`,
    });
    observer.observe(place);
    return () => {
      observer.disconnect();
      takeBack();
    };
  }, [ref, isDrawn, isMissed]);
  return isDrawn;
}
